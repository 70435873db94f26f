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
  bool hadLeave = false;  // the queue manager could have sent a message under syncpoint during the check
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

// When to check again, or 0 once it is certain that the queue manager has no message for this consumer.
std::int64_t timeOfNextCheck(Pass& pass, const ProxyQueue& queue) {
  constexpr std::int64_t timeForAMessage = 50;
  if (queue.Multicast) return 0;
  // A check speaks only for what was asked for before it,
  if (pass.makes != NoMessageCalls::all || queue.AskedSinceCheck) return pass.now();
  // and not for a message under syncpoint that another one has held back.
  return isHeldBack(queue) && !pass.hadLeave ? pass.now() + timeForAMessage : 0;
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
  if (const std::int64_t next = timeOfNextCheck(pass, *queue)) return pass.noteDeadline(next);

  queue->Status &= ~queueNoMessageDue;
  restartWait(pass, queue);
  lock.unlock();
  rpqCallConsumer(pass.turn->work, pass.turn->Connection, queue,
                  {.CallType = KXCBCT_EVENT, .CompCode = KXCC_FAILED, .Reason = KXRC_NO_MSG_AVAILABLE});
  ++pass.turn->Calls;
}

void serve(Pass& pass, ProxyQueue* queue) {
  Turn* turn = pass.turn;
  const std::int32_t callsBefore = turn->Calls;
  if (!turn->IsMulticastOnly) deliverEventsToConsumer(turn, queue);
  ShortLock lock(queue->Mutex);
  if (!hasActiveConsumer(*queue) || !goesOn(*turn)) return;
  if (hasStatus(*queue, queueCheckDue)) checkConsumer(*turn, queue, lock);
  const bool isQuiesced = hasStatus(*queue, queueQuiesced);

  if (queue->pQueueTop != nullptr) {
    if (waitIntervalOf(*queue) == 0) queue->Status |= queueNoMessageDue;  // when the queue runs dry
    rpqDeliverNextMessage(turn, queue, lock);
  }
  if (turn->Calls != callsBefore)
    restartWait(pass, queue);
  else if (queue->pQueueTop == nullptr)
    serveWithoutMessage(pass, queue, lock);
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
// connection breaks. Tells whether one could have come under syncpoint until the end.
bool checkForMessages(const Turn& turn, bool* hadLeave) {
  RKXC* connection = turn.Connection;
  ConsumptionState& consumption = connection->Consumption;
  if (!canSendFlows(turn.work, connection)) return false;
  const ConsumerChain consumers = consumersOf(connection);
  for (const auto& queue : *consumers) {
    const ShortLock lock(queue->Mutex);
    queue->AskedSinceCheck = false;
  }
  const std::int64_t idleIndex = consumption.IdleIndex;
  consumption.Marks |= consumeCheckOutstanding | consumePendingFlowDue;
  if (rpqSendControlFlow(turn.work, connection, wholeConnection, ControlFlow::check, 0, true) != 0)
    return false;
  *hadLeave = idleIndex == turn.work->pSess->GlobalMsgIndex;
  return true;
}

// What is on its way must come first: at a no-message call an application may stop, or commit.
void makeNoMessageCalls(Turn* turn, NoMessageCalls due) {
  const NoMessageCheck check(turn->Connection);
  Pass calls{.turn = turn, .makes = due};
  if (due == NoMessageCalls::all &&
      (!checkForMessages(*turn, &calls.hadLeave) || walk({turn}) == NoMessageCalls::none))
    return;
  walk(calls);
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
