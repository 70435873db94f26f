// Multicast while the queue manager is away, and after it is back.
#include <kxclient/kxi.h>

#include <algorithm>

#include "tests/client/multicast/site.h"

namespace site {
namespace {

using standin::Step;

// Three applications with one reconnecting connection each: a publisher on host 1, and on host 2
// one subscriber that gets and one that consumes. Each test starts with ten messages delivered, so
// whatever fails later is due to the interruption and not to the setup.
class Reconnection : public Site {
 protected:
  void SetUp() override {
    // Has to come before the first open or subscribe, since a handle takes the definition as it is
    // at that moment. Without the interval there would be no reports for hearsAgainOf to count.
    define([](auto& definition) { definition.statisticsInterval = 1; });
    for (Application* application : {&publisher, &getter, &consumer})
      ASSERT_EQ((*application)("listen"), "done");
    ASSERT_EQ(getter("subscribe s sport/tennis userdata=mine"), "done");
    ASSERT_EQ(consumer("subscribe s sport/tennis"), "done");
    ASSERT_EQ(publisher("open p sport/tennis"), "done");
    ASSERT_EQ(consumer("consume s"), "done");
    beginMessages(10);
    expectMessages();
  }

  // Gives all three their command without waiting, so that a test can stop or restart the queue
  // manager while the messages flow. The numbers go on from batch to batch: after the ten of
  // SetUp, beginMessages(500) sends "receive s 10 500" and leaves next_ at 510. A lost or repeated
  // message thus shows up in the next batch as well.
  void beginMessages(int count) {
    getter.begin(line("receive s", next_, count));
    consumer.begin(line("consumed", next_, count));
    publisher.begin(line("publish p", next_, count, "pause=200"));
    next_ += count;
  }
  // Each beginMessages needs one call of this before any other command, because an application's
  // answers are matched to its commands by their order alone.
  void expectMessages() {
    for (Application* application : {&publisher, &getter, &consumer})
      EXPECT_EQ(application->answer(), "done");
  }
  // The answer "connection" is that of an application without commands set by "at"; with them the
  // answer starts with "did:" instead, so those tests ask for the event themselves.
  void expectAllToHear(std::int32_t reason) {
    for (Application* application : {&publisher, &getter, &consumer})
      ASSERT_EQ((*application)(line("event handler", reason)), "connection");
  }

  // The queue manager takes a report on a handle that it does not know for a problem.
  bool hearsAgainOf(int publishers, int subscriptions) {
    // Runs from before the call do not count, so only what arrives from now on can make the result
    // true.
    const std::size_t before = queueManager->statistics().size();
    return harness::eventually([&] {
      const auto runs = queueManager->statistics();
      const auto ofPublishers =
          std::count_if(runs.begin() + before, runs.end(), [](auto& run) { return run.isPublisher; });
      // The counts are totals over all handles. As before is unsigned, the whole difference is
      // unsigned, and 1U makes the right side so too; with subscriptions at 0 this half is true at
      // once.
      return ofPublishers >= publishers && std::ssize(runs) - before - ofPublishers >= 1U * subscriptions;
    });
  }

  // Must stay above the applications, which are initialized from it in the order of declaration.
  const Settings reconnects{.connectOptions = KXCNO_RECONNECT};
  Application publisher{*this, 1, reconnects}, getter{*this, 2, reconnects}, consumer{*this, 2, reconnects};

