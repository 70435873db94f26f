// What a listener over TCP/IP has others do.
#pragma once

#include <string>

#include "lib/client/records/transport_config.h"

namespace kx {

// The options that make the listener program listen as the record tells.
std::string tcpListenerOptions(const TransportConfig& config);

}  // namespace kx
