#include "lib/client/reconnect/reconnect_attempt.h"

#include <algorithm>
#include <utility>

#include "lib/client/connection/address_costs.h"
#include "lib/client/connection/connect_worker.h"
#include "lib/client/connection/connection_sessions.h"
#include "lib/client/connection/connection_sharing.h"
#include "lib/client/connection/saved_connect_options.h"
#include "lib/client/consume/connection_news.h"
#include "lib/client/consume/consume.h"
#include "lib/client/consume/invocation.h"
#include "lib/client/flows/exchange_engine.h"
#include "lib/client/readahead/control_flows.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/reconnect/reconnect_state.h"
#include "lib/client/reconnect/reopen_handles.h"
#include "lib/client/records/session_record.h"
#include "lib/client/sharing/members.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/failure_records.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

void makeCurrent(Work* work, RKXC* connection) {
  work->CurrentConnection = connection;
  work->Hconn = connection->Hconn;
  work->pSess = connection->pSess;
}

void releaseAttemptSession(Work* work, RKXC* connection) {
  if (connection->pSess == nullptr) return;
  rpqEmptyIndex(connection->pSess);
  rccReleaseSessionLocked(work, connection);
}

void wakeDispatcher(Work* work, RKXC* connection) {
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  rpqScheduleDispatch(work, connection, nullptr, true, &compCode, &reason);
}

// ---- The steps of an attempt ----

bool connect(Work* work, RKXC* connection, AddressCosts* costs) {
  SavedConnectOptions* saved = connection->SavedOptions;
  const ConnectRequest request{.QMgrName = connection->ConnectName,
                               .Options = saved != nullptr ? &saved->Options : nullptr,
                               .Connection = connection,
                               .Costs = costs};
  LookupEntry* noToken = nullptr;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  rcafConnect(work, request, nullptr, &noToken, &compCode, &reason);
  makeCurrent(work, connection);
  return compCode != KXCC_FAILED;
}

bool isBound(const RKXC& connection) {
  return (connection.ConnectOptions & KXCNO_RECONNECT_Q_MGR) != 0 ||
         connection.Reconnection.SameQueueManagerOnly;
}

bool acceptQueueManager(RKXC* connection) {
  if (isBound(*connection) && !std::ranges::equal(connection->QMgrId, connection->pSess->QMgrId)) {
    connection->ReconnectCause = KXRC_RECONNECT_OTHER_QUEUE_MANAGER;
    return false;
  }
  std::ranges::copy(connection->pSess->QMgrId, connection->QMgrId);
  return true;
}

// The event handler is called before any consumer and may end the unit of work, which must hold no message by
// then. So the consumers do not count as idle; their dispatcher makes up for that.
class HandlerCallAhead {
 public:
  explicit HandlerCallAhead(RKXC* connection)
      : calls_(connection->Consumption.CallsInHand),
        count_((connection->Consumption.Marks & consumeHandlerListens) != 0 ? 1 : 0) {
    calls_ += count_;
  }
  ~HandlerCallAhead() { calls_ -= count_; }
  HandlerCallAhead(const HandlerCallAhead&) = delete;
  HandlerCallAhead& operator=(const HandlerCallAhead&) = delete;

 private:
  std::atomic<std::int32_t>& calls_;
  std::int32_t count_;
};

AttemptOutcome resume(Work* work, RKXC* connection) {
  if (rpqSendConnectionState(work, connection, false) != 0) return AttemptOutcome::later;

  const AttemptOutcome outcome = rrcReopenHandles(work, connection);
  if (outcome == AttemptOutcome::failed) connection->ReconnectCause = KXRC_RECONNECT_FAILED;
  if (outcome != AttemptOutcome::complete) return outcome;
  makeCurrent(work, connection);
  const bool isTold =
      rpqSendControlFlow(work, connection, wholeConnection, ControlFlow::reconnected, 0, false) == 0;
  return isTold ? AttemptOutcome::complete : AttemptOutcome::later;
}

// Of an attempt that has reached a queue manager and is to be repeated. One that refuses a handle for now has
// cost nothing. When it does so again, another may serve the connection better, unless that is bound.
void noteCosts(const RKXC& connection, AddressCosts* costs) {
  if (ccxCheckBroken(connection.pSess->Conversation) != 0)
    costs->endTrialInVain(false);
  else if (connection.Reconnection.ReconnectAttempts > 1 && !isBound(connection))
    costs->halve();
}

AttemptOutcome attempt(Work* work, RKXC* connection, AddressCosts* costs) {
  const HandlerCallAhead handlerCall(connection);
  connection->Consumption.IdleIndex = noIndex;
  AddressCosts none;
  bool& keepsOrder = connection->Reconnection.KeepsOrder;
  if (keepsOrder) costs = &none;
  if (!connect(work, connection, costs)) return AttemptOutcome::later;
  if (!acceptQueueManager(connection)) {
    keepsOrder = costs->ChangedOrder;  // the right one may be well again, at an address that was put last
    return keepsOrder ? AttemptOutcome::later : AttemptOutcome::failed;
  }
  const AttemptOutcome outcome = resume(work, connection);
  if (outcome == AttemptOutcome::later) noteCosts(*connection, costs);
  return outcome;
}

