/*
 * Gives the kinds of mishap on the receive path their places in a shared counter table.
 * Registration happens once, at construction, so counting later needs only the stored index.
 */
#include "lib/twb/src/receiver/diagnostics.h"

namespace kx::twb::rx {
namespace {

// In the order of Mishap.
constexpr const char* mishapNames[] = {"RecvQ empty",
                                       "Bad Packet type",
                                       "Bad VYR signature",
                                       "Bad CheckSum",
                                       "Bad PGM Option",
                                       "Lead advanced by SPM",
                                       "Left  of rWindow range",
                                       "Right of rWindow range",
                                       "Packet dropped because of pool shortage",
                                       "Failed to put packet in dataQ",
                                       "Odata <= lead"};

}  // namespace

std::size_t diag_counter_register(VyrDiagCounters& table, std::string_view owner, std::string_view text) try {
  const std::lock_guard hold(table.lock);
  // The first registration fills place 0 with the overflow text, so real counters start at 1. With
  // a capacity of 3, two fit and the third gets 0.
  if (table.names.empty()) table.names.emplace_back("No more space for diagnostics messages");
  if (table.names.size() == table.capacity) return 0;
  table.names.push_back(std::string(owner).append(": ").append(text));
  return table.names.size() - 1;
} catch (const std::bad_alloc&) {
  return 0;
}

// Each PacketProcessor registers its own set, under the same texts. The names must stay in step
// with Mishap, whose values index both arrays.
Diagnostics::Diagnostics(VyrDiagCounters& table) : table_(table) {
  for (std::size_t index = 0; index < indexes_.size(); ++index)
    indexes_[index] = diag_counter_register(table, "PacketProcessor", mishapNames[index]);
}

}  // namespace kx::twb::rx
