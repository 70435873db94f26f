// Limits the bytes that a transmitter sends.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>

namespace kx::twb {

struct VyrTokenBucket {
  // Set at creation. Rates are bytes a millisecond.
  std::int64_t packetSize = 0;
  std::int64_t minimumRate = 0;
  std::int64_t maximumRate = 0;

  std::mutex lock;  // guards what follows
  std::condition_variable refilled;
  std::int64_t rate = 0;
  std::int64_t depth = 0;
  double tokens = 0;
  double lastRefill = 0;  // seconds on the monotonic clock
  bool running = true;
};

// A full bucket. Null, with a line on the standard error stream, for a rate below 1000.
std::unique_ptr<VyrTokenBucket> init_bucket(std::uint64_t bytesPerSecond, int packetSize);

// Waits for the tokens while the bucket runs. False, and nothing is taken, for more than its depth.
bool token_bucket_take(VyrTokenBucket& bucket, std::int64_t bytes);
// Takes what is there, and never waits.
void token_bucket_charge(VyrTokenBucket& bucket, std::int64_t bytes);
// Adds the tokens for the time since the last refill, and wakes all who wait. `now` is vyr_time_now().
void token_bucket_refill(VyrTokenBucket& bucket, double now);

std::int64_t token_bucket_rate(VyrTokenBucket& bucket);
// Keeps the rate between minimum and maximum, fits the depth to it, and gives the rate in effect.
std::int64_t token_bucket_set_rate(VyrTokenBucket& bucket, std::int64_t bytesPerMilli);

// Ends all waits, for good.
void token_bucket_stop(VyrTokenBucket& bucket);

}  // namespace kx::twb
