// What a durable subscriber gets of streams of which the manager tells no position.
#include <algorithm>
#include <ranges>

#include "tests/twb/captured_log.h"
#include "tests/twb/latejoin/rig.h"

namespace late_join {
namespace {

class StreamsWithoutPosition : public testing::Test {
 protected:
  struct Told {
    const ScriptedStream& stream;
    std::int64_t sequence;
    std::chrono::minutes ago;
  };
  void tell(const std::vector<Told>& positions) {
    std::vector<manager::Position> all;
    for (const auto& [stream, sequence, ago] : positions)
      all.push_back({.startTime = store::nanosecondsSince1970() - std::chrono::nanoseconds(ago).count(),
                     .stream = idOf(stream),
                     .sequence = sequence});
    world.manager.setPositions({"bank", "teller", ObjectName}, all);
  }

  // When it has this sequence.
  std::optional<manager::Position> awaitPosition(const ScriptedStream& stream, std::int64_t sequence) const {
    std::optional<manager::Position> found;
    eventually([&] {
      for (const manager::Position& position : world.manager.positions(ObjectName))
        if (position.stream == idOf(stream) && position.sequence == sequence) found = position;
      return found.has_value();
    });
    return found;
  }

  std::string leaping() const { return "leap=" + world.directory.file("leapt"); }
  void leap() const { world.directory.write("leapt", ""); }

  static std::uint64_t idOf(const ScriptedStream& stream) {
    std::uint64_t id = 0;
    stream.stored.id.copy(reinterpret_cast<char*>(&id), sizeof id);
    return id;
  }

  World world;
  ManagedReceiver receiver{&world.receivingHost(), world.manager.endpoint()};
  ScriptedStream known{world, 7001}, other{world, 7002};
};

TEST_F(StreamsWithoutPosition, ComeFromTheLatestTimeThatTheManagerTells) {
  ScriptedStream forgotten(world, 7003), fresh(world, 7004);
  tell({{known, 1, 60min}, {other, 1, 10min}, {ScriptedStream(world, 7005), 1, -60min}});
  forgotten.storedAgo = 30min;
  forgotten.storeRun(1, 3);
  fresh.storedAgo = 5min;
  fresh.storeRun(1, 2);
  const Joiner joiner(receiver, durable);
  ASSERT_TRUE(joiner.waitForNumber(2, 7004));
  EXPECT_EQ(joiner.story(), "new first:1 s1-2");
}

TEST_F(StreamsWithoutPosition, WhatWaitsInTheQueueIsOwedFromItsFirstStoredMessageOn) {
  tell({{known, 1, 60min}});
  world.commandStore(world.held());
  {
    Joiner joiner(receiver, durable, Callback::onData);
    joiner.returnsPackets = false;
    other.live(4, 4, 1);
    joiner.awaitLive(1);
    other.storedAgo = 30min;
    other.storeRun(1, 3);
    known.storeRun(2, 2);
    world.release();
    ASSERT_TRUE(joiner.waitForNumber(2, 7001) && joiner.waitForNumber(4, 7002));
    std::vector<vyrPacket*> packets = joiner.takeKept();
    std::ranges::partition(packets, [](const vyrPacket* one) { return one->stream_info->port == 7001; });
    vyrRxReturnPacket(packets.at(0), nullptr);
    ASSERT_TRUE(awaitPosition(known, 2));
    joiner.close();
    for (vyrPacket* late : packets | std::views::drop(1)) vyrRxReturnPacket(late, nullptr);
  }
  const Joiner joiner(receiver, durable, Callback::onData);
  EXPECT_TRUE(joiner.tells("new first:1 s1-3", 7002));
}

TEST_F(StreamsWithoutPosition, HoldTheTimesBackOnlyUntilTheyHaveOne) {
  world.commandStore(leaping());
  const std::int64_t start = store::nanosecondsSince1970();
  Joiner joiner(receiver, durable);
  joiner.gate.close();
  other.liveRun(1, 1);
  ASSERT_TRUE(eventually([&] { return joiner.gate.waiting() > 0; }));
  leap();
  joiner.gate.open();
  const auto first = awaitPosition(other, 1);
  ASSERT_TRUE(first);
  EXPECT_LT(first->startTime, store::nanosecondsSince1970());

  other.liveRun(2, 2);
  const auto second = awaitPosition(other, 2);
  ASSERT_TRUE(second);
  EXPECT_GT(second->startTime, start + std::chrono::nanoseconds(1min).count());
}

TEST_F(StreamsWithoutPosition, DoNotHoldTheTimesBackWhenTheyComeOnceMoreFromTheirTransmitter) {
  tell({{known, 1, 60min}});
  world.commandStore(leaping());
  other.storedAgo = 30min;
  other.storeRun(1, 3);
  other.storeEnd();
  kx::twb::CapturedLog log;
  const Joiner joiner(receiver, durable);
  known.liveRun(2, 2);
  ASSERT_TRUE(eventually([&] { return log.count("VYR stopped retrieve thread") > 0; }));
  other.liveRun(1, 3);
  joiner.awaitLive(4);
  leap();
  known.liveRun(3, 3);
  const auto position = awaitPosition(known, 3);
  ASSERT_TRUE(position);
  EXPECT_GT(position->startTime, store::nanosecondsSince1970());
}

TEST_F(StreamsWithoutPosition, DoNotHoldTheTimesBackWhenTheStoreFailsAfterItHadCaughtUp) {
  tell({{known, 1, 60min}});
  world.commandStore(leaping() + ";fail=2");
  known.storeRun(2, 2);
  kx::twb::CapturedLog log;
  const Joiner joiner(receiver, durable);
  ASSERT_TRUE(joiner.waitForNumber(2));
  known.storeRun(3, 3);
  ASSERT_TRUE(eventually([&] { return log.count("VYR stopped retrieve thread") > 0; }));
  leap();
  known.liveRun(3, 3);
  const auto position = awaitPosition(known, 3);
  ASSERT_TRUE(position);
  EXPECT_GT(position->startTime, store::nanosecondsSince1970());
}

// ---- Of which nothing is wanted ----

class UnwantedStream : public StreamsWithoutPosition, public testing::WithParamInterface<Callback> {
 protected:
  UnwantedStream() {
    other.sender.format = Format::tagged;
    other.sender.info.mode |= mode::Label;
    other.stored.tagMode = VYR_BKL_MODE_LABEL;
    other.headOf = [](std::uint64_t) { return labelTag(1); };
  }
  static void withoutLabels(vyrRxTopicParameters& topic) { topic.brisk_lane_mode = VYR_BKL_MODE_LABEL; }
};
INSTANTIATE_TEST_SUITE_P(LateJoin, UnwantedStream, testing::Values(Callback::onMessage, Callback::onData));

TEST_P(UnwantedStream, IsReplayedOnce) {
  tell({{known, 1, 60min}});
  other.storedAgo = 30min;
  other.storeRun(1, 3);
  const Joiner joiner(receiver, all(durable, withoutLabels), GetParam());
  const auto position = awaitPosition(other, 3);
  ASSERT_TRUE(position);
  EXPECT_GT(position->startTime, store::nanosecondsSince1970() - std::chrono::nanoseconds(31min).count());
}

TEST_P(UnwantedStream, HasAPositionWhenItIsHeardLive) {
  const Joiner joiner(receiver, all(durable, withoutLabels), GetParam());
  other.liveRun(1, 3);
  EXPECT_TRUE(awaitPosition(other, 1));
}

}  // namespace
}  // namespace late_join
