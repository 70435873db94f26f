// Buffers of one size, kept for reuse up to a limit.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <memory>
#include <mutex>
#include <span>

namespace kx::twb {

inline constexpr std::int32_t noBufferLimit = std::numeric_limits<std::int32_t>::max();

struct PoolSettings {
  std::size_t bufferSize = 0;   // rounded up to 64 bytes, from 1024 on to 256
  std::int32_t capacity = 0;    // idle buffers that are kept
  std::int32_t limit = 0;       // buffers that may exist; below 1: no limit
  std::int32_t highMark = 0;    // more buffers in use raise the alert; below 1: the limit
  std::int32_t lowMark = 0;     // so few end it; below 1 or not below the high mark: half of that
  std::size_t clearOffset = 0;  // this range is zero in a new buffer, but not in a used one
  std::size_t clearLength = 0;
};

enum class PoolState { normal = 0, alert = 1, limitReached = 2, beyondLimit = 3 };

struct VyrBufferPool {
  ~VyrBufferPool();  // frees the idle buffers; the others are their takers'

  PoolSettings settings;  // as they are in effect; the limit belongs to the lock

  std::mutex lock;  // guards what follows
  std::condition_variable returned;
  void* idle = nullptr;  // a stack, chained through a word in front of each buffer
  std::int32_t idleCount = 0;
  std::int32_t inExistence = 0;
  std::int32_t waiters = 0;
  PoolState state = PoolState::normal;
};

// Null for a negative capacity, a range to clear outside the buffer, or when memory runs out.
std::unique_ptr<VyrBufferPool> bpool_create(const PoolSettings& settings);

// Below 1: 95 % of the buffers that exist.
void bpool_set_limit(VyrBufferPool& pool, std::int32_t limit);

inline constexpr int whateverTheLimit = -1;

// A buffer, aligned for anything, or null. Waits up to 16 ms before each try but the first. The state is also
// beyondLimit when memory ran out.
void* bpool_get(VyrBufferPool& pool, int tries = 1, PoolState* state = nullptr) noexcept;
// Takes as many idle buffers as there are and fit, or else one new one. Gives how many.
std::size_t bpool_get_n(VyrBufferPool& pool, std::span<void*> buffers) noexcept;

// True when the buffer was kept, false when it was freed.
bool bpool_put(VyrBufferPool& pool, void* buffer) noexcept;
void bpool_put_n(VyrBufferPool& pool, std::span<void* const> buffers) noexcept;
// For a buffer whose pool is gone.
void bpool_free_orphan(void* buffer) noexcept;

struct PoolCounts {
  std::int32_t inExistence;
  std::int32_t idle;
  std::int32_t inUse;
  std::int32_t limit;
  PoolState state;  // of the last bpool_get
};

PoolCounts bpool_counts(VyrBufferPool& pool);

}  // namespace kx::twb
