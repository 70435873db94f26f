// One line for each segment that passes, for whoever watches the console.
#pragma once

#include <cstdint>

#include "lib/wire/protocol.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

inline bool segmentLinesAreOn(const Work* work) {
  return (work->Flags & workConsoleTrace) != 0 && (work->ConsoleTraceOptions & consoleSegments) != 0;
}

// The line belongs to the caller's component and function. The segment may start with any form of header.
void rmsTraceSegment(int component, int function, const Work* work, bool sent, const char* segment,
                     std::uint32_t length);

// 11 characters.
const char* rmsSegmentTypeName(std::uint8_t type);

}  // namespace kx
