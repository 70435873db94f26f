// The n receivers that have acknowledged most. What the slowest of them has, n receivers have.
#pragma once

#include <cstdint>
#include <vector>

#include "lib/twb/src/foundation/sequence_number.h"

namespace kx::twb::tx {

struct Acker {
  std::uint64_t receiver = 0;  // 0: the place is free
  SequenceNumber acknowledged{};
};

struct AckerTable {
  std::vector<Acker> entries;
  std::size_t cursor = 0;  // the first entry with the earliest number

  SequenceNumber earliest() const { return entries[cursor].acknowledged; }
};

// For a table that is not empty. A newcomer replaces the slowest. Gives what all in the table have now, or
// the report's own number when that is no later.
SequenceNumber update_acker_table(AckerTable& table, std::uint64_t receiver, SequenceNumber acknowledged);

// The table with another number of places: the fastest receivers stay. Free places start just before the
// earliest number, which for an empty table is `start`.
AckerTable resizedAckerTable(const AckerTable& table, std::size_t places, SequenceNumber start);

}  // namespace kx::twb::tx
