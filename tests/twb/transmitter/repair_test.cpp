// NAKs, the bounds of the history, and garbage on the repair port.
#include <gtest/gtest.h>

#include <cstdlib>
#include <numeric>
#include <thread>

#include "lib/twb/src/transmitter/topic.h"
#include "tests/twb/transmitter/rig.h"

namespace rig {
namespace {

namespace tx = kx::twb::tx;

// Drives a transmitter on a bridged test network against a ScriptedPeer, which hears the packets
// sent and answers with NAKs, ACKs or malformed bytes. A typical test builds network, peer,
// transmitter and topic in that order, sends numbered packets, waits for the last one and only
// then asks for repairs. The transmitter works on its own, so results are polled with eventually
// or read up to a packet known to come last. The cases cover repairs and their side effects on
// rate and alerts, then what the history keeps under its limits, then garbage on the repair port.
vyrTConfig smallConfigFor(Carrier carrier) {
  vyrTConfig config = smallConfig();
  config.Protocol = carrier == Carrier::rawIp ? VYR_PGM_IP : carrier == Carrier::tcp ? VYR_TCP : VYR_PGM_UDP;
  return config;
}

// The repairs that a NAK gets: a second NAK for `marker` shows where they end.
std::vector<std::uint32_t> repairsFor(ScriptedPeer& peer, const std::vector<std::uint32_t>& asked,
                                      std::uint32_t marker) {
  // The marker must still be in the history and not be suppressed, or its repair never comes. It
  // must also be absent from `asked`, or the list ends early.
  peer.send(peer.nak(asked));
  peer.send(peer.nak({marker}));
  std::vector<std::uint32_t> repaired;
  // An empty result makes value() throw, so a missing marker fails the test instead of looping for
  // ever. The marker's own repair is not returned.
  for (std::uint32_t sequence; (sequence = peer.next(Type::rdata).value().sequence) != marker;)
    repaired.push_back(sequence);
  return repaired;
}

// A pass that is under way may send a repair ahead of its NCF.
Packet firstHeard(ScriptedPeer& peer, Type type) {
  // The wait for one type can already have gone past the other, and waiting again would then be
  // for a second packet that nobody asked for.
  const auto heard = std::ranges::find(peer.heard(), type, &Packet::type);
  return heard != peer.heard().end() ? *heard : peer.next(type).value();
}

TEST(Repair, AnswersWithTheSamePacketsAlsoAcrossZero) {
  const BridgedNetwork network(2);
  for (const Carrier carrier : {Carrier::udp, Carrier::rawIp}) {
    // First lies 32 below the wrap, so Last is 37: 32 packets are numbered before zero and 38 from
    // 0 to 37.
    constexpr std::uint32_t First = 0xFFFFFFE0, Last = First + 69;
    ScriptedPeer peer(network[1], carrier, {Group, 5000});
    Transmitter transmitter(network[0], smallConfigFor(carrier), {SmallPendingQueue, "PACKETSPERROUND=1"});
    // Has to be set before the topic is created, since the topic takes its numbering from here.
    transmitter.inside().topics.firstSequence = {First};
    Topic topic = transmitter.topic(topicTo({Group, 5000}));
    topic.sendPackets(70);
    // Kept to be compared with its repair below.
    Packet original = peer.next(Type::odata, First).value();
    ASSERT_TRUE(peer.next(Type::odata, Last));

    peer.send(peer.nak({First}));
    const Packet single = firstHeard(peer, Type::ncf);
    EXPECT_TRUE(single.sequence == First && single.optionsByte == 0 && single.source == network[0].ipv4() &&
                single.group == Group);
    // With only the type changed, the encodings must match byte for byte, so a repair that differs
    // from its original in any encoded field fails.
    original.type = Type::rdata;
    EXPECT_EQ(encode(firstHeard(peer, Type::rdata), carrier), encode(original, carrier));

    // The list runs from First + 1 to First + 63, which is 31, so a single NAK asks for numbers on
    // both sides of zero.
    std::vector<std::uint32_t> list(63);
    std::iota(list.begin(), list.end(), First + 1);
    // Last is 37 and thus outside the list, which makes it usable as the marker.
    EXPECT_EQ(repairsFor(peer, list, Last), list);
    // repairsFor reads repairs only, so the NCF is looked up among the packets heard. The sequence
    // tells it from the earlier NCF for First.
    const auto confirmed = std::ranges::find_if(
        peer.heard(), [](const Packet& p) { return p.type == Type::ncf && p.sequence == First + 1; });
    ASSERT_TRUE(confirmed != peer.heard().end());
    EXPECT_EQ(confirmed->requested(), list);
    EXPECT_EQ(confirmed->optionsByte, OptionsPresent | OptionsForNetwork);

    // These are the numbers just before and just after what was sent, 0xFFFFFFDF and 38. Neither
    // may be repaired, while First is repaired a second time as the marker.
    EXPECT_TRUE(repairsFor(peer, {First - 1, Last + 1}, First).empty());
    // An ACK can carry a NAK list too. Only the listed 0 is repaired, not the acknowledged First +
    // 5, and 0 must count as a real number.
    peer.send(peer.ack(First + 5, {nakListOption({0})}));
    EXPECT_EQ(peer.next(Type::rdata).value().sequence, 0u);
  }
}

TEST(Repair, IsNotRepeatedWithinTheSuppressionTime) {
  const BridgedNetwork network(2);
  ScriptedPeer peer(network[1], Carrier::udp, {Group, 5000});
  // 600,000,000 microseconds are ten minutes, far longer than the test runs.
  Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue, "REPAIRSUPPRESSIONMICRO=600000000"});
  Topic topic = transmitter.topic(topicTo({Group, 5000}));
  topic.sendPackets(4);
  ASSERT_TRUE(peer.next(Type::odata, 4));
  EXPECT_EQ(repairsFor(peer, {1}, 3).size(), 1u);
  // The marker is now 4, because 3 has just been repaired and is itself suppressed.
  EXPECT_EQ(repairsFor(peer, {1}, 4).size(), 0u);
  EXPECT_EQ(std::ranges::count(peer.heard(), Type::ncf, &Packet::type), 1);
}

