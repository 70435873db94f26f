#include "lib/twb/src/foundation/api_mutex.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <new>

#include "platform/common/fair_lock.h"

namespace kx::twb {
namespace {

constinit ApiMutex libraryMutex;
constinit ApiMutex transmitterMutex;
constinit ApiMutex receiverMutex;

ApiHold holdWithin(ApiMutex& mutex, double seconds) {
  return mutex.lockWithin(seconds) ? ApiHold(mutex, std::adopt_lock) : ApiHold(mutex, std::defer_lock);
}

}  // namespace

// Fair, since a topic's creation holds it while it waits for the manager, and the next may follow at once.
void ApiMutex::lock() {
  if (xcsCreateThreadMutexSemX(&handle_, 0, mutexIsFair) != rcOk) throw std::bad_alloc();
  // The thread that ends the process is refused a mutex that another one holds. It must not go on without.
  while (xcsRequestThreadMutexSem(handle_, waitWithoutLimit) != rcOk) sleepMilliseconds(1);
}

void ApiMutex::unlock() {
  xcsReleaseThreadMutexSem(handle_);
}

bool ApiMutex::lockWithin(double seconds) {
  const auto milliseconds = static_cast<std::int32_t>(std::ceil(std::clamp(seconds * 1000, 0.0, 2e9)));
  // A short wait would be over before it had a place in the line.
  const auto request = milliseconds <= FairLock::patience ? requestMutexUrgently : xcsRequestThreadMutexSem;
  if (const MutexHandle handle = std::atomic_ref(handle_).load(std::memory_order_acquire))
    return request(handle, milliseconds) == rcOk;
  sleepMilliseconds(static_cast<unsigned>(milliseconds));
  return false;
}

ApiHold vyr_api_lock() {
  return ApiHold(libraryMutex);
}

ApiHold vyr_tx_api_lock() {
  return ApiHold(transmitterMutex);
}

ApiHold vyr_rx_api_lock() {
  return ApiHold(receiverMutex);
}

ApiHold vyr_tx_api_lock_timed(double seconds) {
  return holdWithin(transmitterMutex, seconds);
}

ApiHold vyr_rx_api_lock_timed(double seconds) {
  return holdWithin(receiverMutex, seconds);
}

}  // namespace kx::twb
