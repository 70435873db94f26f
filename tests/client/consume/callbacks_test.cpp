// Messages and events that are handed to callbacks.
#include <dlfcn.h>
#include <unistd.h>

#include <atomic>
#include <deque>
#include <fstream>
#include <map>
#include <mutex>
#include <random>
#include <set>
#include <vector>

#include "lib/client/consume/dispatcher.h"
#include "lib/client/consume/invocation.h"
#include "lib/client/readahead/queue_list.h"
#include "lib/client/readahead/read_ahead.h"
#include "platform/channel/thread_work_area.h"
#include "platform/utilities/message_protection_hooks.h"
#include "platform/utilities/property_block.h"
#include "tests/client/consume/callback_fixture.h"

namespace {

// Linux puts the state behind the name in brackets, as in "42 (tests) S 1". A thread that has
// ended leaves the text empty, which counts as not asleep.
bool isAsleep(pid_t thread) {
  std::ifstream stat("/proc/self/task/" + std::to_string(thread) + "/stat");
  std::string text;
  std::getline(stat, text);
  return text.find(") S ") != text.npos;
}

TEST_F(Callbacks, ComeInTheOrderOfAConsumersLife) {
  for (const std::int32_t readAhead : {0, KXOO_READ_AHEAD}) {
    begin();
    Listener consumer;
    KXHOBJ hobj = open(readAhead);
    supply({"one", "two"});
    ASSERT_EQ(consumer.consume(hconn(), hobj, KXGMO_NO_SYNCPOINT, allCalls), done);
    ASSERT_EQ(control(hconn(), KXOP_START), done);
    // Four calls: register, start and the two messages.
    consumer.await(4);
    // While consumption runs the connection belongs to the callbacks. A suspension gives it back
    // to the application, as the next put shows.
    EXPECT_EQ(application_->put(hobj, "refused"), failed(KXRC_CONSUMPTION_STARTED));
    EXPECT_EQ(control(hconn(), KXOP_SUSPEND), done);
    EXPECT_EQ(application_->put(hobj, "three"), done);
    // The message stays with the queue manager, since nobody is to be called during the
    // suspension.
    EXPECT_EQ(queueManager_->messages("Q").size(), 1U);
    EXPECT_EQ(control(hconn(), KXOP_RESUME), done);
    consumer.await(5);
    EXPECT_EQ(control(hconn(), KXOP_STOP), done);

    supply({"for a get"});
    // After a stop the same handle serves an ordinary get, and that message never shows in the
    // log.
    EXPECT_EQ(next(hobj, KXGMO_NO_SYNCPOINT | KXGMO_WAIT), "for a get");
    EXPECT_EQ(control(hconn(), KXOP_START), done);
    supply({"four"});
    consumer.await(8);
    EXPECT_EQ(application_->disconnect(), done);
    // The suspension and the resume leave no entry. The disconnect adds the last two, with no stop
    // or deregister by the application.
    EXPECT_EQ(consumer.log(), (Log{"register", "start", "one", "two", "three", "stop", "start", "four",
                                   "stop", "deregister"}));
  }
}

TEST_F(Callbacks, RefuseWhatDoesNotFit) {
  begin();
  const KXHOBJ hobj = open();
  // Each entry spoils one field of a descriptor that is otherwise good, so the reason can come
  // from that field alone.
  const std::pair<void (*)(KXCBD&), std::int32_t> descriptors[] = {
      {[](KXCBD& cbd) { cbd.Version = 2; }, KXRC_CALLBACK_DESCRIPTOR_INVALID},
      {[](KXCBD& cbd) { cbd.CallbackType = 3; }, KXRC_CALLBACK_TYPE_INVALID},
      {[](KXCBD& cbd) { cbd.Options = KXCBDO_EVENT_CALL; }, KXRC_CALLBACK_OPTIONS_INVALID},
      {[](KXCBD& cbd) { cbd.MaxMsgLength = -2; }, KXRC_MAX_MSG_LENGTH_INVALID},
      {[](KXCBD& cbd) { cbd.CallbackFunction = nullptr; }, KXRC_CALLBACK_FUNCTION_MISSING},
      {[](KXCBD& cbd) { cbd.CallbackName[0] = 'x'; }, KXRC_CALLBACK_LIBRARY_NOT_FOUND},
  };
  for (const auto& [spoil, reason] : descriptors) {
    KXCBD cbd = first_.descriptor();
    spoil(cbd);
    EXPECT_EQ(change(hconn(), KXOP_REGISTER, hobj, &cbd), failed(reason));
  }
  EXPECT_EQ(change(hconn(), KXOP_START, hobj), failed(KXRC_OPERATION_INVALID));
  EXPECT_EQ(change(hconn(), KXOP_SUSPEND, hobj), failed(KXRC_NO_CALLBACK_REGISTERED));
  // With handle 0 this means the event handler. That there is none to remove is a mere warning.
  EXPECT_EQ(change(hconn(), KXOP_DEREGISTER, 0), warned(KXRC_NO_CALLBACK_REGISTERED));
  EXPECT_EQ(first_.consume(hconn(), hobj + 1), failed(KXRC_OBJECT_HANDLE_INVALID));
  EXPECT_EQ(control(hconn(), KXOP_START_WAIT), failed(KXRC_NO_ACTIVE_CONSUMER));
  EXPECT_EQ(control(hconn(), KXOP_RESUME), failed(KXRC_CONSUMPTION_WRONG_STATE));
  EXPECT_EQ(control(hconn(), KXOP_START, 0x2), failed(KXRC_OPTIONS_INVALID));
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
  // Whatever was asked so far was answered on this side, even the stop of a consumption that never
  // started.
  EXPECT_EQ(queueManager_->requests(Step::connectionState), 0);

  // A registration that fails takes the one before it along.
  EXPECT_EQ(first_.consume(hconn(), hobj, KXGMO_NO_SYNCPOINT, allCalls), done);
  EXPECT_EQ(first_.consume(hconn(), hobj, KXGMO_SYNCPOINT), failed(KXRC_OPTIONS_INVALID));
  EXPECT_EQ(first_.log(), (Log{"register", "deregister"}));
  // A start needs no consumer, unlike the start that waits, which failed above for lack of one.
  EXPECT_EQ(control(hconn(), KXOP_START), done);
  EXPECT_EQ(control(hconn(), KXOP_START), failed(KXRC_CONSUMPTION_STARTED));

  begin({.level = 8});
  EXPECT_EQ(control(hconn(), KXOP_START), failed(KXRC_NOT_SUPPORTED));
  begin({.conversationsPerSocket = 0});
  EXPECT_EQ(first_.handleEvents(hconn()), failed(KXRC_NOT_ALLOWED_HERE));
}

// Each call backs its message out once before it commits it. Had the next message come meanwhile, it would
// be delivered twice or never.
TEST_F(Callbacks, HaveAUnitOfWorkForEachMessageWhileOthersInterfere) {
  // Makes 20 * 3 * 25 = 1500 messages, each delivered twice.
  constexpr int connections = 20, consumersEach = 3, messagesEach = 25;
  prepare();
  struct Client {
    Application application;
    Listener consumers[consumersEach];
  };
  // A deque leaves its elements where they are as it grows. The listeners are registered by
  // address and hold a mutex, so they could not move.
  std::deque<Client> clients;
  std::mutex mutex;
  std::map<std::string, int> seen, committed;
  const auto takeTwice = [&](const Call& call) {
    ASSERT_TRUE(call.hasMessage()) << call.text;
    std::unique_lock hold(mutex);
    // The first delivery of "Q3.1.7" backs out, the second commits. A third would raise its count
    // to 3 and fail the check at the end.
    const bool commits = ++seen[call.text] > 1;
    // Not held during the verb, so that the callbacks of other connections can go on meanwhile.
    hold.unlock();
    Answer answer;
    (commits ? KXCMIT : KXBACK)(call.hconn, &answer.compCode, &answer.reason);
    EXPECT_EQ(answer, done);
    hold.lock();
    if (commits) ++committed[call.text];
  };

  for (int c = 0; c < connections; ++c) {
    Client& client = clients.emplace_back(Application(*queueManager_));
    ASSERT_EQ(client.application.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
    for (int q = 0; q < consumersEach; ++q) {
      const std::string name = "Q" + std::to_string(c) + "." + std::to_string(q);
      queueManager_->defineQueue(name);
      for (int m = 0; m < messagesEach; ++m) {
        standin::Message message{name + "." + std::to_string(m)};
        // The first consumer of each connection takes messages under syncpoint only if they are
        // persistent, and a back out must be able to return these.
        message.descriptor.persistence = KXPER_PERSISTENT;
        queueManager_->put(name, message);
      }
      KXHOBJ hobj = KXHOBJ_NONE;
      // Mixes both ways of delivery on one connection: the first handle reads ahead, the other two
      // do not.
      ASSERT_EQ(client.application.open(name, forInput | (q == 0 ? KXOO_READ_AHEAD : 0), &hobj), done);
      client.consumers[q].action = takeTwice;
      ASSERT_EQ(client.consumers[q].consume(client.application.hconn, hobj,
                                            q == 0 ? KXGMO_SYNCPOINT_IF_PERSISTENT : KXGMO_SYNCPOINT),
                done);
    }
  }
  for (Client& client : clients) ASSERT_EQ(control(client.application.hconn, KXOP_START), done);

  const auto isAllCommitted = [&] {
    const std::lock_guard hold(mutex);
    return committed.size() == connections * consumersEach * messagesEach;
  };
  {
    std::vector<std::jthread> others;
    for (int first = 0; first < 4; ++first) {
      others.emplace_back([&, first](const std::stop_token& stop) {
        std::minstd_rand random(first + 1);
        while (!stop.stop_requested()) {
          // Each thread has five connections to itself, such as 2, 6, 10, 14 and 18 for the third
          // one. So no stop of one thread can fall between the suspend and resume of another.
          const KXHCONN hconn = clients[random() % (connections / 4) * 4 + first].application.hconn;
          const bool stops = random() % 2 == 0;
          EXPECT_EQ(control(hconn, stops ? KXOP_STOP : KXOP_SUSPEND), done);
          // Each pass undoes what it did, so the consumption is running again when the thread sees
          // the request to stop.
          EXPECT_EQ(control(hconn, stops ? KXOP_START : KXOP_RESUME), done);
          std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
      });
    }
    EXPECT_TRUE(eventually(isAllCommitted)) << committed.size();
  }
  // The temporary thread is joined at once. The disconnects come one after another, each from a
  // thread other than the one that connected.
  for (Client& client : clients) std::jthread([&] { EXPECT_EQ(client.application.disconnect(), done); });

  for (const auto& [message, times] : seen) EXPECT_EQ(times, 2) << message;
  std::set<std::thread::id> threads;
  for (const Client& client : clients)
    for (const Listener& consumer : client.consumers) threads.merge(consumer.threads());
  // The main thread issued the starts. It is left out, so that the count is of other threads that
  // ran callbacks.
  threads.erase(std::this_thread::get_id());
  EXPECT_GE(threads.size(), 7U);
}

// A disconnect commits, so a message that had come and was not delivered would be gone.
TEST_F(Callbacks, LoseAndDoubleNothingWhenAnotherThreadDisconnects) {
  constexpr std::size_t messages = 600;
  prepare();
  // The number is the text, so a lost message and a doubled one can be told apart in the log.
  for (std::size_t i = 0; i < messages; ++i) queueManager_->put("Q", {std::to_string(i)});
  first_.action = [](const Call& call) { EXPECT_EQ(commit(call.hconn), done); };
  {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread) {
      threads.emplace_back([&] {
        // The failure check is needed because a fatal assertion leaves just the lambda of its own
        // thread. The others would wait for messages that nobody fetches.
        while (first_.log().size() < messages && !HasFailure()) {
          Application application(*queueManager_);
          ASSERT_EQ(application.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
          for (int consumer = 0; consumer < 2; ++consumer) {
            KXHOBJ hobj = KXHOBJ_NONE;
            ASSERT_EQ(application.open("Q", forInput, &hobj), done);
            // All connections of the four threads share this listener, whose log is thus the count
            // of all deliveries.
            ASSERT_EQ(first_.consume(application.hconn, hobj, KXGMO_SYNCPOINT), done);
          }
          // Ten more than there are now, but never more than can come: at 595 it asks for 600.
          const std::size_t enough = std::min(first_.log().size() + 10, messages);
          ASSERT_EQ(control(application.hconn, KXOP_START), done);
          EXPECT_GE(first_.await(enough).size(), enough);
          // Called while callbacks may still be running, and from a thread that has neither
          // connected nor started this connection.
          std::jthread([&] { EXPECT_EQ(application.disconnect(), done); });
        }
      });
    }
  }
  const Log log = first_.log();
  EXPECT_EQ(log.size(), messages);
  // The right number of entries could hide one lost and one doubled message. With as many
  // different ones, neither is possible.
  EXPECT_EQ(std::set(log.begin(), log.end()).size(), messages);
  EXPECT_TRUE(queueManager_->messages("Q").empty());
}

// Five connections with one listener have two dispatchers between them, while the sixth asks for a
// thread of its own and must not meet the others there.
TEST_F(Callbacks, ShareAsManyDispatchersAsTheSettingsAllow) {
  directory_.write("client.ini",
                   "CHANNELS:\n  ACConnsPerThread=1\n  ACMaxThreads=2\n  ACThreadSleepTimeout=60000\n");
  prepare();
  std::deque<Application> applications;
  for (int i = 0; i < 6; ++i) {
    Application& application = applications.emplace_back(*queueManager_);
    const std::string name = "Q" + std::to_string(i);
    queueManager_->defineQueue(name);
    supply({"one"}, name.c_str());
    KXHOBJ hobj = KXHOBJ_NONE;
    ASSERT_EQ(application.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
    ASSERT_EQ(application.open(name, forInput, &hobj), done);
    const bool wantsOwn = i == 5;
    ASSERT_EQ((wantsOwn ? second_ : first_)
                  .consume(application.hconn, hobj, 0, wantsOwn ? KXCBDO_START_CALL | KXCBDO_STOP_CALL : 0),
              done);
    ASSERT_EQ(control(application.hconn, KXOP_START, wantsOwn ? KXCTLO_THREAD_AFFINITY : 0), done);
  }
  first_.await(5);
  second_.await(2);
  // Also brings the "stop" that the log of the second listener must end with, so it comes before
  // the checks.
  for (Application& application : applications) EXPECT_EQ(application.disconnect(), done);
  EXPECT_EQ(first_.threads().size(), 2U);
  EXPECT_EQ(second_.log(), (Log{"start", "one", "stop"}));
  ASSERT_EQ(second_.threads().size(), 1U);
  EXPECT_FALSE(first_.threads().contains(*second_.threads().begin()));
}

TEST_F(Callbacks, GoOnAfterTheirDispatcherHasEnded) {
  directory_.write("client.ini", "CHANNELS:\n  ACThreadSleepTimeout=1\n  ACThreadIdleTimeout=1\n");
  begin();
  ASSERT_EQ(first_.consume(hconn(), open()), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  for (std::size_t i = 1; i <= 200; ++i) {
    supply({"one"});
    ASSERT_EQ(first_.await(i).size(), i);
    // The pause grows from 15 microseconds to 200 * 15 = 3000, so messages meet a dispatcher that
    // is busy, asleep, ending or gone.
    std::this_thread::sleep_for(std::chrono::microseconds(i * 15));  // to meet it at every step of its end
  }
}

TEST_F(Callbacks, MayIssueEveryVerb) {
  begin();
  queueManager_->defineQueue("OUT");
  KXHOBJ own = open(0), other = open(KXOO_READ_AHEAD, "R");
  Application inside = *application_;
  // The text of a call chooses the verbs to try. Calls with a message end in a commit, even when
  // their own handle has been closed just before.
  first_.action = [&](const Call& call) {
    if (call.text == "put") {
      // Goes out with the commit of the message that asked for it, and is found on "OUT" at the
      // end.
      EXPECT_EQ(inside.put1("OUT", "reply", KXPMO_SYNCPOINT), done);
      // A copy makes the call, so the application that the other branches use is left as it is.
      EXPECT_EQ(Application(inside).disconnect(), failed(KXRC_NOT_ALLOWED_HERE));
      EXPECT_EQ(control(call.hconn, KXOP_START_WAIT), failed(KXRC_NOT_ALLOWED_HERE));
    }
    if (call.text == "register it") {
      EXPECT_EQ(second_.consume(call.hconn, other, KXGMO_NO_SYNCPOINT, allCalls), done);
    }
    if (call.text == "close") {
      EXPECT_EQ(inside.close(&other), done);
      EXPECT_EQ(inside.close(&own), done);
      // Three entries: register, start and the message. Both closes have returned, but the
      // deregister call of the other consumer waits until this callback is over.
      EXPECT_EQ(second_.log().size(), 3U);
    }
    if (call.hasMessage()) {
      EXPECT_EQ(inside.commit(), done);
    }
    if (call.text == "deregister") {
      EXPECT_EQ(control(call.hconn, KXOP_STOP), done);
    }
  };
  ASSERT_EQ(first_.consume(hconn(), own, KXGMO_SYNCPOINT, allCalls), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  // Supplied before its consumer exists, which the callback for "register it" creates.
  supply({"for the second"}, "R");
  supply({"put", "register it"});
  second_.await(3);
  // The first one closes its own handle, so the message behind it finds no consumer and is left
  // for the get below.
  supply({"close", "stays"});
  EXPECT_EQ(first_.await(6), (Log{"register", "start", "put", "register it", "close", "deregister"}));
  EXPECT_EQ(second_.await(4), (Log{"register", "start", "for the second", "deregister"}));
  EXPECT_EQ(next(open(0, "OUT")), "reply");
  EXPECT_EQ(next(open(0)), "stays");
}

TEST_F(Callbacks, MayDisconnectAnotherConnectionOfTheirDispatcher) {
  begin();
  Application other(*queueManager_);
  KXHOBJ hobj = KXHOBJ_NONE;
  ASSERT_EQ(other.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  ASSERT_EQ(other.open("R", forInput, &hobj), done);
  ASSERT_EQ(second_.consume(other.hconn, hobj, 0, allCalls), done);
  ASSERT_EQ(control(other.hconn, KXOP_START), done);
  first_.action = [&](const Call& call) {
    // The other connection's stop and deregister calls are made before this returns. That is why
    // its log can be compared below without waiting.
    EXPECT_EQ(other.disconnect(), done);
    EXPECT_EQ(commit(call.hconn), done);
  };
  ASSERT_EQ(first_.consume(hconn(), open(0), KXGMO_SYNCPOINT), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  supply({"one"});
  first_.await(1);
  EXPECT_EQ(second_.log(), (Log{"register", "start", "stop", "deregister"}));
}

TEST_F(Callbacks, RunOnTheThreadThatStartsAndWaits) {
  // Without blocking, a verb from another thread is refused at once while a callback runs. If it
  // waited, the join inside the callback would never end.
  begin({}, KXCNO_HANDLE_SHARE_NO_BLOCK);
  const KXHOBJ hobj = open(0);
  first_.action = [&](const Call& call) {
    if (!call.hasMessage()) return;
    std::jthread([&] { EXPECT_EQ(control(call.hconn, KXOP_STOP), failed(KXRC_CALL_IN_PROGRESS)); });
    EXPECT_EQ(commit(call.hconn), done);
    if (call.text == "leave") {
      EXPECT_EQ(change(call.hconn, KXOP_DEREGISTER, hobj), done);
    } else if (call.text != "one") {
      EXPECT_EQ(control(call.hconn, call.text == "pause" ? KXOP_SUSPEND : KXOP_STOP), done);
    }
  };
  supply({"one", "pause", "end", "leave"});
  ASSERT_EQ(first_.consume(hconn(), hobj, KXGMO_SYNCPOINT, allCalls), done);
  EXPECT_EQ(control(hconn(), KXOP_START_WAIT), warned(KXRC_CONSUMPTION_SUSPENDED));
  // Here the resume does the work of a start that waits: it delivers "end" on this thread and
  // returns when that callback has stopped the consumption.
  EXPECT_EQ(control(hconn(), KXOP_RESUME), done);
  // The new start call is followed by "leave", whose callback removes the last consumer. With
  // nobody left to call, the wait ends in a failure.
  EXPECT_EQ(control(hconn(), KXOP_START_WAIT), failed(KXRC_NO_ACTIVE_CONSUMER));
  EXPECT_EQ(first_.log(),
            (Log{"register", "start", "one", "pause", "end", "stop", "start", "leave", "deregister"}));
  EXPECT_EQ(first_.threads(), std::set{std::this_thread::get_id()});
}

TEST_F(Callbacks, MayLeaveTheNextMessageToAnotherArea) {
  begin();
  supply({"one"});
  supply({"two"});
  // The context keeps the new area for the next call, so "two" goes to the second listener. This
  // call is still noted by the first.
  first_.action = [&](const Call& call) { call.context->CallbackArea = &second_; };
  ASSERT_EQ(first_.consume(hconn(), open()), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  EXPECT_EQ(second_.await(1), Log{"two"});
  EXPECT_EQ(first_.log(), Log{"one"});
}

TEST_F(Callbacks, HearThatNoMessageComes) {
  begin();
  first_.action = [](const Call& call) { EXPECT_EQ(commit(call.hconn), done); };
  supply({"one", "two"});
  ASSERT_EQ(first_.consume(hconn(), open(0), KXGMO_SYNCPOINT, 0, 20), done);
  // With an interval of 0 the second one is told once each time its queue runs dry. The first one,
  // with 20, hears it again after each interval.
  ASSERT_EQ(second_.consume(hconn(), open(KXOO_READ_AHEAD, "R"), KXGMO_NO_SYNCPOINT, 0, 0), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  EXPECT_TRUE(eventually([&] { return std::ranges::count(first_.log(), "2033") >= 3; }));
  supply({"three"});
  supply({"once"}, "R");
  EXPECT_TRUE(eventually([&] { return std::ranges::count(first_.log(), "three") == 1; }));
  second_.await(3);
  // Three more calls of the first one give the second the time to show a call too many.
  first_.await(first_.log().size() + 3);
  EXPECT_EQ(second_.log(), (Log{"2033", "once", "2033"}));
  EXPECT_GE(queueManager_->requests(Step::checkFlow), 3);
}

// A batch job stops then, and what is left would wait for the next one.
TEST_F(Callbacks, HearThatNoMessageComesOnlyBehindTheLastOne) {
  for (const std::int32_t readAhead : {0, KXOO_READ_AHEAD}) {
    for (const std::int32_t options : {KXGMO_NO_SYNCPOINT, KXGMO_SYNCPOINT, KXGMO_SYNCPOINT_IF_PERSISTENT}) {
      for (const std::size_t ofOther : {0, 20}) {
        SCOPED_TRACE(std::to_string(readAhead) + " " + std::to_string(options) + " " +
                     std::to_string(ofOther));
        begin();
        Listener consumer, other;
        // Puts the messages and returns the log that their consumer must end up with. For 0
        // messages that is "2033" alone.
        const auto expected = [&](std::size_t messages, const char* queue) {
          Log log;
          for (std::size_t i = 0; i < messages; ++i) {
            standin::Message message{log.emplace_back(std::to_string(i))};
            // Numbers 0, 3, 6 and so on are persistent, so KXGMO_SYNCPOINT_IF_PERSISTENT has
            // messages of both kinds in one backlog.
            message.descriptor.persistence = i % 3 == 0 ? KXPER_PERSISTENT : KXPER_NOT_PERSISTENT;
            queueManager_->put(queue, message);
          }
          log.push_back("2033");
          return log;
        };
        const Log all = expected(50, "Q"), allOfOther = expected(ofOther, "R");
        consumer.action = other.action = [](const Call& call) { EXPECT_EQ(commit(call.hconn), done); };
        ASSERT_EQ(consumer.consume(hconn(), open(readAhead), options, 0, 0), done);
        ASSERT_EQ(other.consume(hconn(), open(readAhead, "R"), options, 0, 0), done);
        ASSERT_EQ(control(hconn(), KXOP_START), done);
        EXPECT_EQ(consumer.await(all.size()), all);
        EXPECT_EQ(other.await(allOfOther.size()), allOfOther);
        EXPECT_EQ(control(hconn(), KXOP_STOP), done);
        // Looked at again after the stop, for a call that came after the expected ones.
        EXPECT_EQ(consumer.log().size() + other.log().size(), all.size() + allOfOther.size());
        end();
      }
    }
  }
}

// The queue manager has told them that one waits, until the callback of another consumer has returned.
TEST_F(Callbacks, HearThatNoMessageComesWhenAnotherApplicationTakesTheirs) {
  begin();
  const KXHOBJ hobj = open(0, "R");
  first_.action = [&](const Call& call) {
    if (!call.hasMessage()) return;
    // Happens inside the callback of the first consumer, so the second one cannot be called before
    // the message is gone again.
    supply({"soon gone"}, "R");
    // The status shows that the queue manager has announced the message without sending it. The
    // queue lock is needed to read it.
    EXPECT_TRUE(eventually([&] {
      const kx::ProxyQueue* queue = proxyOf(call.hconn, hobj);
      const kx::ShortLock lock(queue->Mutex);
      return hasStatus(*queue, kx::queueTransactionPaused);
    }));
    Application other(*queueManager_);
    KXHOBJ taken = KXHOBJ_NONE;
    std::string data(100, ' ');
    EXPECT_EQ(other.connect(), done);
    EXPECT_EQ(other.open("R", forInput, &taken), done);
    EXPECT_EQ(other.get(taken, &data), done);
    EXPECT_EQ(other.disconnect(), done);
    EXPECT_EQ(commit(call.hconn), done);
  };
  ASSERT_EQ(second_.consume(hconn(), hobj, KXGMO_SYNCPOINT, 0, 0), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  second_.await(1);
  // By now the second consumer has had its first "2033". The first one joins after that, so the
  // next "2033" belongs to the message that vanished.
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
  const KXHOBJ ofFirst = open(0);
  ASSERT_EQ(first_.consume(hconn(), ofFirst, KXGMO_SYNCPOINT), done);
  supply({"one"});
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  EXPECT_EQ(second_.await(2), (Log{"2033", "2033"}));

  // Nor do they wait for it once nobody takes messages under syncpoint any more.
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
  EXPECT_EQ(change(hconn(), KXOP_DEREGISTER, ofFirst), done);
  ASSERT_EQ(second_.consume(hconn(), hobj, KXGMO_NO_SYNCPOINT, 0, 0), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  EXPECT_EQ(second_.await(3), (Log{"2033", "2033", "2033"}));
}

// This is how one consumer is taken out.
TEST_F(Callbacks, LoseNoMessageWhenTheirHandleIsClosedDuringASuspension) {
  constexpr std::size_t rounds = 400, messagesEach = 20;
  begin();
  for (std::size_t round = 0; round < rounds; ++round) {
    for (std::size_t i = 0; i < messagesEach; ++i) supply({"one"});
    KXHOBJ hobj = open(0);
    ASSERT_EQ(first_.consume(hconn(), hobj), done);
    // The listener keeps its log over the rounds, so each round waits for one call more than there
    // were.
    const std::size_t before = first_.log().size();
    ASSERT_EQ(control(hconn(), KXOP_START), done);
    first_.await(before + 1);
    ASSERT_EQ(control(hconn(), KXOP_SUSPEND), done);
    // The suspension comes at any point of the backlog. Messages outside syncpoint that had been
    // sent but not delivered would be lost with the handle.
    ASSERT_EQ(application_->close(&hobj), done);
    ASSERT_EQ(control(hconn(), KXOP_STOP), done);
  }
  // Of the 400 * 20 = 8000 messages each must be either in the log or still on the queue.
  EXPECT_EQ(first_.log().size() + queueManager_->messages("Q").size(), rounds * messagesEach);
}

TEST_F(Callbacks, DrainAQuiescedHandle) {
  begin();
  KXHOBJ hobj = open();
  supply({"one", "two", "three"});
  std::vector<std::int32_t> flags;
  first_.action = [&](const Call& call) {
    flags.push_back(call.context->Flags);
    if (call.text == "one") {
      // Two messages are still waiting, so the handle stays open and its consumer gets them. The
      // second close, after the last one, succeeds.
      EXPECT_EQ(close(&hobj, KXCO_QUIESCE), warned(KXRC_MESSAGES_STILL_QUEUED));
    }
  };
  ASSERT_EQ(first_.consume(hconn(), hobj), done);
  EXPECT_EQ(control(hconn(), KXOP_START_WAIT), warned(KXRC_CONSUMPTION_SUSPENDED));
  EXPECT_EQ(first_.log(), (Log{"one", "two", "three", "2518"}));
  // The flag comes with "three", behind which there is nothing, and again with the closing event.
  EXPECT_EQ(flags, (std::vector<std::int32_t>{0, 0, KXCBC_READ_AHEAD_EMPTY, KXCBC_READ_AHEAD_EMPTY}));
  EXPECT_EQ(close(&hobj, KXCO_QUIESCE), done);
}

TEST_F(Callbacks, AreSuspendedByAMessageThatIsTooLongUntilTheyMakeRoom) {
  begin();
  const KXHOBJ hobj = open(0);
  KXCBD cbd = first_.descriptor();
  KXGMO gmo = getOptions(KXGMO_NO_SYNCPOINT);
  // The message has ten bytes, so the first call sees "0123" and leaves the message on the queue.
  cbd.MaxMsgLength = 4;
  first_.action = [&](const Call& call) {
    if (call.context->Reason != KXRC_TRUNCATED_NOT_ACCEPTED) return;
    EXPECT_EQ(call.context->CallType, KXCBCT_MESSAGE_NOT_REMOVED);
    EXPECT_EQ(call.context->State, KXCS_SUSPENDED_UNTIL_ACTION);
    cbd.MaxMsgLength = call.context->DataLength;
    // One verb changes the limit and lifts the suspension. The new limit is the full length from
    // the context, so the second call gets all ten bytes.
    EXPECT_EQ(change(call.hconn, KXOP_REGISTER | KXOP_RESUME, hobj, &cbd, &gmo), done);
  };
  supply({"0123456789"});
  ASSERT_EQ(change(hconn(), KXOP_REGISTER, hobj, &cbd, &gmo), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  EXPECT_EQ(first_.await(2), (Log{"0123", "0123456789"}));

  queueManager_->inhibitGets("Q");
  // The news of the inhibition must be out before gets are allowed again. "later" is put while
  // they are still inhibited.
  first_.await(3);
  supply({"later"});
  queueManager_->inhibitGets("Q", false);
  EXPECT_TRUE(eventually([&] { return first_.log().back() == "later"; }));
  Log log = first_.log();
  log.erase(std::unique(log.begin(), log.end()), log.end());  // a request that crosses the news is told again
  EXPECT_EQ(log, (Log{"0123", "0123456789", "2016", "2494", "later"}));
}

TEST_F(Callbacks, LeaveNoMessageToACommitThatNobodyHasSeen) {
  const standin::Result refusal{KXCC_FAILED, KXRC_RESOURCE_UNAVAILABLE};
  // All four pairings of closing the handle first or leaving that to the disconnect, with a queue
  // manager that backs out or refuses to.
  for (const auto& [closes, refuses] :
       {std::pair{true, false}, {false, false}, {true, true}, {false, true}}) {
    begin();
    if (refuses) queueManager_->failNext(Step::backOut, {.times = 0, .result = refusal});
    KXHOBJ hobj = open(0);
    Listener consumer;
    Listener other;
    // Within this callback the message arrives under syncpoint and its consumer is suspended. It
    // is then part of the unit of work, though nobody has seen it.
    other.action = [&](const Call& call) {
      if (call.text != "2016") return;
      supply({"unseen"});
      awaitDepth(hobj, 1);
      EXPECT_EQ(change(call.hconn, KXOP_SUSPEND, hobj), done);
    };
    ASSERT_NO_FATAL_FAILURE(startWithACallOf(other, consumer, hobj, KXGMO_SYNCPOINT));
    other.await(1);
    EXPECT_EQ(control(hconn(), KXOP_STOP), done);
    if (closes) {
      EXPECT_EQ(application_->close(&hobj), done);
    }
    // A disconnect would commit the message away. If the back out is refused, the unit of work has
    // to end with the connection, and the application is told so.
    EXPECT_EQ(application_->disconnect(), refuses ? warned(KXRC_UNIT_OF_WORK_BACKED_OUT) : done);
    // The queue manager gives the message back when the connection is gone, so the sockets must be
    // closed before it is counted.
    EXPECT_TRUE(queueManager_->waitUntil([](const standin::Counters& now) { return now.sockets == 0; }));
    EXPECT_EQ(queueManager_->messages("Q").size(), 1U);
  }
}

// The message comes while the callback of another consumer runs, which then ends the unit of work.
TEST_F(Callbacks, GetAMessageOnceThatWaitedUnseenAtTheEndOfItsUnitOfWork) {
  struct Case {
    bool suspends, puts, commits;
    std::int32_t reason;
  };
  // In the last case the application has work of its own in the unit of work. That cannot be
  // committed without the unseen message, so the commit reports a back out. With no such work
  // there is nothing to report.
  for (const Case& test : {Case{true, false, false, KXRC_NONE}, Case{false, false, false, KXRC_NONE},
                           Case{true, false, true, KXRC_NONE}, Case{false, false, true, KXRC_NONE},
                           Case{true, true, true, KXRC_UNIT_OF_WORK_BACKED_OUT}}) {
    begin();
    const KXHOBJ hobj = open(0), output = open(KXOO_OUTPUT, "R");
    Listener consumer, other;
    consumer.action = [&](const Call& call) {  // the first back out must bring the message again
      // The log is still empty during the first call. That one backs out and the later ones
      // commit, which gives "unseen" twice and then "next".
      Answer answer;
      (consumer.log().empty() ? KXBACK : KXCMIT)(call.hconn, &answer.compCode, &answer.reason);
      EXPECT_EQ(answer, done);
    };
    other.action = [&](const Call& call) {
      if (!other.log().empty()) return;
      supply({"unseen"});
      awaitDepth(hobj, 1);
      if (test.suspends) change(call.hconn, KXOP_SUSPEND, hobj);
      if (test.puts) application_->put(output, "work", KXPMO_SYNCPOINT);
      Answer answer;
      (test.commits ? KXCMIT : KXBACK)(call.hconn, &answer.compCode, &answer.reason);
      EXPECT_EQ(answer.reason, test.reason);
      // Whether the callback has committed or backed out, the unseen message must be with the
      // queue manager again.
      EXPECT_EQ(queueManager_->messages("Q").size(), 1U);
      supply({"next"});
      if (test.suspends) change(call.hconn, KXOP_RESUME, hobj);
    };
    ASSERT_NO_FATAL_FAILURE(startWithACallOf(other, consumer, hobj, KXGMO_SYNCPOINT));
    EXPECT_EQ(consumer.await(3), (Log{"unseen", "unseen", "next"}));
    end();
  }
}

// The request that the message answers was made with the options before.
TEST_F(Callbacks, GetAMessageOnceThatComesWhileTheyChangeTheirSyncpointOption) {
  for (const auto& options :
       {std::pair{KXGMO_NO_SYNCPOINT, KXGMO_SYNCPOINT}, std::pair{KXGMO_SYNCPOINT, KXGMO_NO_SYNCPOINT}}) {
    begin();
    const KXHOBJ hobj = open(0);
    Listener consumer, other;
    consumer.action = [&](const Call& call) {
      // "one" is outside syncpoint in both cases. In the first it was asked for that way. In the
      // second it came under syncpoint, went back with the back out below and was asked for anew
      // with the second options.
      EXPECT_EQ(call.getOptions & ~KXGMO_WAIT, call.text == "one" ? KXGMO_NO_SYNCPOINT : options.second);
    };
    other.action = [&](const Call& call) {
      if (!other.log().empty()) return;
      EXPECT_EQ(consumer.consume(call.hconn, hobj, options.second), done);
      supply({"one"});
      awaitDepth(hobj, 1);
      // Ends the unit of work while "one" waits undelivered. A message that came outside syncpoint
      // is untouched by this and must not be dropped.
      EXPECT_EQ(application_->backOut(), done);
      supply({"two"});
    };
    ASSERT_NO_FATAL_FAILURE(startWithACallOf(other, consumer, hobj, options.first));
    EXPECT_TRUE(eventually([&] { return std::ranges::count(consumer.log(), "two") != 0; }));
    EXPECT_EQ(consumer.log(), (Log{"one", "two"}));
    end();
  }
}

TEST_F(Callbacks, HearHowTheirMessageWasAskedForHoweverManyGetsCameSince) {
  begin({.level = 12});  // whose gets and consumers share what has come
  const KXHOBJ hobj = open(0);
  Listener consumer, other;
  consumer.action = [](const Call& call) { EXPECT_EQ(call.getOptions & ~KXGMO_WAIT, KXGMO_NO_SYNCPOINT); };
  other.action = [&](const Call& call) {
    if (!other.log().empty()) return;
    supply({"one"});
    awaitDepth(hobj, 1);
    // Each get looks for an identifier that no message has, so "one" stays where it is. Yet each
    // is a request under syncpoint, made after the one that the message answers.
    for (std::uint16_t number = 1; number <= 256; ++number) {
      KXMD md = KXMD_DEFAULT;
      std::memcpy(md.MsgId, &number, sizeof number);
      KXGMO gmo = getOptions(KXGMO_SYNCPOINT);
      std::int32_t length = 0;
      Answer answer;
      KXGET(call.hconn, hobj, &md, &gmo, 0, nullptr, &length, &answer.compCode, &answer.reason);
      ASSERT_EQ(answer, failed(KXRC_NO_MSG_AVAILABLE));
    }
  };
  ASSERT_NO_FATAL_FAILURE(startWithACallOf(other, consumer, hobj, KXGMO_NO_SYNCPOINT));
  EXPECT_EQ(consumer.await(1), Log{"one"});
  end();
}

// It has left the queue manager, and no back out could give it back.
TEST_F(Callbacks, LeaveAMessageThatTheyHaveNotTakenToGetsOutsideSyncpoint) {
  begin();
  const KXHOBJ hobj = open(0);
  Listener consumer, other;
  other.action = [&](const Call& call) {
    if (!other.log().empty()) return;
    supply({"one"});
    awaitDepth(hobj, 1);
    // "one" has arrived here outside syncpoint, and now its consumer is gone before the delivery.
    EXPECT_EQ(change(call.hconn, KXOP_DEREGISTER, hobj), done);
  };
  ASSERT_NO_FATAL_FAILURE(startWithACallOf(other, consumer, hobj, KXGMO_NO_SYNCPOINT));
  other.await(1);
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
  supply({"two", "three"});
  // The get under syncpoint passes over "one" and takes the next message from the queue manager.
  // The following get finds "one" first.
  EXPECT_EQ(next(hobj, KXGMO_SYNCPOINT), "two");
  EXPECT_EQ(next(hobj), "one");
  EXPECT_EQ(next(hobj), "three");
  EXPECT_EQ(consumer.log(), Log{});
  end();
}

TEST_F(Callbacks, AreLoadedByNameAndStayLoadedWhileTheyRun) {
  begin();
  constexpr const char* library = KX_BUILD_DIRECTORY "/sample_callback.so";
  const KXHOBJ hobj = open();
  std::vector<std::int32_t> calls;
  std::function<void(KXCBC*)> behind;
  // A name has the form library(entry). The area is the address of the function object, through
  // which the loaded entry reaches this test.
  const auto registerNamed = [&](const std::string& name) {
    KXCBD cbd = KXCBD_DEFAULT;
    cbd.Options = KXCBDO_DEREGISTER_CALL;
    cbd.CallbackArea = &behind;
    name.copy(cbd.CallbackName, sizeof cbd.CallbackName);
    return change(hconn(), KXOP_REGISTER, hobj, &cbd);
  };
  behind = [&](KXCBC* context) {
    calls.push_back(context->CallType);
    // The second call is the deregister call, which must not register anything again.
    if (calls.size() > 1) return;
    EXPECT_EQ(registerNamed(std::string(library) + "(passOn)"), done);
    // The name is registered anew from within its own callback, and then this failure removes the
    // registration. So the wait below ends, and there is one deregister call.
    EXPECT_EQ(registerNamed("nowhere(passOn)"), failed(KXRC_CALLBACK_LIBRARY_NOT_FOUND));
  };
  EXPECT_EQ(registerNamed(std::string(library) + "(missing)"), failed(KXRC_CALLBACK_ENTRY_NOT_FOUND));
  EXPECT_EQ(registerNamed(directory_.write("text.so", "no library") + "(x)"),
            failed(KXRC_CALLBACK_LIBRARY_NOT_LOADED));
  ASSERT_EQ(registerNamed(std::string(library) + "(passOn)"), done);
  supply({"one"});
  EXPECT_EQ(control(hconn(), KXOP_START_WAIT), failed(KXRC_NO_ACTIVE_CONSUMER));
  EXPECT_EQ(calls, (std::vector<std::int32_t>{KXCBCT_MESSAGE_REMOVED, KXCBCT_DEREGISTER}));
  // With RTLD_NOLOAD the call finds a library only if it is still loaded. Null shows that it left
  // with its last registration.
  EXPECT_EQ(dlopen(library, RTLD_NOLOAD | RTLD_NOW), nullptr);
}

TEST_F(Callbacks, GetConvertedMessagesInABufferThatGrows) {
  directory_.write("client.ini", "CHANNELS:\n  ClientConvert=yes\n");
  begin();
  standin::Message message{std::string(100, '\xE4')};
  message.descriptor.ccsid = 819;
  // Marks the data as text, for conversion goes by the format.
  std::memcpy(message.descriptor.format, KXFMT_STRING, sizeof message.descriptor.format);
  queueManager_->put("Q", message);
  KXCBD cbd = first_.descriptor();
  KXGMO gmo = getOptions(KXGMO_NO_SYNCPOINT | KXGMO_CONVERT);
  KXMD md = KXMD_DEFAULT;
  md.CodedCharSetId = KXCCSID_UTF8;
  ASSERT_EQ(change(hconn(), KXOP_REGISTER, open(), &cbd, &gmo, &md), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  std::string expected;
  // One byte in character set 819 becomes two in UTF-8, so the 100 bytes of the message need a
  // buffer of 200.
  for (int i = 0; i < 100; ++i) expected += "\xC3\xA4";
  EXPECT_EQ(first_.await(1), Log{expected});
}

std::atomic<int> exitsAfterCallbacks = 0;

void beforeCallback(KXAXP* parameters, KXAXC*, KXHCONN* hconn, KXMD** md, KXGMO**, void** buffer, KXCBC**,
                    std::int32_t*, std::int32_t*) {
  // A verb is allowed here as well, before the callback itself runs.
  EXPECT_EQ(commit(*hconn), done);
  // The descriptor is looked at first, since the calls without a message may have no data to look
  // into.
  if (*md != nullptr && *static_cast<char*>(*buffer) == '-') parameters->Response = KXAXR_SUPPRESS_CALL;
}

void afterCallback(KXAXP*, KXAXC*, KXHCONN*, KXMD**, KXGMO**, void**, KXCBC**, std::int32_t*, std::int32_t*) {
  ++exitsAfterCallbacks;
}

void conversion(KXAXP* parameters, KXAXC*, KXHCONN*, KXHOBJ*, KXMD**, KXGMO**, std::int32_t*, void** buffer,
                std::int32_t**, std::int32_t*, std::int32_t*) {
  auto* text = static_cast<char*>(*buffer);
  // Other texts are left to the usual conversion. For "two" the exit does the work itself and
  // suppresses that one.
  if (*text != 't') return;
  *text = 'T';
  parameters->Response = KXAXR_SUPPRESS_CALL;
}

void callbackExit(KXAXP* parameters, KXAXC*, std::int32_t* compCode, std::int32_t* reason) {
  // Called at the start of a connection and at its end. The entry points are registered at the
  // start.
  if (parameters->Phase == KXAXPH_END) return;
  KXXEP(parameters->ConfigHandle, KXAXPH_BEFORE, KXAXV_CALLBACK,
        reinterpret_cast<KXEntryPoint>(beforeCallback), compCode, reason);
  KXXEP(parameters->ConfigHandle, KXAXPH_AFTER, KXAXV_CALLBACK, reinterpret_cast<KXEntryPoint>(afterCallback),
        compCode, reason);
  KXXEP(parameters->ConfigHandle, KXAXPH_BEFORE, KXAXV_GET_DATA_CONVERSION,
        reinterpret_cast<KXEntryPoint>(conversion), compCode, reason);
}

TEST_F(Callbacks, PassThroughApiExitsAndMessageProtection) {
  char address[20];
  // The exit lies in a library of its own, which gets the address of the function in this process
  // as hexadecimal text.
  std::snprintf(address, sizeof address, "%llx", reinterpret_cast<unsigned long long>(callbackExit));
  directory_.write("client.ini",
                   std::string("ApiExitLocal:\n  Name=Test\n  Sequence=1\n  Function=delegatingExit\n") +
                       "  Module=" KX_BUILD_DIRECTORY "/delegating_exit.so\n  Data=" + address + "\n");
  kx::messageProtectionHooks.skxxCallbackBefore = [](KXAXP*, KXAXC*, KXHCONN*, KXMD**, KXGMO**, void** buffer,
                                                     KXCBC** context) {
    auto* text = static_cast<char*>(*buffer);
    if (*text == 'o') *text = 'O';
    // Turns the call for the message into one for an event, and the message itself is not shown to
    // the consumer.
    if (*text != '?') return;
    (*context)->CallType = KXCBCT_EVENT;
    (*context)->CompCode = KXCC_FAILED;
    (*context)->Reason = KXRC_NO_MSG_AVAILABLE;
  };
  begin();
  recordOf(hconn())->bInterceptor = recordOf(hconn())->ProtectionPolicy = 1;
  supply({"one", "-spared", "?unreadable", "two"});
  ASSERT_EQ(first_.consume(hconn(), open()), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  // The capital O is the work of the protection hook, the capital T that of the conversion exit.
  // The other two messages do not reach the consumer.
  EXPECT_EQ(first_.await(2), (Log{"One", "Two"}));
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
  // Of the four messages, three get as far as the exit behind the callback.
  EXPECT_EQ(exitsAfterCallbacks, 3);
  EXPECT_EQ(application_->commit(), done);
}

TEST_F(Callbacks, LetAStopGoBeforeTheirNextTurn) {
  begin({}, KXCNO_HANDLE_SHARE_BLOCK);
  for (int i = 0; i < 100; ++i) supply({"one"});
  const KXHOBJ hobj = open();
  std::atomic<bool> isCalled = false;
  first_.action = [&](const Call&) {
    if (isCalled.exchange(true)) return;
    // One of the 100 messages is in this call, the other 99 are here. So the turn cannot end for
    // want of messages, but only because of its length or the stop.
    awaitDepth(hobj, 99);
    EXPECT_TRUE(eventually([&] { return recordOf(hconn())->Consumption.StartWaiters == 1; }));
  };
  ASSERT_EQ(first_.consume(hconn(), hobj), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  ASSERT_TRUE(eventually([&] { return isCalled.load(); }));
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
  EXPECT_EQ(first_.log().size(), 5U + 1);  // the turn, and one that goes with the stop
}

TEST_F(Callbacks, KeepASecondStopWaitingForTheFirst) {
  begin({}, KXCNO_HANDLE_SHARE_BLOCK);
  const auto& consumption = recordOf(hconn())->Consumption;
  // Lives outside the callback, for joining there would never end: the second stop waits for the
  // first, and that one for this callback.
  std::jthread other;
  first_.action = [&](const Call& call) {
    if (call.text != "stop") return;
    // The first stop is the verb that is away, as it makes this call.
    EXPECT_EQ(consumption.VerbsAway, 1);
    std::atomic<pid_t> thread = 0;
    other = std::jthread([&] {
      thread = gettid();
      EXPECT_EQ(control(hconn(), KXOP_STOP), done);
    });
    // The number is 0 until the thread runs. Once asleep, it is taken to be waiting in its stop.
    EXPECT_TRUE(eventually([&] { return thread != 0 && isAsleep(thread); }));
  };
  ASSERT_EQ(first_.consume(hconn(), open(), KXGMO_NO_SYNCPOINT, KXCBDO_STOP_CALL), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  EXPECT_EQ(control(hconn(), KXOP_STOP), done);
  other.join();
  // The second stop finds the consumption stopped and makes no call of its own.
  EXPECT_EQ(first_.log(), Log{"stop"});
}

TEST(AsynchronousConsumption, IsHeldUpByOneThreadAtATime) {
  bool mine = false, theirs = false;
  EXPECT_EQ(kx::rpqLockAsync(&mine), 0);
  // The flag belongs to the holder and remembers that it has the lock, so one unlock is enough
  // after two locks.
  EXPECT_EQ(kx::rpqLockAsync(&mine), 0);  // counts once
  std::atomic<int> state = 0;
  std::jthread other([&] {
    state = 1;
    EXPECT_EQ(kx::rpqLockAsync(&theirs), 0);
    state = 2;
    EXPECT_EQ(kx::rpqUnlockAsync(&theirs), 0);
  });
  EXPECT_TRUE(eventually([&] { return state != 0; }));
  EXPECT_EQ(state, 1);
  EXPECT_EQ(kx::rpqUnlockAsync(&mine), 0);
  // Nothing is held any more under this flag, and a further unlock does not disturb the other
  // thread.
  EXPECT_EQ(kx::rpqUnlockAsync(&mine), 0);
  other.join();
  EXPECT_EQ(state, 2);
}

TEST_F(Callbacks, HearOnceThatTheirConnectionHasBroken) {
  for (const std::int32_t operation : {KXOP_START, KXOP_START_WAIT}) {
    begin();
    Listener streaming, transactional, handler;
    streaming.action = [&](const Call& call) {
      if (call.text != "one") return;
      queueManager_->breakConnections();
      // The break shows up in a verb of the callback. Even so each of the three listeners must get
      // the event once.
      EXPECT_EQ(commit(call.hconn), failed(KXRC_CONNECTION_BROKEN));
    };
    supply({"one"});
    ASSERT_EQ(handler.handleEvents(hconn(), KXCBDO_DEREGISTER_CALL), done);
    ASSERT_EQ(streaming.consume(hconn(), open()), done);
    ASSERT_EQ(transactional.consume(hconn(), open(0, "R"), KXGMO_SYNCPOINT, KXCBDO_STOP_CALL), done);
    // A plain start has returned before the break, the one that waits returns because of it.
    EXPECT_EQ(control(hconn(), operation), operation == KXOP_START ? done : failed(KXRC_CONNECTION_BROKEN));
    streaming.await(2);
    transactional.await(1);
    handler.await(1);
    // Brings the handler its deregister call, which the log below must end with.
    application_->disconnect();
    EXPECT_EQ(streaming.log(), (Log{"one", "2009"}));
    EXPECT_EQ(transactional.log(), (Log{"2009", "stop"}));
    EXPECT_EQ(handler.log(), (Log{"2009", "deregister"}));
  }
}

TEST_F(Callbacks, OfOneConnectionGoOnWhenAnotherOneBreaks) {
  begin();
  ASSERT_EQ(first_.consume(hconn(), open(0)), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  std::jthread([&] {  // whose end takes its running consumer down
    standin::QueueManager failing;
    failing.defineQueue("Q");
    // The connection closes when the first request for messages arrives, which is after the start.
    failing.failNext(Step::requestMessages, {.close = standin::Close::beforeProcessing});
    Application other(failing);
    KXHOBJ hobj = KXHOBJ_NONE;
    ASSERT_EQ(other.connect(), done);
    ASSERT_EQ(other.open("Q", forInput, &hobj), done);
    ASSERT_EQ(second_.consume(other.hconn, hobj, 0, KXCBDO_DEREGISTER_CALL), done);
    ASSERT_EQ(control(other.hconn, KXOP_START), done);
    second_.await(1);
  });
  supply({"one"});
  // Sent after the other connection has broken and its thread has ended, so it shows that the
  // first one is still served.
  EXPECT_EQ(first_.await(1), Log{"one"});
  EXPECT_EQ(second_.log(), (Log{"2009", "deregister"}));
}

TEST_F(Callbacks, AndTheApplicationTakeTurnsWithTheConnection) {
  begin();
  const KXHOBJ hobj = open(0);
  Application inside = *application_;
  std::atomic<bool> isCalled = false;
  handler_.action = [&](const Call&) {
    isCalled = true;
    for (int i = 0; i < 200; ++i) {
      const Answer answer = inside.put(hobj, "of the handler");
      // The handler runs beside the application and may find the connection busy. The
      // application's own puts in the loop below must succeed each time.
      EXPECT_TRUE(answer == done || answer == failed(KXRC_CALL_IN_PROGRESS)) << answer;
    }
  };
  ASSERT_EQ(handler_.handleEvents(hconn()), done);
  // The reason that the refused put returns is also what makes the connection call the event
  // handler.
  queueManager_->failNext(Step::put, {.result = {{KXCC_FAILED, KXRC_QUEUE_MANAGER_QUIESCING}}});
  EXPECT_EQ(application_->put(hobj, "refused"), failed(KXRC_QUEUE_MANAGER_QUIESCING));
  ASSERT_TRUE(eventually([&] { return isCalled.load(); }));
  while (handler_.log().empty()) ASSERT_EQ(application_->put(hobj, "of the application"), done);
  EXPECT_EQ(handler_.log(), Log{"2161"});
}

TEST_F(Callbacks, EndWithTheThreadOrTheProcessOfTheirConnection) {
  prepare();
  const auto startConsuming = [&] {
    Application application(*queueManager_);
    KXHOBJ hobj = KXHOBJ_NONE;
    ASSERT_EQ(application.connect(), done);
    ASSERT_EQ(application.open("Q", forInput, &hobj), done);
    ASSERT_EQ(application.put(hobj, "again and again"), done);
    first_.action = [](const Call& call) {
      std::int32_t compCode, reason;
      // Backing out brings the same message again, so the callbacks go on without end and are sure
      // to be running when the thread or process ends.
      KXBACK(call.hconn, &compCode, &reason);
    };
    ASSERT_EQ(first_.consume(application.hconn, hobj, KXGMO_SYNCPOINT, KXCBDO_DEREGISTER_CALL), done);
    ASSERT_EQ(control(application.hconn, KXOP_START), done);
    first_.await(first_.log().size() + 10);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // std::exit does not destroy the objects of this test, so its directory is removed by hand.
  EXPECT_EXIT((startConsuming(), std::filesystem::remove_all(directory_.path()), std::exit(0)),
              testing::ExitedWithCode(0), "");
  std::jthread{startConsuming};
  // The thread has been joined here, and no call may follow the deregister call that its end has
  // brought.
  EXPECT_EQ(first_.log().back(), "deregister");
  EXPECT_TRUE(eventually([&] { return queueManager_->messages("Q").size() == 1; }));
}

void throwAtFirst(const void* text) {
  // Hits "one" and lets "two" pass.
  if (*static_cast<const char*>(text) == 'o') throw std::runtime_error("out of stock");
}

// Going on, the process would commit the message that it has not finished with the next one.
TEST_F(Callbacks, ThatThrowEndTheProcessAndLoseNoMessage) {
  prepare();
  supply({"one", "two"});
  // The process runs this test anew up to its own part. The messages lie with its parent.
  constexpr const char* place = "KX_TEST_QUEUE_MANAGER";
  // Does not replace a value that is there. So the child, which inherits the variable, keeps the
  // address of its parent's queue manager.
  setenv(place, queueManager_->address().c_str(), false);
  const std::string address = getenv(place);
  const auto consume = [&](std::int32_t operation, bool isProtected) {
    Application application(*queueManager_);
    address.copy(application.definition.ConnectionName, address.size() + 1);
    KXHOBJ hobj = KXHOBJ_NONE;
    ASSERT_EQ(application.connect(), done);
    ASSERT_EQ(application.open("Q", forInput, &hobj), done);
    // With protection the hook throws, before the action is reached. Without it the action does.
    recordOf(application.hconn)->bInterceptor = recordOf(application.hconn)->ProtectionPolicy = isProtected;
    kx::messageProtectionHooks.skxxCallbackBefore = [](auto, auto, auto, auto, auto, void** buffer, auto) {
      throwAtFirst(*buffer);
    };
    first_.action = [&](const Call& call) {
      throwAtFirst(call.text.data());
      commit(call.hconn);
      // Reached with "two" only if the process has survived "one". It then ends with 0 instead of
      // the expected signal, and the check fails.
      std::_Exit(0);
    };
    ASSERT_EQ(first_.consume(application.hconn, hobj, KXGMO_SYNCPOINT), done);
    ASSERT_EQ(control(application.hconn, operation), done);
    first_.await(2);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const TemporaryFilesOfChild files;
  for (const auto& [operation, isProtected] :
       {std::pair{KXOP_START, true}, {KXOP_START, false}, {KXOP_START_WAIT, false}}) {
    ASSERT_EXIT(consume(operation, isProtected), testing::KilledBySignal(SIGABRT), "out of stock");
    // The messages are counted in the parent. "one" was in an open unit of work when the child
    // died and has to come back.
    EXPECT_TRUE(eventually([&] { return queueManager_->messages("Q").size() == 2; }));
  }
  // Later tests in this process would otherwise find the address of a queue manager that is gone.
  unsetenv(place);
}

// ---- Queues that the multicast adapter fills ----

class MulticastQueues : public Callbacks {
 protected:
  void SetUp() override {
    begin({.level = 12});
    hobj_ = open(0);
    queue_ = proxyOf(hconn(), hobj_);
    // Makes it a multicast queue by hand, without an adapter. The messages then come from add().
    queue_->Multicast = true;
  }
  // Holds for each of these tests: a multicast queue never asks the queue manager for messages.
  void TearDown() override { EXPECT_EQ(queueManager_->requests(Step::requestMessages), 0); }

  static kx::Work* work() { return kx::xihQueryThreadEntry2()->workArea; }

  // Does what the adapter would: builds a message and appends it to the proxy queue. A property is
  // laid behind the header of the property part, and without one there is no such part.
  void add(const std::string& data, bool withProperty = false) {
    kx::PropertyArea area;
    if (withProperty) kx::setProperty(&area, {.Name = "colour", .Value = "red", .Ccsid = KXCCSID_UTF8});
    const std::size_t length = withProperty ? kx::propertyBlockLength(area) : 0;
    kx::ProxyMessage* message = nullptr;
    ASSERT_EQ(kx::AllocMessage(work(), static_cast<std::int32_t>(data.size()),
                               withProperty ? kx::propertyPartHeaderLength + length : 0, &message),
              0);
    message->Type = kx::elementMessage;
    message->KXMDLen = sizeof(KXMD);
    data.copy(message->Data, data.size());
    if (withProperty) std::memcpy(&message->MsgProps[kx::propertyPartHeaderLength], area.Data, length);
    kx::xcsFreeMemFn(0, 0, 0, area.Data);
    const kx::ShortLock lock(queue_->Mutex);
    // The bytes are counted before the message is appended, under the same lock, so that the total
    // and the list agree for other threads.
    queue_->CurrentBytes += kx::sizeOf(*message);
    EXPECT_EQ(kx::AddPhysicalMessage(work(), queue_->pConn, queue_, message), 0);
  }

  KXHOBJ hobj_ = KXHOBJ_NONE;
  kx::ProxyQueue* queue_ = nullptr;
};

TEST_F(MulticastQueues, DropTheirOldestMessagesButNeverTheLast) {
  // The third message pushes out 'a', so the first get finds 'b'. Then 'd' pushes out 'c' but
  // stays itself, large as it is, because it is the last one. That makes two discarded messages.
  for (const char letter : {'a', 'b', 'c'}) add(std::string(40000, letter));
  EXPECT_EQ(get(hobj_, 0, 40000), done);
  EXPECT_EQ(got_[0], 'b');
  add(std::string(200000, 'd'));
  EXPECT_EQ(get(hobj_, 0, 200000), done);
  EXPECT_EQ(got_[0], 'd');
  EXPECT_EQ(queue_->DiscardedMsgs, 2U);
  EXPECT_EQ(get(hobj_, 0), failed(KXRC_NO_MSG_AVAILABLE));
  EXPECT_EQ(get(hobj_, KXGMO_BROWSE_FIRST), failed(KXRC_OPTIONS_INVALID));
  EXPECT_EQ(application_->close(&hobj_), done);
  // The queue manager has no part in this queue, so closing it sends nothing.
  EXPECT_EQ(queueManager_->requests(Step::close), 0);
}

TEST_F(MulticastQueues, PutPropertiesInFrontOfTheData) {
  for (int i = 0; i < 3; ++i) add("data", true);
  EXPECT_EQ(next(hobj_, KXGMO_NO_PROPERTIES), "data");
  // Too short for the properties and the data together. The message stays, and the next get takes
  // it whole.
  EXPECT_EQ(get(hobj_, 0, 10), warned(KXRC_TRUNCATED_NOT_ACCEPTED));
  EXPECT_EQ(get(hobj_, 0, 1000), done);
  EXPECT_TRUE(got_.ends_with("data") && got_.find("colour") != std::string::npos);

  KXCBD cbd = first_.descriptor(KXCBDO_MULTICAST_EVENT_CALL);
  cbd.MaxMsgLength = 10;
  first_.action = [&](const Call& call) {
    if (call.context->Reason != KXRC_TRUNCATED_NOT_ACCEPTED) return;
    // Lifts the limit of ten bytes. The third message equals the second, so the two calls show the
    // first ten bytes of got_ and then all of it.
    cbd.MaxMsgLength = -1;
    EXPECT_EQ(change(call.hconn, KXOP_REGISTER | KXOP_RESUME, hobj_, &cbd), done);
  };
  ASSERT_EQ(change(hconn(), KXOP_REGISTER, hobj_, &cbd), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  EXPECT_EQ(first_.await(2), (Log{got_.substr(0, 10), got_}));
}

TEST_F(MulticastQueues, TellTheirEventsToThoseWhoAsk) {
  ASSERT_EQ(handler_.handleEvents(hconn(), KXCBDO_MULTICAST_EVENT_CALL), done);
  ASSERT_EQ(first_.consume(hconn(), hobj_, 0, KXCBDO_MULTICAST_EVENT_CALL), done);
  // The functions below call the listeners directly on this thread, so a turn of a dispatcher must
  // not run at the same time.
  const kx::StartMutexHold betweenTurns(work(), queue_->pConn);
  const kx::CallbackNews news{.CallType = KXCBCT_MULTICAST_EVENT, .Hobj = hobj_, .CompCode = KXCC_WARNING};
  kx::rpqCallConsumer(work(), queue_->pConn, queue_, news);
  kx::rpqCallEventHandler(work(), queue_->pConn, news);
  // Not a multicast event, and the handler has asked for no others, so its log stays at one entry.
  // That is "0" because the news before carries no reason.
  kx::rpqCallEventHandler(work(), queue_->pConn,
                          {.CallType = KXCBCT_EVENT, .Reason = KXRC_CONNECTION_QUIESCING});
  EXPECT_EQ(first_.log(), Log{"0"});
  EXPECT_EQ(handler_.log(), Log{"0"});
}

TEST_F(Callbacks, OfMulticastQueuesGoOnWhileTheConnectionIsReEstablished) {
  begin({}, KXCNO_HANDLE_SHARE_NONE | KXCNO_RECONNECT);
  const KXHOBJ hobj = open(0);
  kx::ProxyQueue* queue = proxyOf(hconn(), hobj);
  queue->Multicast = true;
  ASSERT_EQ(first_.consume(hconn(), hobj, 0), done);
  ASSERT_EQ(handler_.handleEvents(hconn()), done);
  ASSERT_EQ(control(hconn(), KXOP_START), done);
  // The connection begins to re-establish itself, and the handler's call shows that it has noticed
  // the loss.
  queueManager_->stop();
  handler_.await(1);
  {
    const kx::ShortLock lock(queue->Mutex);
    // Goes straight into the proxy queue, as from an adapter, and has to be delivered though there
    // is no queue manager to talk to.
    kx::addNotification(kx::xihQueryThreadEntry2()->workArea, queue, KXCC_WARNING, KXRC_NONE);
  }
  EXPECT_EQ(first_.await(1), Log{"0"});
  // Lets the connection come back, so that the end of the test does not meet it halfway.
  queueManager_->start();
}

}  // namespace
