// A durable subscriber that is started again gets every message, whatever happened meanwhile.
#include "tests/twb/captured_log.h"
#include "tests/twb/latejoin/clocks.h"
#include "tests/twb/latejoin/rig.h"

namespace late_join {
namespace {

// It sends 1 to 5, and then lives until it is killed.
const Role shortLivedRole("shortLived", [](const Arguments&) {
  Transmitter transmitter(nullptr, Multicast);
  Outlet outlet(transmitter, [](vyrTxTopicParameters& topic) { topic.tx_message_number = 1; });
  for (std::uint64_t number = 1; number <= 5; ++number) outlet.submit(numberedMessage(number, 100));
  say("sent");
  // The process waits here until it is killed, so no destructor runs and the transmitter is not
  // closed in an orderly way.
  hear();
  return 0;
});

class Restart : public testing::Test {
 protected:
  // One run of the subscriber.
  struct Run {
    Run(const World& world, const TopicChange& change, Callback callback = Callback::onMessage)
        : receiver(&world.receivingHost(), world.manager.endpoint()),
          joiner(receiver, all(durable, change), callback) {}
    // Declared before the joiner, so that the joiner is destroyed first and its receiver outlives
    // it.
    ManagedReceiver receiver;
    Joiner joiner;
  };

  // Until the store has told that it has nothing more.
  static void awaitKeepAlive(kx::twb::CapturedLog& log) {
    // The log has to be opened before the run starts, or the line could go by unseen. An ASSERT
    // that fails here leaves this helper, not the calling test.
    ASSERT_TRUE(eventually([&] { return log.count("TWB_KEEPALIVE") > 0; }));
  }

  static void awaitEndOfRetrieval(kx::twb::CapturedLog& log) {
    ASSERT_TRUE(eventually([&] { return log.count("VYR stopped retrieve thread") > 0; }));
  }

  World world;
};

// ---- A quiet transmitter ----

struct QuietCase {
  const char* name;
  bool withBusyOne = false;
  int reliability = VYR_RELIABLE;
};

class QuietRestart : public Restart, public testing::WithParamInterface<QuietCase> {
 protected:
  // The first run gets 1 to 5 of the quiet one. Then another may begin.
  void runOnce() {
    Run first(world, change);
    quiet.send(5);
    ASSERT_TRUE(first.joiner.waitForNumber(5));
    // By this port expectTheRest tells the quiet transmitter from the other.
    quietPort = first.joiner.ports().at(0);
  }
  void beginOther() {
    if (GetParam().withBusyOne) busy.emplace(world).keepSending();
  }
  // Gives the number of the last message the other has sent, or 0 if there is none, so that it can
  // be added to the quiet one's count when waiting for the store.
  std::uint64_t pauseOther() { return busy ? busy->pause() : 0; }

  // The quiet one sent 5 messages in the first run and twice 3 since, so exactly 6 to 11 must
  // come. The other is new to the subscription and counts from 1.
  void expectTheRest(const Joiner& joiner) {
    const std::uint64_t ofOther = pauseOther();
    ASSERT_TRUE(eventually([&] { return joiner.ports().size() == (busy ? 2 : 1); }));
    for (const int port : joiner.ports()) {
      const bool isQuiet = port == quietPort;
      ASSERT_TRUE(joiner.waitForNumber(isQuiet ? 11 : ofOther, port));
      EXPECT_TRUE(areConsecutive(joiner.numbers(port), isQuiet ? 6 : 1, isQuiet ? 11 : ofOther));
    }
  }

