// Consumers of one connection, which share its unit of work and whose callbacks change each other's queues.
#include <array>
#include <atomic>
#include <span>

#include "tests/client/consume/callback_fixture.h"

namespace {

// Each consumer in these tests has a handle of its own, but they share hconn(), so a commit or
// back out in one callback ends the unit of work for the others too. The helper uses fatal
// assertions, which leave the helper alone, so callers wrap it in ASSERT_NO_FATAL_FAILURE.
class BetweenConsumers : public Callbacks {
 protected:
  // Under syncpoint. One of them may have a wait interval. With 0 it is told whenever its queue runs dry,
  // which then seems so after each message.
  void startWithBacklogs(std::span<Listener> consumers, std::size_t messagesEach,
                         std::int32_t waitIntervalOfOne = 0) {
    for (Listener& consumer : consumers) {
      // The place in the span names the queue: the third consumer reads from "Q2". The plain "Q"
      // stays empty and is free for an idle consumer.
      const std::string queue = "Q" + std::to_string(&consumer - consumers.data());
      queueManager_->defineQueue(queue);
      for (std::size_t left = messagesEach; left > 0; --left) supply({"order"}, queue.c_str());
      // The comparison looks at consumers[1], so the span must hold at least two listeners. The
      // one at index 1 gets the given interval, the others wait without limit.
      ASSERT_EQ(consumer.consume(hconn(), open(0, queue.c_str()), KXGMO_SYNCPOINT, 0,
                                 &consumer == &consumers[1] ? waitIntervalOfOne : KX_UNLIMITED),
                done);
    }
    // Started once everybody is registered and has its whole backlog, so that nobody has a head
    // start.
    ASSERT_EQ(control(hconn(), KXOP_START), done);
  }
};

// An order comes with the leave that the idle consumers have given, and behind it a price, which needs none.
// The commit for the price would find an order that nobody has seen.
TEST_F(BetweenConsumers, AMessageUnderSyncpointGoesFirst) {
  // calls is what the consumer of the orders must log, in that order.
  struct Case {
    bool inhibits, suspends;
    Log calls;
  };
  for (const Case& test : {Case{false, false, {"order"}}, Case{true, false, {"order", "2016", "2494"}},
                           Case{false, true, {"order"}}}) {
    begin();
    queueManager_->defineQueue("PRICES");
    const KXHOBJ prices = open(0, "PRICES"), orders = open(0);
    Listener ofPrices, ofOrders, other;
    // Starts at -1, so that the 0 expected at the end can come from nothing but an order that was
    // seen.
    std::int32_t backouts = -1;
    const auto commits = [&](const Call& call) {
      if (call.text == "order") backouts = call.md->BackoutCount;
      EXPECT_EQ(commit(call.hconn), done);
    };
    ofPrices.action = ofOrders.action = commits;
    other.action = [&](const Call& call) {
      // A listener notes a call after its action, so an empty log marks the first call. The later
      // ones, such as that for the gets allowed again, do nothing.
      if (!other.log().empty()) return;
      if (test.inhibits) {
        queueManager_->inhibitGets("Q");
        // The news that gets are inhibited must have arrived before they are allowed again, or the
        // two changes might pass as none.
        awaitDepth(orders, 1);
        queueManager_->inhibitGets("Q", false);
      }
      supply({"order"});
      // Waits for one entry in the plain case. With inhibits it is three, the two events and the
      // order behind them, and yet the order must be delivered first. The price is supplied after
      // that, so it is the last to arrive.
      awaitDepth(orders, static_cast<std::int32_t>(test.calls.size()));
      supply({"price"}, "PRICES");
      awaitDepth(prices, 1);
      if (test.suspends) {
        // Both messages are there when the connection is suspended, and nobody resumes it. They
        // must be delivered all the same.
        EXPECT_EQ(control(call.hconn, KXOP_SUSPEND), done);
      }
    };
    // Has to be registered before the next line, which starts the consumption.
    ASSERT_EQ(ofPrices.consume(hconn(), prices), done);
    ASSERT_NO_FATAL_FAILURE(startWithACallOf(other, ofOrders, orders, KXGMO_SYNCPOINT));
    EXPECT_EQ(ofPrices.await(1), Log{"price"});
    EXPECT_EQ(ofOrders.await(test.calls.size()), test.calls);
    // A count above 0 would mean that the order had been given back once before its consumer saw
    // it.
    EXPECT_EQ(backouts, 0);
    end();
  }
}

// The first consumer leaves its message in the unit of work, which the second one backs out, mostly before
// the first one's next call.
TEST_F(BetweenConsumers, AMessageThatACallbackHasGivenBackIsThere) {
  begin();
  Application inside = *application_;
  std::atomic<int> backOuts = 0;
  // isTaken says that the first consumer's message lies uncommitted in the unit of work, isBack
  // that the second one has just backed it out. The main thread touches neither, while it does
  // read backOuts, which is atomic for that.
  bool isTaken = false, isBack = false;
  first_.action = [&](const Call& call) {
    const bool wasBack = std::exchange(isBack, false);
    if (!call.hasMessage()) {
      // After a back out the next call must bring the message again. News that there is none would
      // come too early.
      EXPECT_FALSE(wasBack) << call.text;
    }
    // A round goes like this: "order" comes and is left uncommitted, "other" backs it out, "order"
    // comes again and is now committed. Without wasBack it would be left open a second time.
    isTaken = call.hasMessage() && !wasBack;
    if (!isTaken) {  // the other message may have come before this one
      EXPECT_EQ(inside.commit(), done);
    }
  };
  second_.action = [&](const Call&) {
    isBack = std::exchange(isTaken, false);
    EXPECT_EQ((isBack ? inside.backOut() : inside.commit()), done);
    if (isBack) ++backOuts;
  };
  // With an interval of 0 the first consumer is also called when its queue is dry. If "other" came
  // too early to end the unit of work, that call commits the order and the round can end.
  ASSERT_EQ(first_.consume(hconn(), open(0), KXGMO_SYNCPOINT, 0, 0), done);
  ASSERT_EQ(second_.consume(hconn(), open(0, "R"), KXGMO_SYNCPOINT), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  // Rounds in which "other" comes first do not count. A failure ends the loop, which might
  // otherwise never reach 60.
  while (backOuts < 60 && !HasFailure()) {
    supply({"order"});
    supply({"other"}, "R");
    EXPECT_TRUE(eventually([&] { return queueManager_->depth("Q") + queueManager_->depth("R") == 0; }));
  }
  // The actions refer to locals of this test, so no callback may run once it returns.
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
}

TEST_F(BetweenConsumers, AMessageThatACallbackHasPutComesBeforeTheNewsThatThereIsNone) {
  for (const std::int32_t readAhead : {0, KXOO_READ_AHEAD}) {
    for (const std::int32_t options : {KXGMO_NO_SYNCPOINT, KXGMO_SYNCPOINT, KXGMO_SYNCPOINT_IF_PERSISTENT}) {
      SCOPED_TRACE(std::to_string(readAhead) + " " + std::to_string(options));
      begin();
      Listener ofFirstStep, ofNextStep;
      Application inside = *application_;
      ofFirstStep.action = [&](const Call&) {
        // Under syncpoint the message appears with the commit, at a moment when the next step may
        // already have been found idle.
        EXPECT_EQ(inside.put1("R", "next step", KXPMO_SYNCPOINT), done);
        EXPECT_EQ(inside.commit(), done);
      };
      ofNextStep.action = [](const Call& call) { EXPECT_EQ(commit(call.hconn), done); };
      ASSERT_EQ(ofFirstStep.consume(hconn(), open(0), KXGMO_SYNCPOINT, 0, 0), done);
      // This queue is empty at the start as well. If an answer from before the commit still
      // counted, the log would begin with "2033" instead of "next step".
      ASSERT_EQ(ofNextStep.consume(hconn(), open(readAhead, "R"), options, 0, 0), done);
      ASSERT_EQ(control(hconn(), KXOP_START), done);
      EXPECT_EQ(ofNextStep.await(2), (Log{"next step", "2033"}));
      EXPECT_EQ(ofFirstStep.log(), Log{"2033"});
      // The listeners live for one pass of the loop, so the connection must end before they do.
      end();
    }
  }
}

// The neighbour's messages use up every leave to send under syncpoint.
TEST_F(BetweenConsumers, ABacklogKeepsNobodyFromHearingThatNoMessageComes) {
  begin();
  const KXHOBJ quiet = open(0);
  Application inside = *application_;
  first_.action = [&](const Call& call) {
    if (call.text == "first") {
      supply({"soon gone"});
      // Goes on when the message is known here but held back for want of a leave. The lock is
      // needed because the queue changes on another thread.
      EXPECT_TRUE(eventually([&] {
        const kx::ProxyQueue* queue = proxyOf(call.hconn, quiet);
        const kx::ShortLock lock(queue->Mutex);
        return isHeldBack(*queue);
      }));
      // A connection of its own takes the message away, so what the quiet consumer was promised
      // never comes. It must still be told that there is nothing.
      Application other(*queueManager_);
      KXHOBJ taken = KXHOBJ_NONE;
      std::string data(100, ' ');
      EXPECT_EQ(other.connect(), done);
      EXPECT_EQ(other.open("Q", forInput, &taken), done);
      EXPECT_EQ(other.get(taken, &data), done);
      EXPECT_EQ(other.disconnect(), done);
    }
    // Each call puts the message for the next one, so this queue never runs dry until the stop.
    EXPECT_EQ(inside.put1("R", "next", KXPMO_SYNCPOINT), done);
    EXPECT_EQ(inside.commit(), done);
  };
  ASSERT_EQ(second_.consume(hconn(), quiet, KXGMO_SYNCPOINT, 0, 20), done);
  ASSERT_EQ(first_.consume(hconn(), open(0, "R"), KXGMO_SYNCPOINT), done);
  supply({"first"}, "R");
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  first_.await(1);
  EXPECT_GE(second_.await(second_.log().size() + 5).size(), 5U);
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
}

TEST_F(BetweenConsumers, OneCheckShowsThatNoMessageComesToAnyOfThem) {
  begin();
  std::array<Listener, 10> consumers;
  for (Listener& consumer : consumers)
    ASSERT_EQ(consumer.consume(hconn(), open(0), KXGMO_SYNCPOINT, 0, 0), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  for (Listener& consumer : consumers) EXPECT_EQ(consumer.await(1), Log{"2033"});
  // Ten handles on one empty queue send ten requests, one each, but share a single check.
  EXPECT_EQ(queueManager_->requests(Step::checkFlow), 1);
  EXPECT_EQ(queueManager_->requests(Step::requestMessages), 10);
  end();
}

// Each message of a busy neighbour ends in a commit, after which the check is out of date.
TEST_F(BetweenConsumers, OneMoreCheckShowsItBesideABacklog) {
  begin();
  std::array<Listener, 10> idle;
  Application inside = *application_;
  first_.action = [&](const Call&) {
    EXPECT_EQ(inside.put1("R", "next", KXPMO_SYNCPOINT), done);
    EXPECT_EQ(inside.commit(), done);
  };
  ASSERT_EQ(first_.consume(hconn(), open(0, "R"), KXGMO_SYNCPOINT), done);
  // With an interval of 50 the idle ones are called again and again, in rounds that should fall
  // together.
  for (Listener& consumer : idle) ASSERT_EQ(consumer.consume(hconn(), open(0), KXGMO_SYNCPOINT, 0, 50), done);
  supply({"first"}, "R");
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  for (const Listener& consumer : idle) EXPECT_GE(consumer.await(5).size(), 5U);
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
  // Read after the stop, when the logs no longer grow.
  const int messages = static_cast<int>(first_.log().size()), rounds = static_cast<int>(idle[0].log().size());
  EXPECT_LE(queueManager_->requests(Step::requestMessages), messages + 20);
  // With 5 rounds this allows 2 * 5 + 10 = 20 checks. One for each of the ten consumers in each
  // round would be 50.
  EXPECT_LE(queueManager_->requests(Step::checkFlow), 2 * rounds + 10);
  end();
}

TEST_F(BetweenConsumers, EachGetsItsShareOfABacklog) {
  constexpr std::size_t messagesEach = 100;
  begin();
  std::array<Listener, 4> consumers;
  for (Listener& consumer : consumers)
    consumer.action = [](const Call& call) { EXPECT_EQ(commit(call.hconn), done); };
  ASSERT_NO_FATAL_FAILURE(startWithBacklogs(consumers, messagesEach));
  // Stops at half of a backlog, 50 calls, while there is still work for the others. Each of them
  // must have had 25 by then.
  consumers[1].await(messagesEach / 2);
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
  for (const Listener& consumer : consumers) EXPECT_GE(consumer.log().size(), messagesEach / 4);
  end();
}

// Most messages come as the queue manager likes. Whenever an idle consumer has waited for long enough, there
// is time to ask for some more.
TEST_F(BetweenConsumers, EachGetsItsShareOverASlowLine) {
  constexpr std::size_t messagesEach = 12;
  begin();
  queueManager_->failNext(Step::messageAhead, {.times = 0, .delay = std::chrono::milliseconds(20)});
  std::array<Listener, 12> consumers;
  // "Q" stays empty, so this is the idle consumer, whose interval of 100 runs out repeatedly while
  // the others are busy.
  ASSERT_EQ(first_.consume(hconn(), open(0), KXGMO_SYNCPOINT, KXCBDO_NONE, 100), done);
  ASSERT_NO_FATAL_FAILURE(startWithBacklogs(consumers, 2 * messagesEach, KX_UNLIMITED));
  consumers[0].await(messagesEach);
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
  // At least 12 * 3 / 4 = 9 calls each by the time the first one has had 12 of its 24 messages.
  for (const Listener& consumer : consumers) EXPECT_GE(consumer.log().size(), messagesEach * 3 / 4);
  end();
}

// Whenever a service is idle it sends three requests, and waits for each reply with a consumer of its own.
TEST_F(BetweenConsumers, NewConsumersGoBehindThoseThatWait) {
  begin();
  queueManager_->failNext(Step::messageAhead, {.times = 0, .delay = std::chrono::milliseconds(20)});
  std::array<Listener, 6> consumers;
  Listener replies;
  replies.action = [&](const Call& call) {
    // Each reply has a consumer for itself, which commits and then closes the handle it was called
    // for.
    KXHOBJ own = call.context->ObjectHandle;
    EXPECT_EQ(commit(call.hconn), done);
    EXPECT_EQ(close(&own, KXCO_NONE), done);
  };
  first_.action = [&](const Call& call) {
    for (int left = 3; left > 0; --left) {
      supply({"reply"}, "R");
      EXPECT_EQ(replies.consume(call.hconn, open(0, "R"), KXGMO_SYNCPOINT), done);
    }
  };
  ASSERT_EQ(first_.consume(hconn(), open(0), KXGMO_SYNCPOINT, KXCBDO_NONE, 50), done);
  ASSERT_NO_FATAL_FAILURE(startWithBacklogs(consumers, 50, KX_UNLIMITED));
  // The consumers of the replies share one log, so 60 entries are the replies of 20 idle calls
  // with three requests each.
  replies.await(60);
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
  for (const Listener& consumer : consumers) EXPECT_GE(consumer.log().size(), 4U);
  end();
}

TEST_F(BetweenConsumers, AStopWaitsForNobodysShare) {
  begin({}, KXCNO_HANDLE_SHARE_BLOCK);
  std::array<Listener, 20> consumers;
  std::atomic<int> calls = 0;
  for (Listener& consumer : consumers) {
    consumer.action = [&](const Call& call) {
      const bool isAwaited = ++calls == 5;
      if (isAwaited) {
        // The fifth call does not return before the stop is waiting, so calls stays at 5 until
        // then and the main thread cannot miss it.
        EXPECT_TRUE(eventually([&] { return recordOf(call.hconn)->Consumption.StartWaiters == 1; }));
      }
      EXPECT_EQ(commit(call.hconn), done);
    };
  }
  ASSERT_NO_FATAL_FAILURE(startWithBacklogs(consumers, 10));
  EXPECT_TRUE(eventually([&] { return calls == 5; }));
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
  // After the fifth call at most two more may slip in, though 20 consumers still have messages.
  EXPECT_LE(calls, 7);
  end();
}

// The neighbour's backlog leaves no leave to the orders, and a verb always waits for the end of the turn.
TEST_F(BetweenConsumers, VerbsThatComeOftenKeepNobodyFromItsMessages) {
  begin({}, KXCNO_HANDLE_SHARE_BLOCK);
  first_.action = [&](const Call&) {
    // Replaces the price just consumed, so the neighbour's backlog of 100 does not shrink.
    supply({"price"}, "R");
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  };
  second_.action = [](const Call& call) { EXPECT_EQ(commit(call.hconn), done); };
  for (int left = 100; left > 0; --left) {
    supply({"order"});
    supply({"price"}, "R");
  }
  ASSERT_EQ(second_.consume(hconn(), open(0), KXGMO_SYNCPOINT, 0, 20), done);
  ASSERT_EQ(first_.consume(hconn(), open(KXOO_READ_AHEAD, "R")), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  {
    // Ends with this block, before the stop below. A resume of a stopped connection would fail.
    const std::jthread thread([&](const std::stop_token& end) {
      while (!end.stop_requested()) EXPECT_EQ(control(hconn(), KXOP_RESUME), done);
    });
    EXPECT_GE(second_.await(10).size(), 10U);
  }
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
  end();
}

}  // namespace
