// Registration and control of callbacks.
#include <tuple>

#include "lib/client/consume/consume.h"
#include "lib/client/verbs/verb_exits.h"
#include "lib/client/verbs/verb_implementations.h"
#include "lib/client/verbs/verb_trace.h"

namespace kx {
namespace {

constexpr VerbKind callbackVerb{.function = 571, .history = 0x29, .byPolicy = true};
constexpr VerbKind controlVerb{.function = 572, .history = 0x2B};

struct CallbackArguments {
  KXHCONN hconn;
  std::int32_t operation;
  KXCBD* cbd;
  const std::int32_t* extension;
  KXHOBJ hobj;
  KXMD* md;
  KXGMO* gmo;

  auto forExits() { return std::tuple(&hconn, &operation, &hobj, &cbd, &md, &gmo); }
  auto forHooks() { return std::tuple(&hconn, &operation, &cbd, &hobj, &md, &gmo); }
};

struct ControlArguments {
  KXHCONN hconn;
  std::int32_t operation;
  KXCTLO* ctlo;

  auto addresses() { return std::tuple(&hconn, &operation, &ctlo); }
};

// ---- The work ----

void registerCallback(VerbFrame& verb, CallbackArguments& callback) {
  if (!isAvailable(verb) || !exitsBefore(verb, zutCallApiExitsBeforeCb, callback.forExits())) return;
  // What the hook answers does not matter: there is no message yet to protect.
  if (areHooksDue(verb)) runHook(verb, messageProtectionHooks.skxxCbBefore, callback.forHooks());
  do {
    verb.succeed();
    rpqKXCB(verb.work, verb.connection, callback.operation, callback.cbd, callback.extension, callback.hobj,
            callback.md, callback.gmo, verb.compCode, verb.reason);
  } while (isReconnected(verb));
}

void control(VerbFrame& verb, ControlArguments& control) {
  if (!isAvailable(verb) || !exitsBefore(verb, zutCallApiExitsBeforeCtl, control.addresses())) return;
  do {
    verb.succeed();
    rpqKXCTL(verb.work, verb.connection, &verb.token, control.operation, control.ctlo, verb.compCode,
             verb.reason);
  } while (isStillHeld(verb) && isReconnected(verb));
}

// ---- Trace ----

void traceOperation(const VerbFrame& verb, std::int32_t operation) {
  constexpr struct {
    std::int32_t bit;
    const char* title;
  } operations[] = {
      {KXOP_START, "Operation (START):"},
      {KXOP_START_WAIT, "Operation (START_WAIT):"},
      {KXOP_STOP, "Operation (STOP):"},
      {KXOP_REGISTER, "Operation (REGISTER):"},
      {KXOP_DEREGISTER, "Operation (DEREGISTER):"},
      {KXOP_SUSPEND, "Operation (SUSPEND):"},
      {KXOP_RESUME, "Operation (RESUME):"},
  };
  bool isKnown = false;
  for (const auto& [bit, title] : operations) {
    if ((operation & bit) == 0) continue;
    traceText(verb, title);
    isKnown = true;
  }
  if (!isKnown) traceText(verb, "Operation:");
  xtr_data_api(componentClient, verb.kind.function, &operation, sizeof operation);
}

void traceStructures(const VerbFrame& verb, const CallbackArguments& callback) {
  traceStructure(verb, "CallbackDesc", callback.cbd);
  traceStructure(verb, "Msgdesc", callback.md);
  traceStructure(verb, "Getmsgopts", callback.gmo);
}

void traceStart(const VerbFrame& verb, const CallbackArguments& callback) {
  traceStart(verb, "KXCB");
  traceNumber(verb, "Hconn:", callback.hconn);
  traceOperation(verb, callback.operation);
  traceNumber(verb, "Hobj:", callback.hobj);
  traceStructures(verb, callback);
  traceOutcomeToCome(verb);
}

void traceEnd(const VerbFrame& verb, const CallbackArguments& callback) {
  traceEnd(verb, "KXCB");
  traceText(verb, "Hconn         : Input  Parm");
  traceText(verb, "Operation     : Input  Parm");
  traceText(verb, "Hobj          : Input  Parm");
  traceStructures(verb, callback);
  traceOutcome(verb);
}

void traceStart(const VerbFrame& verb, const ControlArguments& control) {
  traceStart(verb, "KXCTL");
  traceNumber(verb, "Hconn:", control.hconn);
  traceOperation(verb, control.operation);
  traceStructure(verb, "CtlOpts", control.ctlo);
  traceOutcomeToCome(verb);
}

void traceEnd(const VerbFrame& verb, const ControlArguments& control) {
  traceEnd(verb, "KXCTL");
  traceText(verb, "Hconn         : Input  Parm");
  traceText(verb, "Operation     : Input  Parm");
  traceStructure(verb, "CtlOpts", control.ctlo);
  traceOutcome(verb);
}

}  // namespace

// ---- The verbs ----

void rreqKXCB(KXHCONN hconn, std::int32_t operation, KXCBD* cbd, const std::int32_t* extension, KXHOBJ hobj,
              KXMD* md, KXGMO* gmo, std::int32_t* compCode, std::int32_t* reason) {
  VerbFrame verb{callbackVerb, compCode, reason};
  if (!enterVerb(verb)) return;
  const NestedVerbScope nested(verb);
  CallbackArguments arguments{hconn, operation, cbd, extension, hobj, md, gmo};
  lockConnection(verb, hconn);
  noteStart(verb, operation, extension != nullptr ? extension[2] : 0, hobj);
  if (traceIsOn()) traceStart(verb, arguments);

  carryOut(verb, [&] { registerCallback(verb, arguments); });

  hookAfter(verb, messageProtectionHooks.skxxCbAfter, arguments.forHooks());
  exitsAfter(verb, zutCallApiExitsAfterCb, arguments.forExits());
  noteEnd(verb);
  if (traceIsOn()) traceEnd(verb, arguments);
}

void rreqKXCTL(KXHCONN hconn, std::int32_t operation, KXCTLO* ctlo, std::int32_t* compCode,
               std::int32_t* reason) {
  VerbFrame verb{controlVerb, compCode, reason};
  if (!enterVerb(verb)) return;
  const NestedVerbScope nested(verb);
  ControlArguments arguments{hconn, operation, ctlo};
  lockConnection(verb, hconn, lockEstablished | lockWhileConsuming);
  noteStart(verb);
  if (traceIsOn()) traceStart(verb, arguments);

  carryOut(verb, [&] { control(verb, arguments); });

  exitsAfter(verb, zutCallApiExitsAfterCtl, arguments.addresses());
  noteEnd(verb);
  if (traceIsOn()) traceEnd(verb, arguments);
}

}  // namespace kx
