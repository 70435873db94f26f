// The store that late joiners replay from has all that a real transmitter sent.
#include "tests/temporary_directory.h"
#include "tests/twb/joint/remote.h"
#include "tests/twb/store/store_file.h"

namespace joint {
namespace {

// The store runs in a process of its own and answers over lines: "ready", "stored" once it has the
// count it was told, and "ended". Its file is read only after it has exited, when nothing more can
// be written.
TEST(Store, KeepsEveryMessageOnceAndInOrderDespiteLoss) {
  constexpr std::size_t count = 300;
  const TemporaryDirectory directory;
  Network network(2);
  network.wire().setRule(randomFaults({10, 5, 5}, 1));
  Process keeper(network[1], {KX_BUILD_DIRECTORY "/twbstore", directory.file("messages"), Multicast.group(),
                              std::to_string(Port)});
  ASSERT_EQ(keeper.readLine(), "ready");
  Transmitter transmitter(&network[0], Multicast);
  Outlet outlet(transmitter);
  std::vector<Bytes> sent;
  // Sizes jump about: message 70 has 4902 bytes, and message 100 only its three digits, as 10000 %
  // 5000 is 0.
  for (std::size_t i = 0; i < count; ++i) sent.push_back(std::to_string(i) + Bytes(i * i % 5000, 'm'));
  outlet.submit(sent);
  keeper.writeLine(std::to_string(count));
  ASSERT_EQ(keeper.readLine(), "stored");
  // The faults stop here, so the end of the stream crosses undisturbed.
  network.wire().setRule(nullptr);
  outlet.close();
  keeper.writeLine("ended");
  ASSERT_EQ(keeper.readLine(), "ended");
  EXPECT_EQ(keeper.wait(), 0);

  const std::string file = directory.read("messages");
  std::string_view unread = file;
  std::vector<Bytes> kept;
  while (const auto record = store::takeRecord(unread)) {
    EXPECT_EQ(record->stream.topic, TopicName);
    // takeRecord shortens `unread`, so this holds only if the last record, and no other, is
    // without messages.
    EXPECT_EQ(record->messages.empty(), unread.empty());
    for (const store::StoredMessage& message : record->messages) {
      kept.push_back(message.content);
      // The message is already in `kept`, so numbers start at 1 and rise by one across records.
      EXPECT_EQ(message.number, kept.size());
    }
  }
  EXPECT_TRUE(kept == sent);
}

}  // namespace
}  // namespace joint
