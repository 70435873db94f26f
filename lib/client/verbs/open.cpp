#include <tuple>

#include "lib/client/verbs/verb_exits.h"
#include "lib/client/verbs/verb_implementations.h"
#include "lib/client/verbs/verb_trace.h"
#include "platform/utilities/interface_structure_checks.h"

namespace kx {
namespace {

constexpr VerbKind openVerb{.function = 75, .history = 0x23};

struct OpenArguments {
  KXHCONN hconn;
  KXOD* od;
  LPOO* block;
  KXHOBJ* hobj;
  std::int32_t options;  // as the verb was called; what exits make of the block does not change them

  auto forExits() { return std::tuple(&hconn, &od, &block->Options, &hobj); }
  auto forHookBefore() { return std::tuple(&hconn, &od, block, &hobj); }
  auto forHookAfter(std::int32_t* policy) { return std::tuple(&hconn, &od, block, &hobj, policy); }
};

void open(VerbFrame& verb, OpenArguments& open) {
  if (!isAvailable(verb) || !exitsBefore(verb, zutCallApiExitsBeforeOpen, open.forExits()) ||
      !hookBefore(verb, messageProtectionHooks.skxxOpenBefore, open.forHookBefore()))
    return;
  constexpr std::int32_t bothWays = KXOO_READ_AHEAD | KXOO_NO_READ_AHEAD;
  if ((open.options & bothWays) == bothWays) return verb.fail(KXRC_OPTIONS_INVALID);
  if (open.hobj == nullptr) return verb.fail(KXRC_OBJECT_HANDLE_INVALID);

  VerbRequest request{.Type = requestOpen,
                      .ObjectHandle = open.hobj,
                      .Od = open.od,
                      .OpenOptions = open.options,
                      .OpenBlock = open.block};
  do exchange(verb, request);
  while (isReconnected(verb));
}

void traceStart(const VerbFrame& verb, const OpenArguments& open, const KXOD* od) {
  traceStart(verb, "KXOPEN");
  traceNumber(verb, "Hconn:", open.hconn);
  traceObject(verb, od, xihProcess.traceDetail);
  traceNumber(verb, "Options:", open.options);
  traceText(verb, "Hobj          : Output Parm");
  traceOutcomeToCome(verb);
}

void traceEnd(const VerbFrame& verb, const OpenArguments& open, const KXOD* od) {
  traceEnd(verb, "KXOPEN");
  traceText(verb, "Hconn         : Input  Parm");
  traceStructure(verb, "Objdesc", od);
  traceObjectResponses(verb, od);
  traceText(verb, "Options       : Input  Parm");
  traceStructure(verb, "Hobj", open.hobj);
  traceOutcome(verb);
  xtr_parms("KXI:KXOPEN HConn=%08X HObj=%08X rc=%08X ObjType=%08X ObjName=%.48s", open.hconn,
            open.hobj != nullptr ? *open.hobj : noValue, *verb.reason, od != nullptr ? od->ObjectType : -1,
            od != nullptr ? od->ObjectName : "(null)");
}

}  // namespace

void rreqKXOPEN(KXHCONN hconn, KXOD* od, LPOO* options, KXHOBJ* hobj, std::int32_t* compCode,
                std::int32_t* reason) {
  VerbFrame verb{openVerb, compCode, reason};
  if (!enterVerb(verb)) return;
  if (options == nullptr) return verb.fail(KXRC_OPTIONS_INVALID);
  OpenArguments arguments{hconn, od, options, hobj, options->Options};
  lockConnection(verb, hconn);
  const bool readable = checkDescriptor(verb, zstCheckODAddressability, od);
  noteStart(verb, arguments.options);
  if (readable) noteObjectName(verb, *od);
  if (traceIsOn()) traceStart(verb, arguments, readable ? od : nullptr);

  carryOut(verb, [&] { open(verb, arguments); });

  if (verb.connection != nullptr)
    hookAfter(verb, messageProtectionHooks.skxxOpenAfter,
              arguments.forHookAfter(&verb.connection->ProtectionPolicy));
  exitsAfter(verb, zutCallApiExitsAfterOpen, arguments.forExits());
  noteEnd(verb, arguments.hobj != nullptr ? *arguments.hobj : KXHOBJ_NONE);
  if (traceIsOn()) traceEnd(verb, arguments, readable ? arguments.od : nullptr);
}

}  // namespace kx
