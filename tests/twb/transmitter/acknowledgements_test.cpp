// Handshakes, acknowledgements and probes, against a peer that answers or stays silent.
#include <gtest/gtest.h>

#include "lib/twb/src/transmitter/spm_thread.h"
#include "lib/twb/src/transmitter/topic_changes.h"
#include "tests/twb/transmitter/rig.h"

namespace rig {
namespace {

namespace tx = kx::twb::tx;

class Acknowledgements : public testing::Test {
 protected:
  // A history of ten packets and an acknowledgement timeout of 200 milliseconds bring a silent
  // peer's consequences on quickly.
  vyrTxTopicParameters acknowledgedTopic() const {
    vyrTxTopicParameters parameters = topicTo(where);
    parameters.feedback_mode = VYR_FEEDBACK_ACK;
    parameters.history_size_packets = 10;
    parameters.ack_timeout_milli = 200;
    parameters.ack_probe_milli = 0;
    return parameters;
  }

  // Returns when the transmitter has read it, and has trimmed twice since.
  void sendAndLetTrim(const Topic& topic, const Packet& ack) {
    const std::int32_t before = topic.statistics().acks_received;
    peer.send(ack);
    // A failed assertion leaves just this function; the calling test goes on.
    ASSERT_TRUE(eventually([&] { return topic.statistics().acks_received > before; }));
    // The first change of nextTrim may come from a trim that had begun before the acknowledgement
    // was read. Waiting for three leaves two that surely began after it.
    for (int trims = 0; trims < 3; ++trims) {
      const std::uint64_t next = topic.inside().history.nextTrim;
      ASSERT_TRUE(eventually([&] { return topic.inside().history.nextTrim != next; }));
    }
  }

  // Marks these fields as unchanged, so that a test asks for a change only in those it sets
  // afterwards.
  static vyrTxTopicParameters noChange() {
    vyrTxTopicParameters p = topicTo({});
    p.num_ackers = p.num_mandatory_ackers = p.heartbeat_interval_milli = p.max_ack_retries =
        p.history_size_packets = p.history_time_milli = p.app_controlled_batch = p.logging_control =
            p.unacked_data_kbytes = VYR_VALUE_UNCHANGED;
    return p;
  }

