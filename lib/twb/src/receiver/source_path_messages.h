// What a source path message (SPM) does to its stream.
#pragma once

#include "lib/twb/src/receiver/arrival.h"

namespace kx::twb::rx {

// With the stream lock.
void handle_spm_packet(Arrival& arrival, vyrRxStream& stream);

}  // namespace kx::twb::rx
