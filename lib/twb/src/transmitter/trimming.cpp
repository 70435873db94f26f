/*
 * Decides how many of a topic's oldest packets may leave its history, and whether the topic may go
 * on sending. adapt_history_size sets the instance's history size by how full the packet pool is
 * and starts a new trim generation. trim_history_for_topic then works on one topic:
 * check_ack_history weighs acknowledgements, size and age, and on the way switches the send state.
 * Events are only collected in DueEvents, as these steps run under the history lock.
 */
#include "lib/twb/src/transmitter/trimming.h"

#include <algorithm>

#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

constexpr std::int32_t lagThatEndsDirectSend = 10;
constexpr std::int64_t silenceMilli = 1000;

std::int32_t historyShare(const VyrTxInstance& instance) {
  // 20000 packets and 4 topics give 5000 each.
  return instance.memory.HistorySizePackets / std::max(instance.topics.count.load(), 1);
}

void resumeSending(vyrTxTopic& topic, SendState state, DueEvents& events) {
  // The new state is set in any case. Only leaving the suspended state is logged and announced, so
  // changes between direct and queued sending stay quiet.
  if (topic.history.state.exchange(state) != SendState::suspended) return;
  vyr_log(topic.logger(), says::sendingResumed, topic.streamIdText, topic.name, firstUnacknowledged(topic),
          topic.history.lead.load());
  events.push_back(
      {VYR_TOPIC_SEND_RESUMED, "Resuming sending new data packets for a previously suspended topic."});
}

// What may go although nobody has acknowledged it, since max_ack_retries requests went unanswered.
std::int64_t forcedCount(vyrTxTopic& topic, DueEvents& events) {
  const SequenceNumber trail = topic.history.trail, lead = topic.history.lead;
  const std::optional<SequenceNumber> mark = takeExhaustedRetryMark(topic);
  // A mark at or behind the trail concerns packets that are already gone.
  if (!mark || !trail.before(*mark)) return 0;
  const std::int32_t count = std::min(*mark - trail, topic.history.size.load());
  vyr_log(topic.logger(), says::forcedTrim, topic.limits.maxAckRetries.load(), topic.streamIdText, topic.name,
          count, firstUnacknowledged(topic), *mark, trail, lead);
  events.push_back(
      {VYR_ACK_RETRIES_EXCEEDED, "Forced History trimming after max_ack_retries exceeded.", {count}});
  return count;
}

bool receiversAreSilent(vyrTxTopic& topic, std::uint64_t now) {
  const std::lock_guard hold(topic.acks.lock);
  return hasPassed(topic.acks.advancedAt, silenceMilli, now);
}

// The packets that a topic may have unacknowledged. The memory limit goes before its own one, but only while
// its receivers are silent: a few that hang must not slow down the others. A suspended topic waits until
// memory is no longer short, so that it does not come and go.
std::int64_t unacknowledgedLimit(vyrTxTopic& topic, std::int64_t staying, std::uint64_t now) {
  const PacketMemory& memory = topic.instance.memory;
  const std::int64_t own = topic.limits.unackedPackets;
  // 50000 packets and 10 topics give 5000 each; with very many topics the share stays at 10 or
  // more.
  const std::int64_t share = std::max(
      memory.MaxPacketsAllowed / std::max(topic.instance.topics.count.load(), 1), lagThatEndsDirectSend);
  // The share matters only if the topic holds more than it, if it is the tighter limit, and if no
  // acknowledgement has advanced for a second.
  if (staying <= share || share >= own || !receiversAreSilent(topic, now)) return own;
  // Two marks keep the state steady: the share starts to apply when the pool is above its maximum,
  // and goes on applying to a suspended topic until use is down to the cleaning mark.
  const std::int32_t mark = topic.suspended() ? memory.cleaningMark : memory.MaxPacketsAllowed;
  return bpool_counts(*memory.packets).inUse > mark ? share : own;
}

