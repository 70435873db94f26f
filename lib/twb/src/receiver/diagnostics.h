// Counters of what goes wrong on the receive path, too often to be logged each time.
#pragma once

#include <array>
#include <string_view>

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// The counter's index; 0, which all of them then share, when the table is full.
std::size_t diag_counter_register(VyrDiagCounters& table, std::string_view owner, std::string_view text);

enum class Mishap {
  noBuffer,
  badType,
  badSignature,
  badChecksum,
  badOption,
  leadAdvancedBySpm,
  leftOfWindow,
  rightOfWindow,
  poolShortage,
  notStored,
  oldOdata,
};

// The counters of one PacketProcessor.
class Diagnostics {
 public:
  explicit Diagnostics(VyrDiagCounters& table);

  // Gives the count as it was.
  std::int32_t hit(Mishap mishap) const {
    return table_.values[indexes_[static_cast<std::size_t>(mishap)]].add();
  }

 private:
  VyrDiagCounters& table_;
  std::array<std::size_t, static_cast<std::size_t>(Mishap::oldOdata) + 1> indexes_{};
};

}  // namespace kx::twb::rx
