// What the attempts to re-establish connections have learnt about addresses: one that is silent holds up the
// next attempts only once the others have failed.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>

namespace kx {

class AddressCosts {
 public:
  // The whole seconds for which the address was last tried in vain.
  std::int64_t of(std::string_view address) const;

  void beginTrial(std::string_view address);
  // Both while connecting and later in the same attempt.
  void endTrialInVain();

  void halve();  // so that each address has its turn again in time
  void forget() { seconds_.clear(); }

  bool ChangedOrder = false;  // of the addresses, in the last attempt

 private:
  using Clock = std::chrono::steady_clock;

  std::map<std::string, std::int64_t, std::less<>> seconds_;
  std::int64_t* tried_ = nullptr;
  Clock::time_point start_;
};

}  // namespace kx