void decideSendState(vyrTxTopic& topic, std::int64_t going, std::int64_t keep, std::uint64_t now,
                     DueEvents& events) {
  const std::int64_t staying = topic.history.size - going;
  const std::int64_t limit = unacknowledgedLimit(topic, staying, now);
  const SequenceNumber lead = topic.history.lead, unacknowledged = firstUnacknowledged(topic);
  if (staying <= keep && !topic.acks.alert) {
    // A direct sender with queued messages must empty the queue first, or new messages would
    // overtake them.
    const bool backlog = topic.given().use_direct_send != 0 && topic.pending.size > 0;
    resumeSending(topic, backlog ? SendState::throughQueue : SendState::sending, events);
  } else if (staying <= limit) {
    // Between keep and the limit, a lag of 10 or more sends through the queue. With a smaller lag
    // the state stays as it is.
    if (lead - unacknowledged >= lagThatEndsDirectSend) resumeSending(topic, SendState::throughQueue, events);
  } else {
    // Logged at the change only, since suspendSending is called again at each trim while the topic
    // is stuck.
    if (!topic.suspended())
      vyr_log(topic.logger(), says::cannotTrim, topic.streamIdText, topic.name, staying, going, limit, lead,
              unacknowledged);
    suspendSending(topic, events);
  }
}

std::int64_t acknowledgedCount(vyrTxTopic& topic, std::int64_t keep, std::uint64_t now, DueEvents& events) {
  const std::int64_t held = topic.history.size;
  // With trail 100, first unacknowledged 160 and 50 held, the count is 50, not 60.
  std::int64_t count =
      std::clamp<std::int64_t>(firstUnacknowledged(topic) - topic.history.trail.load(), 0, held);
  if (count == 0) count = forcedCount(topic, events);
  // Receivers that do not acknowledge may still ask for these.
  if (topic.feedback == VYR_FEEDBACK_WAIT1_ACK && !topic.acks.ackersOff && held - count < keep)
    count = std::max<std::int64_t>(held - keep, 0);
  // Judges by acknowledgements alone; the time and lower-bound rules of check_ack_history are
  // applied to the count afterwards.
  decideSendState(topic, count, keep, now, events);
  return count;
}

// The packets that are older than the history time.
std::int64_t update_history_time_count(const History& history, std::uint64_t historyTime, std::uint64_t now) {
  // The oldest packet is in front, so the count can stop at the first one that is young enough.
  std::size_t count = 0;
  while (count < history.ring.size() && history.ring[count]->sendTime + historyTime < now) ++count;
  return static_cast<std::int64_t>(count);
}

// How many of the oldest packets may go.
std::int64_t check_ack_history(vyrTxTopic& topic, std::int64_t keep, std::uint64_t now, DueEvents& events) {
  const std::int64_t held = topic.history.size;
  // With nothing held there is nothing to wait for, so a suspended topic resumes.
  if (held == 0) {
    resumeSending(topic, SendState::sending, events);
    return 0;
  }
  const std::int64_t size = topic.limits.historySize;
  const bool lowerBounds = topic.historyLimitsAreLowerBounds;
  if (keep < 0) keep = historyShare(topic.instance);
  // With keep 5000 and a size of 2000, a lower bound keeps 5000 and an upper bound 2000.
  if (size > 0) keep = lowerBounds ? std::max(keep, size) : std::min(keep, size);

  std::int64_t count = topic.acknowledged() ? acknowledgedCount(topic, keep, now, events) : held - keep;
  if (const std::int32_t time = topic.limits.historyTime; time > 0) {
    const std::int64_t old = update_history_time_count(topic.history, static_cast<std::uint64_t>(time), now);
    // As lower bounds, both count and age must let a packet go. As upper bounds, age alone is
    // enough, even for packets not yet acknowledged.
    count = lowerBounds ? std::min(count, old) : std::max(count, old);
    if (old > 0 && vyr_log_is_enabled(topic.logger(), says::trimmedByTime))
      vyr_log(topic.logger(), says::trimmedByTime, topic.name, old, count, held - count);
  }
  // At least historySize packets stay: with 3000 held and a size of 2500, at most 500 may go.
  if (lowerBounds) count = std::min(count, held - size);
  return std::max<std::int64_t>(count, 0);
}

}  // namespace

