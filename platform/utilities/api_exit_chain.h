// The exits behind an ApiExitBlock, and the call of one of their functions.
#pragma once

#include <kxclient/kxi_exits.h>

#include <array>
#include <bit>
#include <cstdint>
#include <functional>
#include <vector>

#include "platform/channel/configuration_block.h"
#include "platform/common/host_services.h"
#include "platform/utilities/api_exit_block.h"

namespace kx {

constexpr std::uint32_t allApiExitVerbs = 2 * KXAXV_XA_START - 1;

// What an exit registered before or after the verbs, by the position of the verb's bit.
using ApiExitFunctions = std::array<KXEntryPoint, std::popcount(allApiExitVerbs)>;

struct LoadedApiExit {
  ApiExitDefinition Definition;
  LibraryHandle Library;
  KXApiExit MainFunction = nullptr;
  void* UserArea = nullptr;
  bool CalledNoMore = false;
  ApiExitFunctions Before{};
  ApiExitFunctions After{};

  KXEntryPoint& function(std::int32_t phase, std::int32_t verb) {
    return (phase == KXAXPH_BEFORE ? Before : After)[std::countr_zero(static_cast<std::uint32_t>(verb))];
  }
};

struct ApiExitChain {
  // The connection's own; every call gets copies, since hooks of the same connection write into these.
  const KXAXP* Parameters;
  const KXAXC* Context;
  std::vector<LoadedApiExit> Exits;  // in the order in which they run before a verb
};

// The exit whose function runs on a thread: KXXEP and KXZEP mean it without naming it.
struct RunningApiExit {
  ApiExitBlock* Block;
  LoadedApiExit* Exit;
  std::int32_t Phase;
};

extern thread_local const RunningApiExit* runningApiExit;

using InvokeApiExit = std::function<void(KXAXP* parameters, KXAXC* context)>;

// Calls a function of an exit with the gate up and gives back its response, one of KXAXR_. A failed exit
// leaves completion code 2 and a reason.
std::int32_t callApiExit(const RunningApiExit& exit, std::int32_t verb, const InvokeApiExit& invoke,
                         std::int32_t* compCode, std::int32_t* reason);

// Brings what the verbs test up to date.
void updateApiExitBlock(ApiExitBlock* exits);

}  // namespace kx
