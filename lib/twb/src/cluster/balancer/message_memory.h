// Where messages are kept: in buffers of the module's pool, or on the heap when they are larger.
#pragma once

#include "lib/twb/src/cluster/balancer/records.h"

namespace kx::twb::tx {

// False when memory runs out.
bool createPool(VyrLoadBalancer& balancer);

// For the holder of the stream's lock.
void fillCache(VyrLBTopic& topic);
void returnCache(VyrLBTopic& topic);

enum class Release { directly, inBatch };  // the batch is the thread's

void vyrlb_release_msg(VyrLBTopic& topic, VyrLBMessage& message, Release how);
void returnPutBackBatch(VyrLoadBalancer& balancer);

}  // namespace kx::twb::tx
