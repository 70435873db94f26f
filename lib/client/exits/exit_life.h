#pragma once

#include "lib/client/exits/exit_call.h"

namespace kx {

// One call. An exit that is not loaded has no first one.
std::int32_t rexCallExitInit(ExitRun& run, rexEXIT& exit);
std::int32_t rexCallExitTerm(ExitRun& run, rexEXIT& exit);

}  // namespace kx
