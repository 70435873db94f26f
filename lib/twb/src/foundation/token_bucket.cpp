#include "lib/twb/src/foundation/token_bucket.h"

#include <algorithm>
#include <cstdio>

#include "lib/twb/src/foundation/clocks.h"

namespace kx::twb {
namespace {

constexpr std::int64_t leastDepth = 65000;
constexpr std::int64_t usualMinimumRate = 100;

void setRate(VyrTokenBucket& bucket, std::int64_t rate) {
  bucket.rate = std::clamp(rate, bucket.minimumRate, bucket.maximumRate);
  bucket.depth = std::max((bucket.packetSize + 10) * bucket.rate * 2, leastDepth);
}

}  // namespace

std::unique_ptr<VyrTokenBucket> init_bucket(std::uint64_t bytesPerSecond, int packetSize) {
  const auto rate = static_cast<std::int64_t>(bytesPerSecond / 1000);
  if (rate == 0) {
    std::fputs("Token Bucket transmission rate error\n", stderr);
    return nullptr;
  }
  auto bucket = std::make_unique<VyrTokenBucket>();
  bucket->packetSize = packetSize;
  bucket->maximumRate = rate;
  bucket->minimumRate = std::min(rate, usualMinimumRate);
  setRate(*bucket, rate);
  bucket->tokens = static_cast<double>(bucket->depth);
  bucket->lastRefill = vyr_time_now();
  return bucket;
}

bool token_bucket_take(VyrTokenBucket& bucket, std::int64_t bytes) {
  const auto wanted = static_cast<double>(bytes);
  std::unique_lock hold(bucket.lock);
  // The depth may shrink during the wait.
  bucket.refilled.wait(hold,
                       [&] { return bytes > bucket.depth || !bucket.running || bucket.tokens >= wanted; });
  if (bytes > bucket.depth) return false;
  bucket.tokens -= wanted;
  return true;
}

void token_bucket_charge(VyrTokenBucket& bucket, std::int64_t bytes) {
  const std::lock_guard hold(bucket.lock);
  bucket.tokens = std::max(bucket.tokens - static_cast<double>(bytes), 0.0);
}

void token_bucket_refill(VyrTokenBucket& bucket, double now) {
  const std::lock_guard hold(bucket.lock);
  if (now <= bucket.lastRefill) return;
  const double earned = static_cast<double>(bucket.rate) * (now - bucket.lastRefill) * 1000;
  bucket.tokens = std::min(bucket.tokens + earned, static_cast<double>(bucket.depth));
  bucket.lastRefill = now;
  bucket.refilled.notify_all();
}

std::int64_t token_bucket_rate(VyrTokenBucket& bucket) {
  const std::lock_guard hold(bucket.lock);
  return bucket.rate;
}

std::int64_t token_bucket_set_rate(VyrTokenBucket& bucket, std::int64_t bytesPerMilli) {
  const std::lock_guard hold(bucket.lock);
  setRate(bucket, bytesPerMilli);
  return bucket.rate;
}

void token_bucket_stop(VyrTokenBucket& bucket) {
  const std::lock_guard hold(bucket.lock);
  bucket.running = false;
  bucket.refilled.notify_all();
}

}  // namespace kx::twb
