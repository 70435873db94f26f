// A durable subscriber goes on where it stopped.
#include <csignal>
#include <cstring>
#include <random>

#include "tests/twb/captured_log.h"
#include "tests/twb/latejoin/rig.h"

namespace late_join {
namespace {

// Says the number of each message.
const Role subscriberRole("subscriber", [](const Arguments& arguments) {
  findStoreLibraryIn(KX_BUILD_DIRECTORY);
  // No host is named here, since the whole process is started on the receiving host. The two
  // arguments are the manager's address and port, in the order in which the test passes them.
  ManagedReceiver receiver(nullptr,
                           {arguments.at(0), static_cast<std::uint16_t>(std::stoi(arguments.at(1)))});
  const Joiner joiner(receiver, all(durable, fromTheBeginning, [](vyrRxTopicParameters& topic) {
                        // Each number becomes a line of output, which the test reads with
                        // readLine. What was said before a kill can still be read after it.
                        topic.on_message = [](const vyrMessage* message, void*) {
                          say(std::to_string(message->msg_sqn));
                        };
                      }));
  hear();
  return 0;
});

class Durable : public testing::Test {
 protected:
  // 0 without one.
  std::uint64_t position() const {
    // Looks at the first position only, so it suits tests with one stream or one position for the
    // topic. Since numbers begin at 1, the 0 for none fits the rule that delivery goes on at
    // position + 1.
    const std::vector<manager::Position> positions = world.manager.positions(ObjectName);
    return positions.empty() ? 0 : positions.front().sequence;
  }
  bool reaches(std::uint64_t number) const {
    // Positions reach the manager some time after the delivery, so a test has to wait for them.
    return eventually([&] { return position() == number; });
  }
  // Has the manager note, each time, the position with which it answers.
  void watchQuestions() {
    // Runs before the manager answers, so it notes what the subscriber is about to be told.
    // Reading the position later could give a newer one.
    world.manager.before(manager::GetPosition, [this](const manager::Received&) { answered = position(); });
  }

