#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

// Frees the last member of a socket, with the socket and everything that belongs to it. The receive thread
// has ended, or calls this as the last thing it does.
std::int32_t closeSharedSocket(Work* work, CONV* last);

}  // namespace kx