 private:
  int next_ = 0;
};

TEST_F(Reconnection, NothingIsLostAndTheHandlesComeBack) {
  // The first batch may still be under way when the queue manager stops, the second runs wholly
  // without it, and the third spans its return.
  beginMessages(500);
  queueManager->stop();
  expectMessages();
  expectAllToHear(KXRC_RECONNECTING);
  beginMessages(200);
  expectMessages();

  beginMessages(1000);
  restartQueueManager();
  expectMessages();
  expectAllToHear(KXRC_RECONNECTED);
  // One handle for p and one for each of the two subscriptions. More would mean that a handle was
  // opened twice on the way back.
  EXPECT_EQ(queueManager->counters().handles, 3);
  // Two runs for the publisher and two for each of the two subscriptions, if they take turns.
  EXPECT_TRUE(hearsAgainOf(2, 4));

  EXPECT_EQ(publisher("close p"), "done");
  EXPECT_EQ(getter("unsubscribe s"), "done");
  EXPECT_EQ(consumer("stop"), "done");
  EXPECT_EQ(consumer("unsubscribe s"), "done");
  EXPECT_EQ(queueManager->counters().handles, 0);
}

TEST_F(Reconnection, AHandleThatDoesNotComeBackGoesOnAlone) {
  // These get the numbers that the others had at the queue manager.
  ASSERT_EQ(publisher("open other weather"), "done");
  ASSERT_EQ(getter("subscribe other weather"), "done");
  ASSERT_EQ(consumer("stop"), "done");
  ASSERT_EQ(consumer("unsubscribe s"), "done");
  const standin::Fault refusal{.result = {{KXCC_FAILED, 2035}}};
  // Set before the connections break, so that the refusals meet the reopening of p and s, which
  // were opened before the handles on weather.
  queueManager->failNext(Step::open, refusal);
  queueManager->failNext(Step::subscribe, refusal);
  queueManager->breakConnections();
  expectAllToHear(KXRC_RECONNECTED);
  // The consumer has given up its subscription, and p and s were refused, so the handles counted
  // here belong to the two uses of weather.
  ASSERT_TRUE(hasHandles(3));

  // The message and the user data given at the subscribe still arrive, although the queue manager
  // no longer knows either handle.
  EXPECT_EQ(publisher("put p alone"), "done");
  EXPECT_EQ(getter("get s KXSubUserData"), "alone mine");
  // Once a new handle has been reported twice, those would have been, too.
  ASSERT_EQ(publisher("open new sport/golf"), "done");
  EXPECT_TRUE(hearsAgainOf(2, 0));

  // No close may be sent for p and s: their old numbers now stand for the handles on weather, and
  // a close would hit those. The put and get on "other" at the end show that they are still open.
  const int closes = queueManager->requests(Step::close);
  EXPECT_EQ(publisher("close p"), "done");
  EXPECT_EQ(getter("unsubscribe s"), "done");
  EXPECT_EQ(queueManager->requests(Step::close), closes);
  EXPECT_EQ(publisher("put other rain"), "done");
  EXPECT_EQ(getter("get other"), "rain");
}

TEST_F(Reconnection, WhatTheHandlerOpensAfterwardsGoesOverMulticast) {
  // The raw string keeps the inner quotes, so the command with its blanks reaches the application
  // as one word. The handler's answers then follow "did:" in the reply to "event handler".
  ASSERT_EQ(publisher(line("at", KXRC_RECONNECTED, R"("open golf sport/golf")")), "done");
  ASSERT_EQ(getter(line("at", KXRC_RECONNECTED, R"("subscribe golf sport/golf")")), "done");
  queueManager->breakConnections();
  for (Application* application : {&publisher, &getter})
    ASSERT_EQ((*application)(line("event handler", KXRC_RECONNECTED)), "did: done");
  EXPECT_EQ(publisher("put golf hole"), "done");
  EXPECT_EQ(getter("get golf"), "hole");
  // Covers the messages of SetUp as well as the put to golf: none of them took the way through the
  // queue manager.
  EXPECT_EQ(queueManager->requests(Step::put), 0);
}

TEST_F(Reconnection, TheHandlerCannotCloseAHandleUnderAGet) {
  ASSERT_EQ(getter(line("at", KXRC_RECONNECTED, R"("close s")")), "done");
  ASSERT_EQ(publisher("open golf sport/golf"), "done");
  queueManager->stop();
  expectAllToHear(KXRC_RECONNECTING);
  // Only begun, since the get is to be waiting on s when the handler tries to close it. The
  // message that ends the wait is put after the reconnection.
  getter.begin("await s wanted 60000");
  restartQueueManager();
  // The handles of p, golf and the two subscriptions; from here on the reopening is over.
  ASSERT_TRUE(hasHandles(4));
  EXPECT_EQ(publisher("close golf"), "done");  // which gives the handler time
  EXPECT_EQ(publisher("put p text msgid=wanted"), "done");

  // On a busy machine the get may come too late.
  const std::string got = getter.answer(), closed = getter(line("event handler", KXRC_RECONNECTED));
  // Either the get was there first and receives its message, or the close came first and the get
  // finds no handle. In the second case the close must have succeeded, or 2019 would have no
  // cause.
  EXPECT_TRUE(got == "done" || (got == "2, 2019" && closed == "did: done")) << got << "; " << closed;
}

TEST_F(Reconnection, TheHandlerCanCloseAHandleThatNobodyUses) {
  ASSERT_EQ(getter(line("at", KXRC_RECONNECTED, R"("close s" "unsubscribe s")")), "done");
  queueManager->breakConnections();
  EXPECT_EQ(getter(line("event handler", KXRC_RECONNECTED)), "did: done done");

  // The next reconnection lets gets through again.
  ASSERT_EQ(getter("subscribe s sport/tennis"), "done");
  queueManager->stop();
  // With the queue manager stopped, the get on the new s has to work during a reconnection. Its
  // numbers start at 10, after the batch that the old s received.
  beginMessages(10);
  expectMessages();
}

// Changes how the topic travels between an open and its reopening. The handles then cannot come
// back as they were, and the reconnection has to end in failure without leaving a call hanging.
class ChangedTopic : public Site {
 protected:
  struct Road {
    const char* group;  // null: through the queue manager
    int port = Port;
  };

