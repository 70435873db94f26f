// What every XA verb does around its own work. It stands in the frame of the other verbs, but answers with an
// XA code alone, and finds its connection by the number of the resource manager.
#pragma once

#include <kxclient/kxi_xa.h>

#include <cstdint>
#include <tuple>

#include "lib/client/verbs/verb_exits.h"
#include "lib/xa/xa_functions.h"
#include "platform/utilities/api_exit_xa_calls.h"

namespace kx {

struct XaVerb {
  VerbKind kind;
  const char* name;
  SegmentType request;
  std::uint32_t acceptedFlags = TMNOFLAGS;
  bool knowsAsync = true;  // and so refuses it by name
  // The answer when nobody knows whether the queue manager has acted. From a commit or a rollback, XAER_RMERR
  // would say that the branch is rolled back.
  std::int32_t failure = XAER_RMERR;
};

struct XaCall {
  const XaVerb& verb;
  std::int32_t rmid;
  std::int32_t flags;

  std::int32_t result = XA_OK;
  std::int32_t compCode = KXCC_OK;
  std::int32_t reason = KXRC_NONE;
  VerbFrame frame{verb.kind, &compCode, &reason};

  ~XaCall() { reason = result; }  // which the frame's last trace line shows

  // Each step answers whether the verb goes on.
  bool refuse(std::int32_t code) {
    result = code;
    return false;
  }
  // With a message in the trace.
  bool refuse(std::int32_t code, XaError error, MessageInserts inserts);
};

// False: the verb answers XAER_RMERR at once.
bool enterXaVerb(XaCall& call);
bool checkFlags(XaCall& call);

// The connection that is open for the resource manager on this thread; the frame holds it from here on.
bool holdConnection(XaCall& call);
// The same, also when it is broken. False when it is not there, or in use.
bool holdConnectionToClose(XaCall& call);

// Runs the verb's own work. An exception ends in it, as a failure of the verb.
template <typename Step>
void carryOut(XaCall& call, const Step& step) {
  bool isDone = false;
  catchExceptions(call.frame, [&] {
    step();
    isDone = true;
  });
  if (!isDone) call.result = call.verb.failure;
}

// Sends the request with the call's number and flags, and takes the queue manager's answer as the result.
// False when there was none; `inserts` then go into the message.
bool exchange(XaCall& call, VerbRequest request, const MessageInserts& inserts);

// ---- API exits: they get the addresses of the verb's own arguments between those that all have ----

// Whether the flow is still to be sent after they have run.
bool judgeExitsBefore(XaCall& call, bool failed, bool suppressed);

template <typename Exits, typename... Addresses>
bool exitsBefore(XaCall& call, const Exits& exits, Addresses... addresses) {
  if (!areExitsDue(*call.frame.connection, Exits::verbBit)) return true;
  call.frame.exitsRan = true;
  call.frame.succeed();
  KXHCONN hconn = call.frame.connection->Hconn;
  std::int32_t suppress = 0;
  const auto failure = callExits(
      call.frame, exits, std::tuple(&hconn, addresses..., &call.rmid, &call.flags, &call.result), &suppress);
  return judgeExitsBefore(call, failure != 0, suppress != 0);
}

template <typename Exits, typename... Addresses>
void exitsAfter(XaCall& call, const Exits& exits, Addresses... addresses) {
  if (call.frame.connection == nullptr) return;
  KXHCONN hconn = call.frame.connection->Hconn;
  exitsAfter(call.frame, exits, std::tuple(&hconn, addresses..., &call.rmid, &call.flags, &call.result));
}

// ---- Trace: the verb's own arguments stand between the start and these ----

void traceCommonArguments(const XaCall& call);
void traceResult(const XaCall& call);

}  // namespace kx
