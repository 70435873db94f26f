// The entries of UdpPorts: their copy, their check and their description.
#pragma once

#include <string>

#include "lib/twb/src/receiver/settings.h"

namespace kx::twb::rx {

// Fields that the entry's version does not have get their defaults.
PortEntry copyPortEntry(const vyrPort& given);

// An entry with every default.
vyrPort defaultPort(std::int32_t apiVersion = VYR_API_VERSION);

// Empty, "NONE" or "ALL".
bool namesNoInterface(std::string_view text);

// An entry that was added has a port_id; one without is a free slot.
enum class PortsToCheck { all, added };

// Gives an entry that names no known interface the first one.
bool check_udp_ports(RxConfig& config, PortsToCheck which, Logger logger);

std::string print_port(const RxConfig& config, const PortEntry& entry);

}  // namespace kx::twb::rx
