/*
 * Calls one function of an exit and keeps the exit block in step with the chain behind it.
 * callApiExit hands the function fresh copies of the connection's structures, raises the gate and
 * sets runningApiExit while it runs, then acts on its response. updateApiExitBlock works out the
 * verb bits afresh from the chain, since the verbs test the block and not the chain.
 */
#include "platform/utilities/api_exit_chain.h"

#include <algorithm>
#include <utility>

namespace kx {
namespace {

// An exit may be called from within another one: its verb may deliver to a callback, or use a connection that
// has exits of its own.
class RunningScope {
 public:
  explicit RunningScope(const RunningApiExit& exit)
      : gate_(exit.Block->Gate), outer_(std::exchange(runningApiExit, &exit)) {
    ++gate_;
  }
  ~RunningScope() {
    --gate_;
    // The outer exit comes back here rather than null, so after a nested call KXXEP and KXZEP
    // again mean the exit that ran before it.
    runningApiExit = outer_;
  }
  RunningScope(const RunningScope&) = delete;
  RunningScope& operator=(const RunningScope&) = delete;

 private:
  std::atomic<std::int32_t>& gate_;
  const RunningApiExit* outer_;
};

KXAXP parametersFor(const RunningApiExit& exit, std::int32_t verb) {
  KXAXP parameters = *exit.Block->Chain->Parameters;
  parameters.Phase = exit.Phase;
  parameters.Verb = verb;
  parameters.Response = KXAXR_CONTINUE;
  std::ranges::copy(exit.Exit->Definition.Name, parameters.ExitName);
  std::ranges::copy(exit.Exit->Definition.Data, parameters.ExitData);
  parameters.UserArea = exit.Exit->UserArea;
  return parameters;
}

}  // namespace

thread_local const RunningApiExit* runningApiExit = nullptr;

std::int32_t callApiExit(const RunningApiExit& exit, std::int32_t verb, const InvokeApiExit& invoke,
                         std::int32_t* compCode, std::int32_t* reason) {
  KXAXP parameters = parametersFor(exit, verb);
  KXAXC context = *exit.Block->Chain->Context;
  {
    const RunningScope running(exit);
    invoke(&parameters, &context);
  }
  // The function worked on a copy, so a user area that it set would be lost unless it is kept here
  // for the exit's next call.
  exit.Exit->UserArea = parameters.UserArea;

  if (parameters.Response == KXAXR_SUPPRESS_EXIT) {
    exit.Exit->CalledNoMore = true;
    updateApiExitBlock(exit.Block);
  }
  if (parameters.Response == KXAXR_FAILED) {
    *compCode = KXCC_FAILED;
    // A reason that the function left itself is kept.
    if (*reason == KXRC_NONE) *reason = KXRC_UNEXPECTED_ERROR;
  }
  return parameters.Response;
}

void updateApiExitBlock(ApiExitBlock* exits) {
  std::uint32_t registered = 0;
  for (const LoadedApiExit& exit : exits->Chain->Exits) {
    if (exit.CalledNoMore) continue;
    for (std::size_t verb = 0; verb < exit.Before.size(); ++verb) {
      if (exit.Before[verb] || exit.After[verb]) registered |= 1U << verb;
    }
  }
  exits->Registered = registered;
  exits->Configuration = registered & KXAXV_GET_DATA_CONVERSION ? apiExitConvertsData : 0;
  exits->Count = static_cast<std::int32_t>(exits->Chain->Exits.size());
}

}  // namespace kx
