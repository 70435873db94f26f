// The last bytes that a thread sent and received, kept for the trace file that is written after a failure.
#pragma once

#include <cstdint>

#include "platform/channel/conversation_buffers.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {

// Stands in front of the ring. Offsets count from the ring's start.
struct CommsTraceBuffer {
  std::uint32_t Recorded;  // records written so far
  std::uint32_t Size;      // of the ring, in bytes
  std::uint32_t Oldest;    // offset of the oldest record
  std::uint32_t NextFree;  // where the next record starts; equals Oldest when the ring is full

  char* ring() { return reinterpret_cast<char*>(this + 1); }
  const char* ring() const { return reinterpret_cast<const char*>(this + 1); }
};

// Never wraps itself, but the data behind it may go on at the ring's start.
struct CommsTraceRecord {
  std::uint32_t Length;  // to the next record
  std::uint32_t DataLength;
  std::uint16_t Sequence;
  std::uint16_t Reserved;
  std::uint32_t Direction;  // segmentReceived or segmentSent
};

// Both take bytes that lie in a buffer beginning with a whole segment header, and speak about those from
// `from` up to `end`. So a segment that passes in pieces is judged by its header each time.

// How many of the bytes a trace or dump may show: those in front of the first password, or of the first word
// of a security exit. Only a segment's header where message data must not show at all.
std::uint32_t tracedLength(int direction, const char* segment, std::uint32_t end, std::uint32_t from = 0);

// Records the bytes, if the conversation asks for it, with blanks in place of those that must not be shown.
// Never fails: a thread without storage for the buffer records nothing.
void cciCommsTrace(Work* work, const ConversationMemory* memory, int direction, const char* segment,
                   std::uint32_t end, std::uint32_t from = 0);

void freeCommsTrace(Work* work);

}  // namespace kx
