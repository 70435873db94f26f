// The switch from stored to live packets. All of this runs on the retrieve thread, with the context lock.
#pragma once

#include "lib/twb/src/cluster/latejoin/context.h"

namespace kx::twb::rx {

// Delivers the assembled packet, if there is one, or goes live where it has reached the held packets.
void complete_stored_packet(twbLateJoin& context);

// While the store has nothing more to give. A stream need not wait for it when its held packets follow on
// what was delivered, or when the store has told its end.
void goLiveWithoutWaiting(twbLateJoin& context);

// The store will give no more. Whatever still holds goes live with what it has, over a gap if need be.
void finishRetrieval(twbLateJoin& context);

}  // namespace kx::twb::rx
