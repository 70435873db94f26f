#pragma once

#include <cstdint>

namespace kx {

struct Work;

// Tells the partner, if it still listens, and frees the thread's current session with its conversation and
// everything else that hangs from it. The name is that of the channel for which a placeholder stood.
std::int32_t rmsEndSession(const char* channelName, Work* work);

}  // namespace kx
