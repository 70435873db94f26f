/*
 * Keeps, per address, how long its last vain trial took; beginTrial must run before
 * endTrialInVain, which writes through tried_.
 */
#include "lib/client/connection/address_costs.h"

namespace kx {

AddressCost AddressCosts::of(std::string_view address) const {
  const auto found = costs_.find(address);
  return found != costs_.end() ? found->second : AddressCost{};
}

void AddressCosts::beginTrial(std::string_view address) {
  tried_ = &(costs_[std::string(address)] = {});
  start_ = Clock::now();
}

void AddressCosts::endTrialInVain(bool isAvoided) {
  *tried_ = {std::chrono::floor<std::chrono::seconds>(Clock::now() - start_).count(), isAvoided};
}

void AddressCosts::halve() {
  // IsAvoided falls back to false here; 5 seconds become 2, and 1 becomes 0.
  for (auto& [address, cost] : costs_) cost = {cost.Seconds / 2};
}

}  // namespace kx
