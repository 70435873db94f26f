// Tiers round real transmitters and receivers.
#include <numeric>

#include "lib/twb/src/cluster/tier/checkpoint.h"
#include "lib/twb/src/cluster/tier/receiver_topics.h"
#include "lib/twb/src/cluster/tier/statistics.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/transmitter/instance.h"
#include "tests/twb/tier/tier_host.h"

namespace tiers {
namespace {

using Ids = std::vector<std::uint64_t>;
using Words = std::vector<std::uint32_t>;
using Tx = vyrTxTopicParameters;

// Without a size they are small, and every tenth is larger than a packet.
std::vector<Bytes> messages(int count, std::size_t size = 0) {
  // Each message opens with its own number, so one that is lost, doubled or out of place shows up
  // when the data are compared.
  std::vector<Bytes> all;
  for (int number = 1; number <= count; ++number) {
    all.push_back(std::to_string(number));
    all.back().resize(size != 0 ? size : number % 10 == 0 ? 3 * PacketSize : 20, '.');
  }
  return all;
}

Ids fromOneTo(std::size_t last) {
  Ids ids(last);
  std::iota(ids.begin(), ids.end(), 1);
  return ids;
}

// The network is declared first and so destroyed last, after the receiver and the transmitter that
// use it.
struct Pair : testing::Test {
  // Packets handed out by the receiver and not yet given back. The tests use it to see that none
  // is lost or returned too early.
  int packetsHeld() const { return receiver.statistics().packets_in_app; }

