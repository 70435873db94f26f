/*
 * Keeps each topic's list of streams in step with source events and derives from it whether the
 * topic is active, paused or restarted. onTopicEvent hands an event to follow, which adds, removes
 * or marks a stream under the tier's section; the application's callback runs afterwards. An
 * active topic pauses when its last active stream goes, and a stream that comes to a paused topic
 * resumes it. That resumption is also a restart, with message numbers starting afresh, unless the
 * stream is a timely reconnection or streams are kept for ever. paxtRxNewStreamCheck can turn a
 * stream away while such a restart would come too early.
 */
#include "lib/twb/src/cluster/tier/streams.h"

#include <algorithm>
#include <cstdio>

#include "lib/twb/src/cluster/tier/delivery.h"
#include "lib/twb/src/cluster/tier/handles.h"
#include "lib/twb/src/cluster/tier/member_messages.h"
#include "lib/twb/src/cluster/tier/order_info.h"
#include "lib/twb/src/cluster/tier/synchronisation.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb::tier {
namespace {

// The number restart tells the receiver to expect next, while the topic's own ids go to 0, meaning
// nothing seen yet.
constexpr std::uint64_t firstMessageId = 1;

// The largest 32-bit timeout stands for no timeout: removed streams then never expire and resume
// never restarts the topic.
bool keepsStreamsForEver(const PaxtTier& tier) {
  return tier.settings.PAXTStreamTimeoutMilli == std::numeric_limits<std::int32_t>::max();
}

// An active stream cannot expire, since its deadline has meaning only after removal. A stream
// removed at 10000 with a timeout of 5000 counts as expired from 15000 on, that moment included.
bool hasExpired(const TierStream& stream) {
  return !stream.active && nowMilli() >= stream.removalDeadline;
}

// Empty while the trace is off.
std::string idText(std::uint64_t streamId) {
  return traceIsOn() ? to_hex_string(&streamId, sizeof streamId) : std::string();
}

// Null when the topic does not know it.
auto* findStream(auto& topic, std::uint64_t streamId) {
  // The result points into the topic's list, so it must not be used after a stream has been added
  // or erased.
  const auto stream = std::ranges::find(topic.streams, streamId, &TierStream::id);
  return stream != topic.streams.end() ? &*stream : nullptr;
}

// The last stream moves into its place.
void eraseStream(PaxtReceiver& topic, TierStream& stream) {
  // Order in the list is not kept. The caller must already have taken the stream out of
  // activeStreams, because the count is not adjusted here.
  stream = topic.streams.back();
  topic.streams.pop_back();
}

// Null for a topic without an id, and without the leader's state.
std::uint64_t* lastOrderedByLeader(const PaxtTier& tier, const PaxtReceiver& topic) {
  // Read once into a local, so that the range check and the index use the same value even if the
  // topic's id changes in between.
  const std::uint16_t topicId = topic.topicId;
  return tier.leaderState && topicId < mostTopics ? &tier.leaderState->lastOrderedId[topicId] : nullptr;
}

// An event about one stream, while the tier's section is held.
struct StreamChange {
  PaxtTier& tier;
  TierHold& hold;
  PaxtReceiver& topic;
  std::uint64_t streamId;

