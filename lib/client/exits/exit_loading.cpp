#include <string>

#include "lib/client/exits/channel_exits.h"
#include "lib/client/exits/exit_call.h"
#include "lib/client/exits/exit_entries.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

// "library(function)". Without a function the loader says what it thinks of that.
struct ExitName {
  std::string library;
  std::string function;
};

ExitName split(std::string_view name) {
  const auto open = name.rfind('(');
  if (open == std::string_view::npos) return {std::string(name.substr(0, name.find(' '))), {}};
  const auto function = name.substr(open + 1);
  return {std::string(name.substr(0, open)), std::string(function.substr(0, function.find(')')))};
}

ResultCode load(const ExitName& name, rexEXIT* exit) {
  if (const auto code = xcsLoadFunction(name.library.c_str(), {}, nullptr, &exit->Library, 0)) return code;
  void* address = nullptr;
  const auto code = xcsQueryProcAddr(exit->Library, name.function.c_str(), &address);
  if (code != rcOk) unloadExit(exit);
  exit->EntryPoint = reinterpret_cast<KXEntryPoint>(address);
  return code;
}

}  // namespace

std::int32_t rexLoadExit(Work* work, rexEXIT* exit) {
  exit->State = ExitState::notLoaded;
  const auto name = nameOf(*exit);
  if (!isExitName(name)) return 0;
  FunctionTrace trace(componentClient, exitsLoad);
  xtr_FNC_data(componentClient, exitsLoad, "DLLName", exit->Name, sizeof exit->Name);
  if (const auto code = load(split(name), exit)) {
    if (work->pSess->StatusEntry == nullptr) return trace.result(definitionExitNotLoaded);
    return trace.result(rrxError2(&work->Error, exitNotLoaded,
                                  {.number = {code}, .text = {channelNameOf(work->pSess), name, "64"}}));
  }
  exit->State = ExitState::loaded;
  return 0;
}

void unloadExit(rexEXIT* exit) {
  if (exit->Library.library != nullptr) xcsUnloadFunction(exit->Library);
  exit->Library = {};
  exit->State = ExitState::notLoaded;
}

}  // namespace kx
