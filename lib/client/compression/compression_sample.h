// How much a segment gains by its compression, and what time that takes. Only some segments are looked at.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kx {

struct CompressionState;
struct RSES;

class CompressionSample {
 public:
  // Begins at the first segment of every interval that the channel's monitoring asks for.
  CompressionSample(const RSES& session, CompressionState& state);
  void end(std::size_t plainLength, std::size_t compressedLength) const;

 private:
  const RSES& session_;
  const CompressionState& state_;
  std::int64_t start_ = 0;  // 0: not sampled
};

}  // namespace kx
