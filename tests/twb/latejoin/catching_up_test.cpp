// A receiver joins a real transmitter late, with the store's program between them.
#include <algorithm>
#include <list>

#include "tests/twb/captured_log.h"
#include "tests/twb/latejoin/rig.h"

namespace late_join {
namespace {

// The defaults are the plain case, so an entry of the list below names just what it changes.
struct Case {
  const char* name;
  Callback callback = Callback::onMessage;
  std::uint64_t stored = 500;
  int streams = 1;
  Publisher::Options publisher{};
};

// Lets the test framework print the name of a failing case in place of its bytes.
void PrintTo(const Case& one, std::ostream* stream) {
  *stream << one.name;
}

class CatchingUp : public testing::TestWithParam<Case> {};
INSTANTIATE_TEST_SUITE_P(
    LateJoin, CatchingUp,
    testing::Values(Case{"OnMessage", Callback::onMessage, 2000 * Scale},
                    Case{"OnPacket", Callback::onPacket}, Case{"OnData", Callback::onData},
                    Case{.name = "TwoStreams", .streams = 2},
                    Case{.name = "Pieces", .stored = 100, .publisher = {.size = 5000}},
                    Case{.name = "Selector", .publisher = {.withParity = true}},
                    Case{.name = "Failover", .publisher = {.reliability = VYR_RELIABLE_FAILOVER_PRIM}}),
    [](const auto& one) { return one.param.name; });

TEST_P(CatchingUp, EveryNumberComesOnceAndInOrder) {
  const Case& one = GetParam();
  World world;
  Store store(world);
  std::list<Publisher> publishers;
  for (int index = 0; index < one.streams; ++index)
    publishers.emplace_back(world, one.publisher).send(one.stored);
  // The messages must be in the store before the receiver joins, since the receiver is to begin
  // with number 1 and was not there to hear it.
  ASSERT_TRUE(store.has(one.stored * one.streams));
  // The transmitters go on while the receiver catches up, so the change from stored to live
  // messages happens under way.
  for (Publisher& publisher : publishers) publisher.keepSending();

  // The topic is given a pointer to the selector, so it is declared before the joiner and outlives
  // it.
  auto selector = selectorOf("odd = 1");
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  Joiner joiner(
      receiver,
      [&](vyrRxTopicParameters& topic) {
        fromTheBeginning(topic);
        if (one.publisher.reliability != VYR_RELIABLE) failover(topic);
        topic.enable_msg_properties = one.publisher.withParity;
        topic.msg_selector = one.publisher.withParity ? &selector : nullptr;
      },
      one.callback);
  ASSERT_TRUE(joiner.events.waitFor(VYR_MSLJ_GOING_LIVE, one.streams));

  // The same last number, and an odd one, for every stream.
  std::uint64_t last = 0;
  // Pausing yields the last number sent. If two streams stand at 740 and 803, they give 841 and
  // 903, so last is 903 and the first stream sends another 163. It must be odd because the
  // selector lets no even number through, and waiting for one would not end.
  for (Publisher& publisher : publishers) last = std::max(last, (publisher.pause() + 100) | 1);
  for (Publisher& publisher : publishers) publisher.send(last - publisher.pause());
  ASSERT_EQ(std::ssize(joiner.ports()), one.streams);
  for (const int port : joiner.ports()) {
    ASSERT_TRUE(joiner.waitForNumber(last, port));
    // With the selector the numbers go up by two, 1, 3, 5, and otherwise by one. A repeated,
    // missing or misplaced number breaks the row.
    EXPECT_TRUE(areConsecutive(joiner.numbers(port), 1, last, one.publisher.withParity ? 2 : 1));
  }
  // Counted again at the end, since a stream that went live twice would have satisfied the wait
  // above.
  EXPECT_EQ(joiner.events.count(VYR_MSLJ_GOING_LIVE), one.streams);
  // A story marks an error with an exclamation mark, as in "live:0!4003".
  EXPECT_EQ(joiner.story().find('!'), std::string::npos);
}

TEST(CatchingUp, ATransmitterThatClosesDuringTheReplayIsDeliveredWhole) {
  // In the first round the store hears the last messages and the end of the stream. In the second
  // it stands still after 300, so the rest can come only from what the receiver itself has heard.
  for (const bool storeStandsStill : {false, true}) {
    World world;
    Store store(world);
    Publisher publisher(world);
    publisher.send(300);
    ASSERT_TRUE(store.has(300));
    if (storeStandsStill) store.pause();

    // Given before the joiner subscribes: the store's answer is held back until release(), so that
    // the live messages and the end of the stream come first.
    world.commandStore(world.held());
    ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
    Joiner joiner(receiver, fromTheBeginning);
    publisher.send(100);
    joiner.awaitLive(100);
    kx::twb::CapturedLog log;
    publisher.outlet.close();
    if (!storeStandsStill) {
      // The store's program answers this line, which a paused one could not do, so the exchange
      // belongs to the other round only.
      store.writeLine("ended");
      EXPECT_EQ(store.readLine(), "ended");
    }
    EXPECT_TRUE(eventually([&] { return log.count("type=Stream is closed by transmitter") > 0; }));
    world.release();
    // The end of the stream was known before the replay began, yet it must be told last, behind
    // the 300 stored and the 100 live messages.
    EXPECT_TRUE(joiner.tells("new first:1 1-300 live:301 301-400 closed"));
    store.resume();
  }
}

TEST(CatchingUp, AStoreThatFailsOrEndsEarlyIsToldAndLiveMessagesFollow) {
  World world;
  Store store(world);
  Publisher publisher(world);
  publisher.send(300);
  ASSERT_TRUE(store.has(300));
  publisher.keepSending();
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  // A retrieval that breaks and one that ends too soon are told by different error numbers. Both
  // happen at 150, well before the 300 that are stored.
  for (const auto& [command, result] :
       {std::pair{"fail=150", BrokenRetrieval}, {"end=150", VYR_ERR_MESSAGE_STORE}}) {
    world.commandStore(command);
    Joiner joiner(receiver, fromTheBeginning);
    ASSERT_TRUE(joiner.events.waitFor(VYR_MSLJ_GOING_LIVE));
    // The store gives up before it gets this far, so this number shows that live messages are
    // being delivered.
    ASSERT_TRUE(joiner.waitForNumber(301));
    const std::vector<std::uint64_t> numbers = joiner.numbers();
    EXPECT_EQ(numbers.front(), 1u);
    // Looks for a neighbour that is not greater. A jump such as 150 to 320 is allowed, because the
    // store left that hole, but 150 twice or a step back is not.
    EXPECT_EQ(std::ranges::adjacent_find(numbers, std::greater_equal()), numbers.end());
    EXPECT_NE(joiner.story().find("!" + std::to_string(result)), std::string::npos) << joiner.story();
  }
}

TEST(CatchingUp, TheStoresCallStaysOpenForASilentTransmitter) {
  for (const bool isHeard : {true, false}) {
    World world;
    ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
    ScriptedStream stream(world);
    const ShortPatience patience;
    kx::twb::CapturedLog log;
    world.commandStore(world.held());
    const Joiner joiner(receiver, fromTheBeginning);
    if (isHeard) {  // a heartbeat, before the store brings anything of its stream
      stream.sender.send(stream.sender.spm());
      // The receiver must know the stream before the store is released, or this round would be the
      // same as the other.
      ASSERT_TRUE(eventually([&] { return log.count("type=New stream recognized") > 0; }));
    }
    stream.storeRun(1, 3);
    world.release();
    ASSERT_TRUE(joiner.tells("new first:1 s1-3"));
    // The keep-alives go on for twice as long as the patience.
    const auto hasEnded = [&] { return log.count("VYR stopped retrieve thread") > 0; };
    // An ended thread also ends the wait, so that a failure shows at once and not by a time-out.
    // The next check tells the two outcomes apart.
    ASSERT_TRUE(eventually([&] { return hasEnded() || log.count("TWB_KEEPALIVE") > 12; }));
    EXPECT_FALSE(hasEnded());
  }
}

}  // namespace
}  // namespace late_join
