// Limits the receiver's requests for repair. A taker may run into debt, which later refills pay off.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>

namespace kx::twb {

struct VyrRateLimiter {
  std::mutex lock;  // guards all
  std::condition_variable refilled;
  double rate = 0;  // tokens a second
  double balance = 0;
  double refillSeconds = 0;  // the sum of the intervals between refills
  double refills = 0;
  bool enabled = true;
};

// Null for a rate of 0, a period below 1, or when memory runs out.
std::unique_ptr<VyrRateLimiter> rate_limiter_create(std::uint32_t tokensPerSecond, int periodMilli);
// Blocking: takes, and waits until the debt is paid; false when the limiter is disabled first. Otherwise:
// false, and nothing is taken, unless the balance is above 0.
bool rate_limiter_take(VyrRateLimiter& limiter, double tokens, bool blocking);

inline constexpr std::uint64_t rateLimiterRefillMilli = 5;
// For a timer task, with its two times.
void rate_limiter_refill(VyrRateLimiter& limiter, std::uint64_t due, std::uint64_t now);
// Ends all waits, for good.
void rate_limiter_disable(VyrRateLimiter& limiter);

}  // namespace kx::twb