TEST(Repair, OfAnMbuTopicGoesToWhoAskedOrToAll) {
  const BridgedNetwork network(3);
  Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue});
  for (const std::int32_t policy : {0, 1}) {
    // Each policy gets its own port, so that the peers of one pass do not hear the topic of the
    // other.
    const auto port = static_cast<std::uint16_t>(5000 + policy);
    const Endpoint one{network[1].ipv4(), port}, other{network[2].ipv4(), port};
    ScriptedPeer asking(network[1], Carrier::udp, one), silent(network[2], Carrier::udp, other);
    vyrTxTopicParameters parameters = topicTo({});
    parameters.mbu_repair_policy = policy;
    Topic topic = transmitter.topic(parameters);
    topic.addDestination(destinationAt(one));
    topic.addDestination(destinationAt(other));
    topic.sendPackets(2);
    ASSERT_TRUE(asking.next(Type::odata, 2));

    // A NAK with destination id 0 must be answered as well, though the id does not tell which
    // destination asked.
    Packet byAddress = asking.nak({2});
    byAddress.destinationId = 0;
    asking.send(asking.nak({1}));
    asking.send(byAddress);
    ASSERT_TRUE(asking.next(Type::rdata, 1) && asking.next(Type::rdata, 2));
    // Confirmations still queued could go out after packet 3, and the counts below would then miss
    // them.
    ASSERT_TRUE(eventually([&] { return topic.inside().history.confirmationsQueued == 0; }));
    // Packet 3 goes to both destinations and ends what the silent peer has to hear before its
    // packets are counted.
    topic.sendPackets(1);
    ASSERT_TRUE(silent.next(Type::odata, 3));
    // Policy 0 leaves the silent peer with nothing, policy 1 gives it the repairs of packets 1 and
    // 2.
    EXPECT_EQ(std::ranges::count(silent.heard(), Type::rdata, &Packet::type), 2 * policy);
    EXPECT_EQ(std::ranges::count(silent.heard(), Type::ncf, &Packet::type), 2 * policy);
  }
}

