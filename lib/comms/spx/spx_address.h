// IPX addresses as text: "network.node(socket)", in hexadecimal.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/links/spx_face.h"

namespace kx {

// Network and socket may be left out, and the text ends at its first blank. None for a number that is not
// hexadecimal or has too many digits.
std::optional<IpxAddress> parseSpxAddress(std::string_view text, std::uint16_t defaultSocket);

// With this socket number, on any network and node.
IpxAddress spxListeningAddress(std::uint16_t socket);

// Network and node.
std::string spxAddressText(const IpxAddress& address);

}  // namespace kx
