/*
 * Counts samples in buckets of equal width and works out minimum, maximum, mean and percentiles
 * when a report is asked for. A sample inside the buckets leaves just a count, so its value is
 * known to the nearest bucket; those outside go into an exact sum, minimum and maximum. A report
 * merges the two. The helpers expect the caller to hold the histogram's lock, except in
 * lat_create, where no other thread has the histogram yet.
 */
#include "lib/twb/src/foundation/histogram.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <new>
#include <span>

#include "lib/twb/src/foundation/clocks.h"

namespace kx::twb {
namespace {

constexpr double beyondAnySample = 1e30;

std::span<std::uint32_t> bucketsOf(VyrLatencyHistogram& histogram) {
  return {histogram.buckets.get(), static_cast<std::size_t>(histogram.bucketCount)};
}

void reset(VyrLatencyHistogram& histogram, std::uint32_t messageCount) {
  std::ranges::fill(bucketsOf(histogram), 0);
  histogram.counterBase = messageCount;
  histogram.messages = histogram.samples = histogram.outOfRange = 0;
  histogram.sum = 0;
  // The extremes start the wrong way round, so that the first ordinary value compared with them
  // replaces both.
  histogram.minimum = beyondAnySample;
  histogram.maximum = -beyondAnySample;
  histogram.start = vyr_time_now();
}

// A percentile that lies among the samples outside the buckets is the maximum.
double percentile(VyrLatencyHistogram& histogram, double fraction, double maximum) {
  // Walks up until the buckets hold the wanted share. With counts 4, 5, 1 and 1000 buckets per
  // second, the median needs 5 of 10 samples: the sum goes 4, 9 and stops at bucket 1, which gives
  // 0.001.
  double counted = 0;
  for (std::int32_t bucket = 0; bucket < histogram.bucketCount; ++bucket) {
    counted += histogram.buckets[bucket];
    if (counted >= fraction * histogram.samples) return bucket / histogram.bucketsPerSecond;
  }
  return maximum;
}

// Needs at least one sample, since the mean divides by their number.
void reportSamples(VyrLatencyHistogram& histogram, VyrLatencyReport& report) {
  double sum = histogram.sum;
  report.out_of_range = histogram.outOfRange;
  report.minimum = histogram.minimum;
  report.maximum = histogram.maximum;
  for (std::int32_t bucket = 0; bucket < histogram.bucketCount; ++bucket) {
    // An empty bucket must not count: bucket 0 would pull the minimum down to 0.
    if (histogram.buckets[bucket] == 0) continue;
    const double value = bucket / histogram.bucketsPerSecond;
    sum += histogram.buckets[bucket] * value;
    report.minimum = std::min(report.minimum, value);
    report.maximum = std::max(report.maximum, value);
  }
  report.mean = sum / histogram.samples;

  // Comes after the loop because percentile needs the final maximum.
  if (histogram.bucketCount > 0) {
    report.percentile_50 = percentile(histogram, 0.5, report.maximum);
    report.percentile_90 = percentile(histogram, 0.9, report.maximum);
    report.percentile_95 = percentile(histogram, 0.95, report.maximum);
    report.percentile_99 = percentile(histogram, 0.99, report.maximum);
  }
  if (report.buckets != nullptr && report.bucket_capacity > 0) {
    report.bucket_width = 1 / histogram.bucketsPerSecond;
    report.buckets_copied = std::min(histogram.bucketCount, report.bucket_capacity);
    std::copy_n(histogram.buckets.get(), report.buckets_copied, report.buckets);
  }
}

void clearFigures(VyrLatencyReport& report) {
  // The report is also the request: the caller's array, its capacity and the reset flag must
  // survive the clearing.
  const VyrLatencyReport given = report;
  report = {};
  report.buckets = given.buckets;
  report.bucket_capacity = given.bucket_capacity;
  report.reset = given.reset;
}

}  // namespace

std::unique_ptr<VyrLatencyHistogram> lat_create(std::int32_t bucketCount, double bucketWidth,
                                                std::uint32_t messageCount) {
  std::unique_ptr<VyrLatencyHistogram> histogram(new (std::nothrow) VyrLatencyHistogram);
  if (histogram == nullptr) return nullptr;
  if (bucketCount > 0) {
    // The counts are uninitialised until the reset below. Without buckets all samples lie outside,
    // and the report has no percentiles.
    histogram->buckets.reset(new (std::nothrow) std::uint32_t[static_cast<std::size_t>(bucketCount)]);
    if (histogram->buckets == nullptr) return nullptr;
    histogram->bucketCount = bucketCount;
  }
  if (bucketWidth > 0) histogram->bucketsPerSecond = 1 / bucketWidth;
  reset(*histogram, messageCount);
  return histogram;
}

void lat_reset(VyrLatencyHistogram& histogram, std::uint32_t messageCount) {
  const std::lock_guard hold(histogram.lock);
  reset(histogram, messageCount);
}

void lat_add_sample(VyrLatencyHistogram* histogram, double seconds) {
  // A time from a packet can be anything.
  if (histogram == nullptr || std::isnan(seconds)) return;
  const std::lock_guard hold(histogram->lock);
  if (histogram->samples == std::numeric_limits<std::uint32_t>::max()) reset(*histogram, histogram->messages);
  ++histogram->samples;

  // Rounds to the nearest bucket: at a width of 0.001, 0.0024 goes to bucket 2 and 0.0026 to
  // bucket 3. Bucket 0 also takes -0.0004.
  const double bucket = std::floor(seconds * histogram->bucketsPerSecond + 0.5);
  // Compared as a double, because converting a negative or huge value to an index first would be
  // undefined.
  if (bucket >= 0 && bucket < histogram->bucketCount) {
    ++histogram->buckets[static_cast<std::size_t>(bucket)];
    return;
  }
  if (histogram->bucketCount > 0) ++histogram->outOfRange;
  histogram->sum += seconds;
  histogram->minimum = std::min(histogram->minimum, seconds);
  histogram->maximum = std::max(histogram->maximum, seconds);
}

void lat_report(VyrLatencyHistogram* histogram, VyrLatencyReport* report, std::uint32_t messageCount) {
  if (report == nullptr) return;
  clearFigures(*report);
  if (histogram == nullptr) return;

  const std::lock_guard hold(histogram->lock);
  // The unsigned difference stays right when the owner's counter wraps: a base of 4294967290 and a
  // count of 4 give 10.
  histogram->messages = std::max(messageCount - histogram->counterBase, histogram->samples);
  report->samples = histogram->samples;
  report->messages = histogram->messages;
  report->elapsed = vyr_time_now() - histogram->start;
  if (histogram->samples > 0) reportSamples(*histogram, *report);
  // Under the same lock as the figures, so no sample is lost between report and reset.
  if (report->reset != 0) reset(*histogram, messageCount);
}

}  // namespace kx::twb
