#pragma once

#include "platform/common/result_codes.h"

namespace kx {

struct Work;

// Writes the work area's communications trace to the trace file of the channel.
void rmsDumpCommsTrace(Work* work, const char channelName[20], ResultCode reason);

}  // namespace kx
