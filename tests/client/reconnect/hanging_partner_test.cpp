// A queue manager that hangs while a thread joins its socket, and connects that come meanwhile.
#include <atomic>
#include <thread>
#include <vector>

#include "tests/client/reconnect/reconnect_fixture.h"

namespace {

using standin::Step;

constexpr std::int32_t shares = KXCNO_HANDLE_SHARE_BLOCK | KXCNO_ALL_CONVERSATIONS_SHARE;

class HangingPartner : public testing::Test {
 protected:
  void SetUp() override {
    configureReconnection();
    setenv("KXCONNWT", "1", 1);
    ASSERT_EQ(first_.connect(shares), done);
    hanging_.failNext(Step::startConversation, {.noReply = true});
    joining_ = std::thread([this] {
      Application second(hanging_);
      EXPECT_EQ(second.connect(shares).compCode, KXCC_FAILED);
      joinHasEnded_ = true;
    });
    while (hanging_.requests(Step::startConversation) == 0) std::this_thread::yield();
  }

  void TearDown() override {
    EXPECT_FALSE(joinHasEnded_);
    hanging_.breakConnections();
    joining_.join();
    first_.disconnect();
    EXPECT_EQ(hanging_.problems(), "");
  }

  standin::QueueManager hanging_;
  Application first_{hanging_};
  std::thread joining_;
  std::atomic<bool> joinHasEnded_ = false;
};

TEST_F(HangingPartner, HoldsUpNoConnectionToAnother) {
  hanging_.stall();
  standin::QueueManager healthy;
  std::vector<Application> applications(3, Application(healthy));
  EventLog events;
  for (Application& application : applications) {
    ASSERT_EQ(application.connect(shares | KXCNO_RECONNECT), done);
    ASSERT_EQ(events.listenTo(application.hconn), done);
  }
  EXPECT_EQ(healthy.counters().sockets, 1);

  healthy.stop();
  healthy.start();
  EXPECT_TRUE(events.await(KXRC_RECONNECTED, std::ssize(applications)));
  for (Application& application : applications) EXPECT_EQ(application.disconnect(), done);
  EXPECT_EQ(healthy.problems(), "");
  hanging_.resume();
}

TEST_F(HangingPartner, IsNotWaitedForByTheNextConnectToIt) {
  Application third(hanging_);
  EXPECT_EQ(third.connect(shares), done);
  EXPECT_EQ(hanging_.counters().sockets, 2);
  EXPECT_EQ(third.disconnect(), done);
}

}  // namespace
