#include <tuple>

#include "lib/client/connection/connection_activity.h"
#include "lib/client/multicast/multicast.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/records/object_handles.h"
#include "lib/client/verbs/verb_exits.h"
#include "lib/client/verbs/verb_implementations.h"
#include "lib/client/verbs/verb_trace.h"

namespace kx {
namespace {

constexpr VerbKind closeVerb{.function = 76, .history = 0x05};

struct CloseArguments {
  KXHCONN hconn;
  KXHOBJ* hobj;
  std::int32_t options;
  bool isGone = false;  // a multicast handle may go although its close fails

  auto addresses() { return std::tuple(&hconn, &hobj, &options); }
};

// The queue manager has closed the object. Its record goes, unless a subscription still needs it.
void removeHandle(VerbFrame& verb, RMOH* object, std::int32_t options) {
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  object->CloseOptions = options;
  rccDeleteObjectHandle(verb.connection, object, &compCode, &reason);
  if (compCode == KXCC_FAILED) return verb.answer(compCode, reason);
  if ((object->Flags & objectLogicallyDeleted) == 0) freeObjectHandle(object);
}

void closeWithQueue(VerbFrame& verb, RMOH* object, std::int32_t options) {
  if (isMulticast(*object)) rmcClose(verb.work, verb.connection, object, verb.compCode, verb.reason);
  rpqClose(verb.work, object, options, verb.compCode, verb.reason);
}

void closeOnce(VerbFrame& verb, CloseArguments& close) {
  RMOH* object = rccFindObjectHandle(verb.work, verb.connection, close.hobj, verb.compCode, verb.reason);
  if (object == nullptr) return;
  if (isMulticast(*object) && !barVisits(verb.work, verb.connection)) return verb.fail(KXRC_CALL_IN_PROGRESS);
  if (object->Proxy != nullptr) return closeWithQueue(verb, object, close.options);

  VerbRequest request{.Type = requestClose, .ObjectHandle = close.hobj, .CloseOptions = close.options};
  exchange(verb, request);
  close.isGone = request.IsClosed && isMulticast(*object);
  if (close.isGone || !verb.failed()) removeHandle(verb, object, close.options);
}

void close(VerbFrame& verb, CloseArguments& close) {
  if (!isAvailable(verb) || !exitsBefore(verb, zutCallApiExitsBeforeClose, close.addresses())) return;
  if (areHooksDue(verb)) runHook(verb, messageProtectionHooks.skxxCloseBefore, close.addresses());

  closeOnce(verb, close);
  if (close.isGone || !isReconnected(verb)) return;
  do closeOnce(verb, close);
  while (!close.isGone && isReconnected(verb));
  // A queue manager that lost the connection may have lost the handle with it.
  if (*verb.reason == KXRC_OBJECT_HANDLE_INVALID) verb.succeed();
}

void traceStart(const VerbFrame& verb, const CloseArguments& close) {
  traceStart(verb, "KXCLOSE");
  traceNumber(verb, "Hconn:", close.hconn);
  traceStructure(verb, "Hobj", close.hobj);
  traceNumber(verb, "Options:", close.options);
  traceOutcomeToCome(verb);
  xtr_parms("KXI:KXCLOSE HConn=%08X HObj=%08X", close.hconn, close.hobj != nullptr ? *close.hobj : noValue);
}

void traceEnd(const VerbFrame& verb, const CloseArguments& close) {
  traceEnd(verb, "KXCLOSE");
  traceText(verb, "Hconn         : Input  Parm");
  traceStructure(verb, "Hobj", close.hobj);
  traceText(verb, "Options       : Input  Parm");
  traceOutcome(verb);
}

}  // namespace

void rreqKXCLOSE(KXHCONN hconn, KXHOBJ* hobj, std::int32_t options, std::int32_t* compCode,
                 std::int32_t* reason) {
  VerbFrame verb{closeVerb, compCode, reason};
  if (!enterVerb(verb)) return;
  CloseArguments arguments{hconn, hobj, options};
  lockConnection(verb, hconn);
  noteStart(verb, hobj != nullptr ? *hobj : KXHOBJ_NONE, options);
  if (traceIsOn()) traceStart(verb, arguments);

  carryOut(verb, [&] { close(verb, arguments); });

  hookAfter(verb, messageProtectionHooks.skxxCloseAfter, arguments.addresses());
  exitsAfter(verb, zutCallApiExitsAfterClose, arguments.addresses());
  const bool isClosed = verb.failed() ? arguments.isGone : *reason != KXRC_MESSAGES_STILL_QUEUED;
  if (isClosed && arguments.hobj != nullptr) *arguments.hobj = KXHOBJ_NONE;
  noteEnd(verb);
  if (traceIsOn()) traceEnd(verb, arguments);
}

}  // namespace kx
