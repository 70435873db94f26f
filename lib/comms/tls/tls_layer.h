// TLS below a conversation. It is not offered yet: a channel that asks for it fails before a socket is
// opened, and is never served in plain.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

// Fills the operations of a conversation that runs under TLS.
std::int32_t cciSslBindOperations(Work* work, CONV* conversation);

// Applies the TLS settings of the connect to the process's TLS environment.
std::int32_t rssSetupSsl(Work* work, CONV* conversation, std::int32_t environmentExists);

// Switches an inbound conversation to TLS. The partner's first handshake message stands at the start of the
// receive buffer. badDataReceived when it cannot be used.
std::int32_t cciSslAcceptHandshake(Work* work, CONV* conversation);

// Ends the process's TLS environment. *unloaded becomes 1 when nothing of it is left.
std::int32_t cciSslSecureEndComms(Work* work, std::int32_t* unloaded);

}  // namespace kx
