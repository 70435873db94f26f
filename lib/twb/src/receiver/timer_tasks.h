// An instance's periodic work: its clock, alerts, housekeeping, rates and the snapshot report.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// False when memory runs out.
bool addTimerTasks(VyrRxInstance& instance);

}  // namespace kx::twb::rx
