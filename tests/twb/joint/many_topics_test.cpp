// What holds for all topics of a transmitter together.
#include <future>

#include "tests/twb/joint/remote.h"

namespace joint {
namespace {

TEST(JointManyTopics, TakeTurnsUnderARateLimitThatAreShorterThanAnyTimeOut) {
  const BridgedNetwork network(2);
  Receiver receiver(&network[1], Unicast, {"HEARTBEATTIMEOUTSEC=4"});
  const Inbox inbox(receiver);
  Transmitter transmitter(&network[0], Unicast, {}, [](vyrTConfig& config) {
    config.PacketSizeBytes = 8000;
    config.TransRateLimitKbps = 10000;
  });
  const auto timesOutSoon = [](vyrTxTopicParameters& topic) { topic.heartbeat_timeout_milli = 4000; };
  Outlet quiet(transmitter, timesOutSoon);
  quiet.submit(ofOneSize(1));
  std::vector<Outlet> busy;
  for (int topic = 0; topic < 50; ++topic) busy.emplace_back(transmitter, timesOutSoon);
  // 2000 messages of 7000 bytes are 112 million bits, which take over 11 seconds at 10000 kbit/s.
  // The time-out is 4 seconds, so a topic that had to wait until the others were through would be
  // given up.
  for (Outlet& outlet : busy) outlet.submit(ofOneSize(40, 7000));
  quiet.submit(ofOneSize(1));

  EXPECT_TRUE(inbox.waitFor(50 * 40 + 2));
  EXPECT_EQ(inbox.events.count(VYR_HEARTBEAT_TIMEOUT), 0);
}

TEST(JointManyTopics, WhoseReceiversAreSilentKeepToTheMemoryLimitTogether) {
  constexpr int topics = 20, messages = 600;  // in all more than twice as many packets as memory is for
  Network network(3);
  network.wire().stopRecording();
  RemoteReceiver receiver(network[1], Unicast);
  Transmitter transmitter(&network[0], Unicast, {"MAXPENDINGQUEUEKBYTES=250"}, [](vyrTConfig& config) {
    config.PacketSizeBytes = 300;
    config.MaxMemoryAllowedKBytes = 1500;
    config.MinimalHistoryKBytes = 500;
  });
  std::vector<Outlet> outlets;
  for (int topic = 0; topic < topics; ++topic)
    outlets.emplace_back(transmitter, [](vyrTxTopicParameters& parameters) {
      parameters.feedback_mode = VYR_FEEDBACK_ACK;
      parameters.ack_timeout_milli = 1500;
    });
  ASSERT_TRUE(transmitter.events.waitFor(VYR_HANDSHAKE_ESTABLISH_SUCCESS, topics));
  receiver.pause();
  for (Outlet& outlet : outlets) outlet.submit(ofOneSize(1));
  // No acknowledgement can come from the paused receiver, so each topic's single message runs into
  // the 1500 ms limit before the flood begins.
  ASSERT_TRUE(transmitter.events.waitFor(VYR_ACK_TIMEOUT_ALERT_ON, topics));

  std::vector<std::future<void>> submitters;
  // Each in its own thread, as a submit may block while sending is suspended. The futures wait in
  // their destructors, so the test cannot leave before every submit has returned.
  for (Outlet& outlet : outlets)
    submitters.push_back(std::async(std::launch::async, [&] { outlet.submit(ofOneSize(messages, 200)); }));
  EXPECT_TRUE(transmitter.events.waitFor(VYR_TOPIC_SEND_SUSPENDED, topics));
  vyrTxStatistics memory{};
  CALL(vyrTxGetStatistics, &transmitter.instance, &memory, 0);
  // Some more are accepted until the shortage is noticed, and on a busy machine that takes its time.
  EXPECT_LT(memory.buffers_in_use, memory.num_buffers * 2);

  // The others still have their repairs.
  Receiver answering(&network[2], Multicast);
  const Inbox inbox(answering);
  network.wire().setRule([](const Crossing& crossing) {
    // For host 2, packet 2 is dropped once as ODATA and five times as RDATA, with seenBefore from
    // 0 to 4, so the sixth repair gets through. For other types lost is 0 and nothing is dropped.
    const int lost = crossing.type == Type::odata ? 1 : crossing.type == Type::rdata ? 5 : 0;
    return crossing.to == 2 && crossing.sequence == 2 && crossing.seenBefore < lost ? Drop : Pass;
  });
  Outlet other(transmitter, [](vyrTxTopicParameters& parameters) {
    parameters.transport = VYR_TRANSPORT_MULTICAST;
    Multicast.group().copy(parameters.dest_address, sizeof parameters.dest_address);
  });
  const Series series = ofOneSize(3, 200);
  other.submit(series);
  // Still with the first receiver paused and the twenty topics short of memory.
  EXPECT_TRUE(gets(inbox, series));

  receiver.resume();
  const RemoteReceiver::Account account = receiver.account(topics * (1 + messages));
  // 20 topics of 601 messages, 12020 in all: what was held back must come, too.
  EXPECT_EQ(account.delivered, std::size_t{topics * (1 + messages)});
  EXPECT_EQ(account.lost, 0u);
}

}  // namespace
}  // namespace joint
