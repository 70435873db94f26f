// Subscribe and subscription request.
#include <tuple>

#include "lib/client/verbs/verb_exits.h"
#include "lib/client/verbs/verb_implementations.h"
#include "lib/client/verbs/verb_trace.h"
#include "platform/utilities/interface_structure_checks.h"

namespace kx {
namespace {

constexpr VerbKind subscribeVerb{.function = 554, .history = 0x25};
constexpr VerbKind subscriptionRequestVerb{.function = 744, .history = 0x27};

// One copy of the arguments serves the whole call. The exits and the hooks get the addresses of
// its members, so a pointer that they replace is the one that is sent and traced afterwards.
struct SubscribeArguments {
  KXHCONN hconn;
  KXSD* sd;
  KXHOBJ* hobj;
  KXHOBJ* hsub;

  auto addresses() { return std::tuple(&hconn, &sd, &hobj, &hsub); }
  // The hook after a subscribe takes one argument more than the one before it. This verb has
  // nothing for the third place, whereas the service request passes part of its output structure
  // there.
  auto forHookAfter() { return std::tuple(&hconn, &sd, static_cast<void*>(nullptr), &hobj, &hsub); }
};

struct SubscriptionRequestArguments {
  KXHCONN hconn;
  KXHOBJ hsub;
  std::int32_t action;
  KXSRO* sro;

