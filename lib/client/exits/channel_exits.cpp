#include "lib/client/exits/channel_exits.h"

#include <string_view>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/session/channel_status.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/text.h"

namespace kx {
namespace {

// The first exit that the definition names; empty when it names none.
std::string_view namedExit(const ChannelDefinition& definition) {
  if (const auto security = fieldText(definition.Cd.SecurityExit); !security.empty()) return security;
  for (const auto* exits : {&definition.Exits.Message, &definition.Exits.Send, &definition.Exits.Receive})
    if (!exits->empty()) return exits->front().Name;
  return {};
}

}  // namespace

std::int32_t rexBuildExitLists(const ChannelDefinition*, Work*) {
  return 0;
}

// This client loads no channel exits. A channel that needs one is refused here, so a session never has any
// and the calls below find nothing to run.
std::int32_t rexInitChannelExits(ChannelDefinition* definition, Work* work, bool) {
  const auto name = namedExit(*definition);
  if (name.empty()) return 0;
  return rrxError2(&work->Error, exitNotLoaded,
                   {.number = {rcNotOffered}, .text = {channelNameOf(work->pSess), name, "64"}});
}

std::int32_t rexTermChannelExits(Work*, std::int32_t) {
  return 0;
}

void rexResetExitEntries(Work*) {}

void rexShareSecurityExit(RSES*, const RSES*) {}

bool rexHasSecurityExit(const RSES*) {
  return false;
}

std::int32_t rexCallSecParmsExit(Work*, KXCXP*, KXCSP*) {
  return 0;
}

std::int32_t rexCallSendExit(Work*, std::uint32_t, std::uint32_t*, char**) {
  return 0;
}

std::int32_t rexCallReceiveExit(Work*, std::uint32_t, std::uint32_t*, char**) {
  return 0;
}

void rexUnlockExits(Work*) {}

}  // namespace kx