  const TopicChange change = GetParam().reliability == VYR_RELIABLE ? all() : all(failover);
  Store store{world};
  Publisher quiet{world, {.reliability = GetParam().reliability}};
  int quietPort = 0;
  std::optional<Publisher> busy;
};
INSTANTIATE_TEST_SUITE_P(LateJoin, QuietRestart,
                         testing::Values(QuietCase{"Alone"}, QuietCase{"BesideABusyOne", true},
                                         QuietCase{.name = "Failover",
                                                   .reliability = VYR_RELIABLE_FAILOVER_PRIM}),
                         [](const auto& one) { return one.param.name; });

TEST_P(QuietRestart, ABurstThatIsLostOnTheWireComesFromTheStore) {
  runOnce();
  beginOther();
  kx::twb::CapturedLog log;
  Run second(world, change);
  // By now the store has nothing more to give, so the burst below cannot be part of what was
  // already replayed.
  awaitKeepAlive(log);
  const std::uint64_t ofOther = pauseOther();
  // The other is paused, so the loss hits 6 to 8 of the quiet one alone. The later burst, 9 to 11,
  // gets through and shows the gap.
  world.network.loseTowards(1, 1000);
  quiet.send(3);
  ASSERT_TRUE(store.has(ofOther + 8));
  world.network.loseTowards(1, 0);
  if (busy) busy->keepSending();
  quiet.send(3);
  expectTheRest(second.joiner);
}

TEST_P(QuietRestart, WhatTheStoreRecordsLateComesToo) {
  runOnce();
  ASSERT_TRUE(store.has(5));
  // Messages 6 to 8 are sent while the store is paused and no subscriber runs, so the second run
  // can get them only after the store has resumed and recorded them.
  store.pause();
  quiet.send(3);
  beginOther();
  kx::twb::CapturedLog log;
  Run second(world, change);
  awaitKeepAlive(log);
  const std::uint64_t ofOther = pauseOther();
  store.resume();
  ASSERT_TRUE(store.has(ofOther + 8));
  quiet.send(3);
  expectTheRest(second.joiner);
}

TEST_F(Restart, AKilledTransmitterKeepsTheRetrievalOpenForAWhileOnly) {
  Store store(world);
  Process transmitter(world.sendingHost(), shortLivedRole());
  ASSERT_EQ(transmitter.readLine(), "sent");
  {
    Run first(world, fromTheBeginning);
    ASSERT_TRUE(first.joiner.waitForNumber(5));
  }
  transmitter.kill();
  const ShortPatience patience;
  kx::twb::CapturedLog log;
  Run second(world, all());
  awaitEndOfRetrieval(log);
  // Neither flag is set: the retrieval was not done and nobody had stopped it, but it ended when
  // the patience ran out.
  EXPECT_GT(log.count("retrieveDone=0, stopped=0"), 0);
  EXPECT_EQ(second.joiner.story(), "");
}

TEST_F(Restart, ATransmitterThatSpeaksAfterItWasGivenUpTellsWhetherSomethingIsMissing) {
  ScriptedStream one(world, 7001), other(world, 7002), closed(world, 7003);
  {
    Run first(world, all());
    one.liveRun(1, 5);
    other.liveRun(1, 5);
    closed.liveRun(1, 5);
    for (const int port : {7001, 7002, 7003}) ASSERT_TRUE(first.joiner.waitForNumber(5, port));
  }
  closed.storeEnd();
  const ShortPatience patience;
  kx::twb::CapturedLog log;
  Run second(world, all());
  awaitEndOfRetrieval(log);
  // The first run got 1 to 5 of all three. Ports 7001 and 7003 go on with 6, so nothing is
  // missing; 7002 goes on with 7, and its story marks the gap.
  one.liveRun(6, 7);
  other.liveRun(7, 8);
  closed.liveRun(6, 7);
  EXPECT_TRUE(second.joiner.tells("new new first:6 live:6 6-7", 7001));
  EXPECT_TRUE(second.joiner.tells("new new first:7 live:7!230 7-8", 7002));
  EXPECT_TRUE(second.joiner.tells("new new first:6 live:6 6-7", 7003));
}

// ---- A new transmitter ----

class NewTransmitter : public Restart, public testing::WithParamInterface<Callback> {};
INSTANTIATE_TEST_SUITE_P(LateJoin, NewTransmitter,
                         testing::Values(Callback::onMessage, Callback::onPacket, Callback::onData));

// Closes the topic in the middle of a callback, so that nothing comes behind the message at hand.
void closeInCallback(Joiner& joiner) {
  ASSERT_TRUE(eventually([&] { return joiner.gate.waiting() > 0; }));
  // Refused because the callback still waits at the gate; the close that follows completes it.
  EXPECT_EQ(vyrRxCloseTopic(&joiner.handle, nullptr), VYR_BUSY);
  joiner.close();
}

TEST_P(NewTransmitter, WhatItSendsDuringAnothersCallbackComesInTheNextRun) {
  Store store(world);
  Publisher busy(world);
  {
    Run first(world, all(), GetParam());
    busy.send(1);
    ASSERT_TRUE(first.joiner.waitForNumber(1));
    first.joiner.gate.close();
    busy.send(1);
    ASSERT_TRUE(eventually([&] { return first.joiner.gate.waiting() > 0; }));
    Publisher(world).send(10);
    // These are 2 of the busy one and 10 of the new one. The busy one's callback ends after they
    // were stored, so a start time taken from its end would skip all ten.
    ASSERT_TRUE(store.has(12));
    closeInCallback(first.joiner);
    ASSERT_TRUE(areConsecutive(first.joiner.numbers(), 1, 2));
  }
  Run second(world, all(), GetParam());
  ASSERT_TRUE(second.joiner.waitForNumber(10));
  EXPECT_TRUE(areConsecutive(second.joiner.numbers(), 1, 10));
}

// In seconds: how far this host's clock is behind the store's at the start of each run, and how far it and
// the steady one go on in the first.
struct ClockCase {
  const char* name;
  int behindAtFirst, system, steady, behindThen;
};
constexpr int Month = 30 * 24 * 3600, Drift = 260;

class RestartAfter : public Restart, public testing::WithParamInterface<ClockCase> {
 protected:
  void setStoreAhead(int seconds) { world.commandStore("shift=" + std::to_string(seconds)); }
};
// In the first case the host begins 3600 seconds behind and its system clock is put forward by as
// much while the steady one stands still. In the second both gain 260 seconds in a month, which
// leaves the store behind the host. In the third only the steady clock gains them.
INSTANTIATE_TEST_SUITE_P(
    LateJoin, RestartAfter,
    testing::Values(ClockCase{"TheClockWasPutRight", 3600, 3600, 0, 0},
                    ClockCase{"AMonthOnAFastClock", 0, Month + Drift, Month + Drift, -Drift},
                    ClockCase{"AMonthOnAFastClockThatIsPutRightDaily", 0, Month, Month + Drift, 0}),
    [](const auto& one) { return one.param.name; });

TEST_P(RestartAfter, WhatANewTransmitterSendsMeanwhileComes) {
  const ClockCase& clocks = GetParam();
  ScriptedStream known(world, 7001), fresh(world, 7002);
  setStoreAhead(clocks.behindAtFirst);
  {
    Run first(world, all());
    // The clocks move before message 1 arrives, so its position is recorded in the changed time.
    systemClockAhead += clocks.system;
    steadyClockAhead += clocks.steady;
    known.liveRun(1, 1);
    ASSERT_TRUE(first.joiner.waitForNumber(1));
  }
  setStoreAhead(clocks.behindThen);
  // With the fast clock the store's times are 260 seconds behind the host's, so these messages can
  // seem older than the last position and must still be asked for.
  fresh.storeRun(1, 10);
  systemClockAhead += 600;
  Run second(world, all());
  EXPECT_TRUE(second.joiner.tells("new first:1 s1-10", 7002));
}

TEST_F(Restart, WhatASlowReplayHasNotReachedComesInTheNextRun) {
  Store store(world);
  Publisher early(world);
  early.send(5);
  ASSERT_TRUE(store.has(5));
  world.commandStore(world.held() + ";slow=100000");
  std::map<int, std::vector<std::uint64_t>> numbers;  // by port
  // Both runs append to the same lists, so a message that is doubled or left out breaks the row.
  const auto collect = [&](const Joiner& joiner) {
    for (const int port : joiner.ports())
      for (const std::uint64_t number : joiner.numbers(port)) numbers[port].push_back(number);
  };
  std::optional<Publisher> late;
  {
    Run first(world, fromTheBeginning);
    // Messages 6 to 55 come live but have to wait, since the store is still held and has not given
    // 1 to 5.
    early.send(50);
    first.joiner.awaitLive(50);
    late.emplace(world).send(10);
    // That is 5 and 50 of the early one and 10 of the late one.
    ASSERT_TRUE(store.has(65));
    world.release();
    ASSERT_TRUE(first.joiner.waitForNumber(55));
    first.joiner.close();
    collect(first.joiner);
  }
  world.commandStore("");
  Run second(world, all());
  ASSERT_TRUE(second.joiner.waitForNumber(10));
  collect(second.joiner);
  ASSERT_EQ(numbers.size(), 2u);
  // The size tells the two apart: ten messages are those of the late one, otherwise 55 are due.
  for (const auto& [port, all] : numbers) EXPECT_TRUE(areConsecutive(all, 1, all.size() == 10 ? 10 : 55));
}

TEST_F(Restart, WhatWaitsInTheQueueComesInTheNextRun) {
  ScriptedStream one(world, 7001), other(world, 7002);
  one.storeRun(1, 3);
  other.storeRun(1, 5);
  one.storeRun(4, 5);
  world.commandStore(world.held());
  {
    Run first(world, fromTheBeginning, Callback::onData);
    first.joiner.returnsPackets = false;
    world.release();
    ASSERT_TRUE(first.joiner.waitForNumber(5, 7001));
    const std::vector<vyrPacket*> packets = first.joiner.takeKept();
    for (vyrPacket* packet : packets) {
      // The topic is closed before the fourth packet goes back. By then 1 to 3 of port 7001 have
      // moved its position, while packets returned afterwards leave the positions alone. The
      // fourth is the first of port 7002, so that one comes again in full.
      if (packet == packets.at(3)) first.joiner.close();
      vyrRxReturnPacket(packet, nullptr);
    }
  }
  Run second(world, all(), Callback::onData);
  EXPECT_TRUE(second.joiner.tells("new first:1 s1-5", 7002));
  EXPECT_TRUE(second.joiner.tells("new first:4 s4-5", 7001));
}

// ---- The store ----

TEST_F(Restart, ATopicThatIsClosedInTheEventOfAFailureMissesNothing) {
  Store store(world);
  Publisher publisher(world, {.size = AloneInAPacket});
  publisher.send(10);
  ASSERT_TRUE(store.has(10));
  world.commandStore(world.held() + ";fail=5");
  const auto closesAtFailure = [](vyrRxTopicParameters& topic) {
    topic.on_event = [](const vyrEvent* event, void* user) {
      if (event->type != VYR_MSLJ_GOING_LIVE) return;
      Joiner& joiner = *static_cast<Joiner*>(user);
      EXPECT_EQ(*static_cast<const std::int32_t*>(event->event_params[3]), BrokenRetrieval);
      // A close inside the topic's own callback is refused but still keeps the live messages back.
      // Otherwise 11 to 13 would be delivered and the position would pass over 5 to 10.
      EXPECT_EQ(vyrRxCloseTopic(&joiner.handle, nullptr), VYR_BUSY);
      Events::note(event, &joiner.events);
    };
  };
  {
    Run first(world, all(fromTheBeginning, closesAtFailure));
    publisher.send(3);
    first.joiner.awaitLive(3);
    world.release();
    ASSERT_TRUE(first.joiner.events.waitFor(VYR_MSLJ_GOING_LIVE));
    first.joiner.close();
    EXPECT_TRUE(areConsecutive(first.joiner.numbers(), 1, 4));
  }
  world.commandStore("");
  Run second(world, fromTheBeginning);
  ASSERT_TRUE(second.joiner.waitForNumber(13));
  // The position behind message 4 counts, although the change asks for the beginning.
  EXPECT_TRUE(areConsecutive(second.joiner.numbers(), 5, 13));
}

TEST_F(Restart, AStoreThatRecordsAgainWhatItHasDoublesNothing) {
  Publisher publisher(world);
  std::optional<Store> store(std::in_place, world);
  publisher.send(20);
  ASSERT_TRUE(store->has(20));
  store.emplace(world);
  publisher.send(5);
  ASSERT_TRUE(store->has(25));
  Run late(world, fromTheBeginning);
  ASSERT_TRUE(late.joiner.waitForNumber(25));
  // Messages that the second store recorded again would show here as a break in the row.
  EXPECT_TRUE(areConsecutive(late.joiner.numbers(), 1, 25));
}

}  // namespace
}  // namespace late_join