TEST(Repair, SlowsNewDataDownWhileItIsAskedFor) {
  const BridgedNetwork network(2);
  ScriptedPeer peer(network[1], Carrier::udp, {Group, 5000});
  vyrTConfig config = smallConfig();
  config.LimitTransRate = VYR_RATE_DYNAMIC;
  config.TransRateLimitKbps = 80000;
  Transmitter transmitter(
      network[0], config,
      {SmallPendingQueue, "ADAPTIVEPACKETRATE=tx_smooth", "MINBATCHINGMICRO=1000", "MAXBATCHINGMICRO=50000"});
  Topic topic = transmitter.topic(topicTo({Group, 5000}));
  const auto rate = [&] { return transmitter.statistics().token_bucket_rate; };
  const auto batchTime = [&] { return topic.statistics().batch_time_micro; };
  topic.sendPackets(2);
  ASSERT_TRUE(peer.next(Type::odata, 2));
  EXPECT_EQ(rate(), 80000);
  // Lets the batching time come down from near its maximum of 50000 first, so that the later rise
  // can be put down to the NAKs.
  ASSERT_TRUE(eventually([&] { return batchTime() < 46000; }));

  const Packet nak = peer.nak({1});
  EXPECT_TRUE(eventually([&] {
    // Sent anew at each poll, so that the demand for repairs lasts until both values have reacted.
    for (int i = 0; i < 20; ++i) peer.send(nak);
    // 800 is a hundredth of the configured 80000, and the batching time is back near its maximum.
    return rate() == 800 && batchTime() > 49000;
  })) << rate()
      << " " << batchTime();
  // No more NAKs are sent from here on, and both values must recover by themselves.
  EXPECT_TRUE(eventually([&] { return rate() >= 80000 && batchTime() < 46000; }));
  topic.sendPackets(100);
  // The 2 packets from the start and the 100 new ones: slowing down must not lose data.
  EXPECT_EQ(receive(peer, 102).size(), 102u);
}

TEST(Repair, RaisesAndEndsTheAlertOfTheInstance) {
  const BridgedNetwork network(2);
  ScriptedPeer peer(network[1], Carrier::udp, {Group, 5000});
  Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue, "REPAIRALERTRATEHIGH=2"});
  Topic topic = transmitter.topic(topicTo({Group, 5000}));
  topic.sendPackets(5);
  ASSERT_TRUE(peer.next(Type::odata, 5));
  // NAKs are repeated until the alert is raised. They stop with the polling, which is what lets
  // the alert end.
  ASSERT_TRUE(eventually([&] {
    peer.send(peer.nak({1, 2, 3, 4, 5}));
    return transmitter.events.count(VYR_REPAIR_ALERT_ON) == 1;
  }));
  EXPECT_TRUE(transmitter.events.waitFor(VYR_REPAIR_ALERT_OFF));
}

// ---- History ----