  Network network{2};
  Receiver receiver{&network[1], Multicast};
  Transmitter transmitter{&network[0], Multicast};
};
using Singleton = Pair;
using TierReceiver = Pair;

// A receiver gives this source up after a second and a half of silence, which keeps the waits for
// a paused topic short.
void soonMissed(Tx& parameters) {
  parameters.heartbeat_timeout_milli = 1500;
}

TEST_F(Singleton, DeliversThroughEachCallback) {
  TierHost host(asSingleton);
  const std::vector<Bytes> sent = messages(100 * Scale);
  for (const Callback callback : {Callback::onMessage, Callback::onPacket, Callback::onData}) {
    // The host and receiver serve all three rounds, so each round has a topic name of its own.
    const std::string name = "topic" + std::to_string(static_cast<int>(callback));
    TierInbox inbox(host, &receiver, {.name = name, .callback = callback});
    TierOutlet outlet(host, &transmitter, [&](Tx& p) { kx::twb::copyText(p.topic_name, name); });
    outlet.submit(sent);
    ASSERT_TRUE(inbox.waitFor(sent.size()));
    EXPECT_EQ(inbox.data(), sent);
    EXPECT_EQ(inbox.numbers(), fromOneTo(sent.size()));
    EXPECT_EQ(inbox.events.count(VYR_NEW_SOURCE), 1);

    const vyrTierStatistics report = host.statistics();
    // The inbox and outlet of a round end with it, so there is one of each every time. A singleton
    // has no ring for order information, hence the 0.
    EXPECT_EQ((Words{report.role, report.num_topics_r, report.num_topics_t, report.order_info_capacity}),
              (Words{1, 1, 1, 0}));
    // The application's own on_data passes the tier by.
    const std::size_t counted = callback == Callback::onData ? 0 : sent.size();
    EXPECT_TRUE(eventually([&] { return inbox.statistics().messages_delivered == counted; }));
    EXPECT_EQ(paxtRxResetTierTopicStats(&inbox.topic), 0);
    EXPECT_EQ(inbox.statistics().messages_delivered, 0u);
  }
}

TEST_F(Singleton, PausesWithoutItsSourceResumesWithItAndRestartsWithANewOne) {
  TierHost host(asSingleton);
  TierInbox inbox(host, &receiver, {.topicId = 7});
  const auto becomes = [&](TopicState state) { return eventually([&] { return inbox.state() == state; }); };
  // The optional lets the source end and be replaced while the inbox lives on.
  std::optional<TierOutlet> outlet(std::in_place, host, &transmitter, soonMissed);
  outlet->submit({"one", "two", "three"});
  ASSERT_TRUE(inbox.waitFor(3));

  // Only the transmitter's end is cut off. The source itself lives on, so its return resumes the
  // topic without a restart.
  network.wire().cutOff(0);
  ASSERT_TRUE(becomes(TopicState::paused));
  network.wire().cutOff(0, false);
  ASSERT_TRUE(becomes(TopicState::active));
  outlet->submit("four");
  ASSERT_TRUE(inbox.waitFor(4));
  EXPECT_EQ(inbox.events.count(VYR_TIER_TOPIC_RESTARTED), 0);

  // This time the source is really gone. The next outlet is a new source to the receiver, which is
  // what makes the topic restart.
  outlet.reset();
  ASSERT_TRUE(becomes(TopicState::paused));
  outlet.emplace(host, &transmitter);
  outlet->submit(std::vector<Bytes>{"anew", "and again"});
  ASSERT_TRUE(inbox.waitFor(6));
  EXPECT_EQ(inbox.data(), (std::vector<Bytes>{"one", "two", "three", "four", "anew", "and again"}));
  // The numbers begin again at 1 with the new source, so a number alone does not identify a
  // message across a restart.
  EXPECT_EQ(inbox.numbers(), (Ids{1, 2, 3, 4, 1, 2}));
  EXPECT_EQ(inbox.events.ofTheTier(),
            (std::vector<TierEvent>{
                {94, "prices", "Tier topic receiver (topic_id=7, name=prices) is restarted", {0}}}));
  EXPECT_EQ(inbox.state(), TopicState::active);
}

TEST_F(Singleton, WaitsForAnAcknowledgementOnceItsRingHasGrownToTheLargestSize) {
  // The ring starts with two entries and may grow to eight, so it doubles twice, which accounts
  // for the two log lines with 15522.
  TierHost host(asSingleton, [](PaxtTier& tier) {
    tier.applicationAcks = true;
    tier.acks.entries.resize(2);
    tier.settings.PAXTMaxAppMsgAckEntries = 8;
  });
  host.startProcessor();
  TierInbox inbox(host, &receiver);
  TierOutlet outlet(host, &transmitter);
  CapturedLog log;
  const auto ring = [&] {
    const vyrTierStatistics report = host.statistics();
    return Words{report.app_msg_ack_tail, report.app_msg_ack_size, report.app_msg_ack_max_size,
                 report.app_msg_ack_capacity};
  };

  outlet.submit(messages(11, AloneInAPacket));
  // Eight messages fill the ring, the processor holds the ninth while it waits, and the tenth and
  // eleventh are left in the queue.
  ASSERT_TRUE(eventually([&] { return logged(log, 14573) > 0 && host.queued() == 2; }));
  EXPECT_EQ(inbox.numbers(), fromOneTo(8));
  EXPECT_EQ(ring(), (Words{0, 8, 8, 8}));
  EXPECT_EQ(logged(log, 15522), 2);

  // One acknowledgement moves the tail from 0 to 1 and frees one entry. The ninth message takes it
  // and the processor now waits with the tenth, so the ring is full again.
  host.acknowledge(inbox.deliveries()[0].ack_sqn);
  ASSERT_TRUE(eventually([&] { return host.queued() == 1; }));
  EXPECT_EQ(inbox.numbers(), fromOneTo(9));
  EXPECT_EQ(vyrTierResetStatistics(&host.tier.index, nullptr), 0);
  // The reset clears only the largest size seen; the tail, the size and the capacity describe the
  // living ring and stay.
  EXPECT_EQ(ring(), (Words{1, 8, 0, 8}));

  // The stop ends the wait, and the packet goes back undelivered.
  host.beginStop();
  // The tenth packet has gone back. The one still held is the eleventh, which never left the
  // queue.
  ASSERT_TRUE(eventually([&] { return logged(log, 18519) == 1 && packetsHeld() == 1; }));
  EXPECT_EQ(inbox.numbers(), fromOneTo(9));
}

TEST_F(TierReceiver, CannotBeClosedWhileAProcessorHoldsItAndThenReturnsItsPackets) {
  TierHost host(asFollower);
  host.startProcessor();
  TierInbox inbox(host, &receiver), other(host, &receiver, {"other", 3});
  const auto failover = [](Tx& p) { p.reliability = VYR_RELIABLE_FAILOVER_PRIM; };
  // These are plain transmitters and not tier outlets, sending as a failover primary so that the
  // follower's topics accept them.
  Outlet outlet(transmitter, failover);
  Outlet otherOutlet(transmitter, [&](Tx& p) { failover(p), kx::twb::copyText(p.topic_name, "other"); });

  // A closed gate keeps the processor inside the callback, so the test decides which topic it
  // holds.
  inbox.gate.close();
  other.gate.close();
  // This packet must reach the gate before the others are sent: it occupies the processor, and all
  // that follows has to queue in the order of submission.
  outlet.submit("held");
  ASSERT_TRUE(eventually([&] { return inbox.gate.waiting() == 1; }));
  const std::vector<Bytes> sent = messages(3, AloneInAPacket);
  otherOutlet.submit(sent);
  ASSERT_TRUE(eventually([&] { return host.queued() == 3; }));
  outlet.submit(sent);
  ASSERT_TRUE(eventually([&] { return host.queued() == 6; }));
  {
    CapturedLog log;
    // The processor is still in this topic's callback, so closing is refused and the topic stays
    // usable; the second attempt below succeeds.
    EXPECT_EQ(inbox.close(), VYR_BUSY);
    EXPECT_EQ(logged(log, 13513), 1);
  }

  // Now the processor holds the other topic, and this one's packets stand behind those.
  inbox.gate.open();
  // The processor has finished "held" and gone on to the first packet of the other topic, where
  // the second gate stops it.
  ASSERT_TRUE(eventually([&] { return other.gate.waiting() == 1; }));
  {
    // The busy flag is cleared by hand, under its lock, while the processor really waits in the
    // other topic's callback.
    const std::lock_guard hold(host.tier.orderProcessor.lock);
    host.tier.orderProcessor.busy = false;
  }
  // Three packets belong to each topic. One of the other topic's is with the processor and the
  // remaining five are queued.
  EXPECT_EQ(packetsHeld(), 6);
  EXPECT_EQ(inbox.close(), VYR_SUCCESS);
  // Closing has picked this topic's three packets out of the shared queue and left those of the
  // other topic alone.
  EXPECT_EQ(packetsHeld(), 3);

  outlet.submit("too late");
  // One held, three for each topic and this late one make eight. It has reached the receiver by
  // now, so the later checks cover a message that arrives after closing.
  ASSERT_TRUE(eventually([&] { return receiver.statistics().msgs_received == 8; }));
  other.gate.open();
  ASSERT_TRUE(other.waitFor(3));
  EXPECT_TRUE(eventually([&] { return packetsHeld() == 0; }));
  EXPECT_EQ(other.data(), sent);
  EXPECT_EQ(inbox.data(), std::vector<Bytes>{"held"});
  EXPECT_EQ(host.statistics().num_topics_r, 1u);
}

TEST_F(TierReceiver, ReturnsItsPendingPacketsWhenItRestartsAndWhenItIsClosed) {
  TierHost host(asFollower);
  TierInbox inbox(host, &receiver);
  // No processor runs in this test, so the lambda plays its part: it waits for three packets in
  // the host's queue and moves them to the topic's pending ones. Both locks are taken together,
  // which cannot deadlock.
  const auto leavePending = [&](Outlet& outlet) {
    outlet.submit(messages(3, AloneInAPacket));
    ASSERT_TRUE(eventually([&] { return host.queued() == 3; }));
    const std::scoped_lock hold(host.tier.processorQueue.lock, inbox.topic.pending->lock);
    while (!host.tier.processorQueue.items.empty())
      ASSERT_TRUE(inbox.topic.pending->packets.push(host.tier.processorQueue.items.pop().packet));
  };
  const auto failover = [](Tx& p) { p.reliability = VYR_RELIABLE_FAILOVER_PRIM; };

  // The first source must be missed soon, since the restart can only come after the topic has
  // paused.
  Outlet first(transmitter, [&](Tx& p) { failover(p), soonMissed(p); });
  leavePending(first);
  EXPECT_EQ(inbox.statistics().pending_messages, 3u);
  EXPECT_TRUE(eventually([&] { return paxtRxGetPendingCount(inbox.topic) == 3; }));
  EXPECT_FALSE(paxtRxIsStopping(inbox.topic));
  first.close();
  ASSERT_TRUE(eventually([&] { return inbox.state() == TopicState::paused; }));

  Outlet second(transmitter, failover);
  ASSERT_TRUE(inbox.events.waitFor(VYR_TIER_TOPIC_RESTARTED));
  // The restart has given back the three packets of the old source, which would otherwise stay
  // with the topic for good.
  EXPECT_EQ(packetsHeld(), 0);
  leavePending(second);
  EXPECT_EQ(packetsHeld(), 3);
  // Closing is the second way out for pending packets, checked with a fresh set of three.
  EXPECT_EQ(inbox.close(), VYR_SUCCESS);
  EXPECT_EQ(packetsHeld(), 0);
}

TEST_F(TierReceiver, RecordsTheTimeUpToItsDeliveryFromLevelTwoOn) {
  TierHost host(asFollower);
  host.startProcessor();
  TierInbox inbox(host, &receiver);
  Outlet outlet(transmitter, [](Tx& p) { p.reliability = VYR_RELIABLE_FAILOVER_PRIM; });
  auto monitoring = initialised<vyrLatencyMonParams>(VYR_STRUCT_LATENCY_MON_PARAMS);
  monitoring.monitor_level = 2;
  CALL(vyrRxSetLatencyMonitoringParams, &inbox.topic.handle, &monitoring);

  // The receiver gives only some packets a time.
  std::size_t sent = 0;
  // Sends ten more messages, waits until all sent so far are delivered and tells whether any time
  // was recorded. Times outside the range of the histogram count as well, so a slow machine does
  // not fail the test.
  const auto moreAreSampled = [&] {
    outlet.submit(messages(10, AloneInAPacket));
    EXPECT_TRUE(inbox.waitFor(sent += 10));
    VyrLatencyReport report{};
    vyrRxLatencyInfo wanted{nullptr, &report, nullptr, nullptr};
    CALL(vyrRxGetLatencyInfo, &inbox.topic.handle, &wanted);
    return report.samples + report.out_of_range > 0;
  };
  // Level 1 is tried first, while the report is still empty; a time recorded earlier would hide
  // the difference.
  ASSERT_EQ(paxtRxSetLatencyMonLevel(&inbox.topic, 1), 0);
  EXPECT_FALSE(moreAreSampled());
  ASSERT_EQ(paxtRxSetLatencyMonLevel(&inbox.topic, 2), 0);
  // Ten packets may happen to carry no time at all, so more are sent until one does.
  EXPECT_TRUE(eventually(moreAreSampled));
}

TEST_F(TierReceiver, DeliversNothingOfAPacketWithADamagedBlock) {
  TierHost host(asSingleton);
  TierInbox inbox(host, &receiver, {.streamsCarryOrder = true});
  Outlet outlet(transmitter, [](Tx& p) { p.reliability = VYR_RELIABLE_FAILOVER_PRIM; });
  const Bytes filling(AloneInAPacket, '.');
  // A length of 13 is not a whole entry. The next, 0x7000, is 2048 entries of 14 bytes, far more
  // than the message holds. The third block is empty but sound.
  outlet.submit(fromHex("00000001 00000000 0000000d") + filling);
  outlet.submit(fromHex("00000001 00000000 00007000") + filling);
  outlet.submit(fromHex("00000001 00000000 00000000") + filling);
  ASSERT_TRUE(inbox.waitFor(1));
  // The refused messages have used up numbers 1 and 2, so the one delivered is the third and keeps
  // that number.
  EXPECT_EQ(inbox.numbers(), Ids{3});
  EXPECT_EQ(inbox.data()[0], filling);
}

// ---- Two members ----

struct TwoMembers : testing::Test {
  // Ends 0 and 1 belong to the leader and the follower, end 2 to the receiver that hears both.
  Network network{3};
  Receiver receiver{&network[2], Multicast};
  Transmitter leadersTransmitter{&network[0], Multicast}, followersTransmitter{&network[1], Multicast};
  TierHost leader{asLeader, nullptr, 0}, follower{asFollower, nullptr, 1};
};

TEST_F(TwoMembers, APlainFailoverReceiverGetsEachMessageOnce) {
  // These members exchange no order information, so neither may insist on a total order.
  leader.tier.totalOrder = follower.tier.totalOrder = false;
  const std::vector<Bytes> sent = messages(50 * Scale);
  for (const int reliability : {VYR_RELIABLE_TIER, VYR_RELIABLE_TIER_DUPLEX}) {
    const std::string name = "topic" + std::to_string(reliability);
    const Inbox inbox(receiver, [&](vyrRxTopicParameters& p) {
      p.reliability_level = VYR_RELIABLE_FAILOVER;
      kx::twb::copyText(p.topic_name, name);
    });
    const auto change = [&](Tx& p) { p.reliability = reliability, kx::twb::copyText(p.topic_name, name); };
    TierOutlet leaders(leader, &leadersTransmitter, change),
        followers(follower, &followersTransmitter, change);
    // Both sources must be known before anything is sent, as the copies of a source that is
    // discovered late would be missing from the count.
    ASSERT_TRUE(inbox.events.waitFor(VYR_NEW_SOURCE, 2));
    for (const Bytes& message : sent) leaders.submit(message), followers.submit(message);

    const std::size_t copies = reliability == VYR_RELIABLE_TIER_DUPLEX ? 2 : 1;
    ASSERT_TRUE(inbox.waitFor(sent.size()));
    // Of a message in pieces the second copy is not even put together.
    ASSERT_TRUE(
        eventually([&] { return inbox.statistics().messages_received >= copies * sent.size() * 9 / 10; }));
    EXPECT_EQ(inbox.data(), sent);
  }
}

TEST_F(TwoMembers, TheLeadersOrderArrivesInATopicsRingAndTheDataWithoutIt) {
  auto property = initialised<vyrMessageProperty>(VYR_STRUCT_MESSAGE_PROPERTY);
  property.id = 1;
  const auto withProperty = [&](vyrTxMessage& message) {
    message.properties = &property, message.property_count = 1;
  };
  const auto queueing = [](PaxtTier& tier) {
    asFollower(tier), tier.msg_filter_mode = VYR_TIER_MSG_FILTER_ENABLE;
  };

  // The same stream is read in two ways: directly by a singleton, and by a follower that queues
  // packets for its processor and filters there.
  for (const auto& [name, kind] :
       std::map<std::string, TierChange>{{"direct", asSingleton}, {"queued", queueing}}) {
    TierHost next(kind, nullptr, 2);
    next.startProcessor();
    TierInbox inbox(next, &receiver, {.name = name, .streamsCarryOrder = true, .change = [](auto& p) {
                                        p.enable_msg_properties = 1;
                                      }});
    const auto change = [&, name = name](Tx& p) {
      p.enable_msg_properties = 1, kx::twb::copyText(p.topic_name, name);
    };
    // A fresh state drops the records of the round before, whose sequence numbers would otherwise
    // stand in front of the new ones.
    leader.tier.leaderState = std::make_unique<LeaderState>();
    TierOutlet leaders(leader, &leadersTransmitter, change),
        followers(follower, &followersTransmitter, change);

    const std::vector<Bytes> sent = messages(30);
    for (std::uint32_t number = 1; number <= sent.size(); ++number) {
      // The order is set before each submit, as the block is written then. Message 30 carries the
      // sequence 30 and acknowledges 20.
      leader.tier.order = {.message = {number - 1}, .lastAck = {number > 10 ? number - 10 : 0}};
      ASSERT_TRUE(
          leader.tier.leaderState->records.push(LeaderRecord{{number}, 3, 10 * number, 10 * number + 4}));
      // Numbers 10 * number to 10 * number + 4 are five, which is the count each entry must show.
      // One record per message keeps them from joining.
      leaders.submit(sent[number - 1], withProperty);
      followers.submit(sent[number - 1], withProperty);
    }
    ASSERT_TRUE(inbox.waitFor(sent.size()));
    EXPECT_EQ(inbox.data(), sent);
    // The property survives the removal of the order block in front of it.
    for (const TierDelivery& delivery : inbox.deliveries()) EXPECT_EQ(delivery.properties, 1);

    const vyrTierTopicStatistics report = inbox.statistics();
    // The last block acknowledged 20, so of 30 entries those with the sequences 21 to 30 remain,
    // the oldest at place 0.
    ASSERT_EQ((Words{report.order_info_size, report.order_info_last_ack}), (Words{10, 20}));
    for (std::uint32_t place = 0; place < 10; ++place) {
      const OrderEntry& entry = inbox.topic.orderInfo.entries[place];
      EXPECT_EQ((Ids{entry.sequence.value, entry.topicId, entry.firstId, entry.count}),
                (Ids{21 + place, 3, 210 + 10 * place, 5}));
    }
    const vyrTierStatistics leadersReport = leader.statistics();
    EXPECT_EQ((Words{leadersReport.is_to_leader, leadersReport.is_sync_leader, leadersReport.order_info_size,
                     leadersReport.order_info_max_size, leadersReport.order_info_msg_sqn,
                     leadersReport.order_info_last_ack}),
              (Words{1, 1, 30, 30, 29, 20}));
  }
}

TEST_F(TwoMembers, EqualDataPassACheckpointAndOneChangedByteRaisesTheEvent) {
  TierOutlet leaders(leader, &leadersTransmitter), followers(follower, &followersTransmitter);
  // A checkpoint now falls on every second message, so the four messages of each member bring two.
  for (const Transmitter* transmitter : {&leadersTransmitter, &followersTransmitter})
    kx::twb::tx::findInstance(transmitter->instance)->messageCountPeriod = 2;
  // What the follower would make of the leader's message.
  const auto passOnCheckpoint = [&] {
    const LinkCalls calls = leader.link.take();
    // Taking the calls also empties the list, so each round must have produced exactly one new
    // message.
    ASSERT_EQ(calls.size(), 1u);
    Reader in(calls[0].message);
    in.take(5);
    // A text with its length in front is skipped here; the message number and the checksum come
    // next.
    in.take(in.u16());
    // The braces matter: they guarantee that the number is read before the checksum, which the
    // arguments of an ordinary call would not.
    follower.with([&] { followers.topic.ofLeader = {in.u64(), in.u16()}; });
  };

  ASSERT_TRUE(leader.tier.leaderState->records.push(LeaderRecord{{1}, 3, 1, 1}));
  leaders.submit(std::vector<Bytes>{"first", "second"});
  passOnCheckpoint();
  // The leader's checkpoint is already known, so the follower compares as soon as it has its own.
  followers.submit(std::vector<Bytes>{"first", "second"});
  EXPECT_EQ((Words{followers.topic.passed, followers.topic.failed}), (Words{1, 0}));

  // This time the follower is ahead.
  followers.submit(std::vector<Bytes>{"third", "\1\2\3\5"});
  leaders.submit(std::vector<Bytes>{"third", "\1\2\3\4"});
  passOnCheckpoint();
  // The follower made its checkpoint before the leader's was there, so its submit had nothing to
  // compare with and the comparison has to be called for.
  paxt_compare_cp_topic_t(follower.tier.index, followers.topic);
  EXPECT_EQ((Words{followers.topic.checkpoints, followers.topic.passed, followers.topic.failed}),
            (Words{2, 1, 1}));
  ASSERT_TRUE(followers.events.waitFor(VYR_TIER_CHECKPOINT_FAILED));
  // The event names message 4, then the follower's checksum and the leader's. The bytes 1, 2, 3, 4
  // are summed as 0x0201 + 0x0403 = 0x0604, whose complement is 0xF9FB. The follower's last byte 5
  // makes that 0x0704 and 0xF8FB.
  EXPECT_EQ(followers.events.ofTheTier(),
            (std::vector<TierEvent>{
                {91,
                 "prices",
                 "The synchronization checkpoint test for tier topic transmitter (prices) failed",
                 {4, 0xF8FB, 0xF9FB}}}));
  // The follower only compares; it sends no checkpoint of its own over the link.
  EXPECT_EQ(follower.link.take(), LinkCalls{});
}

}  // namespace
}  // namespace tiers
