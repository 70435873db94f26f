// The positions of a durable subscription reach whichever manager there is, however many they are.
#include "lib/twb/src/coordination/positions.h"

#include <limits>

#include "tests/twb/latejoin/rig.h"

namespace late_join {
namespace {

// Checks how changed positions are put into updates and that a manager ends up with the latest
// ones. The first tests use the bookkeeping alone: a change is offered by forUpdate until
// noteUpdate has been called twice, hence the sizes 1, 1 and 0. The later tests run subscriptions
// against a manager and look at what it has kept or what the next run receives. They wait for the
// durable's deletion after a run, because its last positions might otherwise still be on their
// way.
TEST(Positions, AreToldInTwoUpdatesSinceOneMayBeLost) {
  kx::twb::cm::Positions positions;
  positions.change({});
  for (const std::size_t told : {1, 1, 0}) {
    EXPECT_EQ(positions.forUpdate().size(), told);
    positions.noteUpdate();
  }
}

TEST(Positions, EndLaterThanWhatTheManagerHas) {
  constexpr std::int64_t Last = std::numeric_limits<std::int64_t>::max();
  for (const std::int64_t told : {std::int64_t{-1}, std::int64_t{0}, Last / 2, Last}) {
    vyrStorePosition position{};
    position.endtime = told;
    kx::twb::cm::Positions positions;
    positions.takeOver({position});
    // Nothing is greater than the maximum, so in that case the end times must begin anew and are
    // compared with 0. Otherwise the manager's own value is the bound to exceed.
    for (std::int64_t last = told == Last ? 0 : told, change = 0; change < 3; ++change) {
      positions.change({});
      EXPECT_GT(positions.forUpdate().at(0).endtime, last) << told;
      last = positions.forUpdate().at(0).endtime;
      positions.noteUpdate();
    }
  }
}

TEST(Positions, MoveOnThoughEachRunHasAClockBehindThatOfTheLast) {
  World world;
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  ScriptedStream stream(world);
  for (std::uint32_t run = 1; run <= 3; ++run) {
    stream.storeRun(run, run);
    {
      const Joiner joiner(receiver, all(durable, fromTheBeginning));
      const std::string number = std::to_string(run);
      EXPECT_TRUE(joiner.tells("new first:" + number + " s" + number));
    }
    ASSERT_TRUE(world.manager.waitFor(manager::DeleteDurable, run));
    std::vector<manager::Position> positions = world.manager.positions(ObjectName);
    // The manager's end times are now ahead of what the run gave them, and the next run's changes
    // must still outrank them.
    for (manager::Position& position : positions) position.endTime += 60'000;
    world.manager.setPositions({"bank", "teller", ObjectName}, positions);
  }
}

TEST(Positions, OfAThousandTransmittersAreAllKeptAndNoneIsSentWithoutNeed) {
  constexpr int Transmitters = 1000;
  const World world;
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  {
    const Joiner joiner(receiver, durable);
    for (int started = 0; started < Transmitters; ++started) {
      const auto port = static_cast<std::uint16_t>(7001 + started);
      ScriptedStream(world, port).live(1, 1, 1);
      ASSERT_TRUE(joiner.waitForNumber(1, port)) << port;
    }
  }
  ASSERT_TRUE(world.manager.waitFor(manager::DeleteDurable));
  EXPECT_EQ(world.manager.count(manager::DeleteDurable), 1u);
  EXPECT_EQ(world.manager.positions(ObjectName).size(), std::size_t{Transmitters});

  const Joiner joiner(receiver, durable);
  const std::size_t before = world.manager.count(manager::PositionUpdate);
  ScriptedStream(world, 6001).store(1, 1, 1);
  ASSERT_TRUE(joiner.waitForNumber(1));
  ASSERT_TRUE(world.manager.waitFor(manager::PositionUpdate, before + 1));
  // One new transmitter must not cause the thousand known positions to be sent again.
  EXPECT_LT(world.manager.latest(manager::PositionUpdate)->positions.size(), 20u);
}

TEST(Positions, OfASubscriberThatHasHeardNothingReachTheNextManager) {
  const World world;
  Store store(world);
  Publisher publisher(world);
  const manager::Settings settings{
      .table = {{TopicName, {.group = Multicast.group(), .port = Port, .store = {world.storeFile()}}}}};
  std::optional<manager::Manager> manager(std::in_place, world.sendingHost(), settings);
  ManagedReceiver receiver(&world.receivingHost(), manager->endpoint(), {}, RequestTimeoutMilli, 1500);
  const TopicChange subscription = all(durable, fromTheBeginning);
  {
    const Joiner joiner(receiver, subscription);
    publisher.send(5);
    ASSERT_TRUE(joiner.waitForNumber(5));
  }
  ASSERT_TRUE(store.has(5));
  {
    const Joiner joiner(receiver, subscription);
    // The first manager is destroyed before the second is built, and the new one gets the settings
    // but no positions. It has to learn them from a subscriber that has received nothing in this
    // run.
    manager.emplace(world.sendingHost(), settings);
    ASSERT_TRUE(manager->waitFor(manager::RestoreDurable));
  }
  ASSERT_TRUE(manager->waitFor(manager::DeleteDurable));

  publisher.send(3);
  ASSERT_TRUE(store.has(8));
  const Joiner joiner(receiver, subscription);
  ASSERT_TRUE(joiner.waitForNumber(8));
  // Had the position been lost, the subscription would have begun with message 1.
  EXPECT_TRUE(areConsecutive(joiner.numbers(), 6, 8));
}

}  // namespace
}  // namespace late_join