TEST(History, OfAnIdleTopicComesDownToItsLimits) {
  const BridgedNetwork network(2);
  Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue});
  // Under the maximal limit, passing one limit is enough: 30 packets are within the size, yet 300
  // ms empty the history. Under the minimal limit both must be passed, so 1000 packets outlive
  // their 50 ms. A time of 0 sets no time limit, as the first case keeps its 30.
  const struct {
    std::int32_t size, time, policy, staying;
  } cases[] = {{30, 0, VYR_HISTORY_MAXIMAL_LIMIT, 30},
               {30, 300, VYR_HISTORY_MAXIMAL_LIMIT, 0},
               {0, 300, VYR_HISTORY_MAXIMAL_LIMIT, 0},
               {1000, 50, VYR_HISTORY_MINIMAL_LIMIT, 1000}};
  std::vector<Topic> topics;
  for (const auto& limits : cases) {
    vyrTxTopicParameters parameters = topicTo({Group, 5000});
    parameters.history_size_packets = limits.size;
    parameters.history_time_milli = limits.time;
    parameters.history_cleaning_policy = limits.policy;
    topics.push_back(transmitter.topic(parameters));
  }
  for (std::size_t i = topics.size(); i-- > 0;) {
    topics[i].sendPackets(1200);
    EXPECT_TRUE(eventually([&] { return topics[i].statistics().history_packets <= cases[i].staying; })) << i;
  }
  for (std::size_t i = 0; i < topics.size(); ++i) {
    // Checked for equality only after all topics have settled, which also catches a history that
    // went on shrinking below its limit.
    EXPECT_EQ(topics[i].statistics().history_packets, cases[i].staying);
    // Packets are numbered 1 to 1200. With 30 staying the trail is 1171, and with none it is 1201,
    // one past the lead.
    EXPECT_EQ(topics[i].statistics().txw_trail, 1201 - cases[i].staying);
  }
}

TEST(History, OfAFailoverTopicTellsItsOldestMessage) {
  const BridgedNetwork network(2);
  ScriptedPeer peer(network[1], Carrier::udp, {Group, 5000});
  Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue});
  vyrTxTopicParameters parameters = topicTo({Group, 5000});
  parameters.reliability = VYR_RELIABLE_FAILOVER_PRIM;
  parameters.history_size_packets = 30;
  parameters.history_cleaning_policy = VYR_HISTORY_MAXIMAL_LIMIT;
  Topic topic = transmitter.topic(parameters);
  ASSERT_EQ(topic.submit(Bytes(1000, 'm')), 0);  // so that packets and messages have different numbers
  topic.submitPackets(200);
  ASSERT_TRUE(eventually([&] { return topic.statistics().pending_packets == 0; }));
  const auto lead = static_cast<std::uint32_t>(topic.statistics().txw_lead);
  ASSERT_GT(lead, 201u);
  // Earlier SPMs may show a longer history, so this waits for one whose window is exactly the last
  // 30 packets, lead - 29 to lead.
  const auto news = peer.next([&](const Packet& packet) {
    return packet.type == Type::spm && packet.lead == lead && packet.trail == lead - 29;
  });
  ASSERT_TRUE(news);
  // 201 messages were submitted and the last 30 packets hold one each, so the oldest message is
  // 172. The number after the last message is 202.
  EXPECT_EQ(messageInfoOf(*news).oldest, 201u - 29);
  EXPECT_EQ(messageInfoOf(*news).first, 202u);
}

TEST(History, StaysWithinTheMemoryOfTheInstance) {
  const BridgedNetwork network(2);
  vyrTConfig config = defaultConfig();
  config.MaxMemoryAllowedKBytes = 40000;
  config.MinimalHistoryKBytes = 20000;
  Transmitter transmitter(network[0], config, {"MAXPENDINGQUEUEKBYTES=4000"});
  const Topic topic = transmitter.topic(topicTo({Group, 5000}));
  const Bytes message(50000, 'm');
  // 2100 messages of 50,000 bytes are about 105 MB, well over the 40,000 KB allowed, so buffers
  // must be taken back from the history on the way.
  for (int i = 0; i < 2100; ++i) {
    ASSERT_EQ(topic.submit(message), 0);
    const vyrTxStatistics statistics = transmitter.statistics();
    ASSERT_LE(statistics.buffers_in_use, statistics.num_buffers);
  }
  ASSERT_TRUE(eventually([&] { return topic.statistics().pending_packets == 0; }));
  EXPECT_EQ(transmitter.statistics().num_buffers, 5109);
  // The minimal history is half of the allowed memory, and 2554 is half of 5109 rounded down.
  EXPECT_GE(topic.statistics().history_packets, 2554);
}

