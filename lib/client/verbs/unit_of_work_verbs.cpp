// Commit, back out and begin.
#include <tuple>

#include "lib/client/consume/consume.h"
#include "lib/client/verbs/unit_of_work.h"
#include "lib/client/verbs/verb_exits.h"
#include "lib/client/verbs/verb_implementations.h"
#include "lib/client/verbs/verb_trace.h"

namespace kx {
namespace {

// VerbFrame keeps a reference to its kind, so these have to outlive each call. The history code
// goes into the start entry and the end entry alike.
constexpr VerbKind commitVerb{.function = 80, .history = 0x09};
constexpr VerbKind backOutVerb{.function = 81, .history = 0x01};
constexpr VerbKind beginVerb{.function = 125, .history = 0x03};

void commit(VerbFrame& verb, KXHCONN& hconn) {
  if (!isAvailable(verb) || !exitsBefore(verb, zutCallApiExitsBeforeCmit, std::tuple(&hconn))) return;
  VerbRequest request{.Type = requestCommit};
  commitUnitOfWork(verb, request);
}

void backOut(VerbFrame& verb, KXHCONN& hconn) {
  if (!isAvailable(verb) || !exitsBefore(verb, zutCallApiExitsBeforeBack, std::tuple(&hconn))) return;
  // Read beforehand, because backOutUnitOfWork clears the flag once the unit of work has ended.
  const bool wasLost = (verb.connection->Flags & connUnitOfWorkLost) != 0;
  backOutUnitOfWork(verb);
  if (wasLost) {  // its consumers have been waiting for this
    // Local codes keep the outcome of the dispatch away from the answer of the back out.
    std::int32_t compCode, reason;
    rpqScheduleDispatch(verb.work, verb.connection, nullptr, 1, &compCode, &reason);
  }
}

// The exits run although the verb itself can only fail. If one of them suppresses the call, the
// codes that it left stand in place of the refusal below.
void begin(VerbFrame& verb, KXHCONN& hconn, KXBO*& options) {
  if (!isAvailable(verb) || !exitsBefore(verb, zutCallApiExitsBeforeBegin, std::tuple(&hconn, &options)))
    return;
  verb.fail(KXRC_NOT_ALLOWED_HERE);  // only applications beside their queue manager can do it
}

// Commit and back out differ in their work and their exits alone.
template <typename ExitsAfter>
void carryOutUnitOfWorkVerb(VerbFrame& verb, const char* name, KXHCONN hconn,
                            void (*work)(VerbFrame&, KXHCONN&), const ExitsAfter& exits) {
  // Without a thread there is nothing to lock with: lockConnection uses verb.thread and verb.work,
  // which enterVerb sets.
  if (!enterVerb(verb)) return;
  lockConnection(verb, hconn);
  noteStart(verb);
  if (traceIsOn()) {
    traceStart(verb, name);
    traceNumber(verb, "Hconn:", hconn);
    traceOutcomeToCome(verb);
  }

  // A failed lock skips the work, so commit and backOut may use verb.connection without a check
  // for null.
  carryOut(verb, [&] { work(verb, hconn); });

  exitsAfter(verb, exits, std::tuple(&hconn));
  // Comes after the exits, so that the history holds the codes as they left them.
  noteEnd(verb);
  if (traceIsOn()) {
    traceEnd(verb, name);
    traceText(verb, "Hconn         : Input  Parm");
    traceNumber(verb, "Hconn:", hconn);
    traceOutcome(verb);
    xtr_parms("KXI:%s HConn=%08X rc=%08X", name, hconn, *verb.reason);
  }
}

}  // namespace

void rreqKXCMIT(KXHCONN hconn, std::int32_t* compCode, std::int32_t* reason) {
  VerbFrame verb{commitVerb, compCode, reason};
  carryOutUnitOfWorkVerb(verb, "KXCMIT", hconn, commit, zutCallApiExitsAfterCmit);
}

void rreqKXBACK(KXHCONN hconn, std::int32_t* compCode, std::int32_t* reason) {
  VerbFrame verb{backOutVerb, compCode, reason};
  carryOutUnitOfWorkVerb(verb, "KXBACK", hconn, backOut, zutCallApiExitsAfterBack);
}

// Writes the steps of carryOutUnitOfWorkVerb out, because its exits and its trace take the options
// as well.
void rreqKXBEGIN(KXHCONN hconn, KXBO* options, std::int32_t* compCode, std::int32_t* reason) {
  VerbFrame verb{beginVerb, compCode, reason};
  if (!enterVerb(verb)) return;
  lockConnection(verb, hconn);
  noteStart(verb);
  if (traceIsOn()) {
    traceStart(verb, "KXBEGIN");
    traceNumber(verb, "Hconn:", hconn);
    traceStructure(verb, "BeginOpts", options);
    traceOutcomeToCome(verb);
  }

  carryOut(verb, [&] { begin(verb, hconn, options); });

  // The exits get the address of the local pointer. One that replaced the options before the verb
  // is thus followed by exits and an exit trace that see the replacement.
  exitsAfter(verb, zutCallApiExitsAfterBegin, std::tuple(&hconn, &options));
  noteEnd(verb);
  if (traceIsOn()) {
    traceEnd(verb, "KXBEGIN");
    traceText(verb, "Hconn         : Input  Parm");
    traceStructure(verb, "BeginOpts", options);
    traceOutcome(verb);
    xtr_parms("KXI:KXBEGIN HConn=%08X rc=%08X", hconn, *reason);
  }
}

}  // namespace kx
