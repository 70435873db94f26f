/*
 * Takes the exits of a connection from their definitions to registered functions and back.
 * zutLoadApiExits sorts the definitions, loads each library and calls its main function with
 * KXAXPH_START; during that call the exit registers its functions through zfpKXXEP, which finds it
 * by runningApiExit. zutUnloadApiExits calls the main functions with KXAXPH_END in reverse order
 * and empties the block. A load that fails half way uses the same unload to end the exits already
 * started.
 */
#include "platform/utilities/api_exit_loading.h"

#include <algorithm>
#include <cstring>
#include <ranges>
#include <string>

#include "platform/common/message_catalogue.h"
#include "platform/utilities/api_exit_chain.h"

namespace kx {
namespace {

constexpr ResultCode exitNotLoaded = resultCode(0x20009535);

template <std::size_t size>
std::string textOf(const char (&field)[size]) {
  // A field that is filled to its last character has no NUL, so its size bounds the search.
  return {field, strnlen(field, size)};
}

// The function that the configuration names runs when the connection starts and when it ends.
std::int32_t callMainFunction(ApiExitBlock* exits, LoadedApiExit* exit, std::int32_t phase,
                              std::int32_t* compCode, std::int32_t* reason) {
  const auto invoke = [&](KXAXP* parameters, KXAXC* context) {
    exit->MainFunction(parameters, context, compCode, reason);
  };
  // The main function belongs to no verb, hence the 0. CalledNoMore is not tested on this path, so
  // an exit that asked to be called no more still gets its end.
  return callApiExit({exits, exit, phase}, 0, invoke, compCode, reason);
}

ResultCode loadMainFunction(LoadedApiExit* exit) {
  const std::string module = textOf(exit->Definition.Module);
  const std::string function = textOf(exit->Definition.Function);
  if (const ResultCode code = xcsLoadFunction(module.c_str(), {}, nullptr, &exit->Library, 0)) return code;

  void* address = nullptr;
  const ResultCode code = xcsQueryProcAddr(exit->Library, function.c_str(), &address);
  // startExit does not unload after a failure in here, so a library without the function has to go
  // now.
  if (code != rcOk) xcsUnloadFunction(exit->Library);
  exit->MainFunction = reinterpret_cast<KXApiExit>(address);
  return code;
}

// False when the exit cannot be used; then it is not loaded any more.
bool startExit(ApiExitBlock* exits, LoadedApiExit* exit, std::int32_t* compCode, std::int32_t* reason) {
  if (const ResultCode code = loadMainFunction(exit)) {
    const std::string name = textOf(exit->Definition.Module) + "(" + textOf(exit->Definition.Function) + ")";
    writeErrorLog(exitNotLoaded, {.number = {code}, .text = {{}, name, "64"}},
                  {"api_exit_loading", __LINE__});
    *compCode = KXCC_FAILED;
    *reason = KXRC_UNEXPECTED_ERROR;
    return false;
  }
  if (callMainFunction(exits, exit, KXAXPH_START, compCode, reason) == KXAXR_FAILED) {
    xcsUnloadFunction(exit->Library);
    return false;
  }
  return true;
}

// Null, with completion code 2, unless the exit whose function runs may register or remove functions now.
const RunningApiExit* callerOf(std::int32_t phase, std::int32_t verb, std::int32_t* compCode,
                               std::int32_t* reason) {
  const auto verbs = static_cast<std::uint32_t>(verb);
  // Exactly one known bit is needed, because function() turns the verb into an index by the
  // position of its bit: 0x4 gives 2, while 0x6 has two bits and is refused with
  // KXRC_OPTIONS_INVALID.
  const bool known = std::has_single_bit(verbs) && (verbs & allApiExitVerbs) != 0 &&
                     (phase == KXAXPH_BEFORE || (phase == KXAXPH_AFTER && verb != KXAXV_GET_DATA_CONVERSION));
  *compCode = runningApiExit && known ? KXCC_OK : KXCC_FAILED;
  *reason = !runningApiExit ? KXRC_NOT_ALLOWED_HERE : known ? KXRC_NONE : KXRC_OPTIONS_INVALID;
  return *compCode == KXCC_OK ? runningApiExit : nullptr;
}

}  // namespace

std::int32_t zutLoadApiExits(ApiExitBlock* exits, const KXAXP* parameters, const KXAXC* context,
                             const ApiExitDefinitions* definitions, std::int32_t* compCode,
                             std::int32_t* reason) {
  // An exit that connects while it starts would start itself for ever.
  if (!definitions || runningApiExit) return 0;

  std::vector<ApiExitDefinition> sorted(definitions->Entries, definitions->Entries + definitions->Count);
  // Exits with the same sequence number keep the order of the configuration.
  std::ranges::stable_sort(sorted, {}, &ApiExitDefinition::Sequence);
  exits->Chain = new ApiExitChain{parameters, context, {}};
  exits->Chain->Exits.reserve(sorted.size());  // exits are known by their address from now on
  for (const ApiExitDefinition& definition : sorted) {
    // The exit joins the chain before its start, since updateApiExitBlock reads the chain as soon
    // as the exit registers a function.
    LoadedApiExit& exit = exits->Chain->Exits.emplace_back();
    exit.Definition = definition;
    if (!startExit(exits, &exit, compCode, reason)) {
      // The failed exit is unloaded already. If it stayed in the chain, the unload would call its
      // end and unload it a second time.
      exits->Chain->Exits.pop_back();
      zutUnloadApiExits(exits);
      return *reason;
    }
  }
  updateApiExitBlock(exits);
  return 0;
}

void zutUnloadApiExits(ApiExitBlock* exits) {
  if (!exits->Chain) return;
  for (LoadedApiExit& exit : std::views::reverse(exits->Chain->Exits)) {
    std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
    callMainFunction(exits, &exit, KXAXPH_END, &compCode, &reason);
    xcsUnloadFunction(exit.Library);
  }
  exits->Chain->Exits.clear();
  // With the list empty this sets Count and Registered to 0. It has to come before the delete, as
  // it reads the chain.
  updateApiExitBlock(exits);
  delete exits->Chain;
  exits->Chain = nullptr;
}

void zfpKXXEP(const KXIEP*, std::int32_t phase, std::int32_t verb, KXEntryPoint function, void*,
              std::int32_t* compCode, std::int32_t* reason) {
  const RunningApiExit* caller = callerOf(phase, verb, compCode, reason);
  if (!caller) return;
  if (caller->Phase != KXAXPH_START) {
    *compCode = KXCC_FAILED;
    *reason = KXRC_NOT_ALLOWED_HERE;
    return;
  }
  // A second registration for the same phase and verb replaces the first.
  caller->Exit->function(phase, verb) = function;
  updateApiExitBlock(caller->Block);
}

void zfpKXZEP(const KXIEP*, std::int32_t phase, std::int32_t verb, std::int32_t* compCode,
              std::int32_t* reason) {
  const RunningApiExit* caller = callerOf(phase, verb, compCode, reason);
  if (!caller) return;
  caller->Exit->function(phase, verb) = nullptr;
  updateApiExitBlock(caller->Block);
}

}  // namespace kx
