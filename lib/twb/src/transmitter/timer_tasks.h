// The periodic work of the Monitor thread.
#pragma once

#include "lib/twb/src/transmitter/instance.h"

namespace kx::twb::tx {

// Before that thread starts. False when memory runs out.
bool set_timer_tasks(VyrTxInstance& instance);

}  // namespace kx::twb::tx
