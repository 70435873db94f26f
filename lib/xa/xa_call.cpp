/*
 * Finds and holds the thread's connection for a resource manager, checks flags, sends the request
 * and turns what comes back into an XA code. Steps that refuse set call.result and return false,
 * so a verb can chain them and stop at the first failure. compCode and reason serve the calls
 * below, while the caller of the verb sees only the result.
 */
#include "lib/xa/xa_call.h"

#include "lib/client/connection/connections.h"
#include "lib/client/verbs/verb_trace.h"
#include "platform/common/message_catalogue.h"

namespace kx {
namespace {

bool hold(XaCall& call, bool alsoBroken) {
  Work* work = call.frame.work;
  RKXC* connection = rccFindXaConnection(work, call.rmid, &call.compCode, &call.reason);
  // For a close, a broken connection without an owner is treated as found and can still be held
  // below. One with an owner counts as in use and ends in XAER_PROTO.
  if (alsoBroken && call.reason == KXRC_CONNECTION_BROKEN)
    call.frame.answer(KXCC_OK, connection->Owner == nullptr ? KXRC_NONE : KXRC_CALL_IN_PROGRESS);
  if (call.reason == KXRC_NONE && !rccHoldXaConnection(work, connection)) call.reason = KXRC_CALL_IN_PROGRESS;

  const MessageInserts inserts{.number = {call.rmid}};
  switch (call.reason) {
    case KXRC_NONE: call.frame.connection = connection; return true;
    case KXRC_CONNECTION_BROKEN: return call.refuse(XAER_RMFAIL, xaCallFailed, inserts);
    case KXRC_CALL_IN_PROGRESS: return call.refuse(XAER_PROTO, xaCallFailed, inserts);
    default: return call.refuse(XAER_RMERR, xaCallFailed, inserts);
  }
}

}  // namespace

bool XaCall::refuse(std::int32_t code, XaError error, MessageInserts inserts) {
  // The second number is always the error; the first stays as the caller filled it.
  inserts.number[1] = error;
  xtr_message(componentClient, verb.kind.function, error, xaMessage, inserts);
  return refuse(code);
}

bool enterXaVerb(XaCall& call) {
  if (!enterVerb(call.frame)) return false;
  beginWithoutConnection(call.frame);
  return true;
}

bool checkFlags(XaCall& call) {
  const auto flags = static_cast<std::uint32_t>(call.flags);
  // Tested before the mask, which would otherwise answer XAER_INVAL for this flag too.
  if (call.verb.knowsAsync && (flags & TMASYNC) != 0) return call.refuse(XAER_ASYNC);
  return (flags & ~call.verb.acceptedFlags) == 0 ||
         call.refuse(XAER_INVAL, xaWrongFlags, {.number = {call.flags}});
}

bool holdConnection(XaCall& call) {
  return hold(call, false);
}

bool holdConnectionToClose(XaCall& call) {
  return hold(call, true);
}

bool exchange(XaCall& call, VerbRequest request, const MessageInserts& inserts) {
  request.Rmid = call.rmid;
  request.XaFlags = call.flags;
  exchange(call.frame, request);
  if (call.frame.exchangeResult == 0 && call.reason == KXRC_CONNECTION_BROKEN) {  // the partner gave up
    call.result = XAER_RMFAIL;
  } else if (call.frame.exchangeResult == 0 && !call.frame.failed()) {
    // After a flow that succeeded, the reason field carries the queue manager's XA code.
    call.result = call.reason;
  } else {
    return call.refuse(call.verb.failure, xaCallFailed, inserts);
  }
  return true;
}

bool judgeExitsBefore(XaCall& call, bool failed, bool suppressed) {
  // An exit that suppresses the call answers for it. One that fails has done nothing of what XA_OK would say.
  if (failed && call.result == XA_OK)
    call.result = call.verb.failure == XAER_RMFAIL ? XAER_RMFAIL : XAER_RMERR;
  return !suppressed && call.result == XA_OK;
}

void traceCommonArguments(const XaCall& call) {
  traceNumber(call.frame, "Rmid:", call.rmid);
  traceNumber(call.frame, "Flags:", call.flags);
}

void traceResult(const XaCall& call) {
  traceText(call.frame, "Rmid          : Input  Parm");
  traceText(call.frame, "Flags         : Input  Parm");
  traceNumber(call.frame, "Return value:", call.result);
}

}  // namespace kx
