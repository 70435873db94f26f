// Segment memory of a conversation.
#pragma once

#include <atomic>
#include <cstdint>

#include "platform/channel/channel_error_block.h"

namespace kx {

// A buffer that several received segments lie in. At a use count of 1 nobody reads it any more and the
// receive thread may write it again.
struct PoolBuffer {
  std::atomic<std::uint32_t> UseCount;
  char* Data;
  std::uint32_t Size;
  PoolBuffer* Next;  // in the list of spare buffers
};

struct BufferSlot {
  std::uint32_t Size;
  char* Allocation;
  std::uint32_t InUse;  // reached through std::atomic_ref: several threads send on one conversation
  PoolBuffer* Pool;     // none when the buffer was allocated directly
};

struct HeldSegment;

// The member of a conversation block that this floor works on. The block is copied whole when a socket
// becomes shared, so nothing in here owns by constructor; the copy starts with empty slots and an empty list.
struct ConversationMemory {
  RERR Error;
  BufferSlot ReceiveBuffer;
  BufferSlot SendBuffers[2];
  HeldSegment* HeldSegments;  // segments that were handed out and are not yet given back
  std::uint32_t HeldSegmentsLock;
  std::int32_t CommsTraceBufferSize;
};

}  // namespace kx
