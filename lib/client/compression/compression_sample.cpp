/*
 * Times sampled segments and records what their coding gained, in per cent, in the running
 * averages of the channel's status entry. The constructor picks the segment and starts the clock;
 * end() is called once the coding is done and does nothing for a segment that was not picked.
 */
#include "lib/client/compression/compression_sample.h"

#include <algorithm>

#include "lib/client/compression/compression_state.h"
#include "lib/client/records/channel_status_entry.h"
#include "lib/client/records/session_record.h"
#include "platform/common/host_services.h"

namespace kx {
namespace {

constexpr std::uint8_t fewSamples = 8;
constexpr std::uint8_t manySamples = 64;

// The new sample counts as one of `samples`, which must not be 0. With 8 samples, an average of 40
// and a new value of 80 give (40 * 7 + 80) / 8 = 45.
void average(std::atomic<std::uint32_t>& value, std::uint32_t sample, std::uint32_t samples) {
  value = (value * (samples - 1) + sample) / samples;
}

void add(SampledAverage& averages, std::uint32_t sample, std::uint8_t samples) {
  average(averages.ShortTerm, sample, std::min(samples, fewSamples));
  average(averages.LongTerm, sample, std::min(samples, manySamples));
}

std::int64_t now() {
  std::int64_t microseconds = 0;
  xcsQueryMTimeFn(&microseconds);
  return microseconds;
}

}  // namespace

CompressionSample::CompressionSample(const RSES& session, CompressionState& state)
    : session_(session), state_(state) {
  const auto interval = session.MonitoringSampleRate;
  if (interval != 0 && state.Samples % interval == 0) {
    start_ = now();
    state.Samples = std::min(state.Samples, manySamples);
  }
  // Raised before end() reads it, so that the divisor there is at least 1.
  ++state.Samples;
}

void CompressionSample::end(std::size_t plainLength, std::size_t compressedLength) const {
  if (start_ == 0) return;
  // A segment that grew by its fill counts as no gain; 1000 bytes that became 250 give 750 * 100 /
  // 1000 = 75.
  const std::size_t saved = plainLength - std::min(plainLength, compressedLength);
  CompressionStatistics& statistics = session_.StatusEntry->Compression;
  add(statistics.Rate, static_cast<std::uint32_t>(saved * 100 / plainLength), state_.Samples);
  add(statistics.Time, static_cast<std::uint32_t>(std::max<std::int64_t>(now() - start_, 0)), state_.Samples);
}

}  // namespace kx
