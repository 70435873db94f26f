// What the joint runs send, what the wire does to it, and how it is checked.
#pragma once

#include <gtest/gtest.h>

#include "tests/twb/harness/network.h"
#include "tests/twb/harness/samples.h"
#include "tests/twb/joint/ends.h"

namespace joint {

using Series = std::vector<Bytes>;

// Each series is of numbered messages, from `first` on.
Series ofOneSize(int count, std::size_t size = AloneInAPacket, std::uint64_t first = 0);
// Mostly small, and every fiftieth in several pieces. The last is `LastMessage`.
Series mixed(int count, std::uint64_t first = 0);
// From 1 byte to 1 MB, with every size near those at which a message is split or takes another piece.
Series ofEverySize();

inline const Bytes LastMessage = "the end of the series";

// 10 % loss, 5 % doubling and 5 % reordering both ways. A stream's first data packet, and the one with
// `LastMessage`, are among the lost.
Rule roughWire(std::uint64_t seed, std::uint32_t firstSequence = 1);

testing::AssertionResult same(const Series& arrived, const Series& sent);
// Waits for them. Also, no loss was told or counted.
testing::AssertionResult gets(const Inbox& inbox, const Series& sent);
// Whole messages with rising numbers.
bool areWholeAndInOrder(const Series& arrived);

// Names a test's parameter.
struct NameOfCase {
  template <typename Case>
  std::string operator()(const testing::TestParamInfo<Case>& info) const {
    return info.param.name;
  }
};
inline void PrintTo(const Road& road, std::ostream* stream) {
  *stream << road.name;
}

}  // namespace joint
