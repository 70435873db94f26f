// Start of the socket functions, and the hook of every wait for a socket.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

// Starts the socket functions once in the process. Without a conversation nothing is reported.
std::int32_t cciTcpStartup(CONV* conversation);

// For xcsWaitFd, with the conversation as argument: -1 ends the wait once the conversation is closed by
// force.
int cciTcpBlockingHook(void* conversation);

}  // namespace kx
