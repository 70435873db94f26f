// Receivers that do not keep up, and ends that go away.
#include <algorithm>

#include "tests/twb/joint/remote.h"

namespace joint {
namespace {

// The least memory that a receiver may have: some 8,200 packets.
constexpr int PacketBudget = 8192;
// The alert goes on at 10 % of the memory and off at 5 %: of 8192 packets, about 819 and 410.
const Keys smallPool{"RECVPACKETSIZE=1536", "MEMORYALERTPCTHIGH=10", "MEMORYALERTPCTLOW=5"};
void leastMemory(vyrRConfig& config) {
  // 8192 packets of 1536 bytes are 12,288 KB.
  config.MaxMemoryAllowedKBytes = PacketBudget * 1536 / 1024;
}

// The receiver has to acknowledge, and a second without an acknowledgement raises the alert that
// the tests below wait for.
void acknowledged(vyrTxTopicParameters& topic) {
  topic.feedback_mode = VYR_FEEDBACK_ACK;
  topic.ack_interval_milli = 20;
  topic.ack_probe_milli = 200;
  topic.ack_timeout_milli = 1000;
}

// Two receivers share one stream, and one of them has its gate closed. The 2048 messages, one to a
// packet, are a quarter of the slow one's memory: enough to pass the alert's threshold, too few to
// exhaust it. So the quick one must get all at once, and the slow one all of it later.
TEST(JointSlowReceiver, RaisesItsAlertAndHoldsUpNoOther) {
  Network network(3);
  network.wire().stopRecording();
  Receiver slow(&network[1], Multicast, smallPool, leastMemory), quick(&network[2], Multicast);
  Inbox blocked(slow), flowing(quick);
  // Closed before there is a transmitter, so that not even the first message slips through.
  blocked.gate.close();

  Transmitter transmitter(&network[0], Multicast);
  const Series series = ofOneSize(PacketBudget / 4);
  Outlet(transmitter).submit(series);
  EXPECT_TRUE(gets(flowing, series));
  EXPECT_TRUE(slow.events.waitFor(VYR_MEMORY_ALERT_ON));

  blocked.gate.open();
  EXPECT_TRUE(gets(blocked, series));
  // Draining the backlog must bring the memory in use back below the lower threshold.
  EXPECT_TRUE(slow.events.waitFor(VYR_MEMORY_ALERT_OFF));
}

// By the topic's reliability level.
class SlowAcknowledger : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Joint, SlowAcknowledger,
                         testing::Values(VYR_RELIABLE_ORDERED, VYR_RELIABLE_NOT_ORDERED));

// The closed gate fills the receiver's memory, acknowledgements stop, and the transmitter has to
// suspend sending rather than drop what is not acknowledged. Once the gate opens, the whole series
// must still arrive, in both kinds of reliable delivery.
TEST_P(SlowAcknowledger, SuspendsTheTransmitterAndLosesNothing) {
  Network network(2);
  network.wire().stopRecording();
  // Data packets 50, 150, 250 and so on are lost whenever they cross as original data, so the
  // receiver also has gaps to repair while it is short of memory.
  network.wire().setRule([](const Crossing& crossing) {
    return crossing.type == Type::odata && crossing.sequence % 100 == 50 ? Drop : Pass;
  });
  Keys keys = smallPool;
  keys.insert(keys.end(), SeldomAsksAgain.begin(), SeldomAsksAgain.end());
  Receiver receiver(&network[1], Unicast, keys, leastMemory);
  Inbox inbox(receiver, [](vyrRxTopicParameters& topic) { topic.reliability_level = GetParam(); });
  inbox.gate.close();

  Transmitter transmitter(&network[0], Unicast, {"HISTORYTRIMMINGINTERVALMILLI=5"});
  Outlet outlet(transmitter, [](vyrTxTopicParameters& topic) {
    acknowledged(topic);
    // Far below the 12,288 packets of the series, so the transmitter cannot simply keep everything
    // in its history.
    topic.history_size_packets = 500;
  });
  const Series series = ofOneSize(PacketBudget / 2, 3500);  // three pieces each: more than the receiver holds
  outlet.submit(series);
  EXPECT_TRUE(receiver.events.waitFor(VYR_MEMORY_ALERT_ON));
  EXPECT_TRUE(outlet.events.waitFor(VYR_ACK_TIMEOUT_ALERT_ON));
  EXPECT_TRUE(eventually([&] {
    // Suspensions and resumptions may alternate for a while; one more of the former means that
    // sending is suspended now.
    return outlet.events.count(VYR_TOPIC_SEND_SUSPENDED) > outlet.events.count(VYR_TOPIC_SEND_RESUMED);
  }));
  EXPECT_GT(outlet.statistics().pending_packets, 0);

  inbox.gate.open();
  EXPECT_TRUE(inbox.waitFor(series.size()));
  Series arrived = inbox.data();
  // `same` compares by place, so messages that may come in any order are sorted first. This relies
  // on their bytes sorting as their numbers do.
  if (GetParam() == VYR_RELIABLE_NOT_ORDERED) std::ranges::sort(arrived);
  EXPECT_TRUE(same(arrived, series));
  EXPECT_EQ(inbox.statistics().packets_lost, 0);
}

// The quick receiver is the witness: once it has the series and has seen the stream time out, the
// slow one's stream has gone silent as well. What the slow one holds behind its gate must outlive
// that timeout.
TEST(JointSlowReceiver, GetsWhatItReceivedThoughTheStreamHasTimedOutMeanwhile) {
  Network network(3);
  Receiver slow(&network[1], Multicast), quick(&network[2], Multicast);
  Inbox blocked(slow), witness(quick);
  blocked.gate.close();

  Transmitter transmitter(&network[0], Multicast);
  const Series series = mixed(200);
  Outlet(transmitter, [](vyrTxTopicParameters& topic) {
    topic.heartbeat_timeout_milli = 1500;
  }).submit(series);
  // The transmitter may stop only after the series has arrived, or missing messages could no
  // longer be repaired.
  ASSERT_TRUE(witness.waitFor(series.size()));
  transmitter.stop();
  ASSERT_TRUE(witness.events.waitFor(VYR_HEARTBEAT_TIMEOUT));

  blocked.gate.open();
  EXPECT_TRUE(blocked.events.waitFor(VYR_HEARTBEAT_TIMEOUT));
  EXPECT_TRUE(gets(blocked, series));
  // The late delivery must not end the stream a second time.
  EXPECT_EQ(blocked.events.count(VYR_CLOSED_TRANS), 1);
}

// The first receiver is killed after it has joined the stream, and the transmitter notices only by
// the missing acknowledgements. A new receiver at the same place does not know the stream and must
// reject it.
TEST(JointKilledReceiver, IsMissedAndItsSuccessorRejectsTheStream) {
  Network network(2);
  RemoteReceiver receiver(network[1], Unicast);
  Transmitter transmitter(&network[0], Unicast);
  Outlet outlet(transmitter, acknowledged);
  const Series series = ofOneSize(10);
  outlet.submit(series);
  ASSERT_TRUE(receiver.gets(series));
  // Without an established handshake the kill would test a receiver that the transmitter had not
  // yet come to know.
  ASSERT_TRUE(outlet.events.waitFor(VYR_HANDSHAKE_ESTABLISH_SUCCESS));

  receiver.kill();
  outlet.submit(series);
  EXPECT_TRUE(outlet.events.waitFor(VYR_ACK_TIMEOUT_ALERT_ON));
  // Silence must not be taken for a rejection; that needs an answer from the successor.
  EXPECT_EQ(outlet.events.count(VYR_STREAM_REJECTED_AT_DESTINATION), 0);

  const RemoteReceiver successor(network[1], Unicast);
  EXPECT_TRUE(outlet.events.waitFor(VYR_STREAM_REJECTED_AT_DESTINATION));
}

class ManyStreams : public testing::TestWithParam<Road> {};
INSTANTIATE_TEST_SUITE_P(Joint, ManyStreams, testing::Values(Multicast, Tcp), NameOfCase());

TEST_P(ManyStreams, LeaveNoBufferAndNoDescriptorBehind) {
  Network network(2);
  network.wire().stopRecording();
  Receiver receiver(&network[1], GetParam());
  const Inbox inbox(receiver);
  Transmitter transmitter(&network[0], GetParam());
  // Counted with both instances running but before the first topic, so that what the streams add
  // can be told apart.
  const int descriptors = openDescriptors();
  const int threadsAtPorts = receiver.statistics().num_pp_threads;  // each may hold a buffer while it waits

  std::vector<Outlet> outlets;
  for (int stream = 0; stream < 100; ++stream) {
    outlets.emplace_back(transmitter, [](vyrTxTopicParameters& topic) {
      topic.heartbeat_interval_milli = 300;
      topic.heartbeat_timeout_milli = 3000;
    });
    // A hundred streams of two messages each make the 200 awaited below, and 3000 bytes need
    // several packets.
    outlets.back().submit(ofOneSize(2, 3000));
  }
  ASSERT_TRUE(inbox.waitFor(200));
  for (Outlet& outlet : outlets) outlet.close();

  // Closed topics send no more heartbeats, so each of the 100 streams times out after three
  // seconds.
  EXPECT_TRUE(inbox.events.waitFor(VYR_HEARTBEAT_TIMEOUT, 100));
  // Cleaning up may lag behind the events, hence the repeated checks instead of a single look.
  EXPECT_TRUE(eventually([&] { return receiver.statistics().num_streams == 0; }));
  EXPECT_TRUE(eventually([&] { return receiver.statistics().buffers_in_use <= threadsAtPorts; }))
      << receiver.statistics().buffers_in_use;
  EXPECT_TRUE(eventually([&] { return openDescriptors() <= descriptors; }))
      << openDescriptors() - descriptors;
}

}  // namespace
}  // namespace joint