TEST(History, ThatIsKeptFullRepairsTheRightPackets) {
  const BridgedNetwork network(2);
  vyrTConfig config = smallConfig();
  config.MaxMemoryAllowedKBytes = 400;  // 1,312 buffers
  config.MinimalHistoryKBytes = 200;
  config.direct_send_sockets = 1;
  Transmitter transmitter(network[0], config, {"MAXPENDINGQUEUEKBYTES=20"});
  // The topic ends with each pass and has to give its buffers back, as the second pass expects the
  // full 1312 again.
  for (const std::int32_t direct : {0, 1}) {
    const Endpoint where{Group, static_cast<std::uint16_t>(5000 + direct)};
    vyrTxTopicParameters parameters = topicTo(where);
    parameters.history_cleaning_policy = VYR_HISTORY_MINIMAL_LIMIT;
    // An hour under the minimal limit keeps packets from ageing out, so it is the lack of buffers
    // that pushes them out.
    parameters.history_time_milli = 3600000;
    parameters.use_direct_send = direct;
    Topic topic = transmitter.topic(parameters);
    topic.sendPackets(3000);
    const vyrTxTopicStatistics statistics = topic.statistics();
    // Of 3000 packets the last 1312 stay, so the oldest is 3000 - 1312 + 1 = 1689.
    EXPECT_TRUE(statistics.history_packets == 1312 && statistics.txw_trail == 1689 &&
                statistics.txw_lead == 3000);

    // Opened after the data was sent, so the peer learns of the topic from an SPM.
    ScriptedPeer peer(network[1], Carrier::udp, where);
    ASSERT_TRUE(peer.next(Type::spm));
    // 1688 has just left the history and gets no repair, while 1689 and 3000 are the two ends of
    // what is kept.
    peer.send(peer.nak({1688, 1689, 2500, 3000}));
    for (const std::uint64_t number : {1689, 2500, 3000}) {
      const Packet repair = peer.next(Type::rdata).value();
      EXPECT_TRUE(repair.sequence == number && repair.trail == 1689);
      // The number inside the payload shows that the buffer still holds this packet and was not
      // reused for another one under the same header.
      EXPECT_EQ(numberOf(payloadOf(repair).contents.at(0)), number);
    }
  }
}

// ---- Garbage ----

// For a long run by hand: KX_GARBAGE_PACKETS=1000000.
std::uint64_t garbagePackets() {
  // Text that is not a number gives 0, and then no garbage is sent.
  const char* count = std::getenv("KX_GARBAGE_PACKETS");
  return count != nullptr ? std::strtoull(count, nullptr, 10) : 10000;
}

Bytes garbageFor(const ScriptedPeer& peer, Carrier carrier, std::uint32_t lead, Garbage& garbage) {
  // Gives lead - 40 to lead + 9: numbers too old, still kept and not yet sent. With a lead of 5
  // the subtraction wraps below zero, which the cast to 32 bits allows.
  const auto near = [&] { return static_cast<std::uint32_t>(lead - 40 + garbage.below(50)); };
  // One random byte makes up to 256 different receivers, more than the 30 ackers that the topic is
  // set up for.
  const Option report = receiverReportOption({garbage.bytes(1) + "eceiver", 0, garbage.below(2) == 0});
  const Packet samples[] = {peer.nak({near()}), peer.nak({near(), near(), near()}),
                            peer.ack(near(), {nakListOption({near()}), report}), peer.ack(near(), {report}),
                            peer.response(Handshake::accepted, near())};
  // Of ten kinds, 0 is pure noise of 1 to 400 bytes, and the others are mutated samples, kind 1
  // with a setting of 1 and the rest with 14.
  const std::uint64_t kind = garbage.below(10);
  Bytes bytes = kind == 0 ? garbage.bytes(1 + garbage.below(400))
                          : garbage.mutated(encode(samples[garbage.below(5)], carrier), kind == 1 ? 1 : 14);
  // Filled up to 8 bytes so that the condition below seals each TCP packet. On the other carriers
  // kinds 0 to 2 stay unsealed, so both sorts reach the port.
  if (carrier == Carrier::tcp && bytes.size() < 8) bytes.resize(8);
  if (bytes.size() >= 8 && (carrier == Carrier::tcp || kind > 2)) seal(bytes, carrier);
  return bytes;
}

