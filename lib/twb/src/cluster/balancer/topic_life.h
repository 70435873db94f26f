#pragma once

#include "lib/twb/src/cluster/balancer/records.h"

namespace kx::twb::tx {

// For the thread, or after it has ended: gives back all that a closing topic holds. The record itself goes
// with its stream.
void vyrlb_destroy_topic(VyrLBTopic& topic);

}  // namespace kx::twb::tx
