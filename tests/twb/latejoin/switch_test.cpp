// The switch from stored to live packets, with both written by hand.
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/instance_table.h"
#include "tests/twb/captured_log.h"
#include "tests/twb/latejoin/rig.h"

namespace late_join {
namespace {

// The members are destroyed in reverse order, so the topic goes first, then the stream and the
// receiver, and the world that they were built from last. Keep that order when adding members.
class Switch : public testing::Test {
 protected:
  // The reference that this returns points into the optional, so it is valid only until the next
  // join() or joiner.reset().
  Joiner& join(const std::string& commands = "", const TopicChange& change = all(),
               Callback callback = Callback::onMessage) {
    // The commands are written before the topic is created. What world.held() adds stands in front
    // of them, so that a test can send live packets and fill the store before it calls
    // world.release().
    world.commandStore(world.held() + ";" + commands);
    return joiner.emplace(receiver, all(fromTheBeginning, change), callback);
  }
  // An ASSERT that fails leaves the test early, perhaps before its own release. This runs even
  // then.
  void TearDown() override { world.release(); }

  // As the receiver would raise it for the stream.
  void raise(int type, std::int32_t value) {
    using namespace kx::twb;
    const rx::InstanceRef instance = rx::findInstance(receiver.instance);
    std::uint64_t id;
    // The event carries the id and port of the fixture's own stream. Since the topic is looked up
    // through the joiner, join() must have been called before.
    stream.stored.id.copy(reinterpret_cast<char*>(&id), sizeof id);
    rx::putTopicEvent(*instance, *rx::findTopic(*instance, joiner->handle.topic),
                      rx::eventAbout(id, stream.stored.port, "", TopicName), type,
                      {"Raised by the test.", value}, rx::Urgency::atOnce);
  }

  // Sends an SPM, and returns when the late join has been told of what it has caused.
  static void sendSpm(ScriptedSender& sender, const std::string& event, bool fin = false) {
    // The log is captured before the SPM goes out, or the line could be written before anyone
    // counts it.
    kx::twb::CapturedLog log;
    sender.send(sender.spm(fin));
    EXPECT_TRUE(eventually([&] { return log.count("type=" + event) > 0; }));
  }
  void closeStream() { sendSpm(stream.sender, "Stream is closed by transmitter", true); }
  void fallSilent() {
    // One millisecond of silence is enough for the time-out that the next line waits for.
    // Afterwards the long value is put back, so that a test can let the same stream speak again
    // without losing it at once.
    stream.sender.info.heartbeatTimeoutMilli = 1;
    sendSpm(stream.sender, "HeartBeatTimeOut");
    stream.sender.info.heartbeatTimeoutMilli = 60000;
  }

