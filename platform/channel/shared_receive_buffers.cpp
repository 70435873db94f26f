#include "platform/channel/shared_receive_buffers.h"

#include <cstdlib>
#include <new>

#include "platform/channel/channel_error_block.h"

namespace kx {
namespace {

constexpr std::size_t roomInFront = 8;

// Buffers that ended lately. With them a slow consumer does not cost its receive thread an allocation for
// each read. Whoever exchanges a pointer out of here owns the buffer.
constinit std::atomic<PoolBuffer*> spareBuffers[4]{};

void keepOrFree(PoolBuffer* buffer) {
  for (auto& spare : spareBuffers) {
    PoolBuffer* none = nullptr;
    if (spare.compare_exchange_strong(none, buffer, std::memory_order_release, std::memory_order_relaxed))
      return;
  }
  std::free(buffer);
}

PoolBuffer* takeSpare(std::uint32_t size) {
  for (auto& spare : spareBuffers) {
    PoolBuffer* buffer = spare.exchange(nullptr, std::memory_order_acquire);
    if (buffer == nullptr) continue;
    if (buffer->Size >= size) return buffer;
    keepOrFree(buffer);
  }
  return nullptr;
}

PoolBuffer* newBuffer(std::uint32_t size) {
  void* storage = std::malloc(sizeof(PoolBuffer) + roomInFront + size);
  if (storage == nullptr) return nullptr;
  return new (storage) PoolBuffer{{}, size, static_cast<char*>(storage) + sizeof(PoolBuffer) + roomInFront};
}

}  // namespace

ResultCode ccxPoolAlloc(std::uint32_t size, PoolBuffer** buffer) {
  *buffer = takeSpare(size);
  if (*buffer == nullptr) *buffer = newBuffer(size);
  if (*buffer == nullptr) return channelNoStorage;
  (*buffer)->UseCount.store(1, std::memory_order_relaxed);
  return rcOk;
}

void ccxPoolFree(PoolBuffer* buffer) {
  if (buffer->UseCount.fetch_sub(1, std::memory_order_acq_rel) == 1) keepOrFree(buffer);
}

}  // namespace kx
