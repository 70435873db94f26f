// The threads that take packets from the ports to their streams.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// The thread's body. Without a port of its own it serves the shared ones. It returns when the instance stops,
// or when its own port is closed.
void PacketProcessor(VyrRxInstance& instance, PortRef ownPort);

}  // namespace kx::twb::rx
