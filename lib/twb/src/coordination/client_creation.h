#pragma once

#include <cstdint>

#include "lib/twb/src/network/interfaces.h"

namespace kx::twb::cm {

// A client's identifier: from the top, 8 bits of the time, the index, the port with its bytes swapped, and
// the IPv4 address or a hash of the IPv6 one. 0 for an interface without an address.
std::uint64_t twbcm_make_global_id(std::uint8_t index, const VyrIfInfo& interface, std::uint16_t port);

}  // namespace kx::twb::cm
