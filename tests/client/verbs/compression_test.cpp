#include "lib/wire/protocol.h"
#include "tests/client/verbs/application.h"

// What the channel definition asks for is what both ends do, and the queue manager's refusal counts.
TEST(CompressedChannels, CarryMessagesTheWayTheyAreDefined) {
  const TemporaryDirectory& directory = dataDirectory();
  setenv("KXCLNTCF", directory.file("client.ini").c_str(), 1);
  const std::string text =
      "a message of many words, and of many words again, and again" + std::string(500, '.');
  for (const int known : {15, KXCOMPRESS_SYSTEM, 0}) {
    standin::QueueManager queueManager({.compression = known});
    queueManager.defineQueue("Q");
    Application application(queueManager);
    application.definition.Version = KXCD_LAST_VERSION;
    application.definition.HdrCompList[0] = KXCOMPRESS_SYSTEM;
    application.definition.MsgCompList[0] = KXCOMPRESS_ZLIB_FAST;
    ASSERT_EQ(application.connect(), done);
    KXHOBJ queue = KXHOBJ_NONE;
    ASSERT_EQ(application.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue), done);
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
