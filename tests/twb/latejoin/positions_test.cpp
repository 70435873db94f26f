// The positions of a durable subscription reach whichever manager there is, however many they are.
#include "lib/twb/src/coordination/positions.h"

#include "tests/twb/latejoin/rig.h"

namespace late_join {
namespace {

TEST(Positions, AreToldInTwoUpdatesSinceOneMayBeLost) {
  kx::twb::cm::Positions positions;
  positions.change({});
  for (const std::size_t told : {1, 1, 0}) {
    EXPECT_EQ(positions.forUpdate().size(), told);
    positions.noteUpdate();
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
    manager.emplace(world.sendingHost(), settings);
    ASSERT_TRUE(manager->waitFor(manager::RestoreDurable));
  }
  ASSERT_TRUE(manager->waitFor(manager::DeleteDurable));

  publisher.send(3);
  ASSERT_TRUE(store.has(8));
  const Joiner joiner(receiver, subscription);
  ASSERT_TRUE(joiner.waitForNumber(8));
  EXPECT_TRUE(areConsecutive(joiner.numbers(), 6, 8));
}

}  // namespace
}  // namespace late_join