  void warn(const LogMessage& message) const {
    vyr_log(tier.logger, message, idText(streamId), topic.name, topic.streams.size(), topic.activeStreams);
  }
  void logWithFlag(MessageAtLine step) const {
    logStep(tier, step, idText(streamId), topic.name, topic.streams.size(), topic.activeStreams,
            topic.has_ordering_info.load());
  }
  void log(MessageAtLine step) const {
    logStep(tier, step, idText(streamId), topic.name, topic.streams.size(), topic.activeStreams);
  }
  void tellControlTopics() const {
    // Control topics hear of a change only if the topic carries ordering info and this tier sends
    // state.
    if (topic.has_ordering_info && tier.control.sendsState) paxt_send_ctrl_state_msg(tier, hold);
  }
};

// ---- A stream comes ----

bool takeOrderingFlag(const StreamChange& change, const vyrEvent& event) {
  PaxtReceiver& topic = change.topic;
  // The stream info is the second parameter, so with fewer than two there is nothing to read and
  // the stream is not added.
  if (event.nparams < 2) {
    vyr_log(change.tier.logger, says::newSourceNotValid, idText(change.streamId), topic.name,
            topic.streams.size(), topic.activeStreams, event.nparams);
    return false;
  }
  const auto& info = *static_cast<const vyrStreamInfo*>(event.event_params[1]);
  const bool carriesOrder = (info.options & VYR_STREAM_ORDER_INFO) != 0;
  // The streams of a topic must agree on the flag. Inactive streams still in the list count as
  // well; only an empty list lets the newcomer decide.
  if (!topic.streams.empty() && carriesOrder != topic.has_ordering_info) {
    vyr_log(change.tier.logger, says::orderingFlagDiffers, topic.name, topic.streams.size(),
            topic.activeStreams, topic.has_ordering_info.load(), idText(change.streamId), carriesOrder);
    return false;
  }
  topic.has_ordering_info = carriesOrder;
  return true;
}

// What an arriving stream means for a paused topic: fresh leads to a restart unless streams are
// kept for ever, reconnection resumes where the topic stopped, and notKept means there was no
// memory to record it.
enum class Arrival { fresh, reconnection, notKept };

Arrival activate(const StreamChange& change) {
  PaxtReceiver& topic = change.topic;
  const TierStream activeStream{.id = change.streamId, .active = true};
  TierStream* known = findStream(topic, change.streamId);
  // A repeated announcement must not raise activeStreams again, as the stream will be removed just
  // once.
  if (known != nullptr && known->active) {
    change.warn(says::streamExists);
    return Arrival::fresh;
  }
  if (known != nullptr) {
    // Must be asked before the entry is overwritten below: the new entry is active, and an active
    // stream never counts as expired.
    const bool expired = hasExpired(*known);
    change.logWithFlag(expired ? says::streamExpired : says::streamReconnected);
    *known = activeStream;
    ++topic.activeStreams;
    return expired ? Arrival::fresh : Arrival::reconnection;
  }
  try {
    topic.streams.push_back(activeStream);
  } catch (const std::bad_alloc&) {
    logAllocationFailure(change.tier.logger, "paxt_add_stream_r", sizeof activeStream);
    return Arrival::notKept;
  }
  // Counted after push_back has succeeded, so a failed allocation leaves both list and count as
  // they were.
  ++topic.activeStreams;
  change.logWithFlag(says::streamAdded);
  return Arrival::fresh;
}

void dropInactiveStreams(const PaxtTier& tier, PaxtReceiver& topic) {
  for (std::size_t place = 0; place < topic.streams.size();) {
    TierStream& stream = topic.streams[place];
    if (stream.active) {
      ++place;
      continue;
    }
    logStep(tier, says::inactiveStreamDropped, idText(stream.id), topic.topicId.load(), topic.name,
            topic.activeStreams);
    // The place is not advanced, because the stream moved into it has yet to be looked at. With A
    // inactive, B active and C inactive, A gives way to C, C gives way to B, and only then does
    // the place move on.
    eraseStream(topic, stream);
  }
}

// A new source numbers its messages from the start.
void restart(const StreamChange& change) {
  PaxtReceiver& topic = change.topic;
  dropPendingPackets(change.tier, change.hold, topic);
  int error = 0;
  // A failure here is logged and the reset goes on, so the topic's own ids still start afresh.
  if (const int result = vyr_RxSetMsgSqn(&topic.handle, firstMessageId, &error); result != VYR_SUCCESS)
    vyr_log(change.tier.logger, says::nextMessageNotSet, topic.topicId.load(), topic.name,
            topic.activeStreams, firstMessageId, error != 0 ? error : result);
  topic.hasFirstMessage = false;
  topic.firstId = topic.lastId = topic.lastProcessedId = topic.pauseOrCloseId = topic.lastOrderedId = 0;
  forgetOrderInfo(topic);
  // The leader's record must go back as well. If it stayed at 900 while new messages had reached
  // 5, pause would take the difference for missing messages.
  if (std::uint64_t* ordered = lastOrderedByLeader(change.tier, topic)) *ordered = 0;
  ++topic.restarts;
}

// True when the topic has restarted.
bool resume(const StreamChange& change, bool isReconnection) {
  PaxtTier& tier = change.tier;
  PaxtReceiver& topic = change.topic;
  dropInactiveStreams(tier, topic);
  const bool restarts = !isReconnection && !keepsStreamsForEver(tier);
  if (restarts) restart(change);

  // Set before countsAsActive is asked, since the state has just changed. The restarted state is
  // used only among several members; a tier alone goes straight to active, though the caller still
  // learns of the restart.
  topic.state = restarts && tier.hasSeveralMembers() ? TopicState::restarted : TopicState::active;
  if (topic.countsAsActive()) ++tier.activeReceivers;
  if (tier.hasSeveralMembers() && tier.isSyncLeader()) paxt_send_resume_topic_r_msg(tier, change.hold, topic);
  logStep(tier, says::topicResumed, topic.topicId.load(), topic.name, topic.activeStreams, topic.state,
          isReconnection, restarts);
  return restarts;
}

// True when the topic has restarted.
bool paxt_add_stream_r(const StreamChange& change, const vyrEvent& event) {
  if (!takeOrderingFlag(change, event)) return false;
  change.logWithFlag(says::addingStream);
  const Arrival arrival = activate(change);
  if (arrival == Arrival::notKept) return false;
  // Only a paused topic resumes; a stream joining an active one just lengthens the list. The
  // stream was activated beforehand, as resume drops every inactive entry and would otherwise drop
  // this one.
  const bool restarted =
      change.topic.state == TopicState::paused && resume(change, arrival == Arrival::reconnection);
  change.tellControlTopics();
  return restarted;
}

// ---- A stream goes ----

// False when the member has fallen out of step over it.
bool pause(const StreamChange& change) {
  PaxtTier& tier = change.tier;
  PaxtReceiver& topic = change.topic;
  vyr_log(tier.logger, says::noActiveStream, topic.name, topic.streams.size(), topic.activeStreams);
  // Relies on the caller having found the topic active, so that activeReceivers goes down once per
  // pause.
  --tier.activeReceivers;
  topic.state = TopicState::paused;

  const std::uint64_t* ordered = lastOrderedByLeader(tier, topic);
  // The sync leader announces the pause. Another member under total order checks itself against
  // the leader's order: if 120 was ordered and lastId is 117, no active stream is left to bring
  // the rest, and the member gives up its synchronisation.
  if (tier.hasSeveralMembers() && tier.isSyncLeader()) {
    paxt_send_pause_topic_r_msg(tier, change.hold, topic);
  } else if (tier.hasSeveralMembers() && tier.totalOrder && ordered != nullptr && *ordered > topic.lastId) {
    vyr_log(tier.logger, says::messagesMissing, topic.name, topic.lastId, *ordered);
    paxt_unsync_member(tier, change.hold, SyncFailure::messagesMissing);
    return false;
  }
  logStep(tier, says::topicPaused, topic.topicId.load(), topic.name, topic.lastId, topic.lastProcessedId,
          pendingCount(topic, change.hold), tier.activeReceivers);
  return true;
}

void paxt_remove_stream_r(const StreamChange& change) {
  const PaxtTier& tier = change.tier;
  PaxtReceiver& topic = change.topic;
  change.log(says::removingStream);
  TierStream* stream = findStream(topic, change.streamId);
  if (stream == nullptr) return change.warn(says::streamUnknown);
  // Together with the check above, this makes sure that each stream lowers activeStreams once,
  // even if its timeout is reported twice.
  if (!stream->active) return change.warn(says::streamRemovedAlready);

  stream->active = false;
  // Until this deadline the same stream id counts as a reconnection. For streams kept for ever it
  // is the largest value.
  stream->removalDeadline =
      keepsStreamsForEver(tier)
          ? UINT64_MAX
          : nowMilli() + static_cast<std::uint64_t>(tier.settings.PAXTStreamTimeoutMilli);
  --topic.activeStreams;
  // A stream already marked closed is not remembered, so the same id would later arrive as fresh.
  // The pointer must not be used after this.
  if (stream->closed) eraseStream(topic, *stream);

  const bool wasLast = topic.activeStreams == 0 && topic.state == TopicState::active;
  // A stopping tier does not pause its topics. When pause reports that the member fell out of
  // step, no state message follows.
  if (wasLast && !tier.stopping() && !pause(change)) return;
  change.tellControlTopics();
  change.log(says::streamRemoved);
}

// Only sets a mark; the entry stays active until the heartbeat timeout takes it through
// paxt_remove_stream_r, which then erases it at once.
void markClosed(const StreamChange& change) {
  if (TierStream* stream = findStream(change.topic, change.streamId))
    stream->closed = true;
  else
    change.warn(says::streamUnknown);
}

// True when the topic has restarted.
bool follow(PaxtReceiver& topic, const vyrEvent& event) {
  // Other event types leave here before the tier is looked up or its section taken.
  if (event.type != VYR_NEW_SOURCE && event.type != VYR_HEARTBEAT_TIMEOUT && event.type != VYR_CLOSED_TRANS)
    return false;
  // A stopping tier is accepted, so that streams going away during the stop are still taken off
  // the list.
  PaxtTier* tier = paxt_check_instance(topic.tierIndex, WhenStopping::accept, nullptr);
  if (tier == nullptr) return false;
  TierHold hold(tier->section);
  // The receiver's topic outlives the tier's by a moment.
  if (tier->receivers[topic.topicIndex].get() != &topic) return false;

  const StreamChange change{*tier, hold, topic, event.stream_id};
  if (event.type == VYR_NEW_SOURCE) return paxt_add_stream_r(change, event);
  if (event.type == VYR_HEARTBEAT_TIMEOUT)
    paxt_remove_stream_r(change);
  else
    markClosed(change);
  return false;
}

void tellRestart(const PaxtReceiver& topic) {
  // Zero because restart has just set the topic's ids back.
  constexpr std::uint64_t lastProcessedId = 0;
  char text[eventTextSize];
  std::snprintf(text, sizeof text, "Tier topic receiver (topic_id=%d, name=%s) is restarted",
                topic.topicId.load(), topic.name.c_str());
  deliverEventNow(tierEvent(VYR_TIER_TOPIC_RESTARTED, topic.name), {text, lastProcessedId}, topic.onEvent);
}

}  // namespace

