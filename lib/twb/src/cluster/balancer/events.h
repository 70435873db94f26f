// The on_event functions of the inner topics.
#pragma once

#include "lib/twb/include/vyr_common.h"

namespace kx::twb::tx {

// With a VyrLBDestination.
void vyrlb_on_event_lb(const vyrEvent* event, void* destination);
// With a VyrLBPartitionState.
void vyrlb_on_event_bc(const vyrEvent* event, void* partition);

}  // namespace kx::twb::tx
