// What outbound and accepted connections have in common.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "lib/client/conversation/conversation_block.h"
#include "lib/comms/tcp/host_names.h"

namespace kx {

// Cut to fit, with a terminator.
template <std::size_t Size>
void storeText(char (&field)[Size], std::string_view text) {
  field[text.copy(field, Size - 1)] = '\0';
}

std::int32_t setBlockingMode(Work* work, CONV* conversation, bool blocking);

// Blocking mode, no delay of small segments, keep-alive.
std::int32_t applySocketOptions(Work* work, const TransportConfig* config, CONV* conversation);

// "address(port)"; the loopback address when the socket's own cannot be told.
std::string localAddressText(Work* work, const CONV* conversation, const SocketAddress& address);
void storeLocalAddress(CONV* conversation, const std::string& text);

}  // namespace kx
