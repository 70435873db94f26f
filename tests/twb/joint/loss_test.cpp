// What cannot be repaired is told: with a message in each packet, delivered and lost add up to sent.
#include "tests/twb/joint/remote.h"

namespace joint {
namespace {

constexpr int Sent = 300;

// Every tenth, and so the last.
bool isDoomed(const Crossing& crossing) {
  // Packets 10, 20 and so on to 300, thirty in all. No data follows the last to show that it is
  // missing.
  return crossing.type == Type::odata && crossing.sequence % 10 == 0;
}

// When the transmitter has gone nothing more can come, and the stream's time-out tells the last of the
// losses.
void expectAccount(Transmitter& transmitter, const Inbox& inbox, int leastLost) {
  EXPECT_TRUE(inbox.waitUntilAccountedFor(Sent));
  transmitter.stop();
  EXPECT_TRUE(inbox.events.waitFor(VYR_HEARTBEAT_TIMEOUT));
  // Holds because each message has a packet to itself, so that messages and packets can be added.
  EXPECT_EQ(inbox.count() + inbox.events.packetsLost(), Sent);
  EXPECT_GE(inbox.events.packetsLost(), leastLost);
  EXPECT_TRUE(areWholeAndInOrder(inbox.data()));
}

void timeOutSoon(vyrTxTopicParameters& topic) {
  topic.heartbeat_timeout_milli = 2000;
}

TEST(JointLoss, OfAnUnreliableStreamThatIsFirstHeardInADataPacket) {
  Network network(2);
  network.wire().setRule([heard = false](const Crossing& crossing) mutable {
    // Until the first ODATA everything is dropped, so no other packet can announce the stream.
    // That ODATA sets heard before it is judged and, as number 1, passes.
    heard |= crossing.type == Type::odata;
    return !heard || isDoomed(crossing) ? Drop : Pass;
  });
  Receiver receiver(&network[1], Multicast);
  const Inbox inbox(receiver, [](vyrRxTopicParameters& topic) { topic.reliability_level = VYR_UNRELIABLE; });
  Transmitter transmitter(&network[0], Multicast);
  Outlet(transmitter, [](vyrTxTopicParameters& topic) {
    timeOutSoon(topic);
    topic.reliability = VYR_UNRELIABLE;
    topic.is_late_join = 0;
  }).submit(ofOneSize(Sent));

  expectAccount(transmitter, inbox, Sent / 10);
  // Message 0 was in the very packet that made the stream known, and must not be lost for that.
  EXPECT_EQ(numberOf(inbox.data().at(0)), 0);
  EXPECT_EQ(network.wire().count(Type::nak), 0);
}

TEST(JointLoss, OfWhatHasLeftAShortHistory) {
  constexpr int history = 15;
  Network network(2);
  network.wire().setRule(
      dropAll(Type::nak, [](const Crossing& crossing) { return isDoomed(crossing) ? Drop : Pass; }));
  Receiver receiver(&network[1], Multicast);
  const Inbox inbox(receiver);
  Transmitter transmitter(&network[0], Multicast);
  Outlet outlet(transmitter, [](vyrTxTopicParameters& topic) {
    timeOutSoon(topic);
    topic.history_size_packets = history;
  });
  outlet.submit(ofOneSize(Sent));

  // The NAKs get through only when all but the last two of the doomed packets are beyond repair.
  ASSERT_TRUE(eventually([&] { return outlet.statistics().txw_trail > Sent - history; }));
  network.wire().setRule(nullptr);
  expectAccount(transmitter, inbox, Sent / 10 - 2);
  // Message 299 was in packet 300, which was dropped at first, so a repair must have brought it.
  EXPECT_EQ(numberOf(inbox.data().back()), Sent - 1);
  EXPECT_GT(inbox.events.count(VYR_PACKET_LOSS), 0);
}

TEST(JointLoss, OfWhatNoNakGetsThroughFor) {
  Network network(2);
  network.wire().setRule(
      dropAll(Type::nak, [](const Crossing& crossing) { return isDoomed(crossing) ? Drop : Pass; }));
  Receiver receiver(&network[1], Multicast, {"NACKRETRIESNCF=2"});
  const Inbox inbox(receiver);
  Transmitter transmitter(&network[0], Multicast);
  Outlet(transmitter, timeOutSoon).submit(ofOneSize(Sent));
  expectAccount(transmitter, inbox, Sent / 10);
  // Here the receiver gives up on its own after unanswered NAKs, which is told as another event
  // than the loss of what has left the history.
  EXPECT_GT(inbox.events.count(VYR_PACKET_LOSS_NACK_EXPIRE), 0);
}

TEST(JointLoss, OfWhatAPausedReceiverHasMissed) {
  constexpr int sent = 1000, history = 50;
  Network network(2);
  RemoteReceiver receiver(network[1], Multicast, 64);
  Transmitter transmitter(&network[0], Multicast);
  Outlet outlet(transmitter, [](vyrTxTopicParameters& topic) { topic.history_size_packets = history; });
  outlet.submit(ofOneSize(1));
  ASSERT_EQ(receiver.account(1).delivered, 1);

  receiver.pause();
  outlet.submit(ofOneSize(sent - 1, AloneInAPacket, 1));
  // The receiver stays paused until at most 50 packets can still be repaired.
  EXPECT_TRUE(eventually([&] { return outlet.statistics().txw_trail > sent - history; }));
  EXPECT_TRUE(network.wire().waitFor(Type::odata, sent));
  receiver.resume();

  const RemoteReceiver::Account account = receiver.account(sent);
  EXPECT_EQ(account.delivered + account.lost, sent);
  EXPECT_GT(account.lost, sent / 2);
  // Message 0, from before the pause, and the last 50 still in the window already make 51.
  EXPECT_GT(account.delivered, history);
  EXPECT_TRUE(account.wholeAndInOrder);
  EXPECT_EQ(receiver.wait(), 0);
}

TEST(JointLoss, OfAGapThatAKilledTransmitterLeaves) {
  Network network(2);
  network.wire().setRule(dropAll(Type::rdata, dropOnce(Type::odata, {5, 6})));
  Receiver receiver(&network[1], Multicast);
  const Inbox inbox(receiver);
  RemoteTransmitter transmitter(network[0]);
  transmitter.submit(0, 20);
  ASSERT_TRUE(network.wire().waitFor(Type::odata, 20));
  transmitter.kill();

  ASSERT_TRUE(inbox.events.waitFor(VYR_HEARTBEAT_TIMEOUT));
  // Packets 1 to 4 and 7 to 20; what lies behind the gap must come though nobody is left to repair
  // it.
  EXPECT_EQ(inbox.count(), 18);
  EXPECT_EQ(inbox.events.packetsLost(), 2);
  EXPECT_TRUE(areWholeAndInOrder(inbox.data()));

  network.wire().setRule(nullptr);
  RemoteTransmitter successor(network[0]);
  successor.submit(20, 30);
  // The 18 from before and the successor's ten, numbers 20 to 29.
  EXPECT_TRUE(inbox.waitFor(28));
  EXPECT_EQ(inbox.events.count(VYR_NEW_SOURCE), 2);
}

TEST(JointLoss, OfAPieceTakesItsWholeMessage) {
  Network network(2);
  // Five messages of three pieces. The second lacks its first, the third its middle and the fourth its last.
  network.wire().setRule(dropAll(Type::nak, dropOnce(Type::odata, {4, 8, 12})));
  Receiver receiver(&network[1], Multicast, {"NACKRETRIESNCF=2"});
  const Inbox inbox(receiver);
  Transmitter transmitter(&network[0], Multicast);
  const Series series = ofOneSize(5, 3500);
  Outlet(transmitter).submit(series);

  // Two whole messages and three lost packets. The six pieces that arrived of the broken messages
  // appear in neither count.
  EXPECT_TRUE(inbox.waitUntilAccountedFor(2 + 3));
  EXPECT_TRUE(same(inbox.data(), {series[0], series[4]}));
  EXPECT_EQ(inbox.events.packetsLost(), 3);
}

}  // namespace
}  // namespace joint
