/*
 * Hands out malloc'ed memory with a hidden prefix in front of each buffer, and keeps returned
 * buffers on a stack that is chained through those prefixes. A request pops an idle buffer or,
 * below the limit, allocates one while the pool's lock is released. Returns go through one path
 * that keeps or frees each buffer and wakes those who wait. The number in existence covers idle
 * buffers and those in use, so the number in use is a difference and is not stored.
 */
#include "lib/twb/src/foundation/buffer_pool.h"

#include <sanitizer/asan_interface.h>

#include <chrono>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

namespace kx::twb {
namespace {

constexpr std::chrono::milliseconds waitBetweenTries{16};

// The alignment makes the prefix's size a multiple of the strictest alignment, so the buffer
// behind it is aligned as well as malloc's own result.
struct alignas(std::max_align_t) Prefix {
  void* next;  // while the buffer is idle, or about to be freed
};

Prefix& prefixOf(void* buffer) {
  return static_cast<Prefix*>(buffer)[-1];
}

void* allocate(const PoolSettings& settings) {
  auto* prefix = static_cast<Prefix*>(std::malloc(sizeof(Prefix) + settings.bufferSize));
  if (prefix == nullptr) return nullptr;
  void* buffer = prefix + 1;
  // The range lies inside the buffer because bpool_create has checked it. The other bytes stay
  // uninitialised.
  std::memset(static_cast<char*>(buffer) + settings.clearOffset, 0, settings.clearLength);
  return buffer;
}

void freeChain(void* buffer) {
  while (buffer != nullptr) bpool_free_orphan(std::exchange(buffer, prefixOf(buffer).next));
}

// The address sanitizer is told of idle buffers, else it would see no use after a return.
void pushIdle(VyrBufferPool& pool, void* buffer) {
  // Only the buffer is poisoned. The prefix must stay readable, since the chain runs through it.
  ASAN_POISON_MEMORY_REGION(buffer, pool.settings.bufferSize);
  prefixOf(buffer).next = std::exchange(pool.idle, buffer);
  ++pool.idleCount;
}

// Needs the lock and at least one idle buffer, as it reads the prefix of the top one.
void* popIdle(VyrBufferPool& pool) {
  void* buffer = std::exchange(pool.idle, prefixOf(pool.idle).next);
  --pool.idleCount;
  ASAN_UNPOISON_MEMORY_REGION(buffer, pool.settings.bufferSize);
  return buffer;
}

// Two marks keep the state from flickering. With 100 and 50, the alert begins at 101 buffers in
// use and ends only when 50 or fewer are.
PoolState alertState(const VyrBufferPool& pool) {
  const std::int32_t mark = pool.state == PoolState::normal ? pool.settings.highMark : pool.settings.lowMark;
  return pool.inExistence - pool.idleCount > mark ? PoolState::alert : PoolState::normal;
}

struct Taken {
  void* buffer;
  PoolState state;
};

// The caller holds the lock, but it may be given up and taken again in between, so nothing read
// from the pool before the call still holds after it.
Taken tryToTake(VyrBufferPool& pool, std::unique_lock<std::mutex>& hold, bool ignoreLimit) {
  if (pool.idleCount > 0) {
    void* buffer = popIdle(pool);
    return {buffer, alertState(pool)};
  }
  if (pool.inExistence >= pool.settings.limit && !ignoreLimit) return {nullptr, PoolState::limitReached};

  // The buffer is counted before the lock is released. With a limit of 10 and 9 in existence, a
  // second taker then meets the limit while the first is still in malloc.
  const bool beyondLimit = ++pool.inExistence > pool.settings.limit;
  hold.unlock();
  void* buffer = allocate(pool.settings);
  hold.lock();
  if (buffer == nullptr) --pool.inExistence;
  return {buffer, beyondLimit || buffer == nullptr ? PoolState::beyondLimit : alertState(pool)};
}

// Gives how many were kept.
std::size_t takeBack(VyrBufferPool& pool, std::span<void* const> buffers) {
  std::size_t kept = 0;
  void* surplus = nullptr;
  {
    const std::lock_guard hold(pool.lock);
    for (void* buffer : buffers) {
      // The second condition shrinks the pool after its limit was lowered. With 100 in existence
      // and a limit of 95, the next five returned are freed, and later ones may be kept again.
      if (pool.idleCount < pool.settings.capacity && pool.inExistence <= pool.settings.limit) {
        pushIdle(pool, buffer);
        ++kept;
      } else {
        // Surplus buffers are chained through the same word, so that they can be freed after the
        // lock is released.
        prefixOf(buffer).next = std::exchange(surplus, buffer);
        --pool.inExistence;
      }
    }
    // Freed buffers count too, because a lower number in existence may let a waiter allocate.
    if (pool.waiters > 0) pool.returned.notify_all();
  }
  freeChain(surplus);
  return kept;
}

}  // namespace

VyrBufferPool::~VyrBufferPool() {
  freeChain(idle);
}

std::unique_ptr<VyrBufferPool> bpool_create(const PoolSettings& wanted) {
  // The offset is compared first, so the subtraction in the last condition cannot wrap around.
  if (wanted.capacity < 0 || wanted.bufferSize > noBufferLimit || wanted.clearOffset > wanted.bufferSize ||
      wanted.clearLength > wanted.bufferSize - wanted.clearOffset)
    return nullptr;
  std::unique_ptr<VyrBufferPool> pool(new (std::nothrow) VyrBufferPool);
  if (pool == nullptr) return nullptr;

  PoolSettings& settings = pool->settings = wanted;
  // 100 bytes become 128, 1000 become 1024 and 1025 become 1280.
  const std::size_t grain = settings.bufferSize < 1024 ? 64 : 256;
  settings.bufferSize = (settings.bufferSize + grain - 1) / grain * grain;
  if (settings.limit < 1) settings.limit = noBufferLimit;
  if (settings.highMark < 1)
    settings.highMark = settings.lowMark = settings.limit;
  else if (settings.lowMark < 1 || settings.lowMark >= settings.highMark)
    settings.lowMark = settings.highMark / 2;
  return pool;
}

void bpool_set_limit(VyrBufferPool& pool, std::int32_t limit) {
  const std::lock_guard hold(pool.lock);
  // 200 existing buffers give a limit of 190. Nothing is freed here; the surplus goes as buffers
  // come back. The product is taken in 64 bits, where it cannot overflow.
  pool.settings.limit =
      limit >= 1 ? limit : static_cast<std::int32_t>(std::int64_t{pool.inExistence} * 95 / 100);
}

void* bpool_get(VyrBufferPool& pool, int tries, PoolState* state) noexcept {
  std::unique_lock hold(pool.lock);
  Taken taken = tryToTake(pool, hold, tries == whateverTheLimit);
  // A wait ends by a return or by the time, and either way costs one try: with 3 tries there are
  // at most two waits.
  for (; taken.buffer == nullptr && tries > 1; --tries) {
    ++pool.waiters;
    pool.returned.wait_for(hold, waitBetweenTries);
    --pool.waiters;
    taken = tryToTake(pool, hold, false);
  }
  // The stored state decides which mark the next alertState compares with.
  pool.state = taken.state;
  if (state != nullptr) *state = taken.state;
  return taken.buffer;
}

std::size_t bpool_get_n(VyrBufferPool& pool, std::span<void*> buffers) noexcept {
  if (buffers.empty()) return 0;
  std::size_t taken = 0;
  {
    const std::lock_guard hold(pool.lock);
    while (taken < buffers.size() && pool.idleCount > 0) buffers[taken++] = popIdle(pool);
  }
  if (taken > 0) return taken;
  // The lock must be free by now, since bpool_get takes it again and the mutex is not recursive.
  buffers[0] = bpool_get(pool);
  return buffers[0] != nullptr ? 1 : 0;
}

bool bpool_put(VyrBufferPool& pool, void* buffer) noexcept {
  return takeBack(pool, {&buffer, 1}) == 1;
}

void bpool_put_n(VyrBufferPool& pool, std::span<void* const> buffers) noexcept {
  takeBack(pool, buffers);
}

// Needs no pool, because the address that malloc gave is found from the buffer alone.
void bpool_free_orphan(void* buffer) noexcept {
  if (buffer != nullptr) std::free(&prefixOf(buffer));
}

PoolCounts bpool_counts(VyrBufferPool& pool) {
  const std::lock_guard hold(pool.lock);
  return {.inExistence = pool.inExistence,
          .idle = pool.idleCount,
          .inUse = pool.inExistence - pool.idleCount,
          .limit = pool.settings.limit,
          .state = pool.state};
}

}  // namespace kx::twb
