// What a trace keeps of the bytes that pass.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"
#include "platform/common/trace.h"

namespace kx {

void writeTransfer(Work* work, const CONV* conversation, int direction, const char* segment,
                   std::uint32_t end, std::uint32_t from);

// Records the bytes from `from` up to `end` of a buffer that begins with a segment header, without the
// passwords in them.
inline void recordTransfer(Work* work, const CONV* conversation, int direction, const char* segment,
                           std::uint32_t end, std::uint32_t from = 0) {
  if (traceIsOn() || conversation->Memory.CommsTraceBufferSize != 0) [[unlikely]]
    writeTransfer(work, conversation, direction, segment, end, from);
}

}  // namespace kx
