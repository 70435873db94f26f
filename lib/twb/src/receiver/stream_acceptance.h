// The decision on the first packet of an unknown stream: reject it, or create, join and announce it.
#pragma once

#include "lib/twb/src/receiver/arrival.h"

namespace kx::twb::rx {

// Holds no lock but the port's turn. Null when the packet is to be dropped.
StreamRef check_new_stream(const Arrival& arrival);

}  // namespace kx::twb::rx