void onTopicEvent(const vyrEvent* event, void* user) {
  auto& topic = *static_cast<PaxtReceiver*>(user);
  const bool restarted = follow(topic, *event);
  // The section was released when follow returned, so the callback does not run under it. The
  // application sees the source event first and the restart after it.
  if (topic.onEvent.callback != nullptr) topic.onEvent.callback(event, topic.onEvent.user);
  if (restarted) tellRestart(topic);
}

bool paxtRxNewStreamCheck(const PaxtReceiver& topic, std::uint64_t streamId) {
  PaxtTier* tier = paxt_check_instance(topic.tierIndex, WhenStopping::accept, nullptr);
  if (tier == nullptr || !tier->hasSeveralMembers() || keepsStreamsForEver(*tier)) return true;

  const TierHold hold(tier->section);
  const TierStream* known = findStream(topic, streamId);
  // Mirrors what activate and resume would decide: a paused topic restarts for a stream it does
  // not know or has remembered too long.
  const bool wouldRestart = topic.state == TopicState::paused && (known == nullptr || hasExpired(*known));
  // A restart drops pending packets, so the stream has to wait until the topic has processed up to
  // pauseOrCloseId. With that at 200 and 180 processed it is refused; once 200 is processed it is
  // let in.
  if (!wouldRestart || topic.pauseOrCloseId <= topic.lastProcessedId) return true;
  vyr_log(tier->logger, says::streamRefusedForNow, idText(streamId), topic.topicId.load(), topic.name,
          topic.lastProcessedId, topic.lastId, topic.pauseOrCloseId, pendingCount(topic, hold),
          topic.lastOrderedId);
  return false;
}

}  // namespace kx::twb::tier
