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
#include "platform/common/host_services.h"

namespace kx {
namespace {

struct Pass {
  Turn* turn;
  bool makesNoMessageCalls = false;
  bool hasNoMessageCallDue = false;
  std::int64_t time = 0;

  std::int64_t now() { return time != 0 ? time : time = xcsQueryTime(); }
  void noteDeadline(std::int64_t deadline) const {
    turn->Deadline = turn->Deadline == 0 ? deadline : std::min(turn->Deadline, deadline);
  }
};

// Milliseconds, or KX_UNLIMITED for a consumer that is not told when no message comes.
std::int32_t waitIntervalOf(const ProxyQueue& queue) {
  return (queue.ConsumerGmo.Options & KXGMO_WAIT) != 0 ? queue.ConsumerGmo.WaitInterval : KX_UNLIMITED;
}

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
  pass.hasNoMessageCallDue = true;
  if (!pass.makesNoMessageCalls) return;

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
  if (!isQuiesced || turn->Calls != callsBefore || pass.hasNoMessageCallDue) ++turn->ActiveConsumers;
}

void sweepIfDue(Turn* turn) {
  if (!isSweepDue(*turn)) return;
  rpqSweep(turn->work, turn->Connection);
  if (!turn->IsStartWait || !isDelivering(*turn->Connection) || hasActiveConsumer(turn->Connection)) return;
  turn->EndsWait = true;
  turn->Reason = KXRC_NO_ACTIVE_CONSUMER;
}

// Whether a no-message call is due.
bool walk(Pass pass) {
  Turn* turn = pass.turn;
  turn->Deadline = 0;
  sweepIfDue(turn);
  const ConsumerChain consumers = consumersOf(turn->Connection);
  for (const auto& queue : *consumers) {
    if (!goesOn(*turn)) return false;
    if (turn->IsMulticastOnly && !queue->Multicast) continue;
    serve(pass, queue.get());
    sweepIfDue(turn);
  }
  return pass.hasNoMessageCallDue && goesOn(*turn);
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

// A message under syncpoint that is on its way must come first: the no-message call may commit.
void makeNoMessageCalls(Turn* turn) {
  RKXC* connection = turn->Connection;
  const NoMessageCheck check(connection);
  std::atomic<std::uint32_t>& marks = connection->Consumption.Marks;
  if ((marks & consumeTransactionalRequest) != 0 && !turn->IsMulticastOnly) {
    marks |= consumeCheckOutstanding | consumePendingFlowDue;
    if (rpqSendControlFlow(turn->work, connection, wholeConnection, ControlFlow::check, 0, true) != 0) return;
    if (!walk({turn})) return;
  }
  walk({.turn = turn, .makesNoMessageCalls = true});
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
  if (!goesOn(*turn) || !walk({turn})) return;
  makeNoMessageCalls(turn);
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