  // Declared before world, and so destroyed after it: the manager's hook writes here for as long
  // as the manager lives.
  std::atomic<std::uint64_t> answered = 0;
  World world;
};

TEST_F(Durable, AKilledSubscriberGoesOnBehindItsStoredPosition) {
  Store store(world);
  Publisher publisher(world);
  publisher.keepSending();
  watchQuestions();
  std::mt19937 random(std::random_device{}());
  std::uint64_t highest = 0;
  for (int run = 0; run <= 5; ++run) {
    Process subscriber(
        world.receivingHost(),
        subscriberRole({world.manager.endpoint().address, std::to_string(world.manager.endpoint().port)}));
    std::vector<std::uint64_t> numbers;
    // Between 1 and 600 messages are read, so the kill falls at a different point each time. The
    // first run also goes on until a position is stored, or the next would have none to start
    // from.
    for (std::size_t count = 1 + random() % 600; numbers.size() < count || position() == 0;)
      numbers.push_back(std::stoull(subscriber.readLine().value()));
    subscriber.kill();
    while (const auto line = subscriber.readLine()) numbers.push_back(std::stoull(*line));

    // Each run must start right behind the position that the manager gave it, and have no hole.
    EXPECT_TRUE(areConsecutive(numbers, answered + 1, numbers.back())) << "run " << run;
    // The stored position may lag behind the delivery, so some messages may come again, but none
    // may be skipped. With 480 as the highest and a position of 450, starting at 451 is right,
    // while starting at 482 would have lost 481.
    EXPECT_LE(numbers.front(), highest + 1) << "run " << run;
    // A short run may end within the repeated part, and then the highest number must not go down.
    highest = std::max(highest, numbers.back());
  }
}

// Durable is already a testing::Test, so the parameter comes through WithParamInterface.
// TestWithParam would bring in a second one.
class DurableBy : public Durable, public testing::WithParamInterface<Callback> {};
INSTANTIATE_TEST_SUITE_P(LateJoin, DurableBy, testing::Values(Callback::onMessage, Callback::onData));

TEST_P(DurableBy, AfterACloseOrAStopNothingIsMissingOrComesTwice) {
  Store store(world);
  Publisher publisher(world);
  publisher.keepSending();
  std::uint64_t last = 0;
  for (int run = 0; run < 6; ++run) {
    ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
    // Only the end of the run can have sent the last position.
    const auto seldom = [](vyrRxTopicParameters& topic) { topic.position_update_interval_milli = 600000; };
    Joiner joiner(receiver, all(durable, fromTheBeginning, seldom), GetParam());
    // The first three runs end as soon as something new has come, the other three once reception
    // is live.
    ASSERT_TRUE(run < 3 ? joiner.waitForNumber(last + 1) : joiner.events.waitFor(VYR_MSLJ_GOING_LIVE));
    // Even runs close the topic before the receiver stops, odd ones leave it to the stop. As the
    // phase changes after three runs, both ways occur in both phases.
    if (run % 2 == 0) joiner.close();
    receiver.stop();

    // Read after the stop, when no further message can be added.
    const std::vector<std::uint64_t> numbers = joiner.numbers();
    // A run that went live may not have delivered anything yet. Then last stays, and the next run
    // must start at the same number.
    if (numbers.empty()) continue;
    EXPECT_TRUE(areConsecutive(numbers, last + 1, numbers.back())) << "run " << run;
    last = numbers.back();
    // The next run starts from this position, so it must have arrived before the loop goes on: too
    // low would bring repeats, too high a hole.
    ASSERT_TRUE(reaches(last)) << "run " << run << ": " << position() << " in place of " << last;
  }
}

TEST_F(Durable, AQuietTopicsLastPositionReachesTheManagerWithTheStoresTime) {
  constexpr std::int64_t hour = 3600'000'000'000;
  // Puts the store's clock an hour ahead, so that a time taken from it can be told from one taken
  // on this host.
  world.commandStore("shift=3600");
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  Joiner joiner(receiver, all(durable, [](auto& topic) { topic.position_update_interval_milli = 300; }));
  // The same again is refused, and takes nothing from the first.
  EXPECT_EQ(errorOfCreation(receiver, durable), VYR_ERR_BAD_PARAMETER);
  ScriptedStream stream(world);
  stream.liveRun(1, 5);
  ASSERT_TRUE(reaches(5));
  EXPECT_EQ(joiner.story(), "new 1-5");

  const manager::Position stored = world.manager.positions(ObjectName).at(0);
  EXPECT_EQ(stored.kind, VYR_STORE_POSITION_STREAM);
  EXPECT_EQ(std::memcmp(&stored.stream, stream.stored.id.data(), sizeof stored.stream), 0);
  // Up to six minutes of difference are allowed. A start time from this host's own clock would be
  // a whole hour off.
  EXPECT_LT(std::abs(stored.startTime - store::nanosecondsSince1970() - hour), hour / 10);
}

TEST_F(Durable, AFailoverTopicHasOnePositionForAllItsStreams) {
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  ScriptedStream one(world, 7001, mode::Primary), other(world, 7002, mode::Primary);
  {
    Joiner joiner(receiver, all(durable, failover));
    // The arguments are the packet, its first message number and the count of messages: packet 1
    // carries 1 to 3. The other stream has a packet 1 too, and its numbers go on at 4.
    one.live(1, 1, 3);
    ASSERT_TRUE(reaches(3));
    other.live(1, 4, 3);
    ASSERT_TRUE(reaches(6));
  }
  const std::vector<manager::Position> positions = world.manager.positions(ObjectName);
  ASSERT_EQ(positions.size(), 1u);
  EXPECT_EQ(positions[0].kind, VYR_STORE_POSITION_TOPIC);
  // No single stream owns the position, so its stream is 0 and there is one entry although two
  // streams were heard.
  EXPECT_EQ(positions[0].stream, 0u);

  // The store begins with 4 to 6, which the position of 6 already covers, so the subscriber must
  // get just 7 to 9. That they were delivered from the live stream makes no difference.
  other.store(1, 4, 3);
  other.store(2, 7, 3);
  EXPECT_TRUE(Joiner(receiver, all(durable, failover)).tells("new first:7 s7-9"));
}

TEST_F(Durable, WithOnDataOnlyAReturnedPacketMovesThePosition) {
  world.commandStore(world.held());
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  Joiner joiner(receiver, all(durable, fromTheBeginning), Callback::onData);
  // The joiner keeps the packets it is handed, and the test then returns them one at a time.
  joiner.returnsPackets = false;
  ScriptedStream stream(world);
  stream.liveRun(3, 5);
  joiner.awaitLive(3);
  // The store's last message is also the first live one. At this overlap the replay joins the live
  // stream, and number 3 comes once.
  stream.storeRun(1, 3);
  world.release();
  ASSERT_TRUE(joiner.tells("new first:1 s1-2 live:3 3-5"));

  const std::vector<vyrPacket*> packets = joiner.takeKept();
  for (std::uint64_t number = 1; number <= 3; ++number) {
    // Delivery alone has moved nothing: before a packet is returned, the position is still that of
    // the one before it.
    EXPECT_EQ(position(), number - 1);
    vyrRxReturnPacket(packets.at(number - 1), nullptr);
    ASSERT_TRUE(reaches(number));
  }
  joiner.close();
  // Packets returned after the close still have to be given back, but must not move the position
  // to 4 or 5.
  for (vyrPacket* late : {packets.at(3), packets.at(4)}) vyrRxReturnPacket(late, nullptr);
  // When the manager has been told to delete the durable, a position sent during the close would
  // have reached it, so the check that follows does not look too early.
  ASSERT_TRUE(world.manager.waitFor(manager::DeleteDurable));
  EXPECT_EQ(position(), 3u);
}

TEST_F(Durable, AStreamThatHasDeliveredNothingKeepsItsPosition) {
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  ScriptedStream stream(world);
  {
    Joiner joiner(receiver, durable);
    stream.liveRun(1, 5);
    ASSERT_TRUE(reaches(5));
  }
  stream.storeRun(1, 9);
  // The store fails after one message, when the subscriber has been told that it begins at 6 but
  // has been given nothing.
  world.commandStore("fail=1");
  EXPECT_TRUE(Joiner(receiver, durable).tells("new first:6 live:0!4003"));
  // The second deletion is that of this joiner, as the first came from the joiner in the block
  // above.
  ASSERT_TRUE(world.manager.waitFor(manager::DeleteDurable, 2));
  // Had the position moved to 6, that message would have been lost for the next subscriber.
  EXPECT_EQ(position(), 5u);
}

// The store and the subscriber were both down for 6 to 15.
TEST_F(Durable, WhatNobodyHasIsToldAndTheTopicGoesOn) {
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  ScriptedStream stream(world, 7001), ended(world, 7002);
  {
    Joiner joiner(receiver, durable);
    for (ScriptedStream* one : {&stream, &ended}) one->liveRun(1, 5);
    for (const int port : {7001, 7002}) ASSERT_TRUE(joiner.waitForNumber(5, port));
  }
  world.commandStore(world.held());
  Joiner joiner(receiver, durable);
  // The live part starts at 21 and the store's ends there, so they meet without a hole. What is
  // missing is 6 to 15, the 10 numbers between the position and the store's first.
  stream.liveRun(21, 25);
  joiner.awaitLive(5);
  stream.storeRun(16, 21);
  ended.storeRun(16, 17);
  // This stream has no live part: the store itself says that it has ended, so its story closes
  // without going live.
  ended.storeEnd();
  world.release();
  EXPECT_TRUE(joiner.tells("new first:16 missing:10 s16-20 live:21 21-25", 7001));
  EXPECT_TRUE(joiner.tells("new first:16 missing:10 s16-17 closed", 7002));
}

class DurableHole : public Durable, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(LateJoin, DurableHole, testing::Bool(),
                         [](const auto& one) { return one.param ? "Failover" : "Ordinary"; });

TEST_P(DurableHole, IsToldBeforeThePositionPassesIt) {
  const bool isFailover = GetParam();
  const TopicChange kind = isFailover ? all(durable, failover) : all(durable);
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  ScriptedStream stream(world, 7001, isFailover ? mode::Primary : mode::Reliable);
  {
    Joiner joiner(receiver, kind);
    stream.liveRun(1, 5);
    ASSERT_TRUE(reaches(5));
  }
  // The position is 5 and the store begins at 9, so 6, 7 and 8 are the three that are missing.
  stream.storeRun(9, 10);
  world.commandStore(world.held());
  {
    Joiner joiner(receiver, kind);
    // The joiner leaves when it is told of the hole, so neither 9 nor 10 is delivered.
    joiner.leavesAtGaps = true;
    world.release();
    ASSERT_TRUE(joiner.events.waitFor(VYR_MESSAGE_LOSS));
    joiner.close();
    EXPECT_EQ(joiner.story(), "new first:9 missing:3");
  }
  ASSERT_TRUE(world.manager.waitFor(manager::DeleteDurable, 2));
  // The position must stay before the hole. At 8, the next subscriber would start with 9 and never
  // hear that three messages are missing; as it is, the hole is told to it again.
  EXPECT_EQ(position(), 5u);
  EXPECT_TRUE(Joiner(receiver, kind).tells("new first:9 missing:3 s9-10"));
}

TEST_F(Durable, WhatARestartedStoreRecordsAgainComesOnce) {
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  Publisher publisher(world);
  // An optional, so that the store can be replaced while the publisher and the receiver live on.
  std::optional<Store> store(std::in_place, world);
  {
    Joiner joiner(receiver, durable);
    publisher.send(5);
    ASSERT_TRUE(joiner.waitForNumber(5));
  }
  publisher.send(1);
  ASSERT_TRUE(store->has(6));
  // The old store is destroyed before the new one is made, so the two do not run at the same time.
  store.emplace(world);
  ASSERT_TRUE(store->has(6));  // a second time, with nothing between the two that the subscriber wants
  Joiner joiner(receiver, durable);
  ASSERT_TRUE(joiner.waitForNumber(6));
  publisher.send(1);
  ASSERT_TRUE(joiner.waitForNumber(7));
  EXPECT_TRUE(areConsecutive(joiner.numbers(), 6, 7));
}

TEST_F(Durable, WhatTheTransmitterRepeatsFromBeforeThePositionDoesNotComeAgain) {
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  ScriptedStream stream(world);
  {
    Joiner joiner(receiver, durable);
    stream.live(1, 1, 5);
    ASSERT_TRUE(reaches(5));
  }
  Joiner joiner(receiver, durable);
  // The same packet as before, with 1 to 5, which lie behind the position. After it, packet 2
  // brings the new messages 6 and 7.
  stream.live(1, 1, 5);
  stream.live(2, 6, 2);
  ASSERT_TRUE(joiner.waitForNumber(7));
  EXPECT_TRUE(areConsecutive(joiner.numbers(), 6, 7));
}

// ---- The store fails when it had caught up ----

TEST_F(Durable, ALateFailureIsToldOnlyWhereSomethingMayBeMissing) {
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  // Four states in which the failure can find a stream: complete up to the store's last message,
  // live behind a gap, with a loss that cannot be repaired, and in the middle of a stored packet.
  ScriptedStream quiet(world, 7001), behindAGap(world, 7002), lost(world, 7003), cutOff(world, 7004);
  {
    Joiner joiner(receiver, durable);
    for (ScriptedStream* one : {&quiet, &behindAGap, &lost, &cutOff}) one->liveRun(1, 5);
    for (const int port : {7001, 7002, 7003, 7004}) ASSERT_TRUE(joiner.waitForNumber(5, port));
  }
  quiet.storeRun(6, 7);
  // The count goes over all streams: two messages of quiet and then two of the three in the packet
  // of cutOff, so the failure falls inside that packet.
  world.commandStore("fail=4");
  kx::twb::CapturedLog log;
  Joiner joiner(receiver, durable);
  ASSERT_TRUE(joiner.tells("new first:6 s6-7", 7001));  // the last of them by a keep-alive
  for (ScriptedStream* one : {&behindAGap, &lost}) one->liveRun(8, 9);
  joiner.awaitLive(4);
  // The trail is beyond the lead, so the transmitter has sent up to 11 and can repeat nothing.
  // Packets 10 and 11 are therefore lost for good.
  lost.sender.trail = 12;
  lost.sender.lead = 11;
  lost.sender.send(lost.sender.spm());
  ASSERT_TRUE(eventually([&] { return log.count("type=Unrecoverable packet loss") > 0; }));
  cutOff.store(6, 6, 3);
  // The failure must have happened before quiet sends again, or its live messages would not test
  // what follows a failure.
  ASSERT_TRUE(eventually([&] { return log.count("VYR stopped retrieve thread") > 0; }));
  quiet.liveRun(8, 9);
  // The store had brought 7 and live goes on with 8, so nothing can be missing and no error is
  // told.
  EXPECT_TRUE(joiner.tells("new first:6 s6-7 new live:8 8-9", 7001));
  // Live begins at 8 but the position is 5. Whether 6 and 7 existed is not known, so the error
  // comes with the first live message.
  EXPECT_TRUE(joiner.tells("new first:8 live:8!4003 8-9", 7002));
  EXPECT_TRUE(joiner.tells("live:0!4003", 7003));
  EXPECT_TRUE(joiner.tells("new first:6 live:0!4003", 7004));
}

// ---- Only the store brings a stream ----

TEST_F(Durable, AStreamThatOnlyTheStoreBringsIsWaitedForAndMissedWhenTheStoreFails) {
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  ScriptedStream both(world, 7001), neverHeard(world, 7002), onlyHeartbeats(world, 7003);
  const ShortPatience patience;
  kx::twb::CapturedLog log;
  neverHeard.storeRun(1, 2);
  // Six messages are brought in all: 1 and 2 of neverHeard, 1 of both, 3 of neverHeard, 1 of
  // onlyHeartbeats, and 1 of both again. A stored message added to this test changes where it
  // fails.
  world.commandStore("fail=6");
  const Joiner joiner(receiver, all(durable, fromTheBeginning));
  ASSERT_TRUE(joiner.tells("new first:1 s1-2", 7002));  // the last of them by a keep-alive
  // The keep-alives go on for twice as long as the patience, or end.
  const auto hasEnded = [&] { return log.count("VYR stopped retrieve thread") > 0; };
  ASSERT_TRUE(eventually([&] { return hasEnded() || log.count("TWB_KEEPALIVE") > 12; }));
  both.storeRun(1, 1);
  ASSERT_TRUE(joiner.tells("new first:1 s1", 7001));
  // The live message is the one that the store has brought already. It is not delivered again, but
  // it joins this stream to live reception.
  both.liveRun(1, 1);
  joiner.awaitLive(1);
  neverHeard.storeRun(3, 3);
  ASSERT_TRUE(joiner.tells("new first:1 s1-3", 7002));
  // A heartbeat shows that the transmitter is there, but brings no message at which the stream
  // could go live.
  onlyHeartbeats.sender.send(onlyHeartbeats.sender.spm());
  onlyHeartbeats.storeRun(1, 1);
  ASSERT_TRUE(joiner.tells("new first:1 s1", 7003));

  both.storeRun(1, 1);  // once more, and then the store fails
  EXPECT_TRUE(joiner.tells("new first:1 s1-3 live:0!4003", 7002));
  EXPECT_TRUE(joiner.tells("new first:1 s1 live:0!4003", 7003));
  // This stream had reached its live part, so the failure takes nothing from it. The two waits
  // above ensure that the failure has been told by now.
  EXPECT_EQ(joiner.story(7001), "new first:1 s1");
}

TEST_F(Durable, AStreamThatOnlyTheStoreBringsIsMissedThoughNothingNewOfItWasWanted) {
  auto selector = selectorOf("n = 1");
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  ScriptedStream stream(world);
  stream.stored.hasProperties = true;
  // Gives each message a property n with its own number, so the selector lets through number 1
  // alone.
  stream.headOf = [](std::uint64_t number) {
    return propertyBlock({{Property::Kind::int32, "n", u32(static_cast<std::uint32_t>(number))}});
  };
  stream.storeRun(1, 1);
  world.commandStore("fail=3");
  const Joiner joiner(receiver, all(durable, fromTheBeginning, [&](vyrRxTopicParameters& topic) {
                        topic.enable_msg_properties = 1, topic.msg_selector = &selector;
                      }));
  ASSERT_TRUE(joiner.tells("new first:1 s1"));
  stream.storeRun(2, 2);
  // Message 2 is not delivered, yet the position passes it: it was looked at and not wanted.
  ASSERT_TRUE(reaches(2));
  stream.storeRun(1, 1);  // once more, and then the store fails
  // The error is told although the subscriber has had everything it wanted so far, as more might
  // have followed.
  EXPECT_TRUE(joiner.tells("new first:1 s1 live:0!4003"));
}

// ---- The network has been away ----

class DurableAfterATimeOut : public Durable, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(LateJoin, DurableAfterATimeOut, testing::Bool(),
                         [](const auto& one) { return one.param ? "WithRepeats" : "WithoutRepeats"; });

TEST_P(DurableAfterATimeOut, EverythingComesOnce) {
  const bool hasRepeats = GetParam();
  Store store(world);
  Transmitter transmitter(&world.sendingHost(), Multicast);
  Outlet outlet(transmitter, [&](vyrTxTopicParameters& topic) {
    // With is_late_join the transmitter can repeat what the receiver missed. Without it, messages
    // 4 to 9 are left to the store.
    topic.tx_message_number = 1;
    topic.is_late_join = hasRepeats;
    topic.heartbeat_timeout_milli = 1000;
  });
  std::uint64_t sent = 0;
  const auto sendUntil = [&](std::uint64_t last) {
    while (sent < last) outlet.submit(numberedMessage(++sent, AloneInAPacket));
  };
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  std::vector<std::uint64_t> numbers;
  {
    Joiner first(receiver, all(durable, fromTheBeginning));
    // Without repeats there is a hole when the stream comes back. The joiner leaves at it, so the
    // position stays at 3.
    first.leavesAtGaps = true;
    sendUntil(3);
    ASSERT_TRUE(first.events.waitFor(VYR_MSLJ_GOING_LIVE) && first.waitForNumber(3));
    // From here on the receiving host hears nothing, while the store still records 4 to 9.
    world.network.loseTowards(1, 1000);
    const int timeOuts = first.events.count(VYR_HEARTBEAT_TIMEOUT);  // a busy machine may have had one
    sendUntil(9);
    ASSERT_TRUE(store.has(9));
    ASSERT_TRUE(first.events.waitFor(VYR_HEARTBEAT_TIMEOUT, timeOuts + 1));
    // Counted before the network is back, so that the next time it goes live cannot be missed.
    const int timesLive = first.events.count(VYR_MSLJ_GOING_LIVE);
    world.network.loseTowards(1, 0);
    sendUntil(12);
    ASSERT_TRUE(first.events.waitFor(VYR_MSLJ_GOING_LIVE, timesLive + 1));
    if (hasRepeats) {
      ASSERT_TRUE(first.waitForNumber(12));
    }
    first.close();
    numbers = first.numbers();
  }
  EXPECT_TRUE(areConsecutive(numbers, 1, hasRepeats ? 12 : 3));
  Joiner second(receiver, durable);
  sendUntil(13);
  ASSERT_TRUE(second.waitForNumber(13));
  // The second joiner gets just what the first did not: 13 alone when there were repeats, and 4 to
  // 13 when there were none.
  EXPECT_TRUE(areConsecutive(second.numbers(), numbers.back() + 1, 13));
}

TEST_F(Durable, EachTimeAStreamComesBackItTellsWhetherSomethingIsMissing) {
  auto selector = selectorOf("n <> 10 AND n <> 13 AND n <> 22");
  const TopicChange selective = all(durable, [&](vyrRxTopicParameters& topic) {
    topic.enable_msg_properties = 1, topic.msg_selector = &selector;
  });
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  ScriptedStream stream(world);
  stream.sender.format = Format::withProperties;
  stream.sender.info.properties = true;
  stream.headOf = [](std::uint64_t number) {
    return propertyBlock({{Property::Kind::int32, "n", u32(static_cast<std::uint32_t>(number))}});
  };
  {
    Joiner joiner(receiver, selective);
    stream.liveRun(1, 5);
    ASSERT_TRUE(reaches(5));
  }
  const Joiner joiner(receiver, selective);
  stream.liveRun(6, 8);
  std::string story = "new first:6 live:6 6-8";
  ASSERT_TRUE(joiner.tells(story));
  // Makes the stream go away and come back. A heartbeat announces a time-out of 1 ms, which soon
  // passes, and the messages that follow announce a minute, so that they do not time out as well.
  // The story is extended in place, since a joiner's story runs from its beginning.
  const auto comeBack = [&](std::uint32_t first, std::uint32_t last, const std::string& told) {
    stream.sender.info.heartbeatTimeoutMilli = 1;
    stream.sender.send(stream.sender.spm());
    ASSERT_TRUE(joiner.tells(story += " event2"));
    stream.sender.info.heartbeatTimeoutMilli = 60000;
    stream.liveRun(first, last);
    ASSERT_TRUE(joiner.tells(story += " new " + told));
  };
  // Number 10 is passed over by the selector, so the story shows 9 alone, and 11 can follow next
  // time without an error.
  comeBack(9, 10, "live:9 9");
  comeBack(11, 12, "live:11 11-12");
  // The selector drops 13, so live starts at 14, and still nothing is missing.
  comeBack(13, 14, "live:14 14");
  // After 14 the next number is 17, so 15 and 16 are missing and error 230 comes with the live
  // message.
  comeBack(17, 18, "live:17!230 17-18");
  // Numbers 16 to 18 are behind what has been delivered, so live starts at 19 and no error is
  // told.
  comeBack(16, 20, "live:19 19-20");  // the transmitter repeats some
  // Packet 21 is left out, which is told as a loss, and 22 itself is not wanted.
  stream.live(22, 22, 1);             // the store may have what was lost before it
  ASSERT_TRUE(joiner.tells(story += " loss"));
  // 23 follows 22 directly, yet the error comes, because the loss of 21 has not been made good.
  comeBack(23, 24, "live:23!230 23-24");
}

// Before that only a heartbeat had come.
TEST_F(Durable, WhatANewTransmitterSendsWhileTheNetworkIsAwayComesFromTheStore) {
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint());
  ScriptedStream known(world, 7001), fresh(world, 7002);
  {
    Joiner joiner(receiver, durable);
    known.liveRun(1, 5);
    ASSERT_TRUE(reaches(5));
  }
  {
    kx::twb::CapturedLog log;
    Joiner joiner(receiver, durable);
    joiner.leavesAtGaps = true;
    known.liveRun(6, 6);
    // The retrieval must be over before the new stream appears, or the store's messages could come
    // by the call that is still open.
    ASSERT_TRUE(eventually([&] { return log.count("VYR stopped retrieve thread") > 0; }));
    fresh.sender.info.heartbeatTimeoutMilli = 1;
    fresh.sender.send(fresh.sender.spm());
    ASSERT_TRUE(joiner.tells("new event2", 7002));
    fresh.sender.info.heartbeatTimeoutMilli = 60000;
    fresh.storeRun(1, 4);
    fresh.liveRun(4, 4);
    // The first live message is 4, with an error because of what may lie before it. The joiner
    // leaves there, so 4 is not delivered either.
    ASSERT_TRUE(joiner.tells("new event2 new new first:4 live:4!230", 7002));
  }
  const Joiner joiner(receiver, durable);
  // The next subscriber starts at 1, and the store closes the hole that the first one was told of.
  ASSERT_TRUE(joiner.tells("new first:1 s1-4", 7002));
  fresh.liveRun(5, 6);
  EXPECT_TRUE(joiner.tells("new first:1 s1-4 live:5 5-6", 7002));
}

TEST_F(Durable, ASilentManagerFailsTheCreationAndThePositionStands) {
  const manager::Position stored{.sequence = 77};
  world.manager.setPositions({"bank", "teller", ObjectName}, {stored});
  ManagedReceiver receiver(&world.receivingHost(), world.manager.endpoint(), {}, 300);
  world.manager.setSilent(true);
  const int error = errorOfCreation(receiver, durable);
  // Either error will do, as both say that the manager was not reached in time.
  EXPECT_TRUE(error == TWBCM_ERR_REQUEST_FAILED || error == TWBCM_ERR_NO_ANSWER) << error;
  // The manager answers again before the receiver stops, so a position sent at the stop would be
  // taken in. The last check would then see that it had replaced 77.
  world.manager.setSilent(false);
  receiver.stop();
  EXPECT_EQ(world.manager.positions(ObjectName), std::vector{stored});
}

// ---- examples/twb/durable_subscriber.c ----

Arguments exampleFor(const World& world) {
  // The program is started through env, which sets the path where it finds its libraries.
  // KX_BUILD_DIRECTORY must be a string literal, since it is joined to its neighbours when this is
  // compiled.
  return {"env",
          "LD_LIBRARY_PATH=" KX_BUILD_DIRECTORY,
          KX_BUILD_DIRECTORY "/durable_subscriber",
          world.manager.endpoint().address,
          std::to_string(world.manager.endpoint().port),
          TopicName};
}

TEST_F(Durable, TheExampleTellsWhatNobodyHasAndGoesOn) {
  ScriptedStream stream(world);
  stream.storeRun(1, 2);
  // The store goes from 2 to 12, so 3 to 11 are missing, the nine messages that the example
  // reports.
  stream.storeRun(12, 13);
  Process subscriber(world.receivingHost(), exampleFor(world));
  // The text of these messages begins with a zero.
  for (const char* line : {"1: ", "2: ", "9 messages were lost", "12: ", "13: "})
    ASSERT_EQ(subscriber.readLine(), line);
  stream.liveRun(14, 15);
  for (const char* line : {"live from message 14", "14: ", "15: "}) ASSERT_EQ(subscriber.readLine(), line);
}

class DurableExample : public Durable {
 protected:
  // The members are made in this order, so the store is there before the transmitter sends
  // anything. The transmitter repeats nothing to late joiners, and what was sent before a
  // subscriber came is left to the store.
  Store store{world};
  Transmitter transmitter{&world.sendingHost(), Multicast};
  Outlet outlet{transmitter,
                [](vyrTxTopicParameters& topic) { topic.is_late_join = 0, topic.tx_message_number = 1; }};
  const Arguments command = exampleFor(world);
};

class DurableExampleBehindAGap : public DurableExample, public testing::WithParamInterface<bool> {
 protected:
  // From the creation of the topic on.
  void loseManager() {
    // The refusal tells the subscriber that the manager does not know its node, so it has to
    // connect anew. The hook makes sure that those attempts get no answer. It runs when the topic
    // is created, so the first connection still succeeds.
    world.manager.setFault(manager::RxTopicCreated, {manager::Fault::refuse, 1, manager::UnknownNode});
    world.manager.before(manager::RxTopicCreated, [this](const manager::Received&) {
      world.manager.setFault(manager::ConnectNode, {manager::Fault::drop});
    });
  }
  // After its first five the subscriber makes one a second, and looks as often whether it has left its topic.
  void awaitAttempts(std::size_t attempts) const {
    ASSERT_TRUE(eventually([&] { return world.manager.arrivals(manager::ConnectNode) > attempts; }));
  }
};
INSTANTIATE_TEST_SUITE_P(LateJoin, DurableExampleBehindAGap, testing::Bool(), [](const auto& one) {
  return one.param ? "WhileTheManagerIsAway" : "WithItsManager";
});

TEST_P(DurableExampleBehindAGap, SubscribesAnewAndGetsEachMessageOnce) {
  const bool isManagerAway = GetParam();
  // The faults are set before the subscriber starts, since they depend on its first topic.
  if (isManagerAway) loseManager();
  std::uint64_t sent = 0;
  while (sent < 5) {
    outlet.submit("stored");
    ASSERT_TRUE(store.has(++sent));  // so each has a packet of its own
  }
  // The retrieval breaks after three of the five stored messages, so the subscriber has to come
  // back for the rest.
  world.commandStore("fail=3");
  Process subscriber(world.receivingHost(), command);
  std::vector<std::uint64_t> numbers;
  // Reads until the line looked for comes, or until none has come for 50 ms, and returns which it
  // was. The lines before it must begin with a number, which is noted; stoull throws on anything
  // else. The line looked for is not noted.
  const auto readUntil = [&](const std::string& last) {
    std::optional<std::string> line;
    while ((line = subscriber.readLine(50ms)) && *line != last) numbers.push_back(std::stoull(*line));
    return line == last;
  };

  if (isManagerAway) awaitAttempts(1);
  // It is told with the next live message.
  const std::string failure = "something may be missing (" + std::to_string(BrokenRetrieval) + ")";
  // Each attempt sends another message, because the subscriber hears of the failure only with a
  // live one. The number sent is counted along, for the comparison at the end.
  ASSERT_TRUE(eventually([&] {
    outlet.submit("live");
    ++sent;
    return readUntil(failure);
  }));
  // Some stored messages came before the failure but not all, so the second subscription has
  // something to make up for.
  EXPECT_GT(numbers.size(), 0u);
  EXPECT_LT(numbers.size(), 5u);
  // More than the five quick attempts, so the subscriber has reached its slower pace before the
  // manager comes back.
  if (isManagerAway) awaitAttempts(8);
  world.manager.clearFaults();
  world.commandStore("");
  const std::string last = std::to_string(sent) + ": live";
  EXPECT_TRUE(eventually([&] { return readUntil(last); }));
  // The numbers of both subscriptions form one row without a hole or a repeat. It ends one short
  // of sent, as the last line was only looked for.
  EXPECT_TRUE(areConsecutive(numbers, 1, sent - 1));
  ::kill(subscriber.id(), SIGTERM);
  EXPECT_EQ(subscriber.wait(), 0);
}

TEST_F(DurableExample, GoesOnFromItsPositionAfterAKill) {
  for (const char* text : {"one", "two"}) outlet.submit(text);
  ASSERT_TRUE(store.has(2));
  {
    Process subscriber(world.receivingHost(), command);
    EXPECT_EQ(subscriber.readLine(), "1: one");
    EXPECT_EQ(subscriber.readLine(), "2: two");
    // The kill has to wait for the position to be stored, or "two" would come again. The map is
    // tested for being empty first, since begin() of an empty one must not be dereferenced.
    ASSERT_TRUE(eventually([&] {
      return !world.manager.positions().empty() &&
             world.manager.positions().begin()->second.at(0).sequence == 2;
    }));
    subscriber.kill();
  }
  // Sent while nobody subscribes, so the new subscriber can have it from the store alone.
  outlet.submit("three");
  ASSERT_TRUE(store.has(3));

  Process subscriber(world.receivingHost(), command);
  EXPECT_EQ(subscriber.readLine(), "3: three");
  // The store may be quicker with a message than live reception, so it is not known which will be the first.
  for (int number = 4;; ++number) {
    outlet.submit("more");
    const std::string line = subscriber.readLine().value();
    if (line == std::to_string(number) + ": more") continue;
    EXPECT_EQ(line, "live from message " + std::to_string(number));
    EXPECT_EQ(subscriber.readLine(), std::to_string(number) + ": more");
    break;
  }
  ::kill(subscriber.id(), SIGTERM);
  // The signal must lead to an orderly end with status 0, not to death by the signal.
  EXPECT_EQ(subscriber.wait(), 0);
}

}  // namespace
}  // namespace late_join
