/*
 * Runs one verb against the queue manager from start to end. rcafCallQMgr clears the result codes,
 * settles the route and the session, and hands the call to the flow for its request type; the
 * VerbCall carries session, request and outcome through these steps. A failed call then goes to
 * failConnection, which may start a reconnection, raise an event or release the session. Flows can
 * come back here for a nested verb, as the reservation of tags for a put does.
 */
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

// Any type without a case of its own ends in xaTransactionFlow, so a new request type needs its
// own line here.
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

// What a failed verb means for its connection. The reconnection starts first: then no consumer hears of a
// break that it mends.
void failConnection(const VerbCall& call) {
  RKXC* connection = call.connection;
  const std::int32_t reason = *call.reason;
  const bool isBroken = reason == KXRC_CONNECTION_BROKEN;
  const std::int32_t cause = (connection->ReconnectStatus & reconnectPossible) != 0 ? reason : KXRC_NONE;
  // The reconnection is tried only for reasons that are worth it, and only a successful start
  // counts as mended.
  const bool isMended = isWorthReconnecting(reason) &&
                        rrcStartReconnect(call.work, connection, isBroken ? connBroken : 0, cause);
  // A verb issued by the reconnection itself raises no event and releases no session.
  if ((call.work->Flags & workReconnecting) != 0) return;
  // The event is held back only for a break that is being mended; other failures are reported even
  // when a reconnection has started.
  if (!isMended || !isBroken) rpqRaiseConnEvent(call.work, connection, reason);
  // A dispatcher may still be using the session.
  if (!isMended && isBroken && call.failure != rcOk && connection->UseCount <= 1 &&
      !connection->Consumption.HasCallbacks)
    rccReleaseSessionLocked(call.work, connection);
}

}  // namespace

std::int32_t rcafCallQMgr(Work* work, RKXC* connection, bool* servedLocally, VerbRequest& request,
                          std::int32_t* compCode, std::int32_t* reason) {
  FunctionTrace trace(componentClient, engineFunction);
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  if (connection->Consumption.HasCallbacks) connection->Consumption.Marks |= consumeVerbHasRun;
  VerbCall call{work, connection, work->pSess, request, compCode, reason};
  // The flow runs only when both steps succeed, and routing comes first because the session to
  // check may depend on it.
  if (routeByObject(call, servedLocally) && checkSession(call)) {
    if (call.session->Exits != nullptr) rexRenewCompressionChoices(work, call.session);
    flowOf(request.Type)(call);
  }
  // Also covers calls that failed before a flow was reached.
  if (call.failed()) failConnection(call);
  if (work->Error.Code != 0) rrxReportError(&work->Error);
  // The returned code is separate from the completion and reason codes, which the caller gets
  // through its pointers.
  return trace.result(call.failure);
}

}  // namespace kx
