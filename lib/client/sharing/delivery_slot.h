// How a segment gets from the receive thread to the thread that receives on a member. There is room for one;
// the next one waits, and with it the whole socket.
#pragma once

#include <cstdint>

#include "lib/client/sharing/received_segments.h"

namespace kx {

// Drops the segment when the member is broken. A failure ends the socket.
std::int32_t ccxDeliverToSlot(Work* work, CONV* member, const ReceivedSegment& segment);

}  // namespace kx
