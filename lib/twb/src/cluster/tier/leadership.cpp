/*
 * Changes this member's role and takes it out of leadership. paxt_set_member_role stores the role
 * and then tells the application with the tier's section released. paxt_stop_hac gives up
 * leadership first if need be, then resets the member's view of the tier and ends the coordinator
 * link. Requests to the arbitrator are guarded by the arbitrator's own section and its state, so
 * one runs at a time.
 */
#include "lib/twb/src/cluster/tier/leadership.h"

#include <algorithm>

#include "lib/twb/src/cluster/tier/handles.h"
#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/transmitter/topic_changes.h"

namespace kx::twb::tier {
namespace {

constexpr std::uint64_t patienceWithRequestMilli = 3000;
constexpr unsigned requestPollMilli = 10;

// Must run before the new role is stored, since it reports the old one. A role that was never set
// is reported as outOfSync.
RoleChange describeChange(PaxtTier& tier, Role role) {
  RoleChange change{role, tier.role == Role::unset ? Role::outOfSync : tier.role};
  change.recoveryTimedOut = tier.totalOrder && !tier.ordersOnlyWithLeaderState && tier.sync.recoveryTimedOut;
  // A failed member reports neither counts nor a leader.
  if (role == Role::failed) return change;
  change.activeMembers = static_cast<std::uint32_t>(tier.activeMembers);
  // A member that is becoming synchronised is not yet in the count, so it adds itself: 2 becomes
  // 3.
  change.synchronisedMembers =
      static_cast<std::uint32_t>(tier.synchronisedMembers + (role == Role::synchronised ? 1 : 0));
  if (const Member* leader = findMember(tier, tier.to_leader)) change.to_leader = &leader->description;
  return change;
}

// False when another request is not over in time, or the agent is being stopped.
bool awaitOtherRequest(PaxtTier& tier, std::unique_lock<std::mutex>& hold) {
  const Arbitrator& arbitrator = tier.arbitrator;
  const std::uint64_t deadline = nowMilli() + patienceWithRequestMilli;
  while (arbitrator.run != ArbitratorRun::stopping) {
    if (arbitrator.state != ArbitratorState::requesting) return true;
    if (nowMilli() >= deadline) {
      vyr_log(tier.logger, says::arbitratorBusy);
      return false;
    }
    // The section is free during the sleep, so the other request can store its result. It is
    // locked again before the loop reads the state.
    const Released released(hold);
    sleepMilliseconds(requestPollMilli);
  }
  logStep(tier, says::arbitratorStopping);
  return false;
}

// 0, or the code for the log.
int askAgentToGiveUp(const std::optional<ArbitratorAgent>& agent) {
  // Without a manager node the agent's own function is called; otherwise the coordination client
  // is asked.
  if (!agent) return VYR_ERR_ARBITRATOR_INIT;
  if (agent->managerNode == nullptr) return agent->giveUp(agent->argument);
  int error = 0;
  if (cm::twbCMClientGiveUpLeadership(agent->managerNode, &error) == VYR_SUCCESS) return 0;
  // A failure that sets no code must still not return 0, which means success.
  return error != 0 ? error : VYR_FAILURE;
}

bool acknowledges(const Member& member) {
  return member.status == MemberStatus::synchronised || member.status == MemberStatus::acknowledging;
}

}  // namespace

void paxt_set_member_role(PaxtTier& tier, TierHold& hold, Role role) {
  const MemberCallbacks& callbacks = tier.callbacks;
  vyr_log(tier.logger, says::roleChanged, role, tier.role, tier.activeMembers, tier.synchronisedMembers,
          tier.sync.recoveryTimedOut);
  const bool changes = role != tier.role;
  // Both records are filled while the section is held and the old role still stands; the callbacks
  // then run without it.
  const RoleChange change = describeChange(tier, role);
  const TierStatus status{role, static_cast<std::uint32_t>(tier.members.size())};
  tier.role = role;
  // The timeout is reported with one role change only.
  tier.sync.recoveryTimedOut = false;

  if (changes && callbacks.onRoleChange != nullptr) {
    // The callback may take the section itself. Other threads can change the tier meanwhile, so
    // nothing read before this still has to hold after it.
    const Released released(hold);
    callbacks.onRoleChange(&change, callbacks.roleUser);
  }
  // Depends on the new role alone, so it is also reported when the role stays the same.
  if ((role == Role::failed || role == Role::ended) && callbacks.onTierStatus != nullptr) {
    const Released released(hold);
    callbacks.onTierStatus(&status, callbacks.roleUser);
  }
}

void paxt_stop_hac(PaxtTier& tier, TierHold& hold) {
  poll_wait_signal(tier.wakeUp);
  CoordinatorLink& link = tier.link;
  if (link.state == LinkState::none) return;
  // Comes before the statuses are cleared, because the test needs them. The section is released as
  // the call may wait for seconds, and the link is ended whatever its result.
  if (tier.arbitrator.run == ArbitratorRun::running && tier.isOrBecomesToLeader()) {
    const Released released(hold);
    paxt_giveup_leadership(tier);
  }

  tier.toLeaderStatus = tier.syncLeaderStatus =
      link.view_num != 0 ? LeaderStatus::follower : LeaderStatus::none;
  tier.ownStatus() = MemberStatus::none;
  tier.to_leader.clear();
  tier.sync_leader.clear();
  tier.activeMembers = tier.synchronisedMembers = 0;
  paxt_fcc_set_nackers(tier, hold, 0);
  // Set before the call, so that the link already counts as ended while it is being terminated.
  link.state = LinkState::terminated;
  const int result = link.operations->terminate(link.handle);
  logStep(tier, says::linkTerminated, result);
}

int paxt_giveup_leadership(PaxtTier& tier) {
  Arbitrator& arbitrator = tier.arbitrator;
  std::unique_lock hold(arbitrator.section);
  if (!awaitOtherRequest(tier, hold)) return VYR_FAILURE;
  // A member that does not hold leadership has nothing to give up, and that is a success.
  if (arbitrator.state != ArbitratorState::holding) return VYR_SUCCESS;

  // This state makes other requests wait while the section is unlocked for the agent's answer. It
  // must be left on success and failure alike, or later requests would run out of time.
  arbitrator.state = ArbitratorState::requesting;
  hold.unlock();
  const int code = askAgentToGiveUp(arbitrator.agent);
  hold.lock();
  arbitrator.state = code == 0 ? ArbitratorState::released : ArbitratorState::failed;
  vyr_log(tier.logger, code == 0 ? says::leadershipReleased : says::leadershipNotReleased, code);
  return code == 0 ? VYR_SUCCESS : VYR_FAILURE;
}

void paxt_fcc_set_nackers(PaxtTier& tier, const TierHold&, std::int32_t count) {
  std::optional<FastControlChannel>& channel = tier.control.fastChannel;
  if (!channel) return;
  // A negative count is relative to the members that acknowledge: -1 with three of them gives 2,
  // and with none it gives 0 rather than -1.
  if (count < 0)
    count = std::max(count + static_cast<std::int32_t>(std::ranges::count_if(tier.members, acknowledges)), 0);
  if (count == channel->ackers) return;

  if (int error = 0; tx::set_tx_topic_nackers(channel->topic, count, &error) != VYR_SUCCESS)
    return vyr_log(tier.logger, says::ackersNotChanged, count, error, tier.to_leader, tier.toLeaderStatus);
  logStep(tier, says::ackersChanged, count, tier.link.view_num, tier.to_leader, tier.toLeaderStatus);
  // Stored only after the topic took the new count, so a failed change is tried again at the next
  // call.
  channel->ackers = count;
}

}  // namespace kx::twb::tier
