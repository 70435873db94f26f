// The life of a publisher: an open that fails, topics that are shared, and a close with messages still to
// send.
#include <kxclient/kxi.h>

#include "tests/client/multicast/site.h"
#include "tests/twb/harness/options.h"

namespace site {
namespace {

using Publisher = Site;

TEST_F(Publisher, AnOpenThatFailsLeavesNothingAtEitherEnd) {
  const struct {
    std::string topic, group, stanza, outcome;
  } cases[] = {
      {"sport/" + std::string(244, 'x'), Group, "", "2, 2425"}, {"sport", "", "", "2, 2563"},
      {"sport", std::string(64, '1'), "", "2, 2563"},           {"sport", "239.1.2.300", "", "2, 2563"},
      {"sport", Group, "Interface=10.99.99.99", "2, 2565"},     {"sport", Group, "Protocol=IB", "2, 2564"},
      {"sport", Group, "TxReliability=TIER", "2, 2564"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.group + " " + c.stanza);
    define([&](auto& definition) { definition.group = c.group; });
    Application publisher(*this, 1, {c.stanza});
    // Counted before the open, so a socket it left behind would show below.
    const int sockets = publisher.sockets();
    EXPECT_EQ(publisher("open p " + c.topic), c.outcome);
    EXPECT_EQ(publisher("handles p"), "-1 -1");
    EXPECT_TRUE(hasHandles(0));
    EXPECT_EQ(publisher.sockets(), sockets);
    EXPECT_EQ(publisher("disconnect"), "done");
  }
}

TEST_F(Publisher, TheFirstOpenOfATopicStringDecidesUntilTheLastCloses) {
  Application publisher(*this, 1), subscriber(*this, 2);
  const int sockets = publisher.sockets();
  const std::string topic = "sport/" + std::string(243, 'x');
  ASSERT_EQ(subscriber("subscribe s " + topic), "done");
  ASSERT_EQ(publisher("open first " + topic), "done");
  // From here a first open has to fail, as that of other does. second succeeds because it shares
  // what first set up, and it goes on after first is closed.
  define([](auto& definition) { definition.group = "no address"; });
  ASSERT_EQ(publisher("open second " + topic), "done");
  EXPECT_EQ(publisher("open other sport/other"), "2, 2563");
  EXPECT_EQ(publisher("close first"), "done");
  EXPECT_EQ(publisher("put second one"), "done");
  EXPECT_EQ(subscriber("get s"), "one");

  // The last close ends the sharing: the sockets go, and the next open reads the definition again,
  // which is why the group is put right first.
  EXPECT_EQ(publisher("close second"), "done");
  EXPECT_EQ(publisher.sockets(), sockets);
  define([](auto& definition) { definition.group = Group; });
  ASSERT_EQ(publisher("open third " + topic), "done");
  EXPECT_EQ(publisher("put third two"), "done");
  EXPECT_EQ(subscriber("get s"), "two");
}

TEST_F(Publisher, ASlowHeartbeatLengthensTheUsualTimeoutOnly) {
  define([](auto& definition) { definition.heartbeatMilliseconds = 3000; });
  // With a heartbeat of 3000 the timeout becomes 30000, ten heartbeats. One that is set in the
  // stanza stays as set, though 20001 is shorter.
  for (const auto& [host, stanza, timeout] :
       {std::tuple(1, "", 30000U), {2, "HeartbeatTimeout=20001", 20001U}}) {
    Application publisher(*this, host, {stanza});
    ASSERT_EQ(publisher("open p sport"), "done");
    // Frames of the first publisher may still be there in the second round, so the host is
    // compared too.
    const auto spm = network.wire().waitFor([from = host](const harness::Frame& frame) {
      return frame.from == from && frame.is(harness::Type::spm);
    });
    ASSERT_TRUE(spm);
    EXPECT_EQ(streamInfoOf(spm->packet()).heartbeatTimeoutMilli, timeout);
  }
}

TEST_F(Publisher, TheCloseWaitsUntilAllHasLeft) {
  for (const auto& [end, limit] : {std::pair("close p", "STATIC"), {"disconnect", "DYNAMIC"}}) {
    Application publisher(*this, 1, {std::string("LimitTransRate=") + limit + "\nTransRateLimitKbps=8000"}),
        subscriber(*this, 2);
    ASSERT_EQ(subscriber("subscribe s sport"), "done");
    ASSERT_EQ(publisher("open p sport"), "done");
    // 2,000,000 bytes at 8000 kilobits a second take about two seconds, so much may still be
    // waiting when the close begins.
    EXPECT_EQ(publisher("publish p 0 2000 size=1000"), "done");
    EXPECT_EQ(publisher(end), "done");
    // Nothing can be sent or repaired after this, so what the subscriber receives must have left
    // before the close or disconnect returned.
    publisher.kill();
    EXPECT_EQ(subscriber("receive s 0 2000 size=1000"), "done") << end;
  }
}

TEST_F(Publisher, TheCloseSendsABatchThatWasHeldBack) {
  Application publisher(*this, 1, {"ApplControlledBatch=1"}), subscriber(*this, 2);
  ASSERT_EQ(subscriber("subscribe s sport"), "done");
  ASSERT_EQ(publisher("open p sport"), "done");
  EXPECT_EQ(publisher("publish p 0 3 size=100"), "done");
  // Nothing but the close lets these three small messages go.
  EXPECT_EQ(publisher("close p"), "done");
  EXPECT_EQ(subscriber("receive s 0 3 size=100"), "done");
}

TEST_F(Publisher, TheCloseWaitsForTheLastPacketHoweverLowTheRate) {
  define([](auto& definition) { definition.heartbeatMilliseconds = 10000; });  // it is charged for, too
  Application publisher(*this, 1, {"LimitTransRate=STATIC\nTransRateLimitKbps=16"}), subscriber(*this, 2);
  for (const char* topic : {"p sport", "q sport/other"}) {
    ASSERT_EQ(subscriber(line("subscribe", topic)), "done");
    ASSERT_EQ(publisher(line("open", topic)), "done");
  }
  // The first 65,000 bytes are free. From then on a packet waits for more than half a second.
  EXPECT_EQ(publisher("publish p 0 60 size=1100"), "done");
  // 60 times 1100 is 66,000 bytes, so the end of p lies beyond the free ones and the close has to
  // wait for it.
  EXPECT_EQ(publisher("close p"), "done");
  EXPECT_EQ(publisher("publish q 0 1 size=1100"), "done");  // the only one of its topic
  EXPECT_EQ(publisher("close q"), "done");
  publisher.kill();
  EXPECT_EQ(subscriber("receive p 0 60 size=1100"), "done");
  EXPECT_EQ(subscriber("receive q 0 1 size=1100"), "done");
}

TEST_F(Publisher, ACloseOrDisconnectThatHadToGiveUpSaysSo) {
  // A packet in eight seconds is as good as none.
  const Settings crawling{"LimitTransRate=STATIC\nTransRateLimitKbps=8\nPacketSize=8000"};
  Application closing(*this, 1, crawling), disconnecting(*this, 2, crawling);
  for (Application* publisher : {&closing, &disconnecting}) {
    ASSERT_EQ((*publisher)("open p sport"), "done");
    EXPECT_EQ((*publisher)("publish p 0 100 size=7800"), "done");
  }
  // begin does not wait for the answer, so the two long waits run side by side.
  closing.begin("close p");
  EXPECT_EQ(disconnecting("disconnect"), "1, 2566");
  EXPECT_EQ(closing.answer(), "1, 2566");
  // A warning still closes: the handles are gone at both ends.
  EXPECT_EQ(closing("handles p"), "-1 -1");
  EXPECT_TRUE(hasHandles(0));

  // Eight packets are free. The ninth is held back until the close.
  Application holding(*this, 1, {crawling.multicast + "\nApplControlledBatch=1"});
  ASSERT_EQ(holding("open p sport"), "done");
  // Eight messages make 60,000 bytes, nine make 67,500, which is over the 65,000 that are free.
  EXPECT_EQ(holding("publish p 0 9 size=7500"), "done");
  EXPECT_EQ(holding("close p"), "1, 2566");
}

// The publisher is on the queue manager's host, so its connection outlives the network.
TEST_F(Publisher, TheCloseTellsWhatTheNetworkDidNotTake) {
  const auto turnNetwork = [this](const char* state) {
    network[0].run([state] { harness::outputOf({"ip", "link", "set", harness::HostInterface, state}); });
  };
  Application publisher(*this, 0), subscriber(*this, 1);
  ASSERT_EQ(subscriber("subscribe s sport"), "done");
  ASSERT_EQ(publisher("open p sport"), "done");
  EXPECT_EQ(publisher("publish p 0 10 size=1000"), "done");
  EXPECT_EQ(subscriber("receive s 0 10 size=1000"), "done");

  turnNetwork("down");
  EXPECT_EQ(publisher("publish p 10 50 size=1000"), "done");
  // What was published while the link was down arrives once it is up again, and the close then has
  // nothing to report.
  turnNetwork("up");
  EXPECT_EQ(subscriber("receive s 10 50 size=1000"), "done");
  EXPECT_EQ(publisher("close p"), "done");

  // Few messages and many: in both cases the close gives up within ten seconds, and p can be
  // opened again after its warning.
  for (const int count : {10, 1500}) {
    ASSERT_EQ(publisher("open p sport"), "done");
    turnNetwork("down");
    EXPECT_EQ(publisher(line("publish p 0", count, "size=1000")), "done");
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(publisher("close p"), "1, 2566");
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(10));
    turnNetwork("up");
  }
}

TEST_F(Publisher, AfterARefusedCloseAPutFindsNoHandleAndStartsNoReconnection) {
  Application publisher(*this, 1, {.connectOptions = KXCNO_RECONNECT});
  ASSERT_EQ(publisher("open p sport"), "done");
  queueManager->failNext(standin::Step::close, {.result = standin::Result{2, 2046}});
  EXPECT_EQ(publisher("close p"), "2, 2046");
  // The refused close has already taken the publisher away, so the put finds no handle, but the
  // second close still succeeds.
  EXPECT_EQ(publisher("put p late"), "2, 2019");
  EXPECT_EQ(publisher("close p"), "done");
  // One connect in all: neither 2046 nor 2019 was taken for a broken connection, although
  // reconnecting is on.
  EXPECT_EQ(queueManager->counters().connects, 1);
}

}  // namespace
}  // namespace site
