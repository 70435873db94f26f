#include "lib/client/consume/turn.h"

#include "lib/client/connection/connection_activity.h"
#include "lib/client/consume/connection_news.h"
#include "lib/client/consume/consume.h"
#include "lib/client/consume/dispatch_pass.h"
#include "lib/client/consume/dispatcher.h"
#include "lib/client/consume/multicast_events.h"
#include "lib/client/consume/sweep.h"
#include "lib/client/readahead/control_flows.h"
#include "lib/client/readahead/proxy_queue.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

bool isAskedFor(const Turn& turn, std::uint32_t request) {
  return (turn.Connection->Consumption.Marks & request) != 0;
}

// The queue manager sends nothing under syncpoint until it hears that the consumers are idle, and what it was
// told last holds only until its next message.
void makeUpPendingFlow(const Turn& turn) {
  const RSES* session = turn.work->pSess;
  if (session == nullptr || !isDelivering(*turn.Connection)) return;
  const bool waitsInVain =
      session->TxnPausedCount != 0 && turn.Connection->Consumption.IdleIndex != session->GlobalMsgIndex;
  if (waitsInVain || isAskedFor(turn, consumePendingFlowDue)) rpqSendPendingFlow(turn.work, turn.Connection);
}

// A broken connection first delivers what has come.
void decideEndOfWait(Turn* turn, bool wasBroken) {
  RKXC* connection = turn->Connection;
  if (turn->EndsWait || !mayCall(*turn)) return;
  if (!isDelivering(*connection)) {
    turn->EndsWait = true;
  } else if (wasBroken) {
    turn->EndsWait = turn->Calls == 0;
    if (turn->EndsWait) turn->Reason = KXRC_CONNECTION_BROKEN;
  } else if (turn->ActiveConsumers == 0 && turn->Calls == 0 && (connection->Flags & connBroken) == 0) {
    connection->Flags |= connConsumeSuspended;
    turn->EndsWait = true;
  }
}

}  // namespace

void rpqBeginDelivery(Work* work, RKXC* connection) {
  const ConsumerChain consumers = consumersOf(connection);
  for (const auto& queue : *consumers) {
    const ShortLock lock(queue->Mutex);
    queue->Status |= queueRequestNeeded;
    queue->NoMsgTime = 0;
  }
  rpqSweep(work, connection);
  if ((connection->Flags & connConsumeStarted) != 0) rpqSendConnectionState(work, connection, false);
  connection->Consumption.Marks |= consumePendingFlowDue;
}

// A callback that is made on the way may take a request back, or make the next one.
void carryOutRequests(Turn* turn) {
  RKXC* connection = turn->Connection;
  if (isAskedFor(*turn, consumeStartPending)) {
    rpqBeginDelivery(turn->work, connection);
    acknowledgeRequests(connection, consumeStartPending);
  }
  if (isAskedFor(*turn, consumeSuspendPending)) {
    rpqDeliverBeforeStop(turn, false);
    acknowledgeRequests(connection, consumeSuspendPending);
  }
  if (isAskedFor(*turn, consumeStopPending)) rpqDeliverBeforeStop(turn, true);
  if (isAskedFor(*turn, consumeStopPending)) {
    rpqSweep(turn->work, connection);
    turn->HasStopped = (connection->Flags & connConsumeStarted) == 0;
    if (turn->HasStopped) connection->Consumption.Marks &= ~consumeOwnThread;
    acknowledgeRequests(connection, consumeStopPending | consumeSuspendPending);
  }
}

void rpqServeConnection(Turn* turn) {
  Work* work = turn->work;
  RKXC* connection = turn->Connection;
  xtrEstablishTraceStatus();
  xcsSetTraceIdent(connection->TraceId, 1);
  const TurnScope scope(work, connection);
  if (!scope.isOrdinary()) {
    turn->IsMulticastOnly = true;
    work->pSess = nullptr;
    deliverMulticastEvents(turn);
    return rpqDispatchPass(turn);
  }

  // Whoever has marked it so may not have come to the event yet.
  const bool isBroken = (connection->Flags & (connBroken | connReconnecting)) == connBroken;
  if (isBroken) rpqRaiseConnEvent(work, connection, KXRC_CONNECTION_BROKEN);

  const bool begins = isAskedFor(*turn, consumeStartPending);
  if (!begins) rpqDeliverEventsToHandler(work, connection);
  carryOutRequests(turn);
  // The verb that has asked for the start takes the connection again before the first message.
  if (begins) return void(rpqWakeDispatcher(work, connection));

  deliverMulticastEvents(turn);
  rpqDispatchPass(turn);
  carryOutRequests(turn);
  makeUpPendingFlow(*turn);
  if (turn->IsStartWait) decideEndOfWait(turn, isBroken);
}

}  // namespace kx
