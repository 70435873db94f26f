// From one publisher to its subscribers, past the queue manager.
#include <kxclient/kxi.h>

#include "tests/client/multicast/site.h"

namespace site {
namespace {

using standin::Step;

// Host 0 has the queue manager and each application a host of its own, which makes five. The
// publisher's rate limit follows Scale: 200000 / 1 * 2 is 400000, and with a sanitizer 200000 / 10
// * 2 is 40000.
class Road : public Site {
 protected:
  Road() : Site(5) { network.wire().stopRecording(); }

  // The wire is one thread, and nobody can make a publisher wait.
  Application publisher{
      *this, 1, {"LimitTransRate=STATIC\nTransRateLimitKbps=" + std::to_string(200000 / Scale * 2)}};
  Application getter{*this, 2}, consumer{*this, 3}, withHandle{*this, 4};

  // All subscribe before the publisher opens, so that message 0 reaches each of them. The
  // assertions only leave this method, which is why the tests wrap the call in
  // ASSERT_NO_FATAL_FAILURE.
  void begin(const std::string& topic) {
    topic_ = topic;
    for (Application* subscriber : {&getter, &consumer, &withHandle})
      ASSERT_EQ((*subscriber)("subscribe s " + topic), "done");
    ASSERT_EQ(consumer("consume s"), "done");
    ASSERT_EQ(publisher("open p " + topic), "done");
  }

  // Size 0: from 1 to 2,000 bytes.
  void pass(int count, int size = 0) {
    // The same words go to both sides, for example "0 1 size=0" and then "1 20000 size=0", so the
    // subscribers expect exactly the numbers and sizes that are published.
    const std::string messages = line(next_, count, "size=" + std::to_string(size));
    next_ += count;
    getter.begin("receive s " + messages);
    consumer.begin("consumed " + messages);
    withHandle.begin("receive s " + messages + " topic=" + topic_);
    EXPECT_EQ(publisher("publish p " + messages), "done");
    for (Application* subscriber : {&getter, &consumer, &withHandle}) EXPECT_EQ(subscriber->answer(), "done");
  }

  // After the many mixed sizes come one message of 65,536 bytes and one of 4,194,304. The small
  // one at the end shows that the stream goes on behind the largest.
  void passAllSizes() {
    pass(20000 / Scale);
    pass(1, 64 << 10);
    pass(1, 4 << 20);
    pass(1);
  }

  // The consumer has to stop before it can get like the others. Since pass has taken every
  // message, a get that still finds one has found a duplicate.
  void end() {
    EXPECT_EQ(publisher("close p"), "done");
    EXPECT_EQ(consumer("stop"), "done");
    for (Application* subscriber : {&getter, &consumer, &withHandle}) {
      EXPECT_EQ((*subscriber)("get s wait=0"), "2, 2033");
      EXPECT_EQ((*subscriber)("disconnect"), "done");
    }
  }

  int messageRequests() const {
    return queueManager->requests(Step::put) + queueManager->requests(Step::get) +
           queueManager->requests(Step::requestMessages);
  }

 private:
  std::string topic_;
  int next_ = 0;
};

TEST_F(Road, EveryMessageReachesEachSubscriberOnceAndInOrder) {
  ASSERT_NO_FATAL_FAILURE(begin("sport/tennis"));
  pass(1);
  passAllSizes();
  end();
  EXPECT_EQ(messageRequests(), 0);
}

TEST_F(Road, DatagramsThatAreLostAreRepaired) {
  ASSERT_NO_FATAL_FAILURE(begin("sport/tennis"));
  pass(1);
  // Set after the first message, so the stream has begun at every subscriber before datagrams are
  // lost.
  network.wire().setRule(harness::randomFaults({.loss = 5}, 16));
  passAllSizes();
  end();
  // Without this the test could pass although the wire had lost next to nothing.
  EXPECT_GT(network.wire().dropped(harness::Type::odata, 2), 100U);
  EXPECT_EQ(messageRequests(), 0);
}

TEST_F(Road, ATopicWithoutADefinitionGoesThroughTheQueueManager) {
  ASSERT_EQ(getter("subscribe s weather"), "done");
  ASSERT_EQ(consumer("subscribe s weather"), "done");
  ASSERT_EQ(consumer("consume s"), "done");
  ASSERT_EQ(publisher("open p weather"), "done");
  EXPECT_EQ(publisher("publish p 0 5"), "done");
  EXPECT_EQ(getter("receive s 0 5"), "done");
  EXPECT_EQ(consumer("consumed 0 5"), "done");
  // One request for each of the messages 0 to 4, so none of them went over multicast.
  EXPECT_EQ(queueManager->requests(Step::put), 5);
}

class OwnSockets : public Site {
 protected:
  OwnSockets() : Site(3, {.conversationsPerSocket = 0}) {}
};

TEST_F(OwnSockets, PutsAndGetsNeedNoSharing) {
  Application publisher(*this, 1), subscriber(*this, 2);
  ASSERT_EQ(subscriber("subscribe s sport/golf"), "done");
  ASSERT_EQ(publisher("open p sport/golf"), "done");
  EXPECT_EQ(publisher("publish p 0 10"), "done");
  EXPECT_EQ(subscriber("receive s 0 10"), "done");
  EXPECT_EQ(publisher("get p wait=0"), "2, 2037");
  // The sum includes the refused get on p, which therefore was answered within the client.
  EXPECT_EQ(queueManager->requests(Step::put) + queueManager->requests(Step::get), 0);
}

}  // namespace
}  // namespace site
