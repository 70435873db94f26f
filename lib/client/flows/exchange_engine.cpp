#include "lib/client/flows/exchange_engine.h"

#include "lib/client/connection/connection_sessions.h"
#include "lib/client/consume/consume.h"
#include "lib/client/exits/channel_exits.h"
#include "lib/client/flows/flow_segments.h"
#include "lib/client/flows/object_routing.h"
#include "lib/client/flows/verb_checks.h"
#include "lib/client/flows/verb_flows.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

using Flow = void (*)(VerbCall&);

Flow flowOf(SegmentType type) {
  switch (type) {
    case requestConnect: return connectFlow;
    case requestDisconnect: return disconnectFlow;
    case requestOpen: return openFlow;
    case requestClose: return closeFlow;
    case requestGet: return getFlow;
    case requestPut:
    case requestPut1: return putFlow;
    case requestSet: return setFlow;
    case requestInquire: return inquireFlow;
    case requestCommit:
    case requestBackout: return unitOfWorkFlow;
    case requestSpi: return serviceProviderFlow;
    case requestStatus: return statusFlow;
    case requestSubscribe: return subscribeFlow;
    case requestSubscriptionRequest: return subscriptionRequestFlow;
    case requestXaOpen:
    case requestXaClose: return xaResourceFlow;
    case requestXaRecover: return xaRecoverFlow;
    case requestXaComplete: return xaCompleteFlow;
    default: return xaTransactionFlow;
  }
}

// Whether a new session may do what this one could not.
bool isWorthReconnecting(std::int32_t reason) {
  switch (reason) {
    case KXRC_CONNECTION_BROKEN:
    case KXRC_CONNECTION_QUIESCING:
    case KXRC_UNEXPECTED_ERROR:
    case KXRC_QUEUE_MANAGER_UNAVAILABLE:
    case KXRC_QUEUE_MANAGER_QUIESCING:
    case KXRC_QUEUE_MANAGER_STOPPING: return true;
    default: return false;
  }
}

// What a failed verb means for its connection.
void failConnection(const VerbCall& call) {
  RKXC* connection = call.connection;
  const std::int32_t reason = *call.reason;
  if ((call.work->Flags & workReconnecting) == 0) rpqRaiseConnEvent(call.work, connection, reason);
  if (reason == KXRC_CONNECTION_BROKEN) connection->Flags.fetch_or(connBroken);
  if (isWorthReconnecting(reason)) rrcStartReconnect(call.work, connection);

  const bool isReconnectable = (connection->ReconnectStatus & reconnectPossible) != 0;
  if (call.failure != rcOk && reason == KXRC_CONNECTION_BROKEN && connection->UseCount <= 1 &&
      !isReconnectable)
    rccReleaseSessionLocked(call.work, connection);
}

}  // namespace

std::int32_t rcafCallQMgr(Work* work, RKXC* connection, bool* servedLocally, VerbRequest& request,
                          std::int32_t* compCode, std::int32_t* reason) {
  FunctionTrace trace(componentClient, engineFunction);
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  VerbCall call{work, connection, work->pSess, request, compCode, reason};
  if (routeByObject(call, servedLocally) && checkSession(call)) {
    if (call.session->Exits != nullptr) rexRenewCompressionChoices(work, call.session);
    flowOf(request.Type)(call);
  }
  if (call.failed()) failConnection(call);
  if (work->Error.Code != 0) rrxReportError(&work->Error);
  return trace.result(call.failure);
}

}  // namespace kx