  World world;
  ManagedReceiver receiver{&world.receivingHost(), world.manager.endpoint()};
  ScriptedStream stream{world};
  std::optional<Joiner> joiner;
};

// Runs each of its tests three times, once for each way in which messages can be handed over. The
// expected stories are the same for all three.
class SwitchBy : public Switch, public testing::WithParamInterface<Callback> {};
INSTANTIATE_TEST_SUITE_P(LateJoin, SwitchBy,
                         testing::Values(Callback::onMessage, Callback::onPacket, Callback::onData));

TEST_P(SwitchBy, TheHeldPacketReplacesTheStoredOneWhereTheyMeet) {
  Joiner& topic = join("", all(), GetParam());
  // Packets 100 to 105 are held while nothing is stored yet. The store then overlaps them in 100
  // to 103, and the switch is expected at the first held packet: 1 to 99 stored, from 100 on live.
  stream.liveRun(100, 105);
  topic.awaitLive(6);
  stream.storeRun(1, 103);
  world.release();
  ASSERT_TRUE(topic.tells("new first:1 s1-99 live:100 100-105"));
  // These arrive after the switch, so they follow 105 directly.
  stream.liveRun(106, 107);
  EXPECT_TRUE(topic.tells("new first:1 s1-99 live:100 100-107"));
}

TEST_P(SwitchBy, TheOldestHeldPacketsGiveWayToASlowStore) {
  constexpr std::uint32_t last = 8300;
  Joiner& topic = join("", all(), GetParam());
  // 83 runs of 100 make 8300 live packets. Waiting for each run to arrive keeps the sender from
  // getting ahead of the receiver.
  for (std::uint32_t first = 1; first < last; first += 100) {
    stream.liveRun(first, first + 99);
    topic.awaitLive(first + 99);
  }
  // The story expects 4097 to 8300 to be still held, which is 4204 packets, and the 4096 before
  // them to have been dropped. The store must supply those, and with 4200 it reaches 104 packets
  // beyond the meeting point.
  stream.storeRun(1, 4200);
  world.release();
  ASSERT_TRUE(topic.waitForNumber(last));
  EXPECT_TRUE(topic.tells("new first:1 s1-4096 live:4097 4097-8300"));
  vyrRxStatistics statistics{};
  // Held packets occupy receive buffers. After delivery these must have been given back, which may
  // take a moment longer than the last callback.
  EXPECT_TRUE(eventually([&] { return (statistics = receiver.statistics()).buffers_in_use < 10; }))
      << statistics.buffers_in_use;
}

TEST_P(SwitchBy, StoredMessagesPassTheSelectorToo) {
  // Lets through 1, 2, 4, 6 to 9 and everything from 14 on.
  auto selector = selectorOf("n <> 3 AND n <> 5 AND (n < 10 OR n > 13)");
  Joiner& topic = join(
      "", [&](vyrRxTopicParameters& t) { t.enable_msg_properties = 1, t.msg_selector = &selector; },
      GetParam());
  stream.sender.format = Format::withProperties;
  stream.sender.info.properties = stream.stored.hasProperties = true;
  // Each message carries its own number as the property n, so the selector can be checked by
  // number on both sides.
  stream.headOf = [](std::uint64_t number) {
    return propertyBlock({{Property::Kind::int32, "n", u32(number)}});
  };
  stream.live(3, 13, 2);
  // The live packet has the messages 13 and 14. Only 14 passes the selector, so one is awaited,
  // and the live part of the story begins with 14 instead of 13.
  topic.awaitLive(1);
  stream.store(1, 1, 10);
  stream.store(2, 11, 2);
  stream.store(3, 13, 2);
  world.release();
  EXPECT_TRUE(topic.tells("new first:1 s1-2 s4 s6-9 live:14 14"));
}

TEST_P(SwitchBy, AStoreThatWasAheadAndFailsDoublesNothing) {
  // Message 1 is in packet 0xFFFFFFF8, message 8 in 0xFFFFFFFF and message 9 in packet 0.
  // Comparing packet numbers by plain size would therefore go wrong between 8 and 9.
  constexpr std::uint32_t packetOfFirst = 0xFFFFFFF8;  // the packet numbers wrap on the way
  Joiner& topic = join("fail=11", all(), GetParam());
  for (int number = 1; number <= 11; ++number) stream.store(packetOfFirst + number - 1, number, 1);
  world.release();
  // The store has delivered ten messages when it fails, and no live packet has been sent yet,
  // hence the 0.
  ASSERT_TRUE(topic.tells("new first:1 s1-10 live:0!4003"));
  // The live side starts behind the store: 6 to 10 have been delivered already and must be
  // dropped, 11 to 13 are new.
  for (int number = 6; number <= 13; ++number) stream.live(packetOfFirst + number - 1, number, 1);
  ASSERT_TRUE(topic.waitForNumber(13));
  EXPECT_TRUE(areConsecutive(topic.numbers(), 1, 13));
}

TEST_F(Switch, HeldPacketsBeforeTheStoresBeginningAreNotDelivered) {
  Joiner& topic = join();
  stream.liveRun(100, 105);
  topic.awaitLive(6);
  // The store begins at 102, so 100 and 101 are dropped although they are held. 102 exists on both
  // sides, and the held one is used.
  stream.storeRun(102, 102);
  world.release();
  EXPECT_TRUE(topic.tells("new first:102 live:102 102-105"));
}

TEST_F(Switch, ALiveEventKeepsItsPlaceAndItsParameters) {
  Joiner& topic = join();
  raise(VYR_ACK_RETRIES_EXCEEDED, 6);  // of a stream that is not known yet
  stream.liveRun(3, 4);
  topic.awaitLive(2);
  // Raised between packets 4 and 5, and expected between them after the switch too. The earlier
  // event with the value 6 does not appear in the story.
  raise(VYR_ACK_RETRIES_EXCEEDED, 7);
  stream.liveRun(5, 5);
  topic.awaitLive(3);
  stream.storeRun(1, 3);
  world.release();
  EXPECT_TRUE(topic.tells("new first:1 s1-2 live:3 3-4 retries:7 5"));
}

TEST_F(Switch, TheStoreCoversALiveLoss) {
  Joiner& topic = join();
  stream.liveRun(3, 4);
  topic.awaitLive(2);
  // The loss lies between the held packets 4 and 5. Switching at 3 would report it, although the
  // store has everything, so the switch is expected behind it: 3 and 4 come from the store, and
  // live begins at 5.
  raise(VYR_PACKET_LOSS, 1);
  stream.liveRun(5, 6);
  topic.awaitLive(4);
  stream.storeRun(1, 6);
  world.release();
  EXPECT_TRUE(topic.tells("new first:1 s1-4 live:5 5-6"));
}

TEST_F(Switch, TheStoreCoversALossOfWhichTheReceiverHasNotToldYet) {
  Joiner& topic = join("", [](vyrRxTopicParameters& t) { t.on_event = nullptr; });
  stream.liveRun(3, 4);
  topic.awaitLive(2);
  // The live packets 5 and 6 are skipped, and the test raises no loss for them. It leaves open
  // where the switch happens and asks only that 1 to 8 come once each and in order.
  stream.liveRun(7, 8);
  topic.awaitLive(4);
  stream.storeRun(1, 8);
  world.release();
  ASSERT_TRUE(topic.waitForNumber(8));
  EXPECT_TRUE(areConsecutive(topic.numbers(), 1, 8));
}

TEST_F(Switch, AStoreThatEndsEarlyIsAFailureForEveryStreamThatMayMissSomethingThenAndLater) {
  ScriptedStream unstored(world, 7002), later(world, 7003), whole(world, 7004);
  // The store ends after message 4, although 8 are written. The first stream lacks 5 to 8, and the
  // second may lack all before 20, so both report 230. The one that is held from message 1 on can
  // lack nothing and reports no failure.
  Joiner& topic = join("end=4");
  stream.liveRun(9, 10);
  unstored.liveRun(20, 21);
  whole.liveRun(1, 2);
  topic.awaitLive(6);
  stream.storeRun(1, 8);
  world.release();
  EXPECT_TRUE(topic.tells("new first:1 s1-4 live:9!230 9-10", 7001));
  EXPECT_TRUE(topic.tells("new first:20 live:20!230 20-21", 7002));
  EXPECT_TRUE(topic.tells("new first:1 live:1 1-2", 7004));
  // This stream is first heard after the store has ended. It begins with 30, so it may have missed
  // something as well and gets the same failure.
  later.liveRun(30, 30);
  EXPECT_TRUE(topic.tells("new new first:30 live:30!230 30", 7003));
}

TEST_F(Switch, ARejectedStreamThatClosesDoesNotEndTheRetrievalOfAnother) {
  ScriptedStream withLabels(world, 7002);
  // Only the stored messages of this stream carry labels, which makes it the one that is rejected.
  withLabels.stored.tagMode = VYR_BKL_MODE_LABEL;
  withLabels.headOf = [](std::uint64_t) { return labelTag(1); };
  Joiner& topic = join();
  withLabels.storeRun(1, 3);
  withLabels.storeEnd();
  stream.storeRun(1, 2);
  world.release();
  ASSERT_TRUE(topic.tells("new first:1 s1-2"));  // the last of them by a keep-alive
  // The end of the rejected stream has been stored before these. If it had stopped the retrieval,
  // 3 and 4 would not arrive.
  stream.storeRun(3, 4);
  stream.storeEnd();
  EXPECT_TRUE(topic.tells("new first:1 s1-4 closed"));
}

TEST_F(Switch, AStoredPacketOfMoreMessagesThanARecordHoldsComesInPieces) {
  Joiner& topic = join("", all(), Callback::onPacket);
  stream.live(2, 601, 1);
  topic.awaitLive(1);
  // One stored packet of 600 messages. With the packet callback they still have to arrive complete
  // and in order before the held packet with message 601 takes over.
  stream.store(1, 1, 600);
  stream.store(2, 601, 1);
  world.release();
  EXPECT_TRUE(topic.tells("new first:1 s1-600 live:601 601"));
}

TEST_F(Switch, LabelsMayBeAddedWhileBothSidesFilter) {
  constexpr std::uint32_t last = 400;
  Joiner& topic = join("slow=50", [](vyrRxTopicParameters& t) { t.brisk_lane_mode = VYR_BKL_MODE_LABEL; });
  stream.sender.format = Format::tagged;
  stream.sender.info.mode |= mode::Label;
  stream.stored.tagMode = VYR_BKL_MODE_LABEL;
  // Even numbers get label 1 and odd ones label 2. The topic asks for label 1, so only the even
  // numbers are expected.
  stream.headOf = [](std::uint64_t number) { return labelTag(number % 2 + 1); };
  CALL(rx_topic_add_label, &topic.handle, 1u);
  stream.storeRun(1, last);
  world.release();
  // The labels 301 to 400 occur in no message, so adding them changes the filter while packets are
  // passing through it, but not what is delivered.
  for (std::uint32_t number = 301; number <= last; ++number) {
    stream.liveRun(number, number);
    rx_topic_add_label(&topic.handle, number, nullptr);
  }
  ASSERT_TRUE(topic.waitForNumber(last));
  // Starts at 2 and counts in steps of 2, up to 400.
  EXPECT_TRUE(areConsecutive(topic.numbers(), 2, last, 2));
}

TEST_F(Switch, AHeldPacketIsAcknowledgedOnlyWhenItHasBeenDelivered) {
  Joiner& topic = join("", [](vyrRxTopicParameters& t) { t.app_level_ack = 1; });
  stream.sender.info.feedback = Feedback::ack;
  stream.sender.info.ackWindow = 1;
  stream.sender.info.ackIntervalMilli = 10;
  // Announces the acknowledgement settings before the first data packet.
  stream.sender.send(stream.sender.spm());
  stream.liveRun(1, 3);
  topic.awaitLive(3);
  const auto coversTheLast = [](const Packet& packet) {
    return packet.type == Type::ack && packet.sequence >= 3;
  };
  // With a window of 1 and an interval of 10 ms an acknowledgement would come soon after
  // reception. None that covers packet 3 may come in 200 ms, because the packets are held and the
  // application has not seen them.
  EXPECT_FALSE(stream.sender.next(coversTheLast, 200ms));
  // Message 1 is held too, so this is enough for the switch, and all three are delivered live.
  // Only then is the acknowledgement due.
  stream.storeRun(1, 1);
  world.release();
  EXPECT_TRUE(topic.tells("new first:1 live:1 1-3"));
  EXPECT_TRUE(stream.sender.next(coversTheLast));
}

TEST_F(Switch, StoredHeadersMayBeGarbage) {
  Joiner& topic = join("", [](vyrRxTopicParameters& t) {
    // The topic parameters keep a pointer to the selector, which must outlive this lambda. That is
    // why it is static.
    static auto selector = selectorOf("n = 1");
    t.filter_by_stream_mode = VYR_FILTER_BY_STREAM_ALL;
    t.msg_selector = &selector;
    t.on_message = [](const vyrMessage* message, void*) {
      vyrMessageProperty properties[4];
      std::int32_t count = 0;
      vyrRxGetMessageProperties(message, &count, properties, 4, nullptr);
      // The comparison is bound to hold. What counts is that the copy reads every byte of the
      // message, so a wrong pointer or length shows up here under a memory checker.
      EXPECT_EQ(Bytes(static_cast<const char*>(message->data), message->length).size(), message->length);
    };
  });
  // A flow pattern, a label and a bitmap test together, so that there is a filter to run for
  // different kinds of tag.
  CALL(rx_topic_add_flow_pattern, &topic.handle, "%");
  CALL(rx_topic_add_label, &topic.handle, 1u);
  CALL(rx_topic_add_bitmap_test, &topic.handle, 0, std::uint8_t{1});
  // The index is the tag mode that the stream claims. The last entry belongs to a mode beyond the
  // others.
  const Bytes tags[] = {"", labelTag(1), bitmapTag("\1"), nameTag("flow"), "of no mode"};
  Garbage garbage(1);
  for (std::uint8_t tagMode = 0; tagMode < std::size(tags); ++tagMode) {
    ScriptedStream one(world, 7100 + tagMode);
    one.stored.tagMode = tagMode;
    one.stored.hasProperties = true;
    const Bytes head = tags[tagMode] + propertyBlock({{Property::Kind::int32, "n", u32(1)}});
    one.headOf = [&](std::uint64_t) { return garbage.mutated(head); };
    // Packet 1 has the messages 100 to 199, packet 2 those from 200 to 299, and so on up to packet
    // 20.
    for (std::uint32_t packet = 1; packet <= 20; ++packet) one.store(packet, packet * 100, 100);
    one.storeEnd();
  }
  world.release();
  // Nothing is asked of the messages themselves. The end of all five streams must come through, so
  // the retrieval has got past all the damaged headers.
  EXPECT_TRUE(topic.events.waitFor(VYR_CLOSED_TRANS, std::size(tags)));
}

// ---- The end of a stream ----

struct EndCase {
  // Becomes part of the test's name, so only letters, digits and underscores will do.
  const char* name;
  const char* story;
  // The stream ends by a heartbeat time-out instead of closing.
  bool isSilence = false;
  // The held packets begin at 4. With 3 they follow the store directly, with 2 a hole of one
  // message remains.
  std::uint32_t lastStored = 3;
  // The store contains the end of the stream as well.
  bool isStored = false;
};

class SwitchAtTheEnd : public Switch, public testing::WithParamInterface<EndCase> {};
INSTANTIATE_TEST_SUITE_P(
    LateJoin, SwitchAtTheEnd,
    testing::Values(
        EndCase{"Closed", "new first:1 s1-3 live:4 4-8 closed"},
        EndCase{.name = "Silent", .story = "new first:1 s1-3 live:4 4-8 event2", .isSilence = true},
        EndCase{.name = "Stored", .story = "new first:1 s1-3 live:4 4-8 closed", .isStored = true},
        EndCase{.name = "StoredBehindAHole",
                .story = "new first:1 s1-2 missing:1 live:4 4-8 closed",
                .lastStored = 2,
                .isStored = true}),
    [](const auto& one) { return one.param.name; });

TEST_P(SwitchAtTheEnd, HeldPacketsThatTheStoreLacksAreDelivered) {
  const EndCase& end = GetParam();
  Joiner& topic = join();
  stream.liveRun(4, 8);
  topic.awaitLive(5);
  // The end arrives while 4 to 8 are still held. It has to wait behind them, and the story must
  // show it after 8 and only once, even if the store contains it too.
  end.isSilence ? fallSilent() : closeStream();
  stream.storeRun(1, end.lastStored);
  if (end.isStored) stream.storeEnd();
  world.release();
  EXPECT_TRUE(topic.tells(end.story));
}

TEST_F(Switch, AFailoverTopicKeepsWhatItHoldsWhenItsPrimaryBecomesABackup) {
  ScriptedStream primary(world, 7002, mode::Primary), other(world, 7003, mode::Primary);
  Joiner& topic = join("", failover);
  primary.store(1, 1, 2);
  world.release();
  ASSERT_TRUE(topic.tells("new first:1 s1-2"));
  primary.live(3, 4, 5);
  topic.awaitLive(5);
  // The role is kept in two places, and both must change before the SPM announces it.
  primary.sender.info.mode = primary.sender.messageInfo->reliability = mode::Backup;
  sendSpm(primary.sender, "Stream became backup.");
  other.live(1, 9, 2);
  topic.awaitLive(7);
  // Message 3 closes the gap between the stored 2 and the held 4. The held 4 to 8 are delivered
  // although their stream is a backup by now, and before the other stream's 9 and 10.
  primary.store(2, 3, 1);
  EXPECT_TRUE(topic.tells("new first:1 s1-3 live:4 4-8 event31 new first:9 9-10"));
}

TEST_F(Switch, WhatTheStoreHasBehindTheEndOfAStreamComesToo) {
  kx::twb::CapturedLog log;
  Joiner& topic = join();
  stream.storeRun(1, 5);
  stream.storeEnd();
  // Stored behind the end of the stream. The story shows the close in its place and 6 to 10 after
  // it.
  stream.storeRun(6, 10);
  world.release();
  ASSERT_TRUE(topic.tells("new first:1 s1-5 closed s6-10"));
  // The live packets must meet a topic whose retrieval is over, so the test waits for the thread
  // to stop. The capture begins before join(), so the line cannot be missed.
  ASSERT_TRUE(eventually([&] { return log.count("VYR stopped retrieve thread") > 0; }));
  stream.liveRun(11, 12);
  EXPECT_TRUE(topic.tells("new first:1 s1-5 closed s6-10 new live:11 11-12"));
}

struct ReturnCase {
  const char* name;
  int reliability;
  // The number with which the stream returns after 4 to 8. With 20 the messages 9 to 19 exist only
  // in the store, with 4 the live side repeats 4 to 8.
  std::uint32_t first;
};

class SwitchAfterATimeOut : public Switch, public testing::WithParamInterface<ReturnCase> {};
INSTANTIATE_TEST_SUITE_P(LateJoin, SwitchAfterATimeOut,
                         testing::Values(ReturnCase{"OrderedFurtherOn", VYR_RELIABLE_ORDERED, 20},
                                         ReturnCase{"OrderedWithRepeats", VYR_RELIABLE_ORDERED, 4},
                                         ReturnCase{"UnorderedFurtherOn", VYR_RELIABLE_NOT_ORDERED, 20},
                                         ReturnCase{"UnorderedWithRepeats", VYR_RELIABLE_NOT_ORDERED, 4}),
                         [](const auto& one) { return one.param.name; });

TEST_P(SwitchAfterATimeOut, AStreamThatComesBackBeginsAnew) {
  const ReturnCase& back = GetParam();
  Joiner& topic = join("", [&](vyrRxTopicParameters& t) { t.reliability_level = back.reliability; });
  stream.liveRun(4, 8);
  topic.awaitLive(5);
  fallSilent();
  stream.liveRun(back.first, 22);
  // Counts both live runs: 5 + 3 = 8 messages when it returns with 20, 5 + 19 = 24 when it returns
  // with 4.
  topic.awaitLive(5 + 23 - back.first);
  stream.storeRun(1, 22);
  world.release();
  ASSERT_TRUE(topic.waitForNumber(22));
  EXPECT_TRUE(areConsecutive(topic.numbers(), 1, 22));
}

// ---- Holes in the store ----

TEST_F(Switch, AStoreThatStandsStillHoldsNothingUp) {
  Joiner& topic = join();
  stream.storeRun(1, 3);
  world.release();
  ASSERT_TRUE(topic.tells("new first:1 s1-3"));
  // Message 4 follows the stored 3 directly. That is enough for the switch, without the store ever
  // reaching 4.
  stream.liveRun(4, 8);
  EXPECT_TRUE(topic.tells("new first:1 s1-3 live:4 4-8"));
}

TEST_F(Switch, AHeldPacketFillsAHoleOfTheStoreWhereNobodyNumbersTheMessages) {
  Joiner& topic = join();
  topic.expectsNumbers = false;
  // Without this the messages carry no numbers of their own, and the two sides can only be
  // compared by packet number.
  stream.sender.messageInfo.reset();
  stream.storeRun(1, 3);
  world.release();
  ASSERT_TRUE(topic.tells("new first:1 s1-3"));
  stream.liveRun(4, 8);
  topic.awaitLive(5);
  // The store goes on with 7 and leaves out 4 to 6. The held packets cover the hole, so 4 to 8 all
  // come live.
  stream.storeRun(7, 8);
  EXPECT_TRUE(topic.tells("new first:1 s1-3 live:1 4-8"));
}

TEST_F(Switch, TheSameHoldsForTheMessagesOfAFailoverTopic) {
  for (const std::uint64_t firstLive : {4, 5}) {  // without 4 nobody can tell before the store goes on
    ScriptedStream primary(world, static_cast<std::uint16_t>(7001 + firstLive), mode::Primary);
    Joiner& topic = join("", failover);
    primary.store(1, 1, 3);
    world.release();
    ASSERT_TRUE(topic.tells("new first:1 s1-3"));
    primary.live(2, firstLive, static_cast<int>(9 - firstLive));
    topic.awaitLive(9 - firstLive);
    // The store jumps from 3 to 7, which shows that 4 is on neither side. It is reported as one
    // missing message, and the held 5 to 8 follow.
    if (firstLive == 5) primary.store(3, 7, 2);
    const std::string first = std::to_string(firstLive);
    const std::string missing = firstLive == 5 ? "missing:1 " : "";
    EXPECT_TRUE(topic.tells("new first:1 s1-3 " + missing + "live:" + first + " " + first + "-8"));
    // The topic goes before the store is emptied, so the next round begins with a new topic, an
    // empty store and another port.
    joiner.reset();
    world.directory.write("messages", "");
  }
}

// ---- Doubles in the store ----

TEST_F(Switch, AStoreThatWasStartedAgainMayCountTheMessagesAnew) {
  Joiner& topic = join();
  stream.storeRun(1, 5);
  // Packets 4 and 5 have been delivered already and are dropped, whatever message numbers they
  // carry now. Packet 6 is new, so its message 3 comes although that number came before.
  stream.store(4, 1, 1);
  stream.store(5, 2, 1);
  stream.store(6, 3, 1);
  world.release();
  EXPECT_TRUE(topic.tells("new first:1 s1-5 s3"));
}

TEST_F(Switch, MessagesThatTwoStreamsOfAFailoverTopicHaveInCommonComeOnce) {
  ScriptedStream one(world, 7001, mode::Primary), other(world, 7002, mode::Primary);
  Joiner& topic = join("", failover);
  one.store(1, 1, 10);
  other.store(1, 1, 5);
  // This packet overlaps in part: 6 to 10 have come from the first stream, so only 11 to 15 are
  // delivered from it.
  other.store(2, 6, 10);
  world.release();
  EXPECT_TRUE(topic.tells("new first:1 s1-10 new first:11 s11-15"));
}

// ---- Failover topics ----

TEST_P(SwitchBy, AFailoverTopicGoesLiveWhereTheMessageNumbersMeet) {
  ScriptedStream primary(world, 7002, mode::Primary);
  Joiner& topic = join("", failover, GetParam());
  primary.live(1, 1, 14);  // dropped: the store has not caught up once
  topic.awaitLive(14);
  primary.store(1, 1, 5);
  world.release();
  ASSERT_TRUE(topic.tells("new first:1 s1-5"));
  primary.live(2, 15, 16);
  topic.awaitLive(30);
  // The packet numbers of the two sides, 7 and 2, do not match, so only the message numbers can
  // tell. This packet has 6 to 20 and is cut where the held 15 begins.
  primary.store(7, 6, 15);
  EXPECT_TRUE(topic.tells("new first:1 s1-14 live:15 15-30"));
}

TEST_F(Switch, AStreamThatWasABackupForAWhileIsHeardAgain) {
  ScriptedStream primary(world, 7002, mode::Primary);
  const store::Record becameBackup{primary.stored, store::nanosecondsSince1970(), VYR_RELIABLE_FAILOVER_BU};
  Joiner& topic = join("", failover);
  primary.store(1, 1, 5);
  primary.append(becameBackup);
  primary.store(2, 6, 5);
  primary.append(becameBackup);
  world.release();
  // Each backup record raises its event in its place, and the stream is still heard after the
  // first one. At the end of the store the topic goes live at 11, before a live packet exists.
  ASSERT_TRUE(topic.tells("new first:1 s1-5 event31 s6-10 event31 live:11"));
  primary.live(3, 11, 5);
  ASSERT_TRUE(topic.waitForNumber(15));
  EXPECT_TRUE(areConsecutive(topic.numbers(), 1, 15));
}

TEST_F(Switch, AFailoverTopicWhoseStoreFailsAtOnceGoesLiveWithoutDoubles) {
  ScriptedStream primary(world, 7002, mode::Primary);
  Joiner& topic = join("fail=11", failover);
  primary.store(1, 1, 10);
  primary.store(2, 11, 10);
  world.release();
  ASSERT_TRUE(topic.tells("new first:1 s1-10 live:11!4003"));
  // Brings 7 to 14, of which 7 to 10 have come from the store. Only 11 to 14 may be added.
  primary.live(1, 7, 8);
  ASSERT_TRUE(topic.waitForNumber(14));
  EXPECT_TRUE(areConsecutive(topic.numbers(), 1, 14));
}

TEST_F(Switch, AFailoverTopicThatHoldsPacketsTellsOfAFailureOnce) {
  ScriptedStream primary(world, 7002, mode::Primary);
  Joiner& topic = join("fail=5", failover);
  primary.store(1, 1, 3);
  world.release();
  ASSERT_TRUE(topic.tells("new first:1 s1-3"));
  primary.live(4, 9, 2);
  topic.awaitLive(2);
  // The failure is set for message 5, which shares this packet with 4. Neither of them is
  // delivered, and the topic goes on with the held 9.
  primary.store(2, 4, 2);
  ASSERT_TRUE(topic.waitForNumber(10));
  // A packet after the failure must not report it a second time.
  primary.live(5, 11, 1);
  EXPECT_TRUE(topic.tells("new first:1 s1-3 live:9!4003 9-11"));
}

}  // namespace
}  // namespace late_join
