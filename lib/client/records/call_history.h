// The last verbs of a connection: a ring of words for whoever reads a dump of it.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>

namespace kx {

struct CallHistory {
  std::uint32_t Size = 0;  // words that an entry may start at
  std::uint32_t Position = 0;
  std::unique_ptr<std::uint32_t[]> Words;  // with room for the longest entry behind the last start
};

constexpr std::size_t longestHistoryEntry = 5;

// As ZVT_KXI_CALLHIST_SIZE sets it. Throws std::bad_alloc.
CallHistory makeCallHistory();

// Writes the entry whole, also at the end of the ring. The caller holds the connection.
void appendCallHistory(CallHistory& history, std::initializer_list<std::uint32_t> entry);

// First words of the two entries of a verb.
constexpr std::uint32_t historyStart(std::uint32_t verb, std::uint32_t threadNumber) {
  return (verb << 24) + (threadNumber & 0xFFFFFF);
}
constexpr std::uint32_t historyEnd(std::uint32_t verb, std::int32_t compCode, std::int32_t reason) {
  return ((verb + 1) << 24) + (static_cast<std::uint32_t>(compCode) << 16) +
         static_cast<std::uint32_t>(reason);
}

}  // namespace kx
