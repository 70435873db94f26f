// Words that any thread may read at any time. They order nothing: where that matters, a lock is named.
#pragma once

#include <atomic>
#include <cstdint>

namespace kx::twb::rx {

template <typename Value>
class Relaxed {
 public:
  Relaxed(Value value = {}) : value_(value) {}
  Relaxed(const Relaxed& other) : value_(other.get()) {}
  Relaxed& operator=(const Relaxed& other) { return *this = other.get(); }
  Relaxed& operator=(Value value) {
    value_.store(value, std::memory_order_relaxed);
    return *this;
  }

  Value get() const { return value_.load(std::memory_order_relaxed); }
  operator Value() const { return get(); }

  // These two give the value as it was.
  Value add(Value amount = 1) { return value_.fetch_add(amount, std::memory_order_relaxed); }
  Value exchange(Value value) { return value_.exchange(value, std::memory_order_relaxed); }

  // Takes the value only if it is `better` than the present one. True when it did.
  template <typename Better>
  bool improve(Value value, Better better) {
    Value present = get();
    while (better(value, present))
      if (value_.compare_exchange_weak(present, value, std::memory_order_relaxed)) return true;
    return false;
  }

 private:
  std::atomic<Value> value_;
};

// A statistic. It is never lowered: a reset moves its baseline.
class Counter {
 public:
  void add(std::uint64_t amount = 1) { total_.add(amount); }
  void reset() { baseline_ = total_; }

  std::uint64_t total() const { return total_; }
  std::uint64_t sinceReset() const { return total_ - baseline_; }

 private:
  Relaxed<std::uint64_t> total_;
  Relaxed<std::uint64_t> baseline_;
};

// Losses, and how many of them the log and the application have yet to hear of.
struct LossCount {
  Counter lost;
  Relaxed<std::uint64_t> unlogged;
  Relaxed<std::uint64_t> untold;

  void add(std::uint64_t count, bool told) {
    lost.add(count);
    unlogged.add(count);
    if (!told) untold.add(count);
  }
};

}  // namespace kx::twb::rx