  // The members build on one another in this order: the endpoint takes its address from the
  // network, the peer and the transmitter attach to it, and events refers into the transmitter.
  // Reordering them would use members before they exist.
  const BridgedNetwork network{2};
  const Endpoint where{network[1].ipv4(), 5000};
  ScriptedPeer peer{network[1], Carrier::udp, where};
  Transmitter transmitter{network[0], smallConfig(), {SmallPendingQueue, "HISTORYTRIMMINGINTERVALMILLI=10"}};
  const Events& events = transmitter.events;
};

TEST_F(Acknowledgements, HandshakeTimesOutIsAcceptedAndThenRejected) {
  vyrTxTopicParameters parameters = acknowledgedTopic();
  parameters.handshake_timeout_milli = 50;
  Topic topic = transmitter.topic(parameters);
  topic.sendPackets(1);
  EXPECT_TRUE(peer.next(Type::odata, 1).value().has(OptionType::unicastInfo));
  ASSERT_TRUE(events.waitFor(VYR_HANDSHAKE_TIMEOUT));

  peer.send(peer.response(Handshake::rejected, 2));  // not heeded before it was accepted
  peer.send(peer.response(Handshake::accepted, 2));
  ASSERT_TRUE(events.waitFor(VYR_HANDSHAKE_ESTABLISH_SUCCESS));
  EXPECT_EQ(events.count(VYR_STREAM_REJECTED_AT_DESTINATION), 0);
  // The accepting response carries 2, which as an ordinary acknowledgement would give 1 here. It
  // belongs to the handshake and does not count as one.
  EXPECT_EQ(topic.statistics().last_ack_sqn, 0);
  EXPECT_TRUE(peer.next(
      [](const Packet& p) { return p.type == Type::spm && streamInfoOf(p).status == Handshake::accepted; }));

  topic.sendPackets(1);
  EXPECT_TRUE(peer.next(Type::odata, 2).value().options.empty());
  // Packet 1 first went out before the handshake was done and carried unicastInfo, and its repair
  // must carry it too, although new data no longer has any options.
  peer.send(peer.nak({1}));
  EXPECT_TRUE(peer.next(Type::rdata, 1).value().has(OptionType::unicastInfo));

  // The sequence lies far beyond the two packets sent, yet the rejection is heeded now that the
  // stream was accepted.
  peer.send(peer.response(Handshake::rejected, 0x70000000));
  EXPECT_TRUE(events.waitFor(VYR_STREAM_REJECTED_AT_DESTINATION));
  EXPECT_EQ(events.count(VYR_HANDSHAKE_TIMEOUT), 1);
}

TEST_F(Acknowledgements, SilentPeerSuspendsTheTopicAndItsAcksResumeIt) {
  Topic topic = transmitter.topic(acknowledgedTopic());
  topic.sendPackets(1001);
  ASSERT_TRUE(events.waitFor(VYR_ACK_TIMEOUT_ALERT_ON) && events.waitFor(VYR_TOPIC_SEND_SUSPENDED));
  // The topic is suspended, so these hundred stay pending and the peer gets no more than the first
  // 1001.
  topic.submitPackets(100);
  receive(peer, 1001);
  EXPECT_TRUE(
      peer.next([](const Packet& p) { return p.type == Type::spm && streamInfoOf(p).ackRequest == 1; }));

  // An acknowledgement names the next packet expected, so this one claims a million packets that
  // were never sent. It is counted as received but must neither trim the history nor release the
  // pending packets.
  sendAndLetTrim(topic, peer.ack(1002 + 1000000));
  vyrTxTopicStatistics statistics = topic.statistics();
  EXPECT_TRUE(statistics.txw_trail == 1 && statistics.txw_lead == 1001 && statistics.pending_packets == 100);

  peer.send(peer.ack(1002));
  ASSERT_TRUE(events.waitFor(VYR_ACK_TIMEOUT_ALERT_OFF) && events.waitFor(VYR_TOPIC_SEND_RESUMED));
  // The total includes the 1001 received earlier. The loop below then shows that nothing was lost,
  // repeated or reordered by the suspension.
  const std::vector<Message>& messages = receive(peer, 1101);
  ASSERT_EQ(messages.size(), 1101u);
  for (std::uint64_t i = 0; i < messages.size(); ++i) ASSERT_EQ(numberOf(messages[i].data), i + 1);
  EXPECT_TRUE(events.waitFor(VYR_HANDSHAKE_ESTABLISH_SUCCESS));

  vyrTxTopicAckStatistics acks{};
  ASSERT_EQ(vyrTxGetTopicAckStatistics(&topic.handle, &acks, nullptr), 0);
  EXPECT_TRUE(acks.txw_lead == 1101 && acks.last_ack_sqn == 1001 && acks.acks_received == 2);
  // The acknowledgement of 1002 covers up to 1001. The hundred packets sent after it are
  // unacknowledged and stay, although the history size asks for ten.
  EXPECT_EQ(topic.statistics().txw_trail, 1002);
}

TEST_F(Acknowledgements, FullHistorySuspendsTheTopicAndLosesNothing) {
  vyrTxTopicParameters parameters = acknowledgedTopic();
  parameters.history_size_packets = 0;
  Topic topic = transmitter.topic(parameters);
  // Nothing but the ring's capacity holds this topic back.
  topic.inside().limits.unackedPackets = 1000000;
  topic.submitPackets(9900);
  ASSERT_TRUE(events.waitFor(VYR_TOPIC_SEND_SUSPENDED));
  // Of 9900 packets 54 wait for room. None was acknowledged, so the trail must stay at 1 instead
  // of making room by dropping the oldest.
  ASSERT_TRUE(eventually([&] { return topic.statistics().packets_sent == 9846; }));
  EXPECT_EQ(topic.statistics().txw_trail, 1);

  ASSERT_TRUE(peer.next(Type::spm));
  peer.send(peer.ack(5000));
  ASSERT_TRUE(eventually([&] { return topic.statistics().packets_sent == 9900; }));
  // The peer has everything before 5000, so the trim may go up to there but no further.
  EXPECT_LE(topic.statistics().txw_trail, 5000);
}

TEST_F(Acknowledgements, UnansweredRetriesForceTheTrim) {
  vyrTxTopicParameters parameters = acknowledgedTopic();
  parameters.max_ack_retries = 2;
  parameters.heartbeat_interval_milli = 200;
  Topic topic = transmitter.topic(parameters);
  topic.sendPackets(50);
  // With the retries used up the transmitter stops waiting: packets 1 to 49 are dropped
  // unacknowledged and just the last one remains.
  ASSERT_TRUE(eventually([&] { return topic.statistics().txw_trail == 50; }));
  ASSERT_TRUE(events.waitFor(VYR_ACK_RETRIES_EXCEEDED));
  // Each event gives the number of packets dropped, and the trim may be spread over several
  // events, so their sum has to reach 49.
  EXPECT_TRUE(eventually([&] {
    int dropped = 0;
    for (const Events::Event& event : events.all())
      dropped += event.type == VYR_ACK_RETRIES_EXCEEDED ? event.number : 0;
    return dropped == 49;
  }));
}

TEST_F(Acknowledgements, NothingIsTrimmedThatOneOfTheAckersLacks) {
  vyrTxTopicParameters parameters = topicTo({});
  parameters.feedback_mode = VYR_FEEDBACK_WAIT1_ACK;
  parameters.num_ackers = 2;
  parameters.num_mandatory_ackers = 1;
  parameters.history_size_packets = 1;
  Topic topic = transmitter.topic(parameters);
  topic.addDestination(destinationAt(where));
  topic.sendPackets(100);
  ASSERT_TRUE(peer.next(Type::odata));

  // The trail follows the lowest of the two best acknowledgements, of which one must be the
  // mandatory receiver's. So 60 alone trims nothing, and 60 with 20 gives 20. The ordinary 70 does
  // not help while the mandatory one is at 20, and 5000 is ignored as only 100 were sent. Then 90
  // with 70 gives 70, and 90 with 80 gives 80.
  const struct {
    const char* receiver;
    std::uint32_t acknowledged;
    std::int32_t trail;
  } steps[] = {{"ordinary", 60, 1},    {"MANDATOR", 20, 20}, {"the_rest", 70, 20},
               {"MANDATOR", 5000, 20}, {"MANDATOR", 90, 70}, {"ordinary", 80, 80}};
  for (const auto& step : steps) {
    // The first letter M sets the mandatory flag in the receiver report.
    sendAndLetTrim(topic, peer.ack(step.acknowledged,
                                   {receiverReportOption({step.receiver, 0, step.receiver[0] == 'M'})}));
    EXPECT_EQ(topic.statistics().txw_trail, step.trail) << step.receiver << " " << step.acknowledged;
  }
  EXPECT_EQ(topic.statistics().active_ackers, 2);
  EXPECT_TRUE(peer.next([](const Packet& p) { return p.type == Type::spm && joinOf(p) == 80; }));

  vyrTxTopicParameters change = noChange();
  // Three mandatory ackers exceed the two ackers in all, so the change is refused. It must be
  // refused as a whole: the history size that came with it stays at 1.
  change.num_mandatory_ackers = 3;
  change.history_size_packets = 50;
  EXPECT_EQ(tx::vyrTxChangeTopicParameters(topic.inside(), &change, nullptr), -1);
  EXPECT_EQ(topic.statistics().topic_params->history_size_packets, 1);
  change = noChange();
  // With one acker the mandatory receiver's 90 is enough.
  change.num_ackers = 1;
  EXPECT_EQ(tx::vyrTxChangeTopicParameters(topic.inside(), &change, nullptr), 0);
  EXPECT_TRUE(eventually([&] { return topic.statistics().txw_trail == 90; }));
  // Without ackers only the history size of 1 still holds packets back, so the last of the hundred
  // remains.
  EXPECT_EQ(tx::set_tx_topic_nackers(topic.handle, 0, nullptr), 0);
  EXPECT_TRUE(eventually([&] { return topic.statistics().txw_trail == 100; }));
}

TEST_F(Acknowledgements, TooManyAckersAreAskedToLeaveSomeOut) {
  vyrTxTopicParameters parameters = topicTo({Group, 5001});
  parameters.feedback_mode = VYR_FEEDBACK_WAIT1_ACK;
  parameters.num_ackers = 30;
  parameters.ack_probe_milli = 0;
  ScriptedPeer member(network[1], Carrier::udp, {Group, 5001});
  const Topic topic = transmitter.topic(parameters);
  // Stands in for 200 receivers that report three times each, far more than the 30 ackers asked
  // for, without any sockets.
  for (std::uint64_t second = 1; second <= 3; ++second)
    for (std::uint64_t receiver = 1; receiver <= 200; ++receiver)
      tx::tx_note_receiver_report(topic.inside(), receiver, second * 2000);
  EXPECT_TRUE(member.next([](const Packet& p) { return streamInfoOf(p).ackRequest == 2 * 20; }));
}

TEST_F(Acknowledgements, MbuDestinationGoesToStandbyComesBackAndIsRemoved) {
  vyrTxTopicParameters parameters = topicTo({});
  parameters.mbu_destination_policy = 1;
  Topic topic = transmitter.topic(parameters);
  vyrTxDestination destination = destinationAt(where);
  destination.enable_standby = 1;
  destination.probe_timeout_milli = 3600000;
  topic.addDestination(destination);
  // The same destination is added a second time, which is why it takes two removals below to get
  // rid of it.
  topic.addDestination(destination);
  const auto answerProbe = [&] {
    ASSERT_TRUE(peer.next([](const Packet& p) { return p.type == Type::spm && streamInfoOf(p).probe; }));
    peer.send(peer.ack(1));
  };
  answerProbe();
  ASSERT_TRUE(events.waitFor(VYR_MBU_DEST_ACTIVE));
  topic.sendPackets(1);
  ASSERT_TRUE(peer.next(Type::odata, 1));

  tx::DueEvents due;
  tx::SpmNeed need;
  // The time passed in is one millisecond beyond the probe timeout of an hour, so the destination
  // falls due without any waiting. The due events are collected first and raised by the next call.
  tx::probeDestinations(topic.inside(), tx::vyr_tx_clock_ms(transmitter.inside()) + 3600001, need, due);
  tx::raiseEvents(topic.inside(), due);
  // Sent while the destination is on standby, so packet 2 does not reach the peer, and the next
  // data it sees after the reactivation is packet 3.
  topic.sendPackets(1);
  answerProbe();
  ASSERT_TRUE(events.waitFor(VYR_MBU_DEST_ACTIVE, 2));
  topic.sendPackets(1);
  EXPECT_EQ(peer.next(Type::odata).value().sequence, 3u);

  for (const std::int32_t left : {1, 0}) {
    ASSERT_EQ(tx::update_mbu_dest(topic.inside(), destination, nullptr, "test", tx::ChangeKind::remove), 0);
    topic.sendPackets(1);
    EXPECT_EQ(topic.statistics().num_destinations, left);
  }
  ASSERT_TRUE(events.waitFor(VYR_DEST_REMOVED));
  std::vector<int> types;
  for (const Events::Event& event : events.all()) {
    types.push_back(event.type);
    EXPECT_EQ(event.number, where.port);
  }
  // The exact list also shows that neither the second addition nor the first removal raised an
  // event of its own.
  EXPECT_EQ(types, (std::vector{73, 72, 71, 73, 72, 74}));

  int error = 0;
  tx::update_mbu_dest(topic.inside(), destinationAt({network[1].ipv6(), 5000}), &error, "test",
                      tx::ChangeKind::add);
  EXPECT_EQ(error, VYR_ERR_BAD_ADDRESS);
}

// The destination never answers, so it never becomes active. Its probing ends after 400
// milliseconds with a timeout event and not with a change to standby.
TEST_F(Acknowledgements, SilentMbuDestinationIsProbedUntilItsTimeOut) {
  const Topic topic = transmitter.topic(topicTo({}));
  vyrTxDestination destination = destinationAt(where);
  destination.probe_timeout_milli = 400;
  topic.addDestination(destination);
  EXPECT_TRUE(peer.next([](const Packet& p) { return streamInfoOf(p).probe; }));
  EXPECT_TRUE(events.waitFor(VYR_MBU_DEST_PROBE_TIMEOUT));
  EXPECT_EQ(events.count(VYR_MBU_DEST_STANDBY), 0);
}

}  // namespace
}  // namespace rig
