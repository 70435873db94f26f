// Opening and closing an instance's receive ports. All but removeClosedPort need the API mutex.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// The next three log their failure, and give 0 or an error code.

// The default port, then the entries of UdpPorts.
int openConfiguredPorts(VyrRxInstance& instance);

// Adds a port, and a PacketProcessor for it, to a running instance. The entry gets its assigned_port and
// port_id.
int add_rx_port(VyrRxInstance& instance, PortEntry& entry);

// When no thread runs any more.
int closePorts(VyrRxInstance& instance);

// For the PacketProcessor that finds a port closed. It holds no lock.
void removeClosedPort(VyrRxInstance& instance, const PortRef& port);

bool rx_port_in_use(const VyrRxInstance& instance, const PortEntry& entry);

// These two also do with the stream table's hold alone.
bool rx_port_in_use(const VyrRxInstance& instance, int number);
// Of the open ports and of those that were removed.
SocketTotals socketTotals(const VyrRxInstance& instance);

}  // namespace kx::twb::rx
