/*
 * Checks how the text of reconnection delays becomes pairs of a delay and a bound, including
 * malformed, negative, oversized, surplus and absent input.
 */
#include "lib/client/reconnect/delay_schedule.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace kx {
namespace {

std::vector<DelayPair> pairsOf(const char* text) {
  const ReconnectDelays delays = rrcParseReconDelay(text);
  // LastDelayIndex is the index of the last pair in use, not a count: 1 yields two pairs.
  return {delays.Pairs.begin(), delays.Pairs.begin() + delays.LastDelayIndex + 1};
}

TEST(ReconDelay, IsReadAsPairsWithPrimeBounds) {
  const std::pair<const char*, std::vector<DelayPair>> cases[]{
      {"(1000)(2000,500)", {{1000, 347}, {2000, 541}}},
      {"", {{0, 0}}},
      {"1000", {{0, 0}}},
      {"(0)", {{0, 0}}},
      {"( 5,-1) and (7,200000", {{5, 2}, {7, 199873}}},
      {"(10,0)(-1)(20,0)", {{10, 0}, {0, 0}, {20, 0}}},
      {"(99999999999,0)(", {{2147483647, 0}, {0, 0}}},
  };
  for (const auto& [text, pairs] : cases) EXPECT_EQ(pairsOf(text), pairs) << text;

  std::string many;
  for (int i = 1; i <= 25; ++i) many += "(" + std::to_string(i) + ",0)";
  // Of the 25 pairs given, the 21st is expected to be the last one kept.
  EXPECT_EQ(pairsOf(many.c_str()).back(), (DelayPair{21, 0}));
  EXPECT_EQ(pairsOf(nullptr).back(), (DelayPair{25000, 9391}));
}

}  // namespace
}  // namespace kx
