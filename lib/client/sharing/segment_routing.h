// What becomes of each segment that arrives on a shared socket.
#pragma once

#include <cstdint>

#include "lib/client/sharing/received_segments.h"

namespace kx {

// Reads the next segment and hands it to whom it is for. A failure ends the socket.
std::int32_t ccxProcessSegment(Work* work, CONV* primary);

// Acts on what the partner says about the socket or its conversations. The segment stays the caller's.
std::int32_t actOnSocketAction(Work* work, CONV* primary, const ReceivedSegment& segment);

}  // namespace kx
