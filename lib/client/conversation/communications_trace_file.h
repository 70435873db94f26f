// The file that shows what a channel sent and received before it failed.
#pragma once

#include "platform/common/result_codes.h"

namespace kx {

struct Work;

// Writes the work area's communications trace, as far as the environment asks for it. Never fails.
void rmsDumpCommsTrace(Work* work, const char channelName[20], ResultCode reason);

}  // namespace kx
