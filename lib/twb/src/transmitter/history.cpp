/*
 * Keeps sent packets in a ring, so that they can be sent again, and releases the oldest when room
 * or memory is needed. The sender calls makeHistoryRoom before it hands a packet to enterWindow. A
 * NAK comes in through buildSingleRdata, which links the ring's own packet into the repair queue,
 * from where takeRepair gives it to the sender. Trimming expects the history lock to be held
 * already, while the other functions declared in the header take it themselves.
 */
#include "lib/twb/src/transmitter/history.h"

#include <algorithm>
#include <utility>

#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

constexpr std::uint64_t outsideNaksForOneReport = 50000;
constexpr std::uint64_t messagesBetweenGapReports = 1000;

// Repairs are linked through a field of the packet itself, so they must leave the queue before
// releaseOldest gives their buffers back. One turn of the queue does it: with trail 10, a queue of
// 8, 12 and 9 keeps only 12.
void forgetRepairsBefore(History& history, SequenceNumber trail) {
  for (std::size_t left = history.repairs.size(); left > 0; --left)
    if (Packet* packet = history.repairs.pop(); !packet->sequence.before(trail))
      history.repairs.push(*packet);
  history.repairsQueued = static_cast<std::int32_t>(history.repairs.size());
}

void releaseOldest(vyrTxTopic& topic, std::size_t count) {
  std::array<void*, 512> chunk;
  while (count > 0) {
    const auto buffers = std::span(chunk).first(std::min(count, chunk.size()));
    // release() takes the buffer from its PacketPtr, which would otherwise dispose of it as well.
    // The count must not exceed the ring's size; 1200 packets go back as 512, 512 and 176.
    for (void*& buffer : buffers) buffer = topic.history.ring.pop().release();
    bpool_put_n(*topic.instance.memory.packets, buffers);
    count -= buffers.size();
  }
}

// Needs a ring that is not empty. The oldest message never moves back: at 5000, a front packet
// that starts with 4200 is logged and sets the mark to 6000, which silences further gaps until a
// first message above 6000 falls behind.
void followOldestMessage(vyrTxTopic& topic) {
  History& history = topic.history;
  const std::uint64_t first = history.ring.front()->firstMessage;
  if (first >= history.oldestMessage) {
    history.oldestMessage = first;
  } else if (first > history.gapReportMark) {
    history.gapReportMark = history.oldestMessage + messagesBetweenGapReports;
    vyr_log(topic.logger(), says::messageNumberGap, first, topic.streamIdText);
  }
}

// Under the history lock. Null, with the reason logged, for a packet that cannot be repaired.
Packet* findRepairable(vyrTxTopic& topic, SequenceNumber sequence) {
  History& history = topic.history;
  if (PacketPtr* packet = history.ring.find(sequence)) return packet->get();
  const SequenceNumber trail = history.trail, lead = history.lead;
  if (sequence.atOrAfter(trail) && sequence.atOrBefore(lead)) {
    vyr_log(topic.logger(), says::notInHistory, sequence, trail, lead, topic.streamIdText);
    return nullptr;
  }
  // Read before the counter goes up, so the full report comes at counts 0, 50000, 100000 and so
  // on.
  const bool report = topic.counters.naksOutsideWindow.value() % outsideNaksForOneReport == 0;
  ++topic.counters.naksOutsideWindow;
  vyr_log(topic.logger(), report ? says::nakOutsideWindow : says::nakOutsideWindowAgain, sequence, trail,
          lead);
  return nullptr;
}

// A known asker is held back while it is still listed on the packet, and without one the time
// decides. With a suppression of 0.3 s, a repair granted at 10.0 blocks a NAK at 10.2 but not one
// at 10.4.
bool isSuppressed(vyrTxTopic& topic, Packet& packet, double now, DestinationSerial asker) {
  if (asker != 0) return !packet.askers.add(asker);
  if (now == 0) return false;
  if (packet.noRepairBefore >= now) return true;
  packet.noRepairBefore = now + topic.instance.settings.repairSuppressionSeconds();
  return false;
}

}  // namespace

