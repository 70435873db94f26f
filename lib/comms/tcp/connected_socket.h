// What outbound and inbound connections have in common.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "lib/client/records/conversation_block.h"
#include "lib/comms/tcp/host_names.h"

namespace kx {

// Cut to fit, with a terminator.
template <std::size_t Size>
void storeText(char (&field)[Size], std::string_view text) {
  field[text.copy(field, Size - 1)] = '\0';
}

// Starts the socket functions and finds out which kinds of sockets this host offers.
std::int32_t findSocketFamilies(Work* work, CONV* conversation);

// The configuration's port, or the one that the host's list of services names.
std::int32_t configuredPort(const TransportConfig* config);

std::int32_t setBlockingMode(Work* work, CONV* conversation, bool blocking);

// Blocking mode, no delay of small segments, keep-alive.
std::int32_t applySocketOptions(Work* work, CONV* conversation);

// Lets the close of the socket wait for data on its way, if the conversation is to linger.
void setLinger(Work* work, const CONV* conversation, int socket);

// "address(port)"; the loopback address when the socket's own cannot be told.
std::string localAddressText(Work* work, const CONV* conversation, const SocketAddress& address);
void storeLocalAddress(CONV* conversation, const std::string& text);

}  // namespace kx
