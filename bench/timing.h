#pragma once

#include <algorithm>
#include <chrono>
#include <vector>

namespace bench {

constexpr int callsOfARound = 20;

// What one call takes, on average.
template <typename Call>
double secondsOf(const Call& call, int times = callsOfARound) {
  using Clock = std::chrono::steady_clock;
  const auto start = Clock::now();
  for (int i = 0; i < times; ++i) call();
  return std::chrono::duration<double>(Clock::now() - start).count() / times;
}

inline double median(std::vector<double> values) {
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

}  // namespace bench
