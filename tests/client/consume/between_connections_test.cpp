// Callbacks of one connection that use another one.
#include <algorithm>
#include <array>
#include <atomic>
#include <barrier>

#include "tests/client/consume/callback_fixture.h"

namespace {

// Returns the message of the call to its queue, so that it is delivered again and the depth of the
// queue stays the same.
void backOut(const Call& call) {
  Answer answer;
  KXBACK(call.hconn, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, done);
}

// Gives each test two applications on one queue manager, both connected with the same sharing. The
// first comes from the base fixture; the second has its own handle, so callbacks on either can
// issue verbs on the other.
class BetweenConnections : public Callbacks {
 protected:
  // The other connection has R open, with a message there that its consumer gets again and again.
  void beginBoth(std::int32_t sharing) {
    begin({}, sharing);
    queueManager_->defineQueue("OUT");
    other_.emplace(*queueManager_);
    ASSERT_EQ(other_->connect(sharing), done);
    ASSERT_EQ(other_->open("R", forInput, &theirs_), done);
  }

  // Optional, because a test may call beginBoth more than once and each time needs a new
  // application for the new queue manager.
  std::optional<Application> other_;
  KXHOBJ theirs_ = KXHOBJ_NONE;
};

TEST_F(BetweenConnections, NeverCommitAMessageThatAConsumerIsAboutToBackOut) {
  constexpr std::size_t messages = 500;
  for (const std::int32_t sharing : {KXCNO_HANDLE_SHARE_BLOCK, KXCNO_HANDLE_SHARE_NO_BLOCK}) {
    ASSERT_NO_FATAL_FAILURE(beginBoth(sharing));
    for (std::size_t i = 0; i < messages; ++i) supply({"one"});
    supply({"again and again"}, "R");
    Listener consumer, meddler;
    std::atomic<int> commits = 0;
    // The consumer is also called without a message, and then there is nothing to back out.
    consumer.action = [](const Call& call) {
      if (call.hasMessage()) backOut(call);
    };
    meddler.action = [&](const Call& call) {
      Application mine = *application_;
      mine.put1("OUT", "of the other connection", KXPMO_SYNCPOINT);
      // Commits on the first connection from a callback of the second. This may succeed only while
      // the consumer has no message in hand, since the commit would otherwise take that message
      // off the queue for good.
      if (mine.commit() == done) ++commits;
      // Ends the meddler's own unit of work, so that its single message comes back and keeps it
      // busy.
      backOut(call);
    };
    ASSERT_EQ(consumer.consume(hconn(), open(0), KXGMO_SYNCPOINT), done);
    ASSERT_EQ(meddler.consume(other_->hconn, theirs_, KXGMO_SYNCPOINT), done);
    ASSERT_EQ(control(other_->hconn, KXOP_START, KXCTLO_THREAD_AFFINITY), done);
    for (int round = 0; round < 300; ++round) {
      for (const std::int32_t operation : {KXOP_START, KXOP_STOP}) {
        Answer answer;
        // The meddler may be using the handle at this moment. A handle that does not block then
        // refuses the operation, so it is repeated until it gets through.
        do answer = control(hconn(), operation, KXCTLO_THREAD_AFFINITY);
        while (answer == failed(KXRC_CALL_IN_PROGRESS));  // with a handle that does not block
        EXPECT_EQ(answer, done);
      }
      // Demands at least one successful commit after each round. Without it the depth check could
      // pass merely because every commit had been refused.
      EXPECT_TRUE(eventually([&, before = commits.load()] { return commits > before; }));
    }
    EXPECT_EQ(other_->disconnect(), done);
    EXPECT_EQ(application_->disconnect(), done);
    // The consumer backs out whatever it gets, so all 500 messages must still be there. A single
    // commit at the wrong moment would leave 499.
    EXPECT_EQ(queueManager_->depth("Q"), messages);
    end();
  }
}

// A thread that puts and commits waits while the last calls of a stop are made, and is refused while
// consumption runs.
TEST_F(BetweenConnections, NeverCommitForAThreadWhatAConsumerIsAboutToBackOut) {
  constexpr std::size_t messages = 500;
  begin({}, KXCNO_HANDLE_SHARE_BLOCK);
  queueManager_->defineQueue("OUT");
  for (std::size_t i = 0; i < messages; ++i) supply({"one"});
  Listener consumer;
  std::atomic<int> attempts = 0, commits = 0;
  // Waits for two attempts of the thread to end, because the first may have begun before this call
  // while the second must lie wholly within it. The limit of 300 yields keeps the callback from
  // waiting forever when the thread has to wait for it.
  consumer.action = [&](const Call& call) {
    if (!call.hasMessage()) return;
    // The thread gets the time for a whole unit of work, unless it has to wait for this call.
    for (int i = 0, before = attempts; i < 300 && attempts < before + 2; ++i) std::this_thread::yield();
    backOut(call);
  };
  ASSERT_EQ(consumer.consume(hconn(), open(0), KXGMO_SYNCPOINT), done);
  {
    // The thread works on a copy of the application, which names the same connection. Leaving the
    // block requests its stop and joins it, so it is gone before the disconnect below.
    const std::jthread thread([&, mine = *application_](const std::stop_token& end) mutable {
      while (!end.stop_requested()) {
        mine.put1("OUT", "of the thread", KXPMO_SYNCPOINT);
        // A commit refused because consumption runs is expected and not counted, yet it still
        // counts as an attempt, which the consumer watches.
        if (mine.commit() == done) ++commits;
        ++attempts;
      }
    });
    for (int round = 0; round < 300; ++round) {
      for (const std::int32_t operation : {KXOP_START, KXOP_STOP})
        EXPECT_EQ(control(hconn(), operation), done);
      EXPECT_TRUE(eventually([&, before = commits.load()] { return commits > before; }));
    }
  }
  EXPECT_EQ(application_->disconnect(), done);
  EXPECT_EQ(queueManager_->depth("Q"), messages);
  end();
}

// A stop that cannot wait for the other dispatcher makes the last calls inside the callback.
TEST_F(BetweenConnections, NeverCommitTheMessageOfTheCallbackInsideWhichTheyRun) {
  ASSERT_NO_FATAL_FAILURE(beginBoth(KXCNO_HANDLE_SHARE_BLOCK));
  Listener consumer, stopped;
  Answer ofCommit;
  // Tries to commit on the connection whose callback has issued the stop, and keeps the answer for
  // the check at the end.
  stopped.action = [&](const Call&) { ofCommit = commit(hconn()); };
  consumer.action = [&](const Call& call) {
    // The log is still empty during the first call, so only that one stops the other connection.
    // The repeated delivery just backs out again.
    if (consumer.log().empty()) {
      EXPECT_EQ(control(other_->hconn, KXOP_STOP), done);
    }
    backOut(call);
  };
  supply({"one"});
  ASSERT_EQ(stopped.consume(other_->hconn, theirs_, KXGMO_SYNCPOINT, KXCBDO_STOP_CALL), done);
  ASSERT_EQ(control(other_->hconn, KXOP_START), done);
  ASSERT_EQ(consumer.consume(hconn(), open(0), KXGMO_SYNCPOINT), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  // The same message comes a second time, which shows that the first delivery was really backed
  // out and not committed by the stop call.
  EXPECT_EQ(consumer.await(2).back(), "one");
  EXPECT_EQ(stopped.log(), Log{"stop"});
  EXPECT_EQ(ofCommit, failed(KXRC_CONSUMPTION_STARTED));
  EXPECT_EQ(application_->disconnect(), done);
  EXPECT_EQ(other_->disconnect(), done);
}

// Each stop makes the last calls of the next connection inside the callback, the second one's for a message.
TEST_F(BetweenConnections, NeverCommitTheMessageOfACallbackThatHasLedToTheirs) {
  ASSERT_NO_FATAL_FAILURE(beginBoth(KXCNO_HANDLE_SHARE_BLOCK));
  Application third(*queueManager_);
  KXHOBJ ofThird = KXHOBJ_NONE;
  ASSERT_EQ(third.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  // Nothing is supplied to OUT, so this consumer gets no message and is called for the stop alone.
  ASSERT_EQ(third.open("OUT", forInput, &ofThird), done);
  Listener consumer, hasMessage, last;
  Answer ofCommit;
  // Runs innermost: the consumer's callback stops the second connection, whose callback for a
  // message stops the third, whose stop call lands here. It then tries to commit on the second
  // connection, where that message is still in hand.
  last.action = [&](const Call&) {
    Application theirs = *other_;
    theirs.put1("OUT", "of the third connection", KXPMO_SYNCPOINT);
    ofCommit = theirs.commit();
  };
  hasMessage.action = [&](const Call& call) {
    EXPECT_EQ(control(third.hconn, KXOP_STOP), done);
    backOut(call);
  };
  consumer.action = [&](const Call&) {
    supply({"one"}, "R");
    // The message has to be with the client, but not yet delivered, before the stop. Otherwise the
    // stop would have no message to make its last call for, and the chain would end there.
    EXPECT_TRUE(eventually([&] { return recordOf(other_->hconn)->Consumption.UnseenMessages == 1; }));
    EXPECT_EQ(control(other_->hconn, KXOP_STOP), done);
  };
  ASSERT_EQ(last.consume(third.hconn, ofThird, KXGMO_SYNCPOINT, KXCBDO_STOP_CALL), done);
  ASSERT_EQ(hasMessage.consume(other_->hconn, theirs_, KXGMO_SYNCPOINT), done);
  ASSERT_EQ(consumer.consume(hconn(), open(0)), done);
  // The first connection starts last, so the two that its callback stops are already running.
  for (const KXHCONN each : {third.hconn, other_->hconn, hconn()}) ASSERT_EQ(control(each, KXOP_START), done);
  supply({"first"});
  EXPECT_EQ(consumer.await(1), Log{"first"});
  EXPECT_EQ(last.log(), Log{"stop"});
  EXPECT_EQ(ofCommit, failed(KXRC_CONSUMPTION_STARTED));
  for (Application* each : {&third, &*other_, &*application_}) EXPECT_EQ(each->disconnect(), done);
  // The message backed out by the second connection is on its queue again, and the put that could
  // not be committed has left nothing on OUT.
  EXPECT_EQ(queueManager_->depth("R"), 1U);
  EXPECT_EQ(queueManager_->depth("OUT"), 0U);
}

// Neither consumes, so no callback has a message in hand.
TEST_F(BetweenConnections, UseTheConnectionAgainWhoseRegisterCallHasLedToTheirs) {
  ASSERT_NO_FATAL_FAILURE(beginBoth(KXCNO_HANDLE_SHARE_BLOCK));
  Listener consumer, registeredInside;
  Answer ofOpen;
  // Opens a queue on the first connection while that connection is still inside its own register
  // call, two callbacks further out.
  registeredInside.action = [&, mine = *application_](const Call&) mutable {
    KXHOBJ output = KXHOBJ_NONE;
    ofOpen = mine.open("OUT", KXOO_OUTPUT, &output);
  };
  consumer.action = [&](const Call&) {
    EXPECT_EQ(registeredInside.consume(other_->hconn, theirs_, KXGMO_SYNCPOINT, KXCBDO_REGISTER_CALL), done);
  };
  // Registering makes the call before it returns, so nothing has to be started or awaited, and
  // both logs are complete here.
  ASSERT_EQ(consumer.consume(hconn(), open(0), KXGMO_SYNCPOINT, KXCBDO_REGISTER_CALL), done);
  EXPECT_EQ(registeredInside.log(), Log{"register"});
  EXPECT_EQ(ofOpen, done);
  for (Application* each : {&*other_, &*application_}) EXPECT_EQ(each->disconnect(), done);
}

// Both have the same dispatcher. Each message is on its way for a while, and somebody is always due for 2033.
TEST_F(BetweenConnections, HaveTheirTurnBesideABacklog) {
  constexpr std::size_t prices = 30;
  ASSERT_NO_FATAL_FAILURE(beginBoth(KXCNO_HANDLE_SHARE_BLOCK));
  queueManager_->failNext(Step::messageAhead, {.times = 0, .delay = std::chrono::milliseconds(20)});
  // Twenty queues with 30 orders each make a backlog of 600 messages on the first connection,
  // against 30 prices on the second.
  std::array<Listener, 20> busy;
  Listener idle, consumer;
  for (Listener& each : busy) {
    // The position in the array gives the name, from Q0 to Q19.
    const std::string queue = "Q" + std::to_string(&each - busy.data());
    queueManager_->defineQueue(queue);
    for (std::size_t i = 0; i < prices; ++i) supply({"order"}, queue.c_str());
    ASSERT_EQ(each.consume(hconn(), open(0, queue.c_str()), KXGMO_SYNCPOINT), done);
  }
  for (std::size_t i = 0; i < prices; ++i) supply({"price"}, "R");
  // Nothing is supplied to this queue, and the wait interval of 1 runs out again and again, so
  // this consumer keeps claiming turns too.
  ASSERT_EQ(idle.consume(hconn(), open(0), KXGMO_SYNCPOINT, KXCBDO_NONE, 1), done);
  ASSERT_EQ(consumer.consume(other_->hconn, theirs_), done);
  for (const KXHCONN each : {hconn(), other_->hconn}) ASSERT_EQ(control(each, KXOP_START), done);
  consumer.await(prices);
  // Stops the first connection before counting, so that the logs no longer grow while they are
  // added up.
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
  std::size_t orders = 0;
  for (const Listener& each : busy) orders += each.log().size();
  // When the prices are through, at most 30 * 20 / 2 = 300 orders may have been delivered. A
  // dispatcher that first worked off the backlog would have delivered nearly 600.
  EXPECT_LE(orders, prices * busy.size() / 2);
  for (Application* each : {&*other_, &*application_}) EXPECT_EQ(each->disconnect(), done);
}

// Each thread has its own connection and waits for the end of its handler's call, which wants the other one.
TEST_F(BetweenConnections, WaitForEachOtherForAWhileOnly) {
  const ShortPatience patience;
  ASSERT_NO_FATAL_FAILURE(beginBoth(KXCNO_HANDLE_SHARE_BLOCK));
  Application* const applications[] = {&*application_, &*other_};
  Listener handlers[2];
  std::atomic<int> called = 0, refusals = 0;
  // Looks both records up now, while the connections are whole, and keeps the pointers for the
  // handlers. The condition holds once a thread waits on each of the two connections.
  const auto areBothAwaited = [records = std::array{recordOf(hconn()), recordOf(other_->hconn)}] {
    return std::ranges::all_of(records,
                               [](const auto* record) { return record->Consumption.StartWaiters == 1; });
  };
  std::barrier bothMeet(2);
  for (int i = 0; i < 2; ++i) {
    // Handler 0 uses connection 1 and handler 1 uses connection 0. Each has a copy of the other
    // application, so they share no state but the counters and the barrier.
    handlers[i].action = [&, other = *applications[1 - i]](const Call&) mutable {
      ++called;
      EXPECT_TRUE(eventually(areBothAwaited));
      // Neither goes on before both have seen the waiting threads. Each put then needs a
      // connection that is kept until the other handler returns, which is a circle that only
      // giving up can break.
      bothMeet.arrive_and_wait();
      if (other.put1("OUT", "of the handler") == failed(KXRC_CALL_IN_PROGRESS)) ++refusals;
    };
    ASSERT_EQ(handlers[i].handleEvents(applications[i]->hconn), done);
    ASSERT_EQ(control(applications[i]->hconn, KXOP_START, KXCTLO_THREAD_AFFINITY), done);
    ASSERT_EQ(control(applications[i]->hconn, KXOP_SUSPEND), done);  // which leaves it its dispatcher
  }
  queueManager_->breakConnections();
  // Both handlers must be running before the disconnects start, since these are to wait for the
  // end of a call in progress.
  EXPECT_TRUE(eventually([&] { return called == 2; }));
  {
    // The end of the block joins both threads, so the disconnects have returned before the
    // refusals are read.
    std::vector<std::jthread> threads;
    for (Application* each : applications)
      threads.emplace_back([each] { EXPECT_EQ(each->disconnect(), failed(KXRC_CONNECTION_BROKEN)); });
  }
  // One refusal is enough to break the circle: that handler returns, its connection becomes free,
  // and the other put may then succeed.
  EXPECT_GE(refusals, 1);
}

// Builds the same circle without a dispatcher. Each thread registers a handler and is called
// inside that verb, which holds its connection, while the handler asks for the connection that the
// other thread holds.
TEST_F(BetweenConnections, WaitForAWhileOnlyWhereTheyRunInsideAVerb) {
  const ShortPatience patience;
  ASSERT_NO_FATAL_FAILURE(beginBoth(KXCNO_HANDLE_SHARE_BLOCK));
  Application* const applications[] = {&*application_, &*other_};
  Listener handlers[2];
  std::atomic<int> refusals = 0;
  std::barrier bothMeet(2);
  // Declared after the handlers, the counter and the barrier, so that on any way out the threads
  // are joined before what they refer to is destroyed.
  std::vector<std::jthread> threads;
  for (int i = 0; i < 2; ++i) {
    handlers[i].action = [&, other = *applications[1 - i]](const Call&) mutable {
      bothMeet.arrive_and_wait();
      if (other.put1("OUT", "of the register call") == failed(KXRC_CALL_IN_PROGRESS)) ++refusals;
    };
    threads.emplace_back(
        [&, i] { EXPECT_EQ(handlers[i].handleEvents(applications[i]->hconn, KXCBDO_REGISTER_CALL), done); });
  }
  // Joins both threads, so the count below is final.
  threads.clear();
  EXPECT_GE(refusals, 1);
  EXPECT_EQ(other_->disconnect(), done);
}

// ---- A connection that is lost for good ----

TEST_F(Callbacks, LeaveALostConnectionToThoseWhoAskForTheCause) {
  // Pairs what verbs report after the loss with what the status tells as its cause. They agree
  // where reconnection is disabled; where it was tried, verbs say only that it failed, and the
  // status names the other queue manager.
  const struct {
    std::int32_t options, reason, cause;
  } cases[] = {{KXCNO_RECONNECT_DISABLED, KXRC_CONNECTION_BROKEN, KXRC_CONNECTION_BROKEN},
               {KXCNO_RECONNECT_Q_MGR, KXRC_RECONNECT_FAILED, KXRC_RECONNECT_OTHER_QUEUE_MANAGER}};
  for (const auto& test : cases) {
    begin({}, KXCNO_HANDLE_SHARE_BLOCK | test.options);
    Listener consumer;
    ASSERT_EQ(consumer.consume(hconn(), open()), done);
    ASSERT_EQ(control(hconn(), KXOP_START), done);
    queueManager_->stop();
    // The new queue manager has a different name, which a connection that may only return to its
    // own one cannot accept.
    queueManager_->start("ANOTHER");
    EXPECT_EQ(consumer.await(1), Log{"2009"});
    // Asks twice, since neither reading the cause nor a failed verb may use it up or change the
    // later answers.
    for (int i = 0; i < 2; ++i) {
      KXSTS status = KXSTS_DEFAULT;
      Answer answer;
      KXSTAT(hconn(), KXSTAT_RECONNECTION, &status, &answer.compCode, &answer.reason);
      EXPECT_EQ(answer, done);
      EXPECT_EQ(status.Reason, test.cause);
      EXPECT_EQ(application_->commit(), failed(test.reason));
      EXPECT_EQ(control(hconn(), KXOP_STOP), failed(test.reason));
    }
    end();
  }
}

TEST_F(Callbacks, LeaveTheConnectionToOthersAsSoonAsTheHandlerHearsThatItsReconnectionHasFailed) {
  begin({}, KXCNO_HANDLE_SHARE_BLOCK | KXCNO_RECONNECT_Q_MGR);
  std::optional<std::jthread> thread;
  // Starts as done, so that the check at the end fails if the commit never stores its answer.
  Answer ofCommit = done;
  std::atomic<bool> hasAnswer = false;
  Listener consumer, handler;
  handler.action = [&](const Call& call) {
    // The handler hears of other events on the way to this one; only the final failure starts the
    // thread.
    if (call.context->Reason != KXRC_RECONNECT_FAILED) return;
    thread.emplace([&] {
      ofCommit = application_->commit();
      hasAnswer = true;
    });
    // Waits inside the handler until the commit has been answered or has got hold of the
    // connection. Either shows that the thread need not wait for the handler to return.
    EXPECT_TRUE(eventually([&] { return hasAnswer || recordOf(hconn())->Owner != nullptr; }));
  };
  ASSERT_EQ(handler.handleEvents(hconn()), done);
  ASSERT_EQ(consumer.consume(hconn(), open()), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  queueManager_->stop();
  queueManager_->start("ANOTHER");
  EXPECT_EQ(consumer.await(1), Log{"2009"});
  // Destroys the thread, which joins it, so its answer can be read without a race.
  thread.reset();
  EXPECT_EQ(ofCommit, failed(KXRC_RECONNECT_FAILED));
  end();
}

}  // namespace
