// A queue manager that goes away in the middle of a verb.
#include <atomic>
#include <thread>

#include "lib/wire/protocol.h"
#include "tests/client/verbs/every_verb.h"

namespace {

using standin::Close;
using standin::Fault;
using standin::Step;

// Runs once for each entry of everyVerb. The fault waits for the step named there, so requests
// that a call makes beforehand to prepare itself go through.
class ConnectionLoss : public VerbTest, public testing::WithParamInterface<VerbCall> {
 protected:
  // The calls that subscribe use a topic string below prices.
  void prepare() override { queueManager_.defineTopic("PRICES", "prices"); }
};

TEST_P(ConnectionLoss, FailsTheVerbAndAllThatFollowUntilTheDisconnect) {
  // The connection ends before the request has taken effect, after it has but without a reply, or
  // in the middle of the reply. The application must see the same reason each time.
  const Fault faults[] = {
      {.close = Close::beforeProcessing}, {.close = Close::afterProcessing}, {.breakOffAfter = 40}};
  for (const Fault& fault : faults) {
    SCOPED_TRACE(&fault - faults);
    queueManager_.failNext(GetParam().step, fault);
    EXPECT_EQ(GetParam().call(application_, queue_), failed(KXRC_CONNECTION_BROKEN));
    // Commit has no fault of its own. It fails because the handle stays broken until the
    // disconnect.
    EXPECT_EQ(application_.commit(), failed(KXRC_CONNECTION_BROKEN));

    EXPECT_EQ(application_.disconnect(), failed(KXRC_CONNECTION_BROKEN));
    // The disconnect reports the loss but still gives up the handle, so that the next connect
    // starts afresh.
    EXPECT_EQ(application_.hconn, KXHCONN_NONE);
    ASSERT_EQ(application_.connect(), done);
    // The old queue handle went with the lost connection, so the queue is opened again for the
    // next round.
    ASSERT_EQ(application_.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue_), done);
  }
  // After three losses the same call must work on the latest connection.
  EXPECT_EQ(GetParam().call(application_, queue_), done);
}

INSTANTIATE_TEST_SUITE_P(Verbs, ConnectionLoss, testing::ValuesIn(everyVerb()),
                         [](const auto& verb) { return std::string(verb.param.name); });

class LateLoss : public VerbTest {};

TEST_F(LateLoss, LeavesNoConnectionBehindADisconnect) {
  queueManager_.failNext(Step::disconnect, {.close = Close::beforeProcessing});
  EXPECT_EQ(application_.disconnect(), failed(KXRC_CONNECTION_BROKEN));
  EXPECT_EQ(application_.hconn, KXHCONN_NONE);
  EXPECT_EQ(application_.connect(), done);
}

// Its last word to a partner is about their own connection.
TEST_F(LateLoss, OfOneConnectionIsNothingToThePartnerOfAnother) {
  for (const bool disconnects : {true, false}) {
    SCOPED_TRACE(disconnects);
    // Without sharing, this connection has a socket to itself and headers of the short kind, which
    // the length check at the end relies on.
    standin::QueueManager second({.conversationsPerSocket = 0});
    // Both connections belong to one thread of their own, so its end is also the end of whatever
    // is still connected.
    std::thread([&] {
      Application lost(queueManager_), other(second);
      ASSERT_EQ(lost.connect(KXCNO_HANDLE_SHARE_NO_BLOCK), done);
      ASSERT_EQ(other.connect(), done);
      queueManager_.failNext(Step::commit, {.close = Close::beforeProcessing});
      EXPECT_EQ(lost.commit(), failed(KXRC_CONNECTION_BROKEN));
      EXPECT_EQ(lost.disconnect(), failed(KXRC_CONNECTION_BROKEN));
      if (disconnects) other.disconnect();
    }).join();

    // The thread is gone, but the queue manager may not yet have handled the closing of the
    // socket.
    EXPECT_TRUE(second.waitUntil([](const standin::Counters& now) { return now.sockets == 0; }));
    const standin::Bytes last = second.lastRequest(Step::sessionEnd);
    // The last segment is a bare header with nothing but the close flag, and so carries no trace
    // of the failure on the other connection.
    ASSERT_EQ(last.size(), kx::tshLength);
    EXPECT_EQ(last[kx::tshFlags1], kx::flowClose);
  }
}

// The socket of a channel that the partner has ended is of no use to the next connect.
TEST_F(LateLoss, IsOverWithTheNextConnectOfTheThread) {
  queueManager_.failNext(Step::commit, {.status = standin::Status{.ends = true}});
  EXPECT_EQ(application_.commit(), failed(KXRC_CONNECTION_BROKEN));
  // There is no disconnect before it: the connect itself must let go of the lost connection.
  EXPECT_EQ(application_.connect(), done);
  EXPECT_EQ(application_.put1("Q", "on the new socket"), done);
}

// One of them ends the connection. For the other there is none any more.
TEST_F(LateLoss, LetsOneOfTwoThreadsDisconnect) {
  // Which thread comes first is up to chance, so the race is run many times.
  constexpr int rounds = 100;
  for (int round = 0; round < rounds; ++round) {
    Application first(queueManager_);
    ASSERT_EQ(first.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
    queueManager_.failNext(Step::commit, {.close = Close::beforeProcessing});
    ASSERT_EQ(first.commit(), failed(KXRC_CONNECTION_BROKEN));
    // A copy with the same handle, so that both threads try to end one and the same connection.
    Application second = first;
    std::atomic<bool> isThere = false;
    std::thread other([&] {
      // The main thread spins until it sees this, which brings the two disconnects close together.
      isThere = true;
      second.disconnect();
    });
    while (!isThere) continue;
    first.disconnect();
    other.join();
    // The winner's handle has been reset, which tells the two apart. It hears of the loss, while
    // the other one is told that its handle is not valid.
    const bool isFirst = first.hconn == KXHCONN_NONE;
    EXPECT_EQ((isFirst ? first : second).answer, failed(KXRC_CONNECTION_BROKEN));
    EXPECT_EQ((isFirst ? second : first).answer, failed(KXRC_CONNECTION_HANDLE_INVALID));
  }
}

}  // namespace
