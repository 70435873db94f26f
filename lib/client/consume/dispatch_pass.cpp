#include "lib/client/consume/dispatch_pass.h"

#include <algorithm>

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
  NoMessageCalls makes = NoMessageCalls::none;
  NoMessageCalls due = NoMessageCalls::none;
  std::int64_t time = 0;

  std::int64_t now() { return time != 0 ? time : time = xcsQueryTime(); }
  void noteDeadline(std::int64_t deadline) const {
    turn->Deadline = turn->Deadline == 0 ? deadline : std::min(turn->Deadline, deadline);
  }
};

void restartWait(Pass& pass, ProxyQueue* queue) {
  const std::int32_t interval = waitIntervalOf(*queue);
  if (interval > 0) pass.noteDeadline(queue->NoMsgTime = pass.now() + interval);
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

enum class NextStep { checkAgain, askForQueueAlone, call };

// The table is in README.md, row by row.
NextStep decideNoMessageCall(const Pass& pass, const ProxyQueue& queue) {
  if (queue.Multicast) return NextStep::call;
  if (pass.makes != NoMessageCalls::all || queue.AskedSinceCheck) return NextStep::checkAgain;
  if (hasStatus(queue, queueGetInhibited | queueQuiesced)) return NextStep::call;
  const bool hasVerbRun = (pass.turn->Connection->Consumption.Marks & consumeVerbHasRun) != 0;
  return hasVerbRun || isHeldBack(queue) ? NextStep::askForQueueAlone : NextStep::call;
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

// Delivers what comes instead. False while there is a message, or nobody can tell: the call stays due.
bool confirmNoMessage(Pass& pass, ProxyQueue* queue, ShortLock& lock) {
  constexpr std::int64_t timeForAMessage = 50;
  const NextStep step = decideNoMessageCall(pass, *queue);
  if (step == NextStep::call) return true;
  std::int64_t nextCheck = pass.now();
  if (step == NextStep::askForQueueAlone) {
    askForQueueAlone(*pass.turn, queue, lock);
    if (queue->pQueueTop != nullptr)
      deliverMessages(pass.turn, queue, lock);
    else if (isHeldBack(*queue))
      nextCheck += timeForAMessage;
    else if (canSendFlows(pass.turn->work, pass.turn->Connection))
      return true;
  }
  pass.noteDeadline(nextCheck);
  return false;
}

void serveWithoutMessage(Pass& pass, ProxyQueue* queue, ShortLock& lock) {
  bool isDue = hasStatus(*queue, queueNoMessageDue);
  if (waitIntervalOf(*queue) > 0) {
    if (queue->NoMsgTime == 0) restartWait(pass, queue);
    if (queue->NoMsgTime <= pass.now())
      isDue = true;
    else
      pass.noteDeadline(queue->NoMsgTime);
  }
  if (!isDue) return;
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

void serve(Pass& pass, ProxyQueue* queue) {
  Turn* turn = pass.turn;
  const std::int32_t callsBefore = turn->Calls;
  if (!turn->IsMulticastOnly) deliverEventsToConsumer(turn, queue);
  ShortLock lock(queue->Mutex);
  if (!hasActiveConsumer(*queue) || !goesOn(*turn)) return;
  if (hasStatus(*queue, queueCheckDue)) checkConsumer(*turn, queue, lock);
  const bool isQuiesced = hasStatus(*queue, queueQuiesced);

  if (queue->pQueueTop != nullptr) deliverMessages(turn, queue, lock);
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

// Which no-message calls are due.
NoMessageCalls walk(Pass pass) {
  Turn* turn = pass.turn;
  turn->Deadline = 0;
  sweepIfDue(turn);
  const ConsumerChain consumers = consumersOf(turn->Connection);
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
  return rpqSendControlFlow(turn.work, connection, wholeConnection, ControlFlow::check, 0, true) == 0;
}

// What is on its way must come first: at a no-message call an application may stop, or commit.
void makeNoMessageCalls(Turn* turn, NoMessageCalls due) {
  const NoMessageCheck check(turn->Connection);
  if (due == NoMessageCalls::all && (!checkForMessages(*turn) || walk({turn}) == NoMessageCalls::none))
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
