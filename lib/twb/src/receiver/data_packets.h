// ODATA and RDATA on their way into the stream's window.
#pragma once

#include "lib/twb/src/receiver/arrival.h"

namespace kx::twb::rx {

// With the stream lock.
void process_data_packet(Arrival& arrival, vyrRxStream& stream);

}  // namespace kx::twb::rx