  void define(const Road& road) {
    // This overload hides the one of Site, hence the qualified call below. A withdrawn topic is
    // defined again by the next case that names a group.
    if (road.group == nullptr) return queueManager->withdrawMulticast("sport");
    Site::define([&](auto& definition) {
      definition.group = road.group;
      definition.port = road.port;
    });
  }

  // The applications are local, so each case has fresh ones, and their destructors check that they
  // end well before the next case begins.
  void expectNoReconnection(const Road& from, const Road& to) {
    define(from);
    const Settings reconnects{.connectOptions = KXCNO_RECONNECT};
    Application publisher(*this, 1, reconnects), getter(*this, 2, reconnects), consumer(*this, 2, reconnects);
    // Deduced as an initializer_list of pointers, whose array lives as long as the variable, so it
    // can serve all the loops.
    const auto all = {&publisher, &getter, &consumer};
    for (Application* application : all) ASSERT_EQ((*application)("listen"), "done");
    ASSERT_EQ(publisher("open h sport/tennis"), "done");
    ASSERT_EQ(getter("subscribe h sport/tennis"), "done");
    ASSERT_EQ(consumer("subscribe h sport/tennis"), "done");
    ASSERT_EQ(consumer("consume h"), "done");

    // The open handles keep the old definition; only the reopening after the break meets the new
    // one.
    define(to);
    const int connects = queueManager->counters().connects;
    queueManager->breakConnections();
    for (Application* application : all)
      EXPECT_EQ((*application)(line("event handler", KXRC_RECONNECT_FAILED)), "connection");
    for (Application* application : all) EXPECT_EQ((*application)("failed"), "2, 2564 sport/tennis");
    EXPECT_EQ(publisher("put h lost"), "2, 2548");
    EXPECT_EQ(getter("unsubscribe h"), "2, 2548");
    for (Application* application : all) {
      EXPECT_EQ((*application)("close h"), "2, 2548");
      EXPECT_EQ((*application)("disconnect"), "2, 2009");
    }
    // One new connect for each of the three applications. A higher count would mean that one of
    // them tried again after the failure.
    EXPECT_EQ(queueManager->counters().connects, connects + 3);
  }
};

TEST_F(ChangedTopic, EndsTheReconnectionAndEveryCloseReturns) {
  const struct {
    const char* direction;
    // A port left out is Port, so the third case differs in the group alone and the fourth only in
    // the port, 5001 instead of 5000.
    Road from, to;
  } cases[] = {{"to multicast", {nullptr}, {Group}},
               {"from multicast", {Group}, {nullptr}},
               {"another group", {Group}, {"239.1.2.4"}},
               {"another port", {Group}, {Group, Port + 1}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.direction);
    expectNoReconnection(c.from, c.to);
  }
}

}  // namespace
}  // namespace site
