// The first and the last call of every exit.
#include <algorithm>

#include "lib/client/exits/channel_exits.h"
#include "lib/client/exits/exit_answers.h"
#include "lib/client/exits/exit_entries.h"
#include "lib/client/exits/exit_life.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/channel_environment.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::int32_t negativeExitSpace = 0x20009185;

// ---- Initialisation ----

std::int32_t loadList(Work* work, ExitList* list) {
  for (rexEXIT& exit : list->Exits)
    if (const auto result = rexLoadExit(work, &exit); result != 0) return result;
  return 0;
}

std::int32_t loadSingle(Work* work, const KXCD& cd, const ExitKind& kind, rexEXIT* exit) {
  std::ranges::copy(cd.*kind.Name, exit->Name);
  std::ranges::copy(cd.*kind.UserData, exit->UserData);
  return rexLoadExit(work, exit);
}

std::int32_t loadExits(Work* work, const KXCD& cd, bool withSecurity) {
  ChannelExitArea* exits = work->pSess->Exits;
  for (ExitList* list : {&exits->Message, &exits->Send, &exits->Receive})
    if (const auto result = loadList(work, list); result != 0) return result;
  if (withSecurity)
    if (const auto result = loadSingle(work, cd, securityKind, &exits->Security.Exit); result != 0)
      return result;
  return isReceivingEnd(cd) ? loadSingle(work, cd, messageRetryKind, &exits->MessageRetry) : 0;
}

std::int32_t initialiseList(Work* work, const ExitKind& kind, ExitList* list) {
  ExitRun run(work, kind, KXXR_INITIALISE);
  std::int32_t result = 0;
  std::int32_t number = 0;
  for (rexEXIT& exit : list->Exits) {
    run.parameters.ExitNumber = ++number;
    result = rexCallExitInit(run, exit);
    if (result != 0) break;
  }
  endRun(run);
  list->Running =
      static_cast<std::uint32_t>(std::ranges::count(list->Exits, ExitState::running, &rexEXIT::State));
  return result;
}

std::int32_t initialiseSingle(Work* work, const ExitKind& kind, rexEXIT& exit) {
  ExitRun run(work, kind, KXXR_INITIALISE);
  const auto result = rexCallExitInit(run, exit);
  endRun(run);
  return result;
}

std::int32_t initialiseExits(Work* work) {
  RSES* session = work->pSess;
  ChannelExitArea* exits = session->Exits;
  if (const auto result = initialiseList(work, messageKind, &exits->Message); result != 0) return result;
  const auto sends = initialiseList(work, sendKind, &exits->Send);
  settleExitSpace(session);
  if (sends != 0) return sends;
  if (const auto result = initialiseList(work, receiveKind, &exits->Receive); result != 0) return result;
  if (const auto result = initialiseSingle(work, securityKind, exits->Security.Exit); result != 0)
    return result;
  return initialiseSingle(work, messageRetryKind, exits->MessageRetry);
}

// An exit can hold the session to an older protocol.
void lowerProtocolLevel(RSES* session, std::int32_t level) {
  if (level > 0 && level < session->ProtocolLevel) session->ProtocolLevel = static_cast<std::uint8_t>(level);
}

std::int32_t takeFirstAnswer(const ExitRun& run, rexEXIT& exit) {
  const std::int32_t space = run.parameters.ExitSpace;
  switch (run.parameters.ExitResponse) {
    case KXXA_CONTINUE:
      if (space < 0) return reportExitFailure(run, exit, negativeExitSpace, space);
      if (run.kind.Id == KXXT_SEND) exit.ExitSpace = space;
      return 0;
    case KXXA_SUPPRESS_EXIT: exit.State = ExitState::silent; return 0;
    case KXXA_END_CHANNEL:
    case KXXA_CLOSE: return reportClosedByExit(run, exit);
    default: return reportBadAnswer(run, exit);
  }
}

// ---- Termination ----

template <typename Visit>
void visitExits(RSES* session, std::int32_t which, Visit visit) {
  const auto visitList = [&](const ExitKind& kind, ExitList& list) {
    std::int32_t number = 0;
    for (rexEXIT& exit : list.Exits) visit(kind, exit, ++number);
  };
  if (session->Exits != nullptr) {
    visitList(messageKind, session->Exits->Message);
    visitList(sendKind, session->Exits->Send);
    visitList(receiveKind, session->Exits->Receive);
    visit(messageRetryKind, session->Exits->MessageRetry, 1);
  }
  if (which == terminateDataExits) return;
  if (SecurityExit* security = securityExitOf(session)) visit(securityKind, security->Exit, 1);
}

}  // namespace

std::int32_t rexInitChannelExits(ChannelDefinition* definition, Work* work, bool withSecurity) {
  if (work->pSess->Exits == nullptr) return 0;
  FunctionTrace trace(componentClient, exitsInitialise);
  if (const auto result = loadExits(work, definition->Cd, withSecurity); result != 0)
    return trace.result(result);
  return trace.result(initialiseExits(work));
}

std::int32_t rexCallExitInit(ExitRun& run, rexEXIT& exit) {
  if (exit.State != ExitState::loaded) return 0;
  exit.State = ExitState::running;
  McaIdentity identity;
  rexSaveMcaIdentity(run.definition, &identity);
  run.parameters.Feedback = 0;
  ExitData none;
  callExit(run, exit, &none);
  if (const auto result = rexCheckResponseFlags(run, exit); result != 0) return result;
  rexReconcileMcaIdentity(identity, &run.definition);
  if (const auto result = takeFirstAnswer(run, exit); result != 0) return result;
  lowerProtocolLevel(run.work->pSess, run.parameters.ProtocolLevel);
  return 0;
}

// All exits are told before the first library goes: several may lie in the same one, or call each other.
std::int32_t rexTermChannelExits(Work* work, std::int32_t which) {
  RSES* session = work->pSess;
  if (session->Exits == nullptr && securityExitOf(session) == nullptr) return 0;
  FunctionTrace trace(componentClient, exitsTerminate);
  rexUnlockExits(work);
  std::int32_t result = 0;
  visitExits(session, which, [&](const ExitKind& kind, rexEXIT& exit, std::int32_t number) {
    if (!awaitsLastCall(exit)) return;
    ExitRun run(work, kind, KXXR_TERMINATE);
    run.parameters.ExitNumber = number;
    result = rexCallExitTerm(run, exit);
  });
  if (cccIsEnvSet("ZVT_EXITLIB_STAY_LOADED"))
    xtr_parms("ZVT_EXITLIB_STAY_LOADED is set");
  else
    visitExits(session, which, [](const ExitKind&, rexEXIT& exit, std::int32_t) { unloadExit(&exit); });
  return trace.result(result);
}

std::int32_t rexCallExitTerm(ExitRun& run, rexEXIT& exit) {
  ExitData none;
  callExit(run, exit, &none);
  exit.State = ExitState::loaded;
  if (const auto result = rexCheckResponseFlags(run, exit); result != 0) return result;
  return run.parameters.ExitResponse == KXXA_CONTINUE ? 0 : reportBadAnswer(run, exit);
}

}  // namespace kx
