// What the receive thread reads from its socket. One read may bring many segments; each is handed out where
// it lies, and keeps the buffer from being written again until its use is given back.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"
#include "platform/common/trace.h"

namespace kx {

struct ReceivedSegment {
  char* data = nullptr;
  std::uint32_t length = 0;
  PoolBuffer* buffer = nullptr;  // holds one use for the segment
};

// The use passes on with the segment, or ends here.
inline void dropSegment(const ReceivedSegment& segment) {
  if (traceIsOn())
    xtr_parms("pHdr<%p> Decremented UseCount(%u)", static_cast<void*>(segment.buffer),
              segment.buffer->UseCount.load() - 1);
  ccxPoolFree(segment.buffer);
}

// Waits for the next segment. A partner that says nothing for a heartbeat interval is asked whether it is
// still there. Failures are pending in the work area, except for the close that this end began.
std::int32_t ccxReadSegment(Work* work, CONV* primary, ReceivedSegment* segment);

// The next segment, if the last read has brought it whole. It is taken once the reader has moved behind it.
bool lookAtNextSegment(const CONV* primary, ReceivedSegment* segment);
void moveBehind(CONV* primary, const ReceivedSegment& segment);

// For a thread that will not read on: gives back the uses of what has arrived and was not handed out.
void dropUnreadSegments(CONV* primary);

// Adds a use for every whole segment in the receive buffer from this place on. badDataReceived when something
// else is there.
std::int32_t ccxCheckLengths(Work* work, CONV* conversation, std::uint32_t offset);

// Records data that no conversation can go on with, and returns badDataReceived.
std::int32_t reportBadSegment(Work* work, CONV* conversation, int probe, std::string_view title,
                              const char* data, std::uint32_t length);

}  // namespace kx
