// Latencies and queue lengths, counted in buckets of one width. Any thread may add and report.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

#include "lib/twb/include/vyr_common.h"

namespace kx::twb {

struct VyrLatencyHistogram {
  std::int32_t bucketCount = 0;
  double bucketsPerSecond = 1;

  std::mutex lock;  // guards what follows
  std::unique_ptr<std::uint32_t[]> buckets;
  std::uint32_t counterBase = 0;  // the owner's count of messages at the last reset
  std::uint32_t messages = 0;     // since then, as of the last report
  std::uint32_t samples = 0;
  std::uint32_t outOfRange = 0;
  double start = 0;
  // Of the samples that lie in no bucket.
  double sum = 0, minimum = 0, maximum = 0;
};

// Null when memory runs out. Bucket b holds the samples that round to b widths.
std::unique_ptr<VyrLatencyHistogram> lat_create(std::int32_t bucketCount, double bucketWidth,
                                                std::uint32_t messageCount);
void lat_reset(VyrLatencyHistogram& histogram, std::uint32_t messageCount);

// Both allow null. A report without a histogram is empty.
void lat_add_sample(VyrLatencyHistogram* histogram, double seconds);
void lat_report(VyrLatencyHistogram* histogram, VyrLatencyReport* report, std::uint32_t messageCount);

}  // namespace kx::twb
