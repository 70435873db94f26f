// What the attempts to re-establish connections have learnt about addresses: one that is silent holds up the
// next attempts only once the others have failed.
#pragma once

#include <chrono>
#include <compare>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>

namespace kx {

// Of the last trial of an address, if it was in vain.
struct AddressCost {
  std::int64_t Seconds = 0;  // whole ones
  bool IsAvoided = false;    // others that have cost as much go first

  auto operator<=>(const AddressCost&) const = default;
};

class AddressCosts {
 public:
  AddressCost of(std::string_view address) const;

  void beginTrial(std::string_view address);
  // Both while connecting and later in the same attempt.
  void endTrialInVain(bool isAvoided);

  void halve();  // so that each address has its turn again in time
  void forget() { costs_.clear(); }

  bool ChangedOrder = false;  // of the addresses, in the last attempt

 private:
  using Clock = std::chrono::steady_clock;

  std::map<std::string, AddressCost, std::less<>> costs_;
  AddressCost* tried_ = nullptr;
  Clock::time_point start_;
};

}  // namespace kx
