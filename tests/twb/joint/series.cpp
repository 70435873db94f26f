/*
 * Builds series of numbered messages, disturbs them on the wire and judges what arrives. The
 * number inside a message lets the checks tell a skipped or repeated message from a damaged one.
 * `gets` waits for an inbox to fill or to report loss and then leaves the comparison to `same`,
 * while `areWholeAndInOrder` needs no copy of what was sent.
 */
#include "tests/twb/joint/series.h"

namespace joint {

Series ofOneSize(int count, std::size_t size, std::uint64_t first) {
  Series series;
  for (int place = 0; place < count; ++place) series.push_back(numberedMessage(first + place, size));
  return series;
}

Series mixed(int count, std::uint64_t first) {
  Series series;
  for (int place = 0; place < count - 1; ++place) {
    // Place 7 gives 3007 bytes and place 57 gives 3057; place 10 gives 8 + 370 % 300 = 78. The
    // small ones stay between 8 and 307 bytes.
    series.push_back(
        numberedMessage(first + place, place % 50 == 7 ? 3000 + place % 4000 : 8 + place * 37 % 300));
  }
  series.push_back(LastMessage);
  return series;
}

Series ofEverySize() {
  constexpr std::size_t LongestOptions = 160;
  Series series;
  const auto add = [&](std::size_t size) { series.push_back(numberedMessage(series.size(), size)); };
  for (const std::size_t size : {1, 2, 7, 8, 255, 256, 65535, 65536, 1 << 20, 1}) add(size);
  // Options in a packet take room from the data, so the border of a split moves. Whatever they
  // take, up to 160 bytes, one round hits it exactly: one full packet, two full packets, and one
  // byte more.
  for (std::size_t less = 0; less <= LongestOptions; ++less) {
    add(PacketSize - less);
    add(2 * (PacketSize - less));
    add(2 * (PacketSize - less) + 1);
  }
  return series;
}

Rule roughWire(std::uint64_t seed, std::uint32_t firstSequence) {
  const Rule others = dropOnce(Type::odata, {firstSequence}, randomFaults({10, 5, 5}, seed));
  return [=](const Crossing& crossing) {
    // Only original data is matched, so a repair of the last message is left to the other faults
    // and can get through.
    const bool isLast = crossing.type == Type::odata && crossing.frame.payload().ends_with(LastMessage);
    return isLast ? Drop : others(crossing);
  };
}

testing::AssertionResult same(const Series& arrived, const Series& sent) {
  // The common part is compared first, so a gap is reported where it begins: if message 5 comes as
  // number 6, one was skipped.
  for (std::size_t place = 0; place < std::min(arrived.size(), sent.size()); ++place) {
    if (arrived[place] == sent[place]) continue;
    const std::optional<std::uint64_t> number = numberOf(arrived[place]);
    return testing::AssertionFailure()
           << "message " << place << " of " << sent[place].size() << " bytes came with "
           << arrived[place].size() << ", as "
           << (number ? "number " + std::to_string(*number) : "none of the series");
  }
  if (arrived.size() == sent.size()) return testing::AssertionSuccess();
  return testing::AssertionFailure() << arrived.size() << " of " << sent.size() << " messages came";
}

testing::AssertionResult gets(const Inbox& inbox, const Series& sent) {
  // The wait may also run out; `same` then tells how many messages came.
  eventually([&] { return inbox.count() >= sent.size() || inbox.events.packetsLost() > 0; });
  // The events of loss come up to a second late; the statistics know at once.
  const int lost = std::max(inbox.events.packetsLost(), inbox.statistics().packets_lost);
  if (lost > 0) return testing::AssertionFailure() << lost << " packets were lost";
  return same(inbox.data(), sent);
}

bool areWholeAndInOrder(const Series& arrived) {
  std::optional<std::uint64_t> last;
  for (const Bytes& message : arrived) {
    const std::optional<std::uint64_t> number = numberOf(message);
    // An empty `last` is below every number, so the first message may have any. 3, 4, 7 passes and
    // 3, 3 does not; an empty series passes.
    if (!number || number <= last) return false;
    last = number;
  }
  return true;
}

}  // namespace joint
