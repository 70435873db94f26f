// Stored messages are filtered again: each is marked, and none ends the walk through its packet.
#include <gtest/gtest.h>

#include "lib/twb/src/receiver/message_filter.h"
#include "tests/twb/harness/payload.h"

namespace kx::twb::rx {
namespace {

using harness::Property;
using harness::u32;
using Texts = std::vector<std::string>;

class Marking : public testing::Test {
 protected:
  // The body of each message, in brackets when it is not selected. The store knows of no header.
  Texts mark(int tagMode, const Texts& contents) {
    vyrStreamInfo stream{};
    stream.brisk_lane_mode = tagMode;
    stream.msg_properties_enabled = 1;
    vyrPacket packet{};
    packet.stream_info = &stream;
    for (const std::string& content : contents) {
      vyrMessage& message = packet.messages[packet.msg_count++];
      // The packet only points into contents, so the strings must live until the bodies have been
      // read back below.
      message.data = content.data();
      message.length = content.size();
    }
    wanted = markWantedMessages(instance_, topic, packet);

    Texts bodies;
    for (const vyrMessage& message : std::span(packet.messages, packet.msg_count)) {
      // Marking has moved data and length past any tag and block by now, so what they span is the
      // body alone.
      const std::string body(static_cast<const char*>(message.data), message.length);
      bodies.push_back(message.selected != 0 ? body : "[" + body + "]");
    }
    return bodies;
  }

  const std::string block = harness::propertyBlock({{Property::Kind::int32, "n", u32(1)}});
  vyrRxTopic topic;
  std::int32_t wanted = -1;

 private:
  VyrRxInstance instance_;
};

TEST_F(Marking, TheBodyBeginsWhereTheBlockSaysAndABlockBeyondItsLimitsLeavesNone) {
  // A block opens with its own length in four bytes; these are swapped and the rest stays as it
  // was.
  const auto withLength = [&](std::size_t length) { return u32(length) + block.substr(4); };
  // A length three bytes too large skips "gap" and leaves "one". One byte too few cuts into the
  // property, and 1000 reaches past the message: both leave an empty body that is not selected,
  // and the walk still gets to "four".
  EXPECT_EQ(mark(VYR_BKL_MODE_DISABLED,
                 {withLength(block.size() + 3) + "gapone", withLength(block.size() - 1) + "two",
                  withLength(1000) + "three", block + "four"}),
            (Texts{"one", "[]", "[]", "four"}));
  // The result counts the selected messages, here "one" and "four".
  EXPECT_EQ(wanted, 2);
}

TEST_F(Marking, AMessageThatFailsItsTestKeepsItsBodyAndSoManyTestsPassAll) {
  const Texts contents = {harness::bitmapTag("\2") + block + "one", harness::bitmapTag("\1") + block + "two"};
  // The test {0, 1} accepts the tag "\1" and turns down "\2". With 255 such tests it still
  // decides; with 256 the tags no longer matter and both messages pass.
  topic.bitmapTests.assign(255, {0, 1});
  EXPECT_EQ(mark(VYR_BKL_MODE_BITMAP, contents), (Texts{"[one]", "two"}));
  topic.bitmapTests.assign(256, {0, 1});
  EXPECT_EQ(mark(VYR_BKL_MODE_BITMAP, contents), (Texts{"one", "two"}));
}

TEST_F(Marking, NamesAreFilteredOnATopicThatAlsoHasLabels) {
  topic.brisklaneFlags = 1;
  addFlowPattern(topic.flowFilter, "mine");
  EXPECT_EQ(mark(VYR_BKL_MODE_NAME,
                 {harness::nameTag("mine") + block + "one", harness::nameTag("other") + block + "two"}),
            (Texts{"one", "[two]"}));
}

}  // namespace
}  // namespace kx::twb::rx
