// The mutexes that serialise the public operations. A side's mutex is taken before the library's.
#pragma once

#include <mutex>

#include "platform/common/synchronisation.h"

namespace kx::twb {

// Its holder may take it again. It is created on first use and lives until the process ends.
class ApiMutex {
 public:
  void lock();
  void unlock();
  // Never creates the mutex: before the first lock() the time always runs out.
  bool lockWithin(double seconds);

 private:
  MutexHandle handle_ = nullptr;
};

using ApiHold = std::unique_lock<ApiMutex>;

// Gives a hold up for a scope that waits, since what is waited for may need the mutex.
class WithoutApiMutex {
 public:
  explicit WithoutApiMutex(ApiHold& hold) : hold_(hold) { hold_.unlock(); }
  ~WithoutApiMutex() { hold_.lock(); }
  WithoutApiMutex(const WithoutApiMutex&) = delete;
  WithoutApiMutex& operator=(const WithoutApiMutex&) = delete;

 private:
  ApiHold& hold_;
};

[[nodiscard]] ApiHold vyr_api_lock();
[[nodiscard]] ApiHold vyr_tx_api_lock();
[[nodiscard]] ApiHold vyr_rx_api_lock();

// The hold is false when the time ran out. With 0 only a free mutex is taken.
[[nodiscard]] ApiHold vyr_tx_api_lock_timed(double seconds);
[[nodiscard]] ApiHold vyr_rx_api_lock_timed(double seconds);

}  // namespace kx::twb