void adapt_history_size(VyrTxInstance& instance) {
  PacketMemory& memory = instance.memory;
  const std::lock_guard hold(memory.trimLock);
  const PoolCounts pool = bpool_counts(*memory.packets);
  const bool isShort = pool.inUse > memory.cleaningMark;
  // Receivers that hang may keep memory short for good. The others must still get their repairs.
  const std::int32_t least = memory.MinHistoryPackets / 2;
  if (isShort && pool.state == PoolState::beyondLimit && memory.HistorySizePackets > least) {
    // Shrinks by a tenth per run, 10000 to 9000, and stops at half of MinHistoryPackets.
    const std::int64_t size =
        std::max<std::int64_t>(std::int64_t{memory.HistorySizePackets} * 90 / 100, least);
    memory.HistorySizePackets = static_cast<std::int32_t>(size);
    vyr_log(instance.logger(), says::historyReduced, size * memory.bufferSize / 1024);
  }
  // Taken after the reduction, so it follows the new size. A negative keep leaves
  // trim_history_for_topic to trim only when a trim is due.
  memory.trimCount = isShort ? historyShare(instance) : -1;

  // Grows back by a tenth, 9000 to 9900, if more than that tenth is idle in the pool, and never
  // past MinHistoryPackets.
  if (const std::int32_t size = memory.HistorySizePackets;
      size < memory.MinHistoryPackets && size / 10 < pool.idle) {
    memory.HistorySizePackets = std::min(size + std::max(size / 10, 1), memory.MinHistoryPackets);
    vyr_log(instance.logger(), says::historyIncreased, memory.HistorySizePackets.load());
  }
  // Raised last, so that a topic that notices the new generation finds the new numbers.
  ++memory.trimGeneration;
}

bool isBehindTrimGeneration(const vyrTxTopic& topic) {
  return topic.history.trimGeneration != topic.instance.memory.trimGeneration;
}

bool trimIsDue(const vyrTxTopic& topic, std::uint64_t now) {
  const bool limited = topic.limits.historySize > 0 || topic.limits.historyTime > 0;
  // A suspended topic is due at every call, without waiting for nextTrim, so that it can resume
  // soon.
  return topic.reliable && (topic.suspended() || (limited && topic.history.nextTrim < now));
}

std::int64_t trim_history_for_topic(vyrTxTopic& topic, std::int32_t keep, std::uint64_t now,
                                    DueEvents& events) {
  // A keep of 0 or more trims at once, whether or not the interval is over.
  if (keep < 0 && !trimIsDue(topic, now)) return 0;
  topic.history.nextTrim =
      now + static_cast<std::uint64_t>(topic.instance.settings.HistoryTrimmingIntervalMilli);
  // Held over both counting and removing, so that the count still fits the history when the
  // packets go.
  const std::lock_guard hold(topic.history.lock);
  const std::int64_t count = check_ack_history(topic, keep, now, events);
  trim_stream_history(topic, static_cast<std::size_t>(count));
  return count;
}

void suspendSending(vyrTxTopic& topic, DueEvents& events) {
  // Asked again even if the topic is already suspended, since only acknowledgements or trimming
  // can free it.
  requestAcknowledgement(topic.acks);
  if (topic.history.state.exchange(SendState::suspended) == SendState::suspended) return;
  vyr_log(topic.logger(), says::sendingSuspended, topic.streamIdText, topic.name, firstUnacknowledged(topic),
          topic.history.lead.load());
  events.push_back({VYR_TOPIC_SEND_SUSPENDED, "Sending new data packets for the topic is suspended."});
}

}  // namespace kx::twb::tx
