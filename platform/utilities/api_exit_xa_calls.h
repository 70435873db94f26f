// The calls of API exits around the verbs of a transaction manager, made as those of api_exit_verb_calls.h
// are.
#pragma once

#include "platform/utilities/api_exit_verb_calls.h"

namespace kx {

// Each pair binds a function type to a verb bit. The type has to return nothing, take KXAXP* and
// KXAXC* first and end in the completion code and the reason, because ApiExitCalls matches the
// former and its run takes the last two arguments for the latter. The bit must not lie above
// KXAXV_XA_START, which sets the size of ApiExitFunctions and the mask that callerOf tests.
inline constexpr BeforeVerb<KXXaOpenExit, KXAXV_XA_OPEN> zutCallApiExitsBeforeXAOpen;
inline constexpr AfterVerb<KXXaOpenExit, KXAXV_XA_OPEN> zutCallApiExitsAfterXAOpen;
// Closing shares the function type of opening, so one function can serve both and tell them apart
// by Verb in its parameters.
inline constexpr BeforeVerb<KXXaOpenExit, KXAXV_XA_CLOSE> zutCallApiExitsBeforeXAClose;
inline constexpr AfterVerb<KXXaOpenExit, KXAXV_XA_CLOSE> zutCallApiExitsAfterXAClose;
// The verbs from start to forget share one type too. A wrong bit among them would still compile,
// but run the functions registered for another verb.
inline constexpr BeforeVerb<KXXaBranchExit, KXAXV_XA_START> zutCallApiExitsBeforeXAStart;
inline constexpr AfterVerb<KXXaBranchExit, KXAXV_XA_START> zutCallApiExitsAfterXAStart;
inline constexpr BeforeVerb<KXXaBranchExit, KXAXV_XA_END> zutCallApiExitsBeforeXAEnd;
inline constexpr AfterVerb<KXXaBranchExit, KXAXV_XA_END> zutCallApiExitsAfterXAEnd;
inline constexpr BeforeVerb<KXXaBranchExit, KXAXV_XA_PREPARE> zutCallApiExitsBeforeXAPrepare;
inline constexpr AfterVerb<KXXaBranchExit, KXAXV_XA_PREPARE> zutCallApiExitsAfterXAPrepare;
inline constexpr BeforeVerb<KXXaBranchExit, KXAXV_XA_COMMIT> zutCallApiExitsBeforeXACommit;
inline constexpr AfterVerb<KXXaBranchExit, KXAXV_XA_COMMIT> zutCallApiExitsAfterXACommit;
inline constexpr BeforeVerb<KXXaBranchExit, KXAXV_XA_ROLLBACK> zutCallApiExitsBeforeXARollback;
inline constexpr AfterVerb<KXXaBranchExit, KXAXV_XA_ROLLBACK> zutCallApiExitsAfterXARollback;
inline constexpr BeforeVerb<KXXaBranchExit, KXAXV_XA_FORGET> zutCallApiExitsBeforeXAForget;
inline constexpr AfterVerb<KXXaBranchExit, KXAXV_XA_FORGET> zutCallApiExitsAfterXAForget;
inline constexpr BeforeVerb<KXXaRecoverExit, KXAXV_XA_RECOVER> zutCallApiExitsBeforeXARecover;
inline constexpr AfterVerb<KXXaRecoverExit, KXAXV_XA_RECOVER> zutCallApiExitsAfterXARecover;
inline constexpr BeforeVerb<KXXaCompleteExit, KXAXV_XA_COMPLETE> zutCallApiExitsBeforeXAComplete;
inline constexpr AfterVerb<KXXaCompleteExit, KXAXV_XA_COMPLETE> zutCallApiExitsAfterXAComplete;

}  // namespace kx
