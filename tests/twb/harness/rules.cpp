#include "tests/twb/harness/rules.h"

#include <algorithm>
#include <cstdio>

namespace harness {
namespace {

// The finishing steps of the generator SplitMix64.
std::uint64_t mix(std::uint64_t state, std::uint64_t value) {
  state += value + 0x9E3779B97F4A7C15;
  state = (state ^ state >> 30) * 0xBF58476D1CE4E5B9;
  state = (state ^ state >> 27) * 0x94D049BB133111EB;
  return state ^ state >> 31;
}

std::uint64_t diceFor(const Crossing& crossing, std::uint64_t seed) {
  std::uint64_t dice = mix(seed, crossing.sequence);
  for (const int value : {crossing.from, crossing.to, static_cast<int>(crossing.type), crossing.seenBefore}) {
    dice = mix(dice, value);
  }
  return dice;
}

}  // namespace

Rule dropOnce(Type type, std::vector<std::uint32_t> sequences, Rule otherwise) {
  return [=](const Crossing& crossing) {
    const bool named = crossing.type == type && std::ranges::count(sequences, crossing.sequence) > 0;
    if (named && crossing.seenBefore == 0) return Drop;
    return otherwise ? otherwise(crossing) : Pass;
  };
}

Rule dropAll(Type type, Rule otherwise) {
  return [=](const Crossing& crossing) {
    if (crossing.type == type) return Drop;
    return otherwise ? otherwise(crossing) : Pass;
  };
}

Rule randomFaults(Faults faults, std::uint64_t seed) {
  std::printf("The wire loses %d %%, doubles %d %% and reorders %d %% of the packets (seed %lu).\n",
              faults.loss, faults.doubling, faults.reordering, seed);
  std::fflush(stdout);
  return [=](const Crossing& crossing) {
    const std::uint64_t dice = diceFor(crossing, seed);
    const int percent = static_cast<int>(dice % 100);
    if (percent < faults.loss) return Drop;
    if (percent < faults.loss + faults.doubling) return Double;
    if (percent >= faults.loss + faults.doubling + faults.reordering) return Pass;
    return holdBehind(1 + static_cast<int>(dice / 100 % 3));
  };
}

}  // namespace harness
