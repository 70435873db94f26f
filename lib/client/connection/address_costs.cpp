#include "lib/client/connection/address_costs.h"

namespace kx {

std::int64_t AddressCosts::of(std::string_view address) const {
  const auto found = seconds_.find(address);
  return found != seconds_.end() ? found->second : 0;
}

void AddressCosts::beginTrial(std::string_view address) {
  tried_ = &(seconds_[std::string(address)] = 0);
  start_ = Clock::now();
}

void AddressCosts::endTrialInVain() {
  *tried_ = std::chrono::floor<std::chrono::seconds>(Clock::now() - start_).count();
}

void AddressCosts::halve() {
  for (auto& [address, seconds] : seconds_) seconds /= 2;
}

}  // namespace kx
