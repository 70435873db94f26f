// What event handlers and consumers hear of the publishers of their topics.
#include <kxclient/kxi.h>

#include "lib/client/consume/multicast_events.h"
#include "lib/client/multicast/handle_events.h"
#include "lib/client/records/object_handle_record.h"
#include "tests/client/multicast/site.h"

namespace site {
namespace {

// Gives each test an application on host 2 that has run "listen" and holds subscription s before
// the test starts a publisher, so that the publisher is new to it. A fatal failure in SetUp keeps
// the test body from running.
class Events : public Site {
 protected:
  void SetUp() override {
    ASSERT_EQ(subscriber("listen"), "done");
    ASSERT_EQ(subscriber("subscribe s sport/tennis"), "done");
  }

  // As the application describes an event of that subscription from host 1.
  std::string about(const std::string& name, const std::string& text) {
    // The answer is two numbers with a space between them, and an event names the first. They are
    // asked for afresh at each call.
    const std::string handles = subscriber("handles " + name);
    return "handle " + handles.substr(0, handles.find(' ')) + " from " + network[1].ipv4() + ": " + text;
  }

  // The consumer has to be started before this. Several types go in as words of one string, as in
  // "1 12".
  void expectBothToHear(const std::string& types, const std::string& text) {
    EXPECT_EQ(subscriber("event handler " + types), about("s", text));
    EXPECT_EQ(subscriber("event consumer " + types), about("s", text));
  }

