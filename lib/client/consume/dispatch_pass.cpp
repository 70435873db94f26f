#include "lib/client/consume/dispatch_pass.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "lib/client/consume/connection_news.h"
#include "lib/client/consume/invocation.h"
#include "lib/client/consume/message_delivery.h"
#include "lib/client/consume/sweep.h"
#include "lib/client/readahead/control_flows.h"
#include "lib/client/readahead/get_checks.h"
#include "lib/client/readahead/queue_list.h"
#include "lib/client/readahead/requests.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"

namespace kx {
namespace {

enum class NoMessageCalls { none, ofMulticast, all };

struct Pass {
  Turn* turn;
  bool asksForHeldBack = false;
  NoMessageCalls makes = NoMessageCalls::none;  // and delivers nothing meanwhile
  NoMessageCalls due = NoMessageCalls::none;
  std::int64_t time = 0;

  std::int64_t now() { return time != 0 ? time : time = xcsQueryTime(); }
  void noteDeadline(std::int64_t deadline) const {
    turn->Deadline = turn->Deadline == 0 ? deadline : std::min(turn->Deadline, deadline);
  }
};

void restartWait(Pass& pass, ProxyQueue* queue) {
  const std::int32_t interval = waitIntervalOf(*queue);
  if (interval <= 0) return;
  pass.noteDeadline(queue->NoMsgTime = xcsQueryTime() + interval);  // each request takes a while
}

// Once for each time that it was scheduled: a queue that does not stream always needs a request.
void checkConsumer(const Turn& turn, ProxyQueue* queue, ShortLock& lock) {
  queue->Status &= ~queueCheckDue;
  if (restoreConsumerOptions(turn.work, queue) != KXRC_NONE) return;
  if (waitIntervalOf(*queue) == 0) queue->Status |= queueNoMessageDue;
  if (queue->pQueueTop != nullptr ||
      !hasStatus(*queue, queueRequestNeeded | queueErrorPending | queueSelectionChanged))
    return;
  lock.unlock();
  askForConsumer(turn, queue);
  lock.lock();
}

void deliverMessages(Turn* turn, ProxyQueue* queue, ShortLock& lock) {
  if (waitIntervalOf(*queue) == 0) queue->Status |= queueNoMessageDue;  // when the queue runs dry
  rpqDeliverNextMessage(turn, queue, lock);
}

// ---- When no message comes ----

// Afterwards every message is here that the queue manager had for the requests before. False when the
// connection breaks.
bool checkForMessages(const Turn& turn) {
  RKXC* connection = turn.Connection;
  ConsumptionState& consumption = connection->Consumption;
  if (!canSendFlows(turn.work, connection)) return false;
  const ConsumerChain consumers = consumersOf(connection);
  for (const auto& queue : *consumers) {
    const ShortLock lock(queue->Mutex);
    queue->AskedSinceCheck = false;
  }
  consumption.Marks &= ~consumeVerbHasRun;
  consumption.Marks |= consumeCheckOutstanding | consumePendingFlowDue;
  return rpqSendControlFlow(turn.work, connection, wholeConnection, ControlFlow::check, 0, true) == 0 &&
         canSendFlows(turn.work, connection);  // else nothing was sent
}

bool waitsForLeave(const ProxyQueue& queue) {
  return isHeldBack(queue) && !hasStatus(queue, queueGetInhibited | queueQuiesced);
}

// What a get without a wait does before it gives up. It has a leave of its own, and the queue manager tells
// anew when a message has to wait.
void askForQueueAlone(const Turn& turn, ProxyQueue* queue, ShortLock& lock) {
  lock.unlock();
  const std::int32_t why = rpqRequestMessages(turn.work, queue, RequestKind::consumerCheck);
  lock.lock();
  if (why != KXRC_NONE) return;
  queue->Status |= queueRequestNeeded;  // the check has replaced the consumer's request
  if (queue->pQueueTop != nullptr) return;
  lock.unlock();
  askForConsumer(turn, queue);
  lock.lock();
}

bool mayHaveMessage(const Turn& turn, const ProxyQueue& queue) {
  // While its state is due, the queue manager takes the connection for suspended and tells nothing.
  const bool isStateDue = (turn.Connection->Consumption.Marks & consumeStateDue) != 0;
  return queue.pQueueTop != nullptr || queue.AskedSinceCheck || waitsForLeave(queue) || isStateDue;
}

// The table is in README.md, row by row. What is not certain stays due.
bool confirmNoMessage(Pass& pass, ProxyQueue* queue, ShortLock& lock) {
  constexpr std::int64_t timeForAMessage = 50;
  if (queue->Multicast) return true;
  const Turn& turn = *pass.turn;
  bool isCertain = pass.makes == NoMessageCalls::all && !mayHaveMessage(turn, *queue);
  if (isCertain && (turn.Connection->Consumption.Marks & consumeVerbHasRun) != 0) {
    lock.unlock();
    const bool isChecked = checkForMessages(turn);
    lock.lock();
    isCertain = isChecked && !mayHaveMessage(turn, *queue);
  }
  if (!isCertain) pass.noteDeadline(pass.now() + (waitsForLeave(*queue) ? timeForAMessage : 0));
  return isCertain;
}

bool isWaitOver(Pass& pass, const ProxyQueue& queue) {
  return hasStatus(queue, queueNoMessageDue) ||
         (waitIntervalOf(queue) > 0 && queue.NoMsgTime != 0 && queue.NoMsgTime <= pass.now());
}

void serveWithoutMessage(Pass& pass, ProxyQueue* queue, ShortLock& lock) {
  if (waitIntervalOf(*queue) > 0) {
    if (queue->NoMsgTime == 0) restartWait(pass, queue);
    if (queue->NoMsgTime > pass.now()) pass.noteDeadline(queue->NoMsgTime);
  }
  if (!isWaitOver(pass, *queue)) return;
  pass.due = std::max(pass.due, queue->Multicast ? NoMessageCalls::ofMulticast : NoMessageCalls::all);
  if (pass.makes == NoMessageCalls::none) return;
  if (!confirmNoMessage(pass, queue, lock)) return;

  queue->Status &= ~queueNoMessageDue;
  lock.unlock();
  rpqCallConsumer(pass.turn->work, pass.turn->Connection, queue,
                  {.CallType = KXCBCT_EVENT, .CompCode = KXCC_FAILED, .Reason = KXRC_NO_MSG_AVAILABLE});
  ++pass.turn->Calls;
  lock.lock();
}

// Whoever has had a share in this round waits for the next one. Once others wait for the end of the turn,
// only those are asked for whose own wait was over when the walk began.
void askIfHeldBack(Pass& pass, ProxyQueue* queue, ShortLock& lock) {
  constexpr std::int64_t patienceOfOthers = 50;  // of other connections, and of who is due for 2033
  ConsumptionState& consumption = pass.turn->Connection->Consumption;
  const bool hasHadShare = queue->LastShare > consumption.SharesBeforeRound;
  if (hasHadShare || queue->pQueueTop != nullptr || !waitsForLeave(*queue)) return;
  const bool mustEnd = consumption.StartWaiters != 0 || xcsQueryTime() > pass.now() + patienceOfOthers;
  if (mustEnd && !isWaitOver(pass, *queue)) {
    pass.turn->HasPassedOver = true;
    return;
  }
  queue->LastShare = ++consumption.Shares;  // also when nothing comes: somebody else may have taken it
  askForQueueAlone(*pass.turn, queue, lock);
}

void serve(Pass& pass, ProxyQueue* queue) {
  Turn* turn = pass.turn;
  const std::int32_t callsBefore = turn->Calls;
  if (!turn->IsMulticastOnly) deliverEventsToConsumer(turn, queue);
  ShortLock lock(queue->Mutex);
  if (!hasActiveConsumer(*queue) || !goesOn(*turn)) return;
  if (hasStatus(*queue, queueCheckDue)) checkConsumer(*turn, queue, lock);
  const bool isQuiesced = hasStatus(*queue, queueQuiesced);

  if (pass.asksForHeldBack) askIfHeldBack(pass, queue, lock);
  if (queue->pQueueTop != nullptr && pass.makes == NoMessageCalls::none) deliverMessages(turn, queue, lock);
  if (turn->Calls == callsBefore && queue->pQueueTop == nullptr) serveWithoutMessage(pass, queue, lock);
  if (turn->Calls != callsBefore) restartWait(pass, queue);
  if (!isQuiesced || turn->Calls != callsBefore || pass.due != NoMessageCalls::none) ++turn->ActiveConsumers;
}

void sweepIfDue(Turn* turn) {
  if (!isSweepDue(*turn)) return;
  rpqSweep(turn->work, turn->Connection);
  if (!turn->IsStartWait || !isDelivering(*turn->Connection) || hasActiveConsumer(turn->Connection)) return;
  turn->EndsWait = true;
  turn->Reason = KXRC_NO_ACTIVE_CONSUMER;
}

// For the walk that may pass over some of them.
ConsumerChain longestWithoutShareFirst(RKXC* connection) {
  auto consumers = *consumersOf(connection);
  std::ranges::stable_sort(consumers, {}, [](const auto& queue) { return queue->LastShare; });
  return std::make_shared<decltype(consumers)>(std::move(consumers));
}

// Which no-message calls are due.
NoMessageCalls walk(Pass pass) {
  Turn* turn = pass.turn;
  turn->Deadline = 0;
  sweepIfDue(turn);
  const ConsumerChain consumers =
      pass.asksForHeldBack ? longestWithoutShareFirst(turn->Connection) : consumersOf(turn->Connection);
  for (const auto& queue : *consumers) {
    if (!goesOn(*turn)) return NoMessageCalls::none;
    if (turn->IsMulticastOnly && !queue->Multicast) continue;
    serve(pass, queue.get());
    sweepIfDue(turn);
  }
  return goesOn(*turn) ? pass.due : NoMessageCalls::none;
}

// Meanwhile nobody tells the queue manager that the consumers are idle.
class NoMessageCheck {
 public:
  explicit NoMessageCheck(RKXC* connection) : marks_(connection->Consumption.Marks) {
    marks_ |= consumeAwaitsCheck;
  }
  ~NoMessageCheck() { marks_ &= ~(consumeAwaitsCheck | consumeCheckOutstanding); }
  NoMessageCheck(const NoMessageCheck&) = delete;
  NoMessageCheck& operator=(const NoMessageCheck&) = delete;

