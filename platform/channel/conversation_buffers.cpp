/*
 * Hands out a conversation's memory: one receive buffer that grows, a list of segment buffers used
 * again and again, and a list of segments that lie in pool buffers. ccxFreeMem gets just an
 * address and searches both lists for it. Records are added but not removed until
 * emptyConversationMemory, so threads walk the lists without a lock and claim a record through its
 * atomic member.
 */
#include "platform/channel/conversation_buffers.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

namespace kx {

// The buffer's bytes follow the record. A buffer stays in its list until the conversation ends.
struct RequestBuffer {
  RequestBuffer* Next;
  std::atomic<bool> InUse;
  std::uint32_t Size;
  char RoomInFront[8];

  char* block() { return reinterpret_cast<char*>(this + 1); }
};

// Stays in its list until the conversation ends, too; without a segment it waits for the next one.
struct HeldSegment {
  HeldSegment* Next;
  std::atomic<const char*> Segment;
  PoolBuffer* Buffer;  // belongs to whoever the segment was given to
};

namespace {

// How far a segment moves when the header of a shared socket shrinks to the plain one.
constexpr std::ptrdiff_t strippedHeaderBytes = 8;

template <typename Record>
Record* firstOf(Record*& list) {
  // Pairs with the release in enter: whoever sees a record also sees its contents.
  return std::atomic_ref(list).load(std::memory_order_acquire);
}

template <typename Record>
void enter(Record*& list, Record* record) {
  const std::atomic_ref first(list);
  record->Next = first.load(std::memory_order_relaxed);
  // A failed exchange puts the current head into record->Next, so the loop needs no body.
  while (!first.compare_exchange_weak(record->Next, record, std::memory_order_release,
                                      std::memory_order_relaxed)) {
  }
}

// Has no claim mark, so only one thread at a time may ask. Growing moves the data, and addresses
// into the old buffer are dead afterwards.
ResultCode provideReceiveBuffer(ConversationMemory* memory, std::uint32_t size, char** block) {
  PoolBuffer* buffer = memory->ReceiveBuffer;
  if (buffer == nullptr || buffer->Size < size) {
    PoolBuffer* larger = nullptr;
    // On failure the old buffer stays in place with its data.
    if (const auto result = ccxPoolAlloc(size, &larger); result != rcOk) return result;
    if (buffer != nullptr) {
      std::memcpy(larger->Data, buffer->Data, buffer->Size);
      ccxPoolFree(buffer);
    }
    memory->ReceiveBuffer = buffer = larger;
  }
  *block = buffer->Data;
  return rcOk;
}

ResultCode provideSegmentBuffer(ConversationMemory* memory, std::uint32_t size, char** block) {
  for (auto* buffer = firstOf(memory->SegmentBuffers); buffer != nullptr; buffer = buffer->Next) {
    // The size is tested first, so that a buffer too small is not claimed in vain. exchange gives
    // true when another thread has it already.
    if (buffer->Size < size || buffer->InUse.exchange(true, std::memory_order_acquire)) continue;
    *block = buffer->block();
    return rcOk;
  }

  size = std::max(size, smallestSegmentBuffer);
  void* storage = std::malloc(sizeof(RequestBuffer) + size);
  if (storage == nullptr) return channelNoStorage;
  // Created in use, so that no other thread can take it once it is in the list.
  auto* buffer = new (storage) RequestBuffer{nullptr, true, size, {}};
  enter(memory->SegmentBuffers, buffer);
  *block = buffer->block();
  return rcOk;
}

bool takeBackSegmentBuffer(ConversationMemory* memory, const char* block) {
  for (auto* buffer = firstOf(memory->SegmentBuffers); buffer != nullptr; buffer = buffer->Next) {
    if (buffer->block() != block) continue;
    buffer->InUse.store(false, std::memory_order_release);
    return true;
  }
  return false;
}

// The record is emptied first: as soon as the buffer has lost its use, the same address may be held again.
void endHold(HeldSegment* held) {
  // Fetched before the store, after which another thread may claim the record and overwrite
  // Buffer.
  PoolBuffer* buffer = held->Buffer;
  held->Segment.store(nullptr, std::memory_order_release);
  ccxPoolFree(buffer);
}

}  // namespace

ResultCode ccxAllocMem(ConversationMemory* memory, MemoryKind kind, std::uint32_t size, char** block) {
  return kind == MemoryKind::receive ? provideReceiveBuffer(memory, size, block)
                                     : provideSegmentBuffer(memory, size, block);
}

void ccxFreeMem(ConversationMemory* memory, const char* block) {
  // Null is ignored, and so is an address that neither list knows, such as the receive buffer's.
  if (block == nullptr || takeBackSegmentBuffer(memory, block)) return;
  for (auto* held = firstOf(memory->HeldSegments); held != nullptr; held = held->Next) {
    const char* segment = held->Segment.load(std::memory_order_relaxed);
    // A segment held at 0x1000 is also found by 0x1008, its start once the 36-byte header has
    // become the 28-byte one.
    if (segment != nullptr && (segment == block || segment + strippedHeaderBytes == block))
      return endHold(held);
  }
}

ResultCode ccxHoldSegment(ConversationMemory* memory, const char* segment, PoolBuffer* buffer) {
  for (auto* held = firstOf(memory->HeldSegments); held != nullptr; held = held->Next) {
    const char* none = nullptr;
    // Succeeds only on an emptied record, which it claims in the same step.
    if (!held->Segment.compare_exchange_strong(none, segment, std::memory_order_acquire)) continue;
    held->Buffer = buffer;
    return rcOk;
  }

  auto* held = new (std::nothrow) HeldSegment{nullptr, segment, buffer};
  // The pool buffer then still belongs to the caller.
  if (held == nullptr) return channelNoStorage;
  enter(memory->HeldSegments, held);
  return rcOk;
}

// For a bytewise copy of another conversation's memory: the lists and buffers belong to the
// original, so they are dropped without being freed. Only the trace size is kept.
void forgetCopiedMemory(ConversationMemory* copy) {
  *copy = {.CommsTraceBufferSize = copy->CommsTraceBufferSize};
}

// No other thread may use the memory any more: segment buffers go even if still marked in use, and
// held pool buffers are given back.
void emptyConversationMemory(ConversationMemory* memory) {
  for (auto* held = std::exchange(memory->HeldSegments, nullptr); held != nullptr;) {
    if (held->Segment.load(std::memory_order_acquire) != nullptr) endHold(held);
    // Moves on to the next record before this one is deleted.
    delete std::exchange(held, held->Next);
  }
  for (auto* buffer = std::exchange(memory->SegmentBuffers, nullptr); buffer != nullptr;)
    std::free(std::exchange(buffer, buffer->Next));
  if (memory->ReceiveBuffer != nullptr) ccxPoolFree(std::exchange(memory->ReceiveBuffer, nullptr));
}

}  // namespace kx