  auto addresses() { return std::tuple(&hconn, &hsub, &action, &sro); }
};

// ---- Subscribe ----

// A reconnection to another queue manager would not find a durable subscription again.
bool survivesReconnection(const RKXC& connection, std::int32_t options) {
  // A subscription that is not durable passes, as does any on a connection that cannot reconnect.
  // A durable one on a connection that can must be tied to the same queue manager by
  // KXCNO_RECONNECT_Q_MGR, or subscribe refuses it.
  return (options & KXSO_DURABLE) == 0 || (connection.ReconnectStatus & reconnectPossible) == 0 ||
         (connection.ConnectOptions & KXCNO_RECONNECT_Q_MGR) != 0;
}

void subscribe(VerbFrame& verb, SubscribeArguments& subscribe) {
  // The exits come first and message protection second, and the checks below see what both have
  // left behind. If either of them stops the call, its codes stand and nothing is sent.
  if (!exitsBefore(verb, zutCallApiExitsBeforeSub, subscribe.addresses()) ||
      !hookBefore(verb, messageProtectionHooks.skxxSubBefore, subscribe.addresses()))
    return;
  if (subscribe.sd == nullptr) return verb.fail(KXRC_SUBSCRIPTION_DESCRIPTOR_INVALID);
  if (subscribe.hsub == nullptr) return verb.fail(KXRC_OBJECT_HANDLE_INVALID);
  constexpr std::int32_t bothWays = KXSO_READ_AHEAD | KXSO_NO_READ_AHEAD;
  // Either option alone is allowed, so the masked value is compared with both bits; a test for
  // anything other than zero would refuse each of them.
  if ((subscribe.sd->Options & bothWays) == bothWays) return verb.fail(KXRC_OPTIONS_INVALID);
  if (!survivesReconnection(*verb.connection, subscribe.sd->Options))
    return verb.fail(KXRC_NEEDS_SAME_QUEUE_MANAGER);
  // Asked after the arguments have been checked, so a wrong argument is found first.
  // requestPublication asks before its exits run.
  if (!isAvailable(verb)) return;

  VerbRequest request{.Type = requestSubscribe,
                      .ObjectHandle = subscribe.hobj,
                      .Sd = subscribe.sd,
                      .SubscriptionHandle = subscribe.hsub};
  exchangeNewerVerb(verb, request);
}

void traceDescriptor(const VerbFrame& verb, const KXSD* sd) {
  traceStructure(verb, sd != nullptr ? "Subdesc" : "SubDesc", sd);
  // The texts are found through offsets or pointers in the descriptor, so a null descriptor has to
  // stop here. They are traced only in detail.
  if (sd == nullptr || !xihProcess.traceDetail) return;
  traceString(verb, "ObjectString:", sd, sd->ObjectString);
  traceString(verb, "SubName:", sd, sd->SubName);
  traceString(verb, "SelectionString:", sd, sd->SelectionString);
}

// The descriptor is a parameter of its own because the caller passes null for one that cannot be
// read. The one in subscribe must not be used here.
void traceStart(const VerbFrame& verb, const SubscribeArguments& subscribe, const KXSD* sd) {
  traceStart(verb, "KXSUB");
  traceNumber(verb, "Hconn:", subscribe.hconn);
  traceDescriptor(verb, sd);
  traceStructure(verb, "Hobj", subscribe.hobj);
  traceText(verb, "Hsub          : Output Parm");
  traceOutcomeToCome(verb);
}

void traceEnd(const VerbFrame& verb, const SubscribeArguments& subscribe, const KXSD* sd) {
  traceEnd(verb, "KXSUB");
  traceText(verb, "Hconn         : Input  Parm");
  traceDescriptor(verb, sd);
  traceStructure(verb, "Hobj", subscribe.hobj);
  traceStructure(verb, "Hsub", subscribe.hsub);
  traceOutcome(verb);
}

// ---- Subscription request ----

void requestPublication(VerbFrame& verb, SubscriptionRequestArguments& arguments, KXSRO* defaults) {
  // An unavailable connection ends the request before the exits see it.
  if (!isAvailable(verb) || !exitsBefore(verb, zutCallApiExitsBeforeSubrq, arguments.addresses())) return;
  // The defaults go in after the exits, which therefore still see that the application gave no
  // options. From here on the trace and the exits after the verb see the defaults.
  if (arguments.sro == nullptr) arguments.sro = defaults;
  // The handle was passed by value, so the request points to the copy in arguments, including a
  // change by the exits.
  VerbRequest request{.Type = requestSubscriptionRequest,
                      .SubscriptionHandle = &arguments.hsub,
                      .Action = arguments.action,
                      .Sro = arguments.sro};
  exchangeNewerVerb(verb, request);
}

void traceActionAndOptions(const VerbFrame& verb, const SubscriptionRequestArguments& arguments) {
  // The known action is traced by name and any other value as a number.
  if (arguments.action == KXSR_ACTION_PUBLICATION)
    traceText(verb, "Action: KXSR_ACTION_PUBLICATION");
  else
    traceNumber(verb, "Action:", arguments.action);
  traceStructure(verb, "SubReqOpts", arguments.sro);
}

void traceStart(const VerbFrame& verb, const SubscriptionRequestArguments& arguments) {
  traceStart(verb, "KXSUBRQ");
  traceNumber(verb, "Hconn:", arguments.hconn);
  traceNumber(verb, "Hsub:", arguments.hsub);
  traceActionAndOptions(verb, arguments);
  traceOutcomeToCome(verb);
}

void traceEnd(const VerbFrame& verb, const SubscriptionRequestArguments& arguments) {
  traceEnd(verb, "KXSUBRQ");
  traceText(verb, "Hconn         : Input  Parm");
  traceNumber(verb, "Hconn:", arguments.hconn);
  traceText(verb, "Hsub          : Input  Parm");
  traceNumber(verb, "Hsub:", arguments.hsub);
  traceText(verb, "Action        : Input  Parm");
  traceActionAndOptions(verb, arguments);
  traceOutcome(verb);
}

}  // namespace

// ---- The verbs ----

void rreqKXSUB(KXHCONN hconn, void*, KXSD* sd, void*, KXHOBJ* hobj, KXHOBJ* hsub, std::int32_t* compCode,
               std::int32_t* reason) {
  VerbFrame verb{subscribeVerb, compCode, reason};
  if (!enterVerb(verb)) return;
  SubscribeArguments arguments{hconn, sd, hobj, hsub};
  lockConnection(verb, hconn);
  // Decides whether sd may be dereferenced. noteStart and both traces depend on it, and an
  // unreadable descriptor is noted with options of zero.
  const bool readable = checkDescriptor(verb, zstCheckSDAddressability, sd);
  noteStart(verb, readable ? sd->Options : 0, hobj != nullptr ? *hobj : KXHOBJ_NONE);
  if (traceIsOn()) traceStart(verb, arguments, readable ? sd : nullptr);

  carryOut(verb, [&] { subscribe(verb, arguments); });

  // The order is the reverse of that before the request: message protection finishes first, so the
  // exits see the result as it has left it.
  hookAfter(verb, messageProtectionHooks.skxxSubAfter, arguments.forHookAfter());
  exitsAfter(verb, zutCallApiExitsAfterSub, arguments.addresses());
  // Reads the handles through arguments and not through the parameters, since the exits may have
  // replaced the pointers.
  noteEnd(verb, arguments.hsub != nullptr ? *arguments.hsub : KXHOBJ_NONE,
          arguments.hobj != nullptr ? *arguments.hobj : KXHOBJ_NONE);
  if (traceIsOn()) traceEnd(verb, arguments, readable ? arguments.sd : nullptr);
}

void rreqKXSUBRQ(KXHCONN hconn, KXHOBJ hsub, void*, std::int32_t action, KXSRO* sro, std::int32_t* compCode,
                 std::int32_t* reason) {
  VerbFrame verb{subscriptionRequestVerb, compCode, reason};
  if (!enterVerb(verb)) return;
  SubscriptionRequestArguments arguments{hconn, hsub, action, sro};
  lockConnection(verb, hconn);
  noteStart(verb, hsub, action);
  if (traceIsOn()) traceStart(verb, arguments);

  // Lives out here and not in requestPublication, because arguments.sro may still point to it when
  // the exits after the verb and the trace at the end run.
  KXSRO defaults = KXSRO_DEFAULT;
  carryOut(verb, [&] { requestPublication(verb, arguments, &defaults); });

  exitsAfter(verb, zutCallApiExitsAfterSubrq, arguments.addresses());
  noteEnd(verb);
  if (traceIsOn()) traceEnd(verb, arguments);
}

}  // namespace kx
