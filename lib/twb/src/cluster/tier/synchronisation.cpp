/*
 * Takes a member through the exchange with its tier's leaders and undoes it on failure.
 * paxt_sync_member picks the step from the member's status: ask for the topic map, report that the
 * receivers are there, then report each receiver's first message id. paxt_unsync_member is the way
 * back: a synchronised member leaves, and an attempt under way fails and may be tried again by a
 * timer task that re-enters paxt_sync_member. The state is in the PaxtTier and belongs to the
 * section that a TierHold stands for. That section is given up during waits and the failure
 * callback, so status has to be read again afterwards.
 */
#include "lib/twb/src/cluster/tier/synchronisation.h"

#include "lib/twb/src/cluster/tier/delivery.h"
#include "lib/twb/src/cluster/tier/handles.h"
#include "lib/twb/src/cluster/tier/leadership.h"
#include "lib/twb/src/cluster/tier/member_messages.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tier {
namespace {

// 300 looks with a sleep of 10 ms each bound the wait to about three seconds.
constexpr int looksAtProcessor = 300;
constexpr unsigned processorPollMilli = 10;
// The head is the message header and a two-byte count; an entry is a two-byte topic id and an
// eight-byte first id, which makes 10.
constexpr std::size_t stateHeadLength = messageHeaderLength + 2, stateEntryLength = 10;

// ---- Step 1 ----

bool mayBeginAttempt(MemberStatus status) {
  return status == MemberStatus::outOfSync || status == MemberStatus::attemptFailed;
}

// The type of the event that it is at, or none while it is idle.
std::optional<std::int32_t> workOf(OrderProcessor& processor) {
  // Both fields are read under the processor's own lock, so the type belongs to the same moment as
  // the busy flag.
  const std::lock_guard hold(processor.lock);
  return processor.busy ? std::optional(processor.eventType) : std::nullopt;
}

// The processor may stand in a callback that waits in a submit.
void wakeSubmitters(const PaxtTier& tier) {
  for (const std::shared_ptr<PaxtTransmitter>& topic : tier.transmitters) {
    if (!topic) continue;
    if (const tx::HeldTopic held = tx::holdTopic(topic->handle); held.topic) tx::wakeup_tx_topic(*held.topic);
  }
}

// False when the tier or its coordinator instance was stopped meanwhile.
bool awaitOrderProcessor(PaxtTier& tier, TierHold& hold) {
  // Ends as soon as the processor is idle. The stop flag is looked at in each round because the
  // section is free during the sleep and the tier may be stopped then.
  for (int look = 0; look < looksAtProcessor && workOf(tier.orderProcessor); ++look) {
    if (tier.stopping()) return false;
    wakeSubmitters(tier);
    // Gives the section up for this round's sleep only, so that other threads can work in the tier
    // meanwhile.
    const Released released(hold);
    sleepMilliseconds(processorPollMilli);
  }
  // A processor that is still busy after the last look is logged, but it does not hold the attempt
  // back.
  if (const auto eventType = workOf(tier.orderProcessor))
    vyr_log(tier.logger, says::processorStillBusy, "TotalOrderProcessor", *eventType);
  // The status may have moved while the section was free, so the attempt goes on only from the two
  // statuses that may begin one.
  return mayBeginAttempt(tier.ownStatus());
}

void requestMap(PaxtTier& tier, TierHold& hold) {
  Synchronisation& sync = tier.sync;
  // Counted before the wait, so an attempt that is given up there also uses up one of the limit.
  ++sync.attempts;
  logStep(tier, says::stepOne, tier.ownName(), sync.attempts, sync.attemptLimit);
  if (!awaitOrderProcessor(tier, hold)) return;

  // Status and counters are set before the query goes out. From here on paxt_unsync_member takes
  // the path of a failed attempt; with outOfSync still in place it would stop the member instead.
  tier.ownStatus() = MemberStatus::mapRequested;
  sync.startedAt = nowMilli();
  sync.messagesReceived = sync.bytesReceived = 0;
  if (tier.control.fastChannel) tier.control.fastChannel->lastReceivedId = 0;
  paxt_send_query_tid_map_msg(tier, hold);
}

// ---- Steps 3 and 4 ----

// False for a topic of the map that the application has not created yet.
bool hasReceiverIndex(const PaxtTier& tier, const TopicIdEntry& entry) {
  // The index must lie in 0 to mostTopics - 1, because receiverOrFail uses it on the table without
  // a check of its own.
  if (entry.receiverIndex >= 0 && entry.receiverIndex < static_cast<std::int32_t>(mostTopics)) return true;
  logStep(tier, says::receiverNotYetThere, entry.receiverIndex, entry.topicId, entry.name);
  return false;
}

// Null when it is missing. That fails the attempt, and the step must end.
const PaxtReceiver* receiverOrFail(PaxtTier& tier, TierHold& hold, const TopicIdEntry& entry) {
  // Call it only for an entry that hasReceiverIndex has accepted.
  if (const auto& topic = tier.receivers[static_cast<std::size_t>(entry.receiverIndex)]) return topic.get();
  vyr_log(tier.logger, says::receiverMissing, entry.name, entry.topicId, entry.receiverIndex);
  paxt_unsync_member(tier, hold, SyncFailure::receiverMissing);
  return nullptr;
}

// Goes through the whole map before anything is sent. If a topic has no receiver index yet, the
// status stays mapReceived, and a later paxt_sync_member repeats this step from the start; an
// empty slot behind a good index fails the attempt.
void reportReady(PaxtTier& tier, TierHold& hold) {
  logStep(tier, says::stepThree, tier.ownName());
  int ready = 0;
  for (const TopicIdEntry& entry : tier.topicIds) {
    if (!entry.inUse()) continue;
    const PaxtReceiver* topic = hasReceiverIndex(tier, entry) ? receiverOrFail(tier, hold, entry) : nullptr;
    if (topic == nullptr) return;
    logStep(tier, says::receiverReady, entry.receiverIndex, topic->topicIndex, entry.topicId, topic->name,
            topic->state, topic->hasFirstMessage, topic->firstId, ++ready);
  }

  std::array<std::uint8_t, messageHeaderLength> buffer;
  const Bytes message = finishMessage(beginMessage(buffer, TIER_MSG_SYNC_MEMBER));
  // When the send fails the status also stays mapReceived, so the step can be repeated.
  if (const int code = sendToMember(tier, hold, tier.sync_leader, message))
    return vyr_log(tier.logger, says::syncMemberNotSent, code);
  logStep(tier, says::syncMemberSent, tier.ownName());
  tier.ownStatus() = MemberStatus::syncRequested;
}

// Unlike the step before, this one passes over a topic without a receiver index instead of ending
// there, and its message goes to to_leader, not to sync_leader.
void reportFirstMessages(PaxtTier& tier, TierHold& hold) {
  logStep(tier, says::stepFour, tier.ownName());
  std::vector<std::uint8_t> buffer(stateHeadLength + mostTopics * stateEntryLength);
  PacketWriter out = beginMessage(buffer, TIER_MSG_SYNC_MEMBER_STATE);
  std::uint16_t count = 0;
  out.u16(count);
  for (const TopicIdEntry& entry : tier.topicIds) {
    if (!entry.inUse() || !hasReceiverIndex(tier, entry)) continue;
    const PaxtReceiver* topic = receiverOrFail(tier, hold, entry);
    if (topic == nullptr) return;
    // A topic that is left out gets neither an entry nor a place in the count.
    if (topic->state == TopicState::leftOut) continue;
    out.u16(entry.topicId);
    out.u64(topic->firstId);
    ++count;
    logStep(tier, says::receiverReported, topic->firstId, entry.topicId, topic->name);
  }
  // The count stood as zero ahead of the entries and is overwritten now that it is known. Three
  // topics in use with one left out give a count of 2 and 20 bytes of entries.
  out.at(messageHeaderLength).u16(count);

  if (const int code = sendToMember(tier, hold, tier.to_leader, finishMessage(out)))
    return vyr_log(tier.logger, says::memberStateNotSent, code);
  logStep(tier, says::memberStateSent, tier.ownName());
  tier.ownStatus() = MemberStatus::stateSent;
}

// ---- Falling out of step ----

void paxt_clean_internal_topic_r(PaxtTier& tier, const TierHold& hold, PaxtReceiver& topic) {
  // The packets are dropped and the old ids logged before the ids are zeroed; afterwards the
  // receiver stands as one that has had no message.
  const std::int64_t dropped = dropPendingPackets(tier, hold, topic);
  logStep(tier, says::intraTierMessagesDropped, dropped, topic.topicId.load(), topic.name, topic.firstId,
          topic.lastId);
  topic.firstId = topic.lastId = 0;
  topic.hasFirstMessage = false;
}

// Three outcomes: a follower among several synchronised members only leaves the synchronisation; a
// last leader that may not return gets Role::failed and stops for good; the others stop with a
// restart wanted. With one synchronised member, a leader and lastLeaderMayReturn set, the role is
// outOfSync and the restart is asked for.
void leaveSynchronisedState(PaxtTier& tier, TierHold& hold, SyncFailure reason) {
  const bool wasLastLeader =
      tier.synchronisedMembers == 1 && tier.isOrBecomesToLeader() && !tier.sync.lastLeaderMayReturn;
  if (wasLastLeader)
    vyr_log(tier.logger, says::lastLeaderOutOfSync, tier.ownName(), tier.toLeaderStatus,
            tier.synchronisedMembers, reason);
  else
    vyr_log(tier.logger, says::outOfSync, tier.ownName(), reason);
  tier.ownStatus() = MemberStatus::outOfSync;
  // Back to zero, so that the next synchronisation has the full number of attempts.
  tier.sync.attempts = 0;
  if (tier.signalsLeaderEvent && tier.isToLeader()) poll_wait_signal(tier.leaderEvent);
  paxt_fcc_set_nackers(tier, hold, 0);
  paxt_set_member_role(tier, hold, wasLastLeader ? Role::failed : Role::outOfSync);

  // A follower is stopped too when the count of synchronised members is 1.
  if (!tier.isOrBecomesToLeader() && tier.synchronisedMembers != 1) {
    if (tier.link.connected()) tier.link.operations->leaveSynchronisation(tier.link.handle);
  } else {
    logStep(tier, says::terminatingOutOfSync, tier.toLeaderStatus, tier.state.load(),
            tier.synchronisedMembers);
    if (!wasLastLeader) tier.sync.restartWanted = true;
    paxt_stop_hac(tier, hold);
  }
  poll_wait_signal(tier.wakeUp);
}

// Each task has a number of its own: a task that has run cancels all that look like it, and the next retry
// may be scheduled by then.
bool scheduleAttempt(PaxtTier& tier) {
  // The argument carries the index and not a pointer, so the task looks the tier up again when it
  // runs. The due time is absolute: now 5000 with a delay of 1000 gives 6000.
  const VyrTimerTask task{.due = tier.timer.now + static_cast<std::uint64_t>(tier.sync.retryDelayMilli),
                          .callback = paxt_start_sync_member,
                          .argument = reinterpret_cast<void*>(std::uintptr_t{tier.index}),
                          .data = {++tier.sync.retriesScheduled},
                          .oneShot = true};
  if (task_timer_add(tier.timer, task)) return true;
  logAllocationFailure(tier.logger, "paxt_unsync_member", sizeof task);
  return false;
}

// Returns early while a further attempt is allowed, whether or not one was scheduled here;
// otherwise it stops the member and sets Role::failed.
void failAttempt(PaxtTier& tier, TierHold& hold, SyncFailure reason, AfterFailure after) {
  const Synchronisation& sync = tier.sync;
  vyr_log(tier.logger, says::attemptFailed, sync.attempts, sync.attemptLimit, tier.ownStatus(), reason);
  tier.ownStatus() = MemberStatus::attemptFailed;
  tier.toLeaderStatus = LeaderStatus::follower;
  if (after.tellLeader) paxt_send_error_msg(tier, hold, reason, tier.sync_leader);
  if (const MemberCallbacks& callbacks = tier.callbacks; callbacks.onSyncFailure != nullptr) {
    // The application's callback runs without the section. The attempt counters are read through a
    // reference after it, so the decision below uses their present values.
    const Released released(hold);
    callbacks.onSyncFailure(reason, callbacks.syncFailureUser);
  }

  // With a limit of 3, failures of attempts 1 and 2 may go on and that of attempt 3 may not; a
  // fatal reason ends it at any count.
  const bool mayGoOn = reason != SyncFailure::fatal && sync.attempts < sync.attemptLimit;
  // scheduleAttempt stands last because it has an effect: the task is added only when a retry is
  // wanted and the role is not failed. If it cannot be added, no attempt would follow, so the
  // synchronisation is given up.
  if (mayGoOn && (!after.retry || tier.role == Role::failed || scheduleAttempt(tier))) return;
  vyr_log(tier.logger, says::synchronisationFailed);
  paxt_stop_hac(tier, hold);
  paxt_set_member_role(tier, hold, Role::failed);
}

}  // namespace

