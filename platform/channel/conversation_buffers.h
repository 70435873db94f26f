// Segment memory of a conversation. Once the first requests have passed, it allocates nothing any more.
#pragma once

#include <cstdint>

#include "platform/channel/channel_error_block.h"
#include "platform/channel/shared_receive_buffers.h"

namespace kx {

struct RequestBuffer;
struct HeldSegment;

// The member of a conversation block that this floor works on. The block is copied whole when a socket
// becomes shared, so nothing in here owns by constructor; the lists are reached through std::atomic_ref.
struct ConversationMemory {
  RERR Error{};  // recorded by cciReportError2, read through pendingError
  // Only the thread that reads the socket touches it. When a socket becomes shared, the pointer moves from
  // the first conversation to the primary one.
  PoolBuffer* ReceiveBuffer = nullptr;
  RequestBuffer* SegmentBuffers = nullptr;  // for requests: in use, or kept for the next one
  HeldSegment* HeldSegments = nullptr;      // handed out by the receive thread and not yet given back
  std::int32_t CommsTraceBufferSize = 0;    // 0 = what passes is not recorded
};

enum class MemoryKind {
  receive,  // the conversation's receive buffer; asked again it is the same one, with its contents
  segment   // a buffer to build a segment in, with 8 writable bytes in front for the header of shared sockets
};

constexpr std::uint32_t smallestSegmentBuffer = 4096;  // so that all short requests share one

// channelNoStorage when there is none. Any thread may ask for segment buffers.
ResultCode ccxAllocMem(ConversationMemory* memory, MemoryKind kind, std::uint32_t size, char** block);

// Takes back a segment buffer or a received segment, wherever it lies. The receive buffer itself stays, since
// unread bytes may follow the segment. Null is harmless.
void ccxFreeMem(ConversationMemory* memory, const char* block);

// Enters a segment that the receive thread hands to another one, before it does so. The segment's use of its
// buffer ends with ccxFreeMem, which also takes the address 8 bytes on, or with the conversation.
ResultCode ccxHoldSegment(ConversationMemory* memory, const char* segment, PoolBuffer* buffer);

// For the copy of a conversation block: it starts without buffers, held segments and error.
void forgetCopiedMemory(ConversationMemory* copy);

// The conversation ends: everything is given back or freed.
void emptyConversationMemory(ConversationMemory* memory);

}  // namespace kx
