#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// Writes the state of the instance and of its streams into the log. Needs the stream table's hold.
void snapshot_report_R(VyrRxInstance& instance);

}  // namespace kx::twb::rx
