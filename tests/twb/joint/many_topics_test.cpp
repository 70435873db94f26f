// What holds for all topics of a transmitter together.
#include "tests/twb/joint/series.h"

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
  for (Outlet& outlet : busy) outlet.submit(ofOneSize(40, 7000));
  quiet.submit(ofOneSize(1));

  EXPECT_TRUE(inbox.waitFor(50 * 40 + 2));
  EXPECT_EQ(inbox.events.count(VYR_HEARTBEAT_TIMEOUT), 0);
}

}  // namespace
}  // namespace joint
