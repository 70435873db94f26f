// What becomes of each segment that arrives on a shared socket.
#pragma once

#include <cstdint>

#include "lib/client/sharing/received_segments.h"

namespace kx {

// Reads the next segment and hands it to whom it is for. A failure ends the socket.
std::int32_t ccxProcessSegment(Work* work, CONV* primary);

// For a data callback that has done with its segment: the next one, if the same read has brought it and it is
// for the same request of the member. It stays readable until the callback returns.
bool ccxTakeFollower(Work* work, CONV* member, std::uint32_t requestId, std::uint32_t* length,
                     char** segment);

// Acts on what the partner says about the socket or its conversations. The segment stays the caller's.
std::int32_t actOnSocketAction(Work* work, CONV* primary, const ReceivedSegment& segment);

}  // namespace kx