// ---- Success ----

// Lets the verbs go on, and answers the session that is left behind. What has happened to the new one during
// the attempt is reported now, before any verb has seen it.
RSES* takeNewSession(Work* work, RKXC* connection) {
  SessionLock lock(connection);
  RSES* old = rccGiveUpSession(&connection->pFailedSess);
  markReconnected(connection);
  const RSES* session = work->pSess = connection->pSess;
  const bool isBroken = ccxCheckBroken(session->Conversation) != 0;
  const std::uint32_t marks = session->ReportedMarks | (isBroken ? connBroken : 0);
  const std::int32_t cause = isBroken ? KXRC_CONNECTION_BROKEN : session->ReportedCause;
  if (cause == KXRC_NONE || rrcStartReconnect(work, connection, marks, cause)) return old;
  lock.release();
  rpqRaiseConnEvent(work, connection, cause);
  return old;
}

void rrcReconnectSucceeded(Work* work, RKXC* connection) {
  connection->ReconnectCause = KXRC_NONE;
  connection->FailedReopenOutcome = {};  // of an earlier attempt
  forgetFailedReopen(connection);
  tellEventHandler(work, connection, KXCC_OK, KXRC_RECONNECTED);
  rpqForgetConnEvents(connection);
  rccAwaitSharingConnects(connection);  // they may have found the old session

  RSES* old = takeNewSession(work, connection);
  work->CurrentConnection = nullptr;  // it is the application's again
  work->pSess = nullptr;
  wakeDispatcher(work, connection);
  rccReleaseSession(work, old);
}

// ---- Failure ----

// Consumers may have been sent a message under syncpoint, which a disconnect would commit.
void leaveNewSession(Work* work, RKXC* connection) {
  if (connection->pSess == nullptr) return;
  makeCurrent(work, connection);
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  const auto succeeds = [&](SegmentType type) {
    VerbRequest request{.Type = type};
    rcafCallQMgr(work, connection, nullptr, request, &compCode, &reason);
    return compCode != KXCC_FAILED;
  };
  if (rpqSendControlFlow(work, connection, wholeConnection, ControlFlow::connectionState, 0, false) == 0 &&
      succeeds(requestBackout))
    succeeds(requestDisconnect);
  releaseAttemptSession(work, connection);
}

}  // namespace

ReconnectingScope::ReconnectingScope(Work* work, RKXC* connection)
    : work_(work), outerConnection_(work->CurrentConnection), outerSession_(work->pSess) {
  work->Flags |= workReconnecting;
  work->CurrentConnection = connection;
  work->Hconn = connection->Hconn;
}

ReconnectingScope::~ReconnectingScope() {
  work_->Flags &= ~workReconnecting;
  work_->CurrentConnection = outerConnection_;
  work_->Hconn = KXHCONN_NONE;
  work_->pSess = outerSession_;
}

void tellEventHandler(Work* work, RKXC* connection, std::int32_t compCode, std::int32_t reason) {
  makeCurrent(work, connection);
  rpqDeliverEventsToHandler(work, connection);
  rpqCallEventHandler(work, connection, {.CallType = KXCBCT_EVENT, .CompCode = compCode, .Reason = reason});
  makeCurrent(work, connection);
}

bool rrcReconnectConn(Work* work, std::int64_t now, RKXC* connection, AddressCosts* costs) {
  ReconnectionRecord& record = connection->Reconnection;
  record.LastAttempt = now;
  record.NextAttempt = 0;
  if (record.ReconnectAttempts < INT32_MAX) ++record.ReconnectAttempts;

  AttemptOutcome outcome = AttemptOutcome::later;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  catchExceptions(&compCode, &reason, [&] { outcome = attempt(work, connection, costs); });
  connection->pReopenEntry = nullptr;
  switch (outcome) {
    case AttemptOutcome::complete: rrcReconnectSucceeded(work, connection); break;
    case AttemptOutcome::failed: rrcReconnectFailed(work, connection); break;
    case AttemptOutcome::later: releaseAttemptSession(work, connection); break;
  }
  rrxReportError(&work->Error);
  return outcome == AttemptOutcome::complete;
}

void rrcReconnectFailed(Work* work, RKXC* connection) {
  leaveNewSession(work, connection);
  SessionLock lock(connection);
  connection->Reconnect = {KXCC_FAILED, KXRC_RECONNECT_FAILED};  // for a handler that asks the status verb
  connection->ReconnectStatus |= reconnectGivenUp;
  lock.release();
  tellEventHandler(work, connection, KXCC_FAILED, KXRC_RECONNECT_FAILED);
  lock.take();
  markFailed(connection, KXRC_RECONNECT_FAILED);
  lock.release();
  rpqRaiseConnEvent(work, connection, KXRC_CONNECTION_BROKEN);
  wakeDispatcher(work, connection);
}

}  // namespace kx
