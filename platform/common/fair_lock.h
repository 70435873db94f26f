// A lock that its waiters get in the order of their arrival.
//
// Handing a lock to a thread that sleeps leaves it idle until that thread runs, and then all others line up
// and sleep, too: that halves what busy threads get done. So they contend as for any mutex until one of them
// has lost its patience. That one begins a line, and whoever comes from then on stands behind it.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace kx {

// False when the time has passed; below 0 there is no limit.
bool lockWithin(std::mutex& lock, std::int32_t milliseconds);

class FairLock {
 public:
  static constexpr std::int32_t patience = 20;  // milliseconds; longer than busy threads usually wait

  bool tryLock() { return !hasLine() && lock_.try_lock(); }
  // Urgent waiters stand in front of all others.
  bool lockWithin(std::int32_t milliseconds, bool urgent);
  void unlock() { lock_.unlock(); }

 private:
  struct Waiter {
    bool urgent;
    Waiter* next = nullptr;
    std::condition_variable isFirst{};
  };

  bool hasLine() const { return waiters_.load(std::memory_order_relaxed) != 0; }
  void enterLine(Waiter* waiter);
  void leaveLine(const Waiter* waiter);
  bool waitInLine(Waiter* waiter, std::unique_lock<std::mutex>& line, std::int32_t milliseconds);

  std::mutex lock_;
  std::mutex lineMutex_;  // may be taken with the lock held, never the other way round
  Waiter* first_ = nullptr;
  std::atomic<int> waiters_{0};
};

}  // namespace kx
