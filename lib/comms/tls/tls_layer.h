// TLS below a conversation: what the rest of the system calls besides the conversation's operations.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

// Fills the operations of a conversation that runs under TLS.
void cciSslBindOperations(CONV* conversation);

// Switches an inbound conversation to TLS. The partner's first handshake message stands at the start of the
// receive buffer. badDataReceived when it cannot be used.
std::int32_t cciSslAcceptHandshake(Work* work, CONV* conversation);

// Ends the process's TLS environment. *ended becomes 1 when nothing is left to do at a later call.
std::int32_t cciSslSecureEndComms(Work* work, std::int32_t* ended);

}  // namespace kx
