#include "lib/client/exits/auto_definition_exit.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/exits/channel_exits.h"
#include "lib/client/exits/exit_answers.h"
#include "lib/client/exits/exit_entries.h"
#include "lib/client/exits/exit_life.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/session_results.h"
#include "platform/channel/channel_environment.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::int32_t definitionRefused = 0x20009403;
constexpr std::int32_t refusedWithoutReason = 277;

bool hasFirstAndLastCall() {
  static const bool has = !cccIsEnvSet("KXNOCHADINIT");
  return has;
}

std::int32_t reportRefusal(const ExitRun& run, const rexEXIT& exit) {
  const std::int32_t feedback = run.parameters.Feedback;
  return rrxError2(&run.work->Error, definitionRefused,
                   {.number = {feedback != 0 ? feedback : refusedWithoutReason},
                    .text = {channelNameOf(run.work->pSess), nameOf(exit)}});
}

// What no exit can change.
void restoreIdentity(const KXCD& before, KXCD* cd) {
  std::ranges::copy(before.ChannelName, cd->ChannelName);
  cd->Version = before.Version;
  cd->ChannelType = before.ChannelType;
  cd->StrucLength = before.StrucLength;
}

std::int32_t takeDefinition(ExitRun& run, const rexEXIT& exit) {
  Work* work = run.work;
  RSES* session = work->pSess;
  ChannelDefinition* definition = session->Definition;
  restoreIdentity(definition->Cd, &run.definition.Cd);
  std::unique_ptr<ChannelDefinition> changed;
  const bool usable = copyChannelDefinition(work, run.definition.Cd, &changed) == 0;
  freeExitArea(session);
  if (!usable) return reportExitFailure(run, exit);
  changed->Reserved = definition->Reserved;
  changed->ExtensionFlags = definition->ExtensionFlags;
  changed->ExtensionName = definition->ExtensionName;
  changed->Clusters = definition->Clusters;
  changed->AlterationTime = definition->AlterationTime;
  *definition = std::move(*changed);
  return rexBuildExitLists(definition, work);
}

}  // namespace

std::int32_t rexInitAutoDefExit(Work* work, std::string_view name, rexEXIT* exit) {
  *exit = {};
  setField(exit->Name, name);
  if (const auto result = rexLoadExit(work, exit); result != 0 || exit->State != ExitState::loaded)
    return result;
  if (!hasFirstAndLastCall()) {
    exit->State = ExitState::running;
    return 0;
  }
  ExitRun run(work, autoDefinitionKind, KXXR_INITIALISE);
  const auto result = rexCallExitInit(run, *exit);
  if (result != 0) unloadExit(exit);
  std::ranges::copy(run.parameters.ExitData, exit->UserData);
  return result;
}

std::int32_t rexCallAutoDefExit(Work* work, rexEXIT* exit) {
  if (exit->State != ExitState::running) return 0;
  FunctionTrace trace(componentClient, exitsAutoDefinition);
  if (const auto result = rexBuildExitLists(work->pSess->Definition, work); result != 0)
    return trace.result(result);
  ExitRun run(work, autoDefinitionKind, KXXR_AUTO_DEFINITION);
  McaIdentity identity;
  rexSaveMcaIdentity(run.definition, &identity);
  ExitData none;
  callExit(run, *exit, &none);
  std::ranges::copy(run.parameters.ExitData, exit->UserData);
  if (run.parameters.ExitResponse != KXXA_CONTINUE) return trace.result(reportRefusal(run, *exit));
  rexReconcileMcaIdentity(identity, &run.definition);
  return trace.result(takeDefinition(run, *exit));
}

void rexTermAutoDefExit(Work* work, rexEXIT* exit) {
  if (awaitsLastCall(*exit) && hasFirstAndLastCall()) {
    ExitRun run(work, autoDefinitionKind, KXXR_TERMINATE);
    rexCallExitTerm(run, *exit);
  }
  unloadExit(exit);
}

}  // namespace kx
