// What the wire does to a PGM packet on its way to one host.
#pragma once

#include "tests/twb/harness/frame.h"

namespace harness {

struct Crossing {
  int from, to;
  Type type;
  std::uint32_t sequence;
  int seenBefore;  // how often this stream's packet of that type and number went this way already
  const Frame& frame;
};

struct Verdict {
  int copies = 1;
  int behindPackets = 0;  // held until that many more of the same sender have passed to the same host
  Duration delay{};
};
inline constexpr Verdict Pass{};
inline constexpr Verdict Drop{.copies = 0};
inline constexpr Verdict Double{.copies = 2};
constexpr Verdict holdBehind(int packets) {
  return {.behindPackets = packets};
}
constexpr Verdict holdFor(Duration time) {
  return {.delay = time};
}

// Runs on the wire's thread.
using Rule = std::function<Verdict(const Crossing&)>;

// Drops those packets the first time that they come, and leaves all else to the other rule.
Rule dropOnce(Type type, std::vector<std::uint32_t> sequences, Rule otherwise = nullptr);
Rule dropAll(Type type, Rule otherwise = nullptr);

// In percent.
struct Faults {
  int loss = 0;
  int doubling = 0;
  int reordering = 0;
};

// Its verdicts depend on the seed and the values of a crossing, never on timing. The seed is printed.
Rule randomFaults(Faults faults, std::uint64_t seed);

}  // namespace harness