// A call in mapRequested means that the map has been applied. The fall through to mapReceived is
// what lets step three be repeated without a new map. Other statuses are logged and left alone.
void paxt_sync_member(PaxtTier& tier, TierHold& hold) {
  switch (tier.ownStatus()) {
    case MemberStatus::outOfSync:
    case MemberStatus::attemptFailed: return requestMap(tier, hold);
    case MemberStatus::mapRequested:
      logStep(tier, says::stepTwo, tier.ownName());
      tier.ownStatus() = MemberStatus::mapReceived;
      [[fallthrough]];
    case MemberStatus::mapReceived: return reportReady(tier, hold);
    case MemberStatus::syncRequested: return reportFirstMessages(tier, hold);
    default: vyr_log(tier.logger, says::statusNotValidForStep, tier.ownName(), tier.ownStatus());
  }
}

std::uint64_t paxt_start_sync_member(std::uint64_t, std::uint64_t, void* argument, TaskData&) {
  // Returned as the next due time on both ways out: a further attempt comes from a new task of
  // scheduleAttempt, not from this one.
  constexpr std::uint64_t never = UINT64_MAX;
  const auto index = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(argument));
  PaxtTier* tier = paxt_check_instance(index, WhenStopping::accept, nullptr);
  if (tier == nullptr) return never;

  TierHold hold(tier->section);
  logStep(*tier, says::newAttempt, tier->sync.attempts, tier->sync.attemptLimit, tier->ownStatus());
  // Only a member that still stands at a failed attempt is started; one that has moved on since
  // the task was scheduled is left as it is.
  if (tier->ownStatus() == MemberStatus::attemptFailed)
    paxt_sync_member(*tier, hold);
  else
    vyr_log(tier->logger, says::statusNotValidForAttempt, tier->ownStatus());
  return never;
}

void paxt_unsync_member(PaxtTier& tier, TierHold& hold, SyncFailure reason, AfterFailure after) {
  // The first intraTierTopics slots hold the tier's own topics. They are emptied whatever the
  // status, so that no packets or ids of this round reach the next one.
  for (const auto& topic : std::span(tier.receivers).first(intraTierTopics))
    if (topic) paxt_clean_internal_topic_r(tier, hold, *topic);
  tier.sync.startedAt = 0;

  switch (tier.ownStatus()) {
    case MemberStatus::synchronised: return leaveSynchronisedState(tier, hold, reason);
    // There is no attempt to fail and nothing to leave here, so the member stops at once and asks
    // for a restart.
    case MemberStatus::none:
    case MemberStatus::outOfSync:
      vyr_log(tier.logger, says::outOfSync, tier.ownName(), reason);
      tier.sync.restartWanted = true;
      return paxt_stop_hac(tier, hold);
    default: return failAttempt(tier, hold, reason, after);
  }
}

}  // namespace kx::twb::tier