bool makeHistoryRoom(vyrTxTopic& topic) {
  if (!topic.reliable) return true;
  History& history = topic.history;
  const std::lock_guard hold(history.lock);
  if (history.ring.makeRoom()) return true;
  if (history.ring.empty()) return false;
  // With acknowledgements, the oldest packet may go only if it lies before the first
  // unacknowledged one: packet 100 stays while that is 100, and goes once it is 101.
  if (topic.acknowledged() && !history.ring.firstNumber().before(firstUnacknowledged(topic))) return false;
  trim_stream_history(topic, 1);
  return true;
}

void enterWindow(vyrTxTopic& topic, PacketPtr& packet, std::uint64_t now) {
  History& history = topic.history;
  const SequenceNumber sequence = packet->sequence;
  const std::lock_guard hold(history.lock);
  history.lead = sequence;
  packet->sendTime = now;
  // A packet that is not kept leaves an empty window: after sequence 57 the lead is 57 and the
  // trail 58, so a NAK for 57 counts as outside.
  if (topic.reliable && history.ring.push(std::move(packet)))
    history.size.store(static_cast<std::int32_t>(history.ring.size()), std::memory_order_relaxed);
  else
    history.trail = sequence + 1;
}

Packet* takeRepair(History& history, Askers& askers) {
  const std::lock_guard hold(history.lock);
  Packet* packet = history.repairs.pop();
  if (packet == nullptr) return nullptr;
  --history.repairsQueued;
  // Emptying the list lets the same receivers ask again for this packet later.
  askers = std::exchange(packet->askers, {});
  return packet;
}

void putRepairBack(History& history, Packet& packet, const Askers& askers) {
  const std::lock_guard hold(history.lock);
  for (std::size_t i = 0; i < askers.count; ++i) packet.askers.add(askers.serials[i]);
  // A NAK may have queued the packet again in the meantime. Then the push is refused and the count
  // stays, but the askers are merged all the same.
  if (history.repairs.push(packet)) ++history.repairsQueued;
}

PacketPtr takeConfirmation(History& history) {
  const std::lock_guard hold(history.lock);
  PacketPtr ncf = history.confirmations.pop();
  if (ncf != nullptr) --history.confirmationsQueued;
  return ncf;
}

void trim_stream_history(vyrTxTopic& topic, std::size_t count) {
  History& history = topic.history;
  count = std::min(count, history.ring.size());
  if (count == 0) return;
  // With packets 100 to 149 and a count of 20, the new trail is 120. Releasing all 50 puts it at
  // 150.
  const SequenceNumber trail = history.ring.firstNumber() + static_cast<std::int64_t>(count);
  forgetRepairsBefore(history, trail);
  releaseOldest(topic, count);
  history.trail = trail;
  history.size = static_cast<std::int32_t>(history.ring.size());
  if (topic.failover && !history.ring.empty()) followOldestMessage(topic);
  if (vyr_log_is_enabled(topic.logger(), says::trimmed))
    vyr_log(topic.logger(), says::trimmed, topic.name, count, trail, history.ring.size());
}

void queueConfirmation(History& history, PacketPtr ncf) {
  const std::lock_guard hold(history.lock);
  history.confirmations.push(std::move(ncf));
  ++history.confirmationsQueued;
}

bool buildSingleRdata(vyrTxTopic& topic, SequenceNumber sequence, double now, DestinationSerial asker) {
  History& history = topic.history;
  ++topic.counters.naks;
  const std::lock_guard hold(history.lock);
  // A new asker is added to the packet even when its repair is already pending, so that repair
  // covers it too, although the NAK is counted as not served.
  if (Packet* packet = findRepairable(topic, sequence);
      packet != nullptr && !isSuppressed(topic, *packet, now, asker)) {
    if (history.repairs.push(*packet)) {
      ++history.repairsQueued;
      return true;
    }
    vyr_log(topic.logger(), says::repairIsPending, sequence);
  }
  ++topic.counters.naksNotServed;
  return false;
}

}  // namespace kx::twb::tx