  Application subscriber{*this, 2};
};

TEST_F(Events, ASourceThatComesAndIsKilledLeavesTheConsumerAtWork) {
  ASSERT_EQ(subscriber("consume s"), "done");
  // The second round shows that a new publisher is recognized, and its messages from 0 on are
  // taken, after the stream of the first was deleted.
  for (int round = 0; round < 2; ++round) {
    Application publisher(*this, 1, {"HeartbeatTimeout=2000"});
    ASSERT_EQ(publisher("open p sport/tennis"), "done");
    ASSERT_EQ(publisher("publish p 0 10"), "done");
    expectBothToHear("10", "New stream recognized.");
    EXPECT_EQ(subscriber("consumed 0 10"), "done");
    if (round > 0) break;
    publisher.kill();
    expectBothToHear("2", "HeartBeatTimeOut - Deleting Stream.");
  }
}

TEST_F(Events, PacketsThatCannotBeRepairedAreCounted) {
  using namespace harness;
  ASSERT_EQ(subscriber("consume s"), "done");
  Application publisher(*this, 1, {"Batch=No\nHistorySizePackets=5"});
  ASSERT_EQ(publisher("open p sport/tennis"), "done");
  ASSERT_EQ(publisher("publish p 0 1 size=1000"), "done");
  ASSERT_EQ(subscriber("consumed 0 1 size=1000"), "done");

  // No two of these messages fit into one packet.
  const std::uint32_t first = network.wire().packets(Type::odata).at(0).sequence;
  // Message n travels in packet first + n, so messages 1, 2 and 3 are dropped. Dropping all rdata
  // as well keeps their repairs from arriving.
  network.wire().setRule(dropOnce(Type::odata, {first + 1, first + 2, first + 3}, dropAll(Type::rdata)));
  ASSERT_EQ(publisher("publish p 1 200 size=1000"), "done");
  // Of the messages 1 to 200 the first three are missing, which leaves 197 from 4 on.
  EXPECT_EQ(subscriber("consumed 4 197 size=1000"), "done");
  expectBothToHear("1 12", "Unrecoverable packet loss. 3");
}

TEST_F(Events, APublisherHearsThatNobodyAcknowledges) {
  ASSERT_EQ(subscriber("consume s"), "done");
  // Set before the publisher starts, so that no acknowledgement reaches it. Fifty messages then
  // press on a history of five packets until the retries are used up.
  network.wire().setRule(harness::dropAll(harness::Type::ack));
  Application publisher(
      *this, 1, {"FeedbackMode=WAIT1\nNumAckers=1\nMaxAckRetries=2\nAckTimeout=50\nHistorySizePackets=5"});
  ASSERT_EQ(publisher("listen"), "done");
  ASSERT_EQ(publisher("open p sport/tennis"), "done");
  ASSERT_EQ(publisher("publish p 0 50 size=1000"), "done");
  const std::string handles = publisher("handles p");
  EXPECT_EQ(publisher("event handler 13"), "handle " + handles.substr(0, handles.find(' ')) + " from " +
                                               network[1].ipv4() +
                                               ": Forced History trimming after max_ack_retries exceeded.");
  EXPECT_EQ(subscriber("consumed 0 50 size=1000"), "done");
}

TEST_F(Events, AHandlerHearsWithoutAStartAndForEverySubscription) {
  ASSERT_EQ(subscriber("subscribe closed sport/+"), "done");
  // Its pattern matches sport/tennis too, but it is closed before the publisher comes. The two
  // reads below therefore find s and then all.
  ASSERT_EQ(subscriber("close closed"), "done");
  ASSERT_EQ(subscriber("subscribe all sport/#"), "done");
  Application publisher(*this, 1);
  ASSERT_EQ(publisher("open p sport/tennis"), "done");
  EXPECT_EQ(subscriber("event handler 10"), about("s", "New stream recognized."));
  EXPECT_EQ(subscriber("event handler 10"), about("all", "New stream recognized."));
}

TEST_F(Events, AConsumerCanCloseItsSubscriptionInsideAnEventCall) {
  ASSERT_EQ(subscriber("consume s closeat=10"), "done");
  Application publisher(*this, 1);
  ASSERT_EQ(publisher("open p sport/tennis"), "done");
  ASSERT_EQ(publisher("publish p 0 100"), "done");
  EXPECT_EQ(subscriber("event consumer 10"), "closed: done done");
  // With the subscription closed, the publisher's handle is the one that is left.
  EXPECT_TRUE(hasHandles(1));
  EXPECT_EQ(subscriber("disconnect"), "done");
}

// As they do for a handler that is suspended, or slow.
TEST(WaitingEvents, AreCopiesAndOnlyTheNewestStay) {
  using namespace kx;
  RKXC connection;
  connection.Consumption.Marks = consumeHandlerHearsMulticast;
  RMOH publisher;
  publisher.Kind = ObjectKind::multicastPublisher;
  publisher.ClientHandle = 7;
  char text[] = "Lost.";
  for (std::int32_t count = 0; count < 1030; ++count) {
    // Both entries point at memory that changes later: count with the next round, text after the
    // loop. Only copies can still read "Lost." and 7.
    void* parameters[] = {text, &count};
    rmcOnHandleEvent(nullptr, &connection, {&publisher, parameters, 2, KXMCEV_MESSAGE_LOSS, 99, "host", ""});
  }
  rmcOnHandleEvent(nullptr, &connection, {&publisher, nullptr, 0, KXMCEV_STREAM_ERROR, 99, "host", ""});
  text[0] = '?';

  const auto& events = connection.Consumption.MulticastEvents;
  // 1030 losses and one stream error make 1031 events. With room for 1024 the oldest seven, counts
  // 0 to 6, are gone, so the front one carries 7.
  ASSERT_EQ(events.size(), 1024U);
  const std::vector<void*>& oldest = events.front()->Block;
  ASSERT_EQ(oldest.size(), 5U);
  EXPECT_STREQ(static_cast<const char*>(oldest[KXMCEV_ENTRY_TEXT]), "Lost.");
  EXPECT_EQ(*static_cast<const std::int32_t*>(oldest[KXMCEV_ENTRY_LOST_COUNT]), 7);
  EXPECT_EQ(oldest[4], nullptr);
  const std::vector<void*>& bare = events.back()->Block;
  ASSERT_EQ(bare.size(), 3U);
  EXPECT_EQ(bare[KXMCEV_ENTRY_TEXT], nullptr);
  EXPECT_EQ(*static_cast<const std::int32_t*>(bare[KXMCEV_ENTRY_SOURCE_PORT]), 99);

  dropMulticastEventsOf(&connection, publisher.ClientHandle);
  EXPECT_TRUE(events.empty());
}

}  // namespace
}  // namespace site
