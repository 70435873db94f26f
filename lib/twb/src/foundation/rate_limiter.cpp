/*
 * Hands out tokens from a balance that a periodic refill tops up. Takers subtract first and, if
 * blocking, sleep until the balance is no longer negative; refill and disable wake them all to
 * look again.
 */
#include "lib/twb/src/foundation/rate_limiter.h"

#include <algorithm>
#include <new>

namespace kx::twb {

std::unique_ptr<VyrRateLimiter> rate_limiter_create(std::uint32_t tokensPerSecond, int periodMilli) {
  if (tokensPerSecond == 0 || periodMilli < 1) return nullptr;
  std::unique_ptr<VyrRateLimiter> limiter(new (std::nothrow) VyrRateLimiter);
  if (limiter == nullptr) return nullptr;
  limiter->rate = tokensPerSecond;
  limiter->refillSeconds = periodMilli * 0.001;
  limiter->refills = 1;
  // Starts with one period's worth: 1000 tokens a second and 20 ms give 20.
  limiter->balance = limiter->refillSeconds * limiter->rate;
  return limiter;
}

bool rate_limiter_take(VyrRateLimiter& limiter, double tokens, bool blocking) {
  std::unique_lock hold(limiter.lock);
  if (!blocking && limiter.balance <= 0) return false;
  limiter.balance -= tokens;
  if (!blocking) return true;
  // The debt is shared, so one large take holds up every blocking taker. If disabling ends the
  // wait, the tokens stay subtracted.
  limiter.refilled.wait(hold, [&] { return !limiter.enabled || limiter.balance >= 0; });
  return limiter.balance >= 0;
}

void rate_limiter_refill(VyrRateLimiter& limiter, std::uint64_t due, std::uint64_t now) {
  const std::uint64_t lateMilli = now > due ? now - due : 0;
  const std::lock_guard hold(limiter.lock);
  limiter.refills += 1;
  limiter.refillSeconds += static_cast<double>(lateMilli + rateLimiterRefillMilli) * 0.001;
  // Uses the mean interval so far. The cap below keeps at most two refills in store.
  const double tokens = limiter.rate * limiter.refillSeconds / limiter.refills;
  limiter.balance = std::min(limiter.balance + tokens, 2 * tokens);
  limiter.refilled.notify_all();
}

void rate_limiter_disable(VyrRateLimiter& limiter) {
  const std::lock_guard hold(limiter.lock);
  limiter.enabled = false;
  limiter.refilled.notify_all();
}

}  // namespace kx::twb
