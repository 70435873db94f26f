#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

// Tells the connection of a member what has happened to it on its shared socket. Runs on the thread that
// noticed, and leaves it without a current session.
std::int32_t ccxConnectionEvent(Work* work, CONV* member, SocketEvent event);

}  // namespace kx
