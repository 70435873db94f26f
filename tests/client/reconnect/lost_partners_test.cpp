// Partners that are lost and hang: who waits for them, and for how long.
#include <atomic>
#include <thread>
#include <vector>

#include "tests/client/reconnect/reconnect_fixture.h"

namespace {

constexpr std::int32_t options = KXCNO_RECONNECT | KXCNO_HANDLE_SHARE_BLOCK | KXCNO_ALL_CONVERSATIONS_SHARE;

// Its port accepts, and nothing is answered.
void hang(standin::QueueManager& queueManager) {
  queueManager.stall();
  queueManager.breakConnections();
}

// Applications with a definition, or without one by KXSERVER.
class Fleet {
 public:
  Fleet(int size, const Application& model, bool hasDefinition = true) : applications_(size, model) {
    KXCNO cno = KXCNO_DEFAULT;
    cno.Version = 5;
    cno.Options = options;
    for (Application& application : applications_) {
      if (hasDefinition) cno.ClientConnPtr = &application.definition;
      KXCONNX("", &cno, &application.hconn, &application.answer.compCode, &application.answer.reason);
      EXPECT_EQ(application.answer, done);
      EXPECT_EQ(events_.listenTo(application.hconn), done);
    }
  }
  ~Fleet() {
    for (Application& application : applications_) application.disconnect();
  }

  bool isBack() { return events_.await(KXRC_RECONNECTED, std::ssize(applications_)); }
  bool hasHeard(std::int32_t reason) {
    const auto reasons = events_.reasons();
    return std::ranges::find(reasons, reason) != reasons.end();
  }
  void onEvent(EventLog::Action action) { events_.onEvent(std::move(action)); }
  std::vector<Application>& applications() { return applications_; }

 private:
  EventLog events_;
  std::vector<Application> applications_;
};

TEST(LostPartner, HoldsUpNoConnectionToAnother) {
  configureReconnection();
  standin::QueueManager hanging({.identifier = "HANGING"}), healthy({.identifier = "HEALTHY"});
  Fleet waiting(2, Application(hanging)), others(2, Application(healthy));
  hang(hanging);
  ASSERT_TRUE(hanging.waitUntil([](const standin::Counters& now) { return now.accepted == 2; }));

  healthy.stop();
  healthy.start();
  EXPECT_TRUE(others.isBack());
  EXPECT_EQ(hanging.counters().accepted, 2);
  EXPECT_FALSE(waiting.hasHeard(KXRC_RECONNECTED));
  hanging.resume();
  EXPECT_TRUE(waiting.isBack());
}

// The waits for a silent partner in short.
void configureShortWaits(int seconds, int reconnectTimeout) {
  const std::string wait = std::to_string(seconds);
  static const std::string file = dataDirectory().write(
      "short.ini",
      "CHANNELS:\n  ReconDelay=(0)(2,3)(10,7)\n  KXReconnectTimeout=" + std::to_string(reconnectTimeout) +
          "\nTCP:\n  BlockingReceiveTimeout=" + wait + "\n  Connect_Timeout=" + wait + "\n");
  setenv("KXCLNTCF", file.c_str(), 1);
}

// The time-out of the reconnection is shorter than an attempt, or all event handlers give up during the
// first.
class GivenUpPartner : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(ByHandlers, GivenUpPartner, testing::Bool());

TEST_P(GivenUpPartner, IsWaitedForOnce) {
  const bool byHandlers = GetParam();
  configureShortWaits(5, byHandlers ? 200 : 2);
  standin::QueueManager hanging;
  std::atomic<bool> isEnding = false;
  Fleet fleet(5, Application(hanging));
  fleet.onEvent([&](KXHCONN, KXCBC* context) {
    if (isEnding) context->ReconnectDelay = -1;
  });
  hang(hanging);
  ASSERT_TRUE(hanging.waitUntil([](const standin::Counters& now) { return now.accepted == 2; }));
  isEnding = byHandlers;
  std::vector<std::jthread> threads;
  for (Application& application : fleet.applications())
    threads.emplace_back([&] { EXPECT_EQ(application.put1("Q", "x"), failed(KXRC_RECONNECT_FAILED)); });
  threads.clear();
  EXPECT_EQ(hanging.counters().accepted, 2);
  hanging.resume();
}

}  // namespace
