// Connects that do not go the everyday way.
#include <atomic>
#include <thread>

#include "tests/client/verbs/application.h"

namespace {

using standin::Step;
using Connects = VerbTest;

TEST_F(Connects, ToAHealthyQueueManagerDoNotWaitForOneThatJoinsAStoppedOne) {
  // The connect below joins the socket of the fixture's connection and then waits for an answer
  // that does not come.
  queueManager_.failNext(Step::startConversation, {.noReply = true});
  std::atomic<bool> gaveUp = false;
  std::thread joining([&] {
    Application(queueManager_).connect();
    gaveUp = true;
  });
  while (queueManager_.requests(Step::startConversation) == 0) std::this_thread::yield();

  const standin::QueueManager healthy;
  Application application(healthy);
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(application.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
  // Shows that the other connect was still waiting, so the healthy one really did get through
  // beside it.
  EXPECT_FALSE(gaveUp);
  EXPECT_EQ(application.disconnect(), done);
  // Nothing else would end the waiting connect, and the join would hang.
  queueManager_.breakConnections();
  joining.join();
}

// It goes to the connection at once, whose thread still waits for it.
TEST_F(Connects, FailWhereTheirConversationIsStartedUnderAnotherRequest) {
  for (const std::uint32_t request : {1, 2}) {
    queueManager_.failNext(Step::startConversation, {.request = request});
    Application other(queueManager_);
    EXPECT_EQ(other.connect(KXCNO_HANDLE_SHARE_BLOCK), failed(KXRC_HOST_NOT_AVAILABLE));
    // The fixture's connection shares the socket, so it is lost as well and has to be renewed for
    // the next round.
    EXPECT_EQ(application_.disconnect(), failed(KXRC_CONNECTION_BROKEN));
    EXPECT_EQ(application_.connect(), done);
  }
}

TEST_F(Connects, TakeTheShortConnectionNameOfTheOldestDefinition) {
  Application oldest(queueManager_);
  oldest.definition.Version = 1;
  // The copy is limited to the size of the field and adds no terminating zero.
  queueManager_.address().copy(oldest.definition.ShortConnectionName, sizeof KXCD::ShortConnectionName);
  EXPECT_EQ(oldest.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  EXPECT_EQ(oldest.disconnect(), done);
}

TEST_F(Connects, HearOfALowerSharingCountInALaterAnswer) {
  // When the later answer allows 2 conversations, three connects need two sockets, 2 + 1. When it
  // says 0, a connect has a socket of its own.
  for (const auto& [later, connects, sockets] : {std::tuple(2, 3, 2), std::tuple(0, 1, 1)}) {
    standin::QueueManager modest({.maxSegmentSize = 4096});  // its first answer asks for a second proposal
    // The first answer passes unchanged and only the second carries the lower count, so a client
    // that kept to the first would put all three on one socket.
    modest.failNext(Step::initialData, {.skip = 1, .numbers = {{standin::Field::conversations, later}}});
    std::vector applications(connects, Application(modest));
    for (Application& application : applications)
      EXPECT_EQ(application.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
    EXPECT_EQ(modest.counters().sockets, sockets);
    for (Application& application : applications) EXPECT_EQ(application.disconnect(), done);
    EXPECT_EQ(modest.problems(), "");
  }
}

}  // namespace
