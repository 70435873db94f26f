// A lock that its waiters get in the order of their arrival.
//
// Handing a lock to a thread that sleeps leaves it idle until that thread runs, and then all others queue up
// and sleep, too. So a thread that runs may still take a free lock first, but only in the first millisecond
// of the first waiter's wait.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace kx {

class FairLock {
 public:
  bool tryLock() { return !taken_.load(std::memory_order_relaxed) && !taken_.exchange(true); }
  // False when the time has passed; below 0 there is no limit. Urgent waiters come before all others, and
  // nobody overtakes them.
  bool lockWithin(std::int32_t milliseconds, bool urgent);
  void unlock();

 private:
  using Clock = std::chrono::steady_clock;

  struct Waiter {
    bool urgent;
    Clock::time_point since;
    Waiter* next = nullptr;
    bool hasLock = false;
    std::condition_variable woken{};
  };

  void enter(Waiter* waiter);
  void leave(const Waiter* waiter);

  std::atomic<bool> taken_{false};
  std::mutex guard_;  // of the waiters, and of the step from taken to free
  Waiter* first_ = nullptr;
};

}  // namespace kx