 private:
  std::atomic<std::uint32_t>& marks_;
};

// Only a walk that has passed over nobody begins a new round.
NoMessageCalls askForHeldBack(Turn* turn) {
  turn->HasPassedOver = false;
  const NoMessageCalls due = walk({.turn = turn, .asksForHeldBack = true, .time = xcsQueryTime()});
  ConsumptionState& consumption = turn->Connection->Consumption;
  if (!turn->HasPassedOver && goesOn(*turn)) consumption.SharesBeforeRound = consumption.Shares;
  return due;
}

// At a no-message call an application may stop, or commit. So first comes what is on its way, and then what
// has been held back.
void makeNoMessageCalls(Turn* turn, NoMessageCalls due) {
  const NoMessageCheck check(turn->Connection);
  if (due == NoMessageCalls::all && (!checkForMessages(*turn) || walk({turn}) == NoMessageCalls::none ||
                                     askForHeldBack(turn) == NoMessageCalls::none))
    return;
  walk({.turn = turn, .makes = due});
}

// ---- Before a suspension or a stop ----

// Whether the application has agreed that a close, or a lost connection, may cost messages that have come.
bool mayLoseMessages(const ProxyQueue& queue) {
  return queue.Multicast || hasStatus(queue, queueStreaming);
}

bool mustNotWait(const ProxyQueue& queue, bool stopping) {
  const std::int32_t options = queue.ConsumerGmo.Options;
  if (!mayLoseMessages(queue) || hasStatus(queue, queueTransactionalGet)) return true;
  return ((options & KXGMO_NO_SYNCPOINT) == 0 || stopping) &&
         ((options & KXGMO_SYNCPOINT_IF_PERSISTENT) == 0 ||
          queue.pQueueTop->MsgDescriptor.Persistence == KXPER_PERSISTENT);
}

// One call is not enough while a commit or a close could lose a message that nobody has agreed to lose.
bool hasMoreThatMustNotWait(const ProxyQueue& queue) {
  return holdsMessageUnderSyncpoint(queue.pQueueTop) || !mayLoseMessages(queue);
}

}  // namespace

void rpqDispatchPass(Turn* turn) {
  const NoMessageCalls due = goesOn(*turn) ? walk({turn}) : NoMessageCalls::none;
  if (due == NoMessageCalls::none) return;
  makeNoMessageCalls(turn, due);
  // A state that went out during the check has called the connection suspended.
  if ((turn->Connection->Consumption.Marks.fetch_and(~consumeStateDue) & consumeStateDue) != 0)
    rpqSendConnectionState(turn->work, turn->Connection, false);
}

void rpqDeliverBeforeStop(Turn* turn, bool stopping) {
  const ConsumerChain consumers = consumersOf(turn->Connection);
  for (const auto& queue : *consumers) {
    ShortLock lock(queue->Mutex);
    const auto hasMessage = [&] {
      return hasActiveConsumer(*queue) && queue->pQueueTop != nullptr && !isDelivering(*turn->Connection);
    };
    if (!hasMessage() || !mustNotWait(*queue, stopping)) continue;
    std::int32_t callsBefore = 0;
    do {
      callsBefore = turn->Calls;
      rpqDeliverNextMessage(turn, queue.get(), lock);
    } while (turn->Calls != callsBefore && hasMessage() && hasMoreThatMustNotWait(*queue));
  }
}

}  // namespace kx