class RepairPort : public testing::TestWithParam<Carrier> {};

TEST_P(RepairPort, SurvivesGarbage) {
  const Carrier carrier = GetParam();
  const BridgedNetwork network(2);
  const Endpoint where{carrier == Carrier::udp ? Group : network[1].ipv4(), 5000};
  ScriptedPeer peer(network[1], carrier, where);
  Transmitter transmitter(network[0], smallConfigFor(carrier), {SmallPendingQueue});
  vyrTxTopicParameters parameters = topicTo(where);
  parameters.feedback_mode = VYR_FEEDBACK_WAIT1_ACK;
  parameters.num_ackers = 30;
  parameters.history_size_packets = 20;
  parameters.unacked_data_kbytes = 1500;
  Topic topic = transmitter.topic(parameters);
  ASSERT_TRUE(peer.next(Type::spm));

  // The counter of the loop that reads this carrier's repair port, used below to pace the sender.
  const tx::Counter& read =
      (carrier == Carrier::tcp ? transmitter.inside().tcpRepair : transmitter.inside().repair).loops;
  // A run of 10000 gives 50 and one of 1000000 gives 5000, so both submit new data 200 times.
  const std::uint64_t count = garbagePackets(), between = std::max<std::uint64_t>(count / 200, 50);
  Garbage garbage(14);
  std::uint32_t lead = 0;
  for (std::uint64_t sent = 0; sent < count; ++sent) {
    // Also true for the first pass, so the history is not empty when the garbage starts. `lead`
    // follows the highest number submitted.
    if (sent % between == 0) topic.submitPackets(5), lead += 5;
    peer.sendBytes(garbageFor(peer, carrier, lead, garbage));
    if (sent % 50 != 49) continue;
    // After 50 packets the reader must have made at least 50 loops. This keeps the sender from
    // running ahead of it and shows that it is still alive.
    ASSERT_TRUE(eventually([&] { return read.value() > sent; })) << sent;
    const vyrTxTopicStatistics statistics = topic.statistics();
    // A trail one past the lead is legal and means an empty history.
    ASSERT_LE(statistics.txw_trail, statistics.txw_lead + 1);
    // The ACK samples reach up to 9 past the lead, and an acknowledgement of unsent data must not
    // be taken over.
    ASSERT_LE(statistics.last_ack_sqn, static_cast<std::int32_t>(lead));
  }
  // Shows that some of the garbage got through the first checks, as otherwise the run would only
  // have tested dropping.
  EXPECT_GT(topic.statistics().acks_received, 0);

  topic.submitPackets(1);
  // Asked again on each poll, because a NAK that arrives before the new packet is sent gets no
  // repair.
  EXPECT_TRUE(eventually([&] {
    peer.send(peer.nak({lead + 1}));
    return peer.next(Type::rdata, lead + 1, 100ms).has_value();
  }));
}

// The names replace gtest's plain numbering, so that a single carrier can be chosen with a filter.
INSTANTIATE_TEST_SUITE_P(Carriers, RepairPort, testing::Values(Carrier::udp, Carrier::rawIp, Carrier::tcp),
                         [](const auto& carrier) {
                           return carrier.param == Carrier::udp   ? "Udp"
                                  : carrier.param == Carrier::tcp ? "Tcp"
                                                                  : "RawIp";
                         });

