// How long channel exits take, for the channel's status.
#pragma once

#include <cstdint>

namespace kx {

struct RSES;

// Measures one call in so many as the channel's monitoring level asks for, until the end of the scope.
class ExitTimeSample {
 public:
  explicit ExitTimeSample(RSES* session);
  ~ExitTimeSample();
  ExitTimeSample(const ExitTimeSample&) = delete;
  ExitTimeSample& operator=(const ExitTimeSample&) = delete;

 private:
  RSES* session_;  // none when this call is not measured
  std::int64_t start_ = 0;
};

}  // namespace kx
