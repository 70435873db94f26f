/*
 * Sends messages over channels that ask for compression and gets them back, to see that the
 * contents survive and that the flags in the segment headers match what both ends agreed on. The
 * first two tests open their queue through a common helper that writes the wanted methods into the
 * channel definition before the connect. The last one asks for no compression and has the queue
 * manager claim it in a reply.
 */
#include <algorithm>
#include <random>

#include "lib/wire/protocol.h"
#include "platform/common/text.h"
#include "tests/client/verbs/application.h"

namespace {

// With the queue Q open, over a channel that asks for compression.
KXHOBJ start(Application& application, std::int32_t messageCode) {
  // The compression lists are later additions to the definition, so it is given the highest
  // version to make them part of it.
  application.definition.Version = KXCD_LAST_VERSION;
  application.definition.HdrCompList[0] = KXCOMPRESS_SYSTEM;
  application.definition.MsgCompList[0] = messageCode;
  // The checks are EXPECT because ASSERT cannot be used in a function that returns a value.
  EXPECT_EQ(application.connect(), done);
  KXHOBJ queue = KXHOBJ_NONE;
  EXPECT_EQ(application.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue), done);
  return queue;
}

}  // namespace

// What the channel definition asks for is what both ends do, and the queue manager's refusal counts.
TEST(CompressedChannels, CarryMessagesTheWayTheyAreDefined) {
  const TemporaryDirectory& directory = dataDirectory();
  setenv("KXCLNTCF", directory.file("client.ini").c_str(), 1);
  const std::string text =
      "a message of many words, and of many words again, and again" + std::string(500, '.');
  // The queue manager agrees to everything, to compressed headers only, or to nothing. With 15
  // both flags must be set, with KXCOMPRESS_SYSTEM only the one for headers, with 0 neither, and
  // the text must arrive in all three cases.
  for (const int known : {15, KXCOMPRESS_SYSTEM, 0}) {
    standin::QueueManager queueManager({.compression = known});
    queueManager.defineQueue("Q");
    Application application(queueManager);
    const KXHOBJ queue = start(application, KXCOMPRESS_ZLIB_FAST);
    // Repeated so that anything a message leaves behind in the compression would show in the next.
    for (int i = 0; i < 3; ++i) {
      ASSERT_EQ(application.put(queue, text), done);
      std::string got(1000, '\0');
      ASSERT_EQ(application.get(queue, &got), done);
      EXPECT_EQ(got, text);
    }
    const int marks = queueManager.lastRequest(standin::Step::put)[kx::tshFlags2];
    EXPECT_EQ((marks & kx::flowHeaderCompressed) != 0, known != 0);
    EXPECT_EQ((marks & kx::flowDataCompressed) != 0, known == 15);
    EXPECT_EQ(application.disconnect(), done);
    EXPECT_EQ(queueManager.problems(), "");
  }
}

// They do not get shorter, and are longer than a segment.
TEST(CompressedChannels, CarryRandomBytes) {
  setenv("KXCLNTCF", dataDirectory().file("client.ini").c_str(), 1);
  // A fixed seed gives the same bytes in each run, so a failure can be repeated.
  std::mt19937 random(1);
  std::string bytes(100001, ' ');
  std::ranges::generate(bytes, [&] { return static_cast<char>(random()); });
  for (const std::int32_t code : {KXCOMPRESS_RLE, KXCOMPRESS_ZLIB_FAST, KXCOMPRESS_ZLIB_HIGH}) {
    standin::QueueManager queueManager({.compression = 15});
    queueManager.defineQueue("Q");
    Application application(queueManager);
    const KXHOBJ queue = start(application, code);
    ASSERT_EQ(application.put(queue, bytes), done);
    std::string got(bytes.size(), ' ');
    EXPECT_EQ(application.get(queue, &got), done);
    // Compared outside of EXPECT_EQ, which would print 100001 bytes of noise on a failure.
    EXPECT_TRUE(got == bytes);
    EXPECT_EQ(application.disconnect(), done);
    EXPECT_EQ(queueManager.problems(), "");
  }
}

// Whoever looks for the cause finds it in the error log.
TEST(CompressedChannels, TellWhichOfThemBringsWhatIsNotCompressed) {
  const TemporaryDirectory& directory = dataDirectory();
  setenv("KXCLNTCF", directory.file("client.ini").c_str(), 1);
  int number = 0;
  for (const std::uint32_t conversations : {0, 10}) {
    for (const std::int32_t readsAhead : {KXOO_NO_READ_AHEAD, KXOO_READ_AHEAD}) {
      standin::QueueManager queueManager({.conversationsPerSocket = conversations});
      queueManager.defineQueue("Q");
      Application application(queueManager);
      // The four runs write to the same log, so each has a channel name of its own, CHANNEL.1 to
      // CHANNEL.4, and cannot find the message of an earlier one.
      const std::string channel = "CHANNEL." + std::to_string(++number);
      kx::setField(application.definition.ChannelName, channel);
      ASSERT_EQ(application.connect(), done);
      KXHOBJ queue = KXHOBJ_NONE;
      ASSERT_EQ(application.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT | readsAhead, &queue), done);
      std::string data(10, ' ');
      ASSERT_EQ(application.get(queue, &data), failed(KXRC_NO_MSG_AVAILABLE));

      // With shared sockets the header is longer by tshmLength - tshLength, and the flags lie that
      // much further back. Without sharing they are at tshFlags2 itself.
      const std::size_t marks = kx::tshFlags2 + (conversations == 0 ? 0 : kx::tshmLength - kx::tshLength);
      // The connect did not ask for compression, so a reply that is marked as compressed breaks
      // the protocol.
      queueManager.failNext(standin::Step::put,
                            {.edit = [=](standin::Bytes& reply) { reply[marks] |= kx::flowDataCompressed; }});
      EXPECT_EQ(application.put(queue, "message"), failed(KXRC_CONNECTION_BROKEN));
      // The answer does not matter here, as the connection is already broken.
      application.disconnect();
      const std::string log = directory.read("errors/error.log");
      EXPECT_NE(log.find("protocol was broken on " + channel), std::string::npos) << log;
    }
  }
}
