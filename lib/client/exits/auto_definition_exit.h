// The exit that has the last word on a cluster-sender definition before its channel starts. Whoever starts
// the channel loads it, calls it and ends it, whatever the call gave.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/client/exits/exit_records.h"

namespace kx {

struct Work;

std::int32_t rexInitAutoDefExit(Work* work, std::string_view name, rexEXIT* exit);
// The exit may change everything in the definition of the thread's current session but what the channel is.
// What it leaves names the session's exits. After a failure the definition is as it was.
std::int32_t rexCallAutoDefExit(Work* work, rexEXIT* exit);
void rexTermAutoDefExit(Work* work, rexEXIT* exit);

}  // namespace kx