TEST(Garbage, IsDroppedWholeThoughTheBufferHoldsTheRestOfAnEarlierPacket) {
  const BridgedNetwork network(2);
  ScriptedPeer peer(network[1], Carrier::udp, {Group, 5000});
  Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue});
  Topic topic = transmitter.topic(topicTo({Group, 5000}));
  topic.sendPackets(4);
  ASSERT_TRUE(peer.next(Type::odata, 4));
  // Leaves complete NAKs in the receive buffer, which the shortened ones below will only partly
  // overwrite.
  EXPECT_EQ(repairsFor(peer, {1, 2, 3}, 4).size(), 3u);

  const Bytes whole = encode(peer.nak({1, 2, 3}));
  // Each proper prefix is sent. If the missing end were read from the earlier packet, the NAK
  // would look whole and be repaired.
  for (std::size_t length = 1; length < whole.size(); ++length) peer.sendBytes(whole.substr(0, length));
  // Options whose lengths do not fit their types, such as 5 bytes for a list of 4-byte numbers.
  // The NAK around them asks for packet 1, which could be repaired, so an answer would show that
  // it was only partly dropped.
  for (const Option& option :
       {Option{OptionType::nakList, "12345"}, Option{OptionType::receiverReport, "1234567"},
        Option{OptionType::unicastInfo, ""}}) {
    Packet nak = peer.nak({1});
    nak.set(option);
    peer.send(nak);
  }
  // 9 was never sent, and a repair caused by the garbage would come ahead of the marker 4 and show
  // up here.
  EXPECT_TRUE(repairsFor(peer, {9}, 4).empty());
  // Counts numbers asked for, not packets: 1, 2, 3 and 4 before the garbage, 9 and 4 after it.
  EXPECT_EQ(topic.statistics().naks_received, 6);
}

TEST(Garbage, OfLengthZeroEndsTheTcpConnectionAndAnotherIsMade) {
  const BridgedNetwork network(2);
  const Endpoint where{network[1].ipv4(), 5000};
  ScriptedPeer peer(network[1], Carrier::tcp, where);
  Transmitter transmitter(network[0], smallConfigFor(Carrier::tcp), {SmallPendingQueue});
  const Topic topic = transmitter.topic(topicTo(where));
  ASSERT_TRUE(peer.next(Type::spm));
  // Zeros make the length field zero, which gives no way to find where the next packet starts in
  // the stream.
  peer.sendBytes(Bytes(16, '\0'));
  ASSERT_TRUE(peer.connection().waitUntilEnded());
  peer.hangUp();
  // Submitted after the first connection is gone, so the message can only arrive over a new one.
  ASSERT_EQ(topic.submit("meanwhile"), 0);
  EXPECT_EQ(receive(peer, 1).at(0).data, "meanwhile");

  ASSERT_EQ(topic.close(), 0);
  // This is the second connection, which must end with the topic.
  EXPECT_TRUE(peer.connection().waitUntilEnded());
}

TEST(Garbage, FloodOfNaksFillsTheControlPoolAndNoMore) {
  const BridgedNetwork network(2);
  ScriptedPeer peer(network[1], Carrier::udp, {Group, 5000});
  vyrTConfig config = smallConfig();
  config.LimitTransRate = VYR_RATE_STATIC;
  // So low a rate holds the answers back, and they pile up while the NAKs keep coming.
  config.TransRateLimitKbps = 8;
  Transmitter transmitter(network[0], config, {SmallPendingQueue});
  Topic topic = transmitter.topic(topicTo({Group, 5000}));
  topic.sendPackets(1);
  ASSERT_TRUE(peer.next(Type::odata));

  const Bytes nak = encode(peer.nak({1}));
  for (int sent = 1; sent <= 5000; ++sent) {
    peer.sendBytes(nak);
    // Waits at each hundredth NAK only. The exact count shows that none was lost on the way, so
    // the pool really met the whole flood.
    ASSERT_TRUE(sent % 100 != 0 || eventually([&] { return topic.statistics().naks_received == sent; }));
  }
  // 5000 NAKs were read, yet the control pool stopped growing at 1100 buffers.
  EXPECT_EQ(kx::twb::bpool_counts(*transmitter.inside().memory.control).inExistence, 1100);
}

}  // namespace
}  // namespace rig
