// Where a reconnection leads, how it fails, and what the application hears of it.
#include <malloc.h>

#include <atomic>
#include <filesystem>
#include <regex>
#include <thread>

#include "platform/common/trace.h"
#include "tests/client/reconnect/reconnect_fixture.h"

// Weak, so a build without a sanitizer runtime still links; the address is then null, which
// bytesInUse tests before it calls.
extern "C" [[gnu::weak]] std::size_t __sanitizer_get_current_allocated_bytes();

namespace {

class Reconnection : public ReconnectTest {
 protected:
  // Expects the end of a reconnection that failed. KXRC_CONNECTION_BROKEN is awaited first because
  // it comes last, so the list of reasons is complete when it is compared. The put sees the
  // general KXRC_RECONNECT_FAILED, while the status call gives the particular cause.
  void expectFailure(std::int32_t cause) {
    ASSERT_TRUE(events_.await(KXRC_CONNECTION_BROKEN));
    EXPECT_EQ(events_.reasons(), (Reasons{KXRC_RECONNECTING, KXRC_RECONNECT_FAILED, KXRC_CONNECTION_BROKEN}));
    EXPECT_EQ(application_.put(queue_, "x"), failed(KXRC_RECONNECT_FAILED));
    EXPECT_EQ(status(KXSTAT_RECONNECTION).Reason, cause);
    // Has to be read before the disconnect below, which leaves no handle to ask with. Tests look
    // at error_ afterwards.
    error_ = status(KXSTAT_RECONNECTION_ERROR);

    queueManager_.start();
    // Taken with the queue manager running again, so a disconnect that tried to connect would be
    // accepted and raise the count.
    const int accepted = queueManager_.counters().accepted;
    application_.disconnect();
    EXPECT_EQ(application_.hconn, KXHCONN_NONE);
    EXPECT_EQ(queueManager_.counters().accepted, accepted);
  }

  // The handler sets this delay at each event, whatever its reason.
  void answerDelayWith(std::int32_t milliseconds) {
    events_.onEvent([milliseconds](KXHCONN, KXCBC* context) { context->ReconnectDelay = milliseconds; });
  }

  KXSTS error_{};
};

TEST_F(Reconnection, AcceptsAnotherQueueManagerUnlessToldOtherwise) {
  queueManager_.stop();
  // Three announcements show that attempts are being repeated while nothing listens. reasons()
  // folds them into one, so the list below still has two entries.
  ASSERT_TRUE(events_.await(KXRC_RECONNECTING, 3));
  queueManager_.start("ANOTHER");
  EXPECT_EQ(application_.put(queue_, "x"), done);
  EXPECT_EQ(events_.reasons(), (Reasons{KXRC_RECONNECTING, KXRC_RECONNECTED}));
  EXPECT_EQ(status(KXSTAT_RECONNECTION).Reason, KXRC_NONE);
}

class SecondAddress : public ReconnectTest {
 protected:
  // Runs before SetUp connects, so the client knows both addresses, separated by a comma, from the
  // start. The copy stops at the size of the field and writes no terminating null.
  void prepare() override {
    standby_.defineQueue("Q");
    (queueManager_.address() + "," + standby_.address())
        .copy(application_.definition.ConnectionName, sizeof application_.definition.ConnectionName);
  }

  standin::QueueManager standby_;
};

TEST_F(SecondAddress, TakesOver) {
  queueManager_.stop();
  ASSERT_TRUE(events_.await(KXRC_RECONNECTED));
  EXPECT_EQ(application_.put(queue_, "x"), done);
  // The message has to be in the second queue manager's own Q, which shows where the old handle
  // leads now.
  EXPECT_EQ(standby_.messages("Q").size(), 1U);
  EXPECT_EQ(standby_.problems(), "");
}

// Its queue manager closes the socket once the only conversation has ended.
class SocketOfItsOwn : public ReconnectTest {
 protected:
  // Two conversations fit on a socket. first_ and second_ connect here and fill one, so
  // application_, which SetUp connects afterwards as the third, gets a socket to itself. Both are
  // copied from application_ after its definition was changed, so all three ask for the same
  // channel.
  void prepare() override {
    application_.definition.Version = KXCD_LAST_VERSION;
    application_.definition.SharingConversations = 2;
    first_ = second_ = application_;
    for (Application* each : {&first_, &second_}) ASSERT_EQ(each->connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  }
  // These two go first, because the base class waits until the number of sockets is 0.
  void TearDown() override {
    for (Application* each : {&first_, &second_}) each->disconnect();
    ReconnectTest::TearDown();
  }

  Application first_{queueManager_}, second_{queueManager_};  // fill another socket
  std::atomic<int> attempts_ = 0;
};

TEST_F(SocketOfItsOwn, IsNotJoinedAgain) {
  // Adds 1 for an announced attempt and 0 for other events.
  events_.onEvent([&](KXHCONN, KXCBC* context) { attempts_ += context->Reason == KXRC_RECONNECTING; });
  queueManager_.sendUnasked(standin::socketAction(
      {.action = standin::Action::endConversation, .conversation = 1, .answerWanted = true}));
  ASSERT_TRUE(events_.await(KXRC_RECONNECTED));
  // A second attempt would mean that the first one had failed, for instance on the socket that was
  // just ending.
  EXPECT_EQ(attempts_, 1);
  EXPECT_EQ(application_.put(queue_, "x"), done);
}

// By the application's option, or by the channel definition alone.
class SameQueueManagerOnly : public Reconnection, public testing::WithParamInterface<bool> {
 protected:
  // With true, the connect option asks for the same queue manager. With false, the options are 0
  // instead of the fixture's KXCNO_RECONNECT, so that the channel definition alone decides.
  void prepare() override {
    application_.definition.Version = KXCD_LAST_VERSION;
    connectOptions_ = GetParam() ? KXCNO_RECONNECT_Q_MGR : 0;
    if (!GetParam()) application_.definition.DefReconnect = KXDEFRECONNECT_QUEUE_MANAGER;
  }
};
INSTANTIATE_TEST_SUITE_P(Asked, SameQueueManagerOnly, testing::Bool());

TEST_P(SameQueueManagerOnly, RefusesAnotherIdentity) {
  queueManager_.stop();
  queueManager_.start("ANOTHER");
  expectFailure(KXRC_RECONNECT_OTHER_QUEUE_MANAGER);
}

TEST_F(Reconnection, EndsWhenTheNextAttemptWouldComeAfterItsTimeOut) {
  // 201000 ms is 201 s, one more than the 200 s of KXReconnectTimeout in client.ini. The failure
  // has to come without sitting out the delay, since await gives up after a minute.
  answerDelayWith(201000);
  queueManager_.stop();
  expectFailure(KXRC_RECONNECT_TIMED_OUT);
}

TEST_F(Reconnection, EndsWhenTheHandlerGivesUp) {
  // A negative delay ends the reconnection. The put that meets the break then fails itself, and so
  // does the later one in expectFailure.
  answerDelayWith(-1);
  queueManager_.failNext(Step::put, {.close = standin::Close::beforeProcessing});
  EXPECT_EQ(application_.put(queue_, "x"), failed(KXRC_RECONNECT_FAILED));
  expectFailure(KXRC_RECONNECT_FAILED);
}

TEST_F(Reconnection, WaitsAsLongAsTheHandlerSays) {
  answerDelayWith(300);
  const auto start = std::chrono::steady_clock::now();
  restart();
  // The clock starts before the stop, so the whole wait is measured. The limit is 1 ms below the
  // 300 ms asked for, which leaves room for rounding.
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(299));
}

// A consumer under syncpoint, for which a message is waiting when its queue manager comes back.
class ReconnectedConsumer : public Reconnection {
 protected:
  // Registers and starts the consumer, then stops the queue manager and puts a message while it is
  // down. The caller has to start it again, after setting up any failures.
  void start() {
    KXCBD consumer = KXCBD_DEFAULT;
    consumer.CallbackArea = &calls_;
    // A lambda without captures converts to a plain function pointer, so the log travels through
    // CallbackArea.
    consumer.CallbackFunction = [](KXHCONN, KXMD*, KXGMO*, void*, KXCBC* context) {
      static_cast<EventLog*>(context->CallbackArea)->note(context->Reason);
    };
    KXMD md = KXMD_DEFAULT;
    KXGMO gmo = getOptions(KXGMO_SYNCPOINT);
    KXCTLO control = KXCTLO_DEFAULT;
    KXCB(application_.hconn, KXOP_REGISTER, &consumer, queue_, &md, &gmo, &answer_.compCode, &answer_.reason);
    KXCTL(application_.hconn, KXOP_START, &control, &answer_.compCode, &answer_.reason);
    ASSERT_EQ(answer_, done);
    queueManager_.stop();
    queueManager_.put("Q", {"waiting"});
  }
  void TearDown() override {
    application_.disconnect();
    Reconnection::TearDown();
  }

  // Holds the reasons given to the consumer, apart from those that the event handler hears in
  // events_.
  EventLog calls_;
  Answer answer_;
};

TEST_F(ReconnectedConsumer, LosesNoMessageWhenTheNextHandleCannotBeOpened) {
  KXCBD handler = KXCBD_DEFAULT;
  handler.CallbackType = KXCBT_EVENT_HANDLER;
  // Without its handler the application gets no events, so the test follows the consumer's calls
  // instead.
  KXCB(application_.hconn, KXOP_DEREGISTER, &handler, 0, nullptr, nullptr, &answer_.compCode,
       &answer_.reason);
  KXHOBJ other = KXHOBJ_NONE;
  ASSERT_EQ(application_.open("Q", KXOO_OUTPUT, &other), done);
  start();
  // Two handles are to be reopened: skip = 1 lets the first open pass and refuses the second with
  // 2035.
  queueManager_.failNext(Step::open, {.skip = 1, .result = standin::Result{KXCC_FAILED, 2035}});
  queueManager_.start();
  ASSERT_TRUE(calls_.await(KXRC_CONNECTION_BROKEN));
  // One request for messages over both connections, and the message still in the queue at the end:
  // nothing was fetched for a connection that was then given up.
  EXPECT_EQ(queueManager_.requests(Step::messageAhead), 1);
  EXPECT_EQ(queueManager_.requests(Step::disconnect), 1);
  EXPECT_EQ(queueManager_.messages("Q").size(), 1U);
}

TEST_F(ReconnectedConsumer, IsSentNoMessageThatTheHandlerCouldCommit) {
  // The handler borrows the connection's handle and commits. Had the waiting message already been
  // sent under syncpoint, this commit would remove it and the count would be 0. The consumer gets
  // it afterwards, with KXRC_NONE.
  events_.onEvent([&](KXHCONN hconn, KXCBC* context) {
    Application own(queueManager_);
    own.hconn = hconn;
    if (context->Reason != KXRC_RECONNECTED) return;
    EXPECT_EQ(own.commit(), done);
    EXPECT_EQ(queueManager_.messages("Q").size(), 1U);
  });
  start();
  queueManager_.start();
  EXPECT_TRUE(calls_.await(KXRC_NONE));
}

TEST_F(Reconnection, TellsWhichHandleCouldNotBeOpened) {
  queueManager_.failNext(Step::open, {.result = standin::Result{KXCC_FAILED, 2035}});
  queueManager_.breakConnections();
  expectFailure(KXRC_RECONNECT_FAILED);
  // The reason of the reconnection is general; the refused open, its 2035 and the object are found
  // in the error status that expectFailure saved.
  EXPECT_EQ((Answer{error_.CompCode, error_.Reason}), failed(2035));
  EXPECT_EQ(error_.ObjectName[0], 'Q');
  EXPECT_NE(error_.OpenOptions & KXOO_OUTPUT, 0);
}

TEST_F(Reconnection, IsOffOnceTheQueueManagerSaysSo) {
  tellClients(queueManager_, standin::Action::noMoreConversations, 0);
  // The answer to this put follows the notice on the same socket, so the client has read the
  // notice before the connection breaks.
  ASSERT_EQ(application_.put(queue_, "behind the notice"), done);
  queueManager_.breakConnections();
  ASSERT_TRUE(events_.await(KXRC_CONNECTION_BROKEN));
  EXPECT_EQ(events_.reasons(), Reasons{KXRC_CONNECTION_BROKEN});
}

TEST_F(Reconnection, LetsItsHandlerWorkOnThisConnectionAlone) {
  Application other(queueManager_);
  ASSERT_EQ(other.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  std::vector<Answer> answers;
  // The log notes an event after its action has run, so answers is complete once restart returns.
  events_.onEvent([&](KXHCONN hconn, KXCBC* context) {
    if (context->Reason != KXRC_RECONNECTED) return;
    Application own(queueManager_), stranger(queueManager_), third(queueManager_);
    own.hconn = hconn;
    stranger.hconn = other.hconn;
    // Elements in braces are evaluated from left to right, so the put is done before the
    // disconnect is tried. That one is refused, and the connection stays usable below.
    answers = {own.put(queue_, "back"), stranger.put1("Q", "astray"), own.disconnect(), third.connect()};
  });
  restart();
  EXPECT_EQ(answers, (std::vector{done, failed(KXRC_CONNECTION_HANDLE_INVALID), failed(KXRC_NOT_ALLOWED_HERE),
                                  failed(KXRC_NOT_ALLOWED_HERE)}));
  // One message and then 2033: the put1 through the other connection's handle left nothing in the
  // queue.
  EXPECT_EQ(next(queue_), "back");
  EXPECT_EQ(next(queue_), "2033");
  other.disconnect();
}

TEST_F(Reconnection, LetsGoOfAConnectionWhoseThreadEnds) {
  EventLog events;
  // The thread ends in the middle of its reconnection, without a disconnect. The log is declared
  // outside, so it outlives the thread.
  std::thread([&] {
    Application application(queueManager_);
    ASSERT_EQ(application.connect(KXCNO_RECONNECT), done);
    ASSERT_EQ(events.listenTo(application.hconn), done);
    queueManager_.stop();
    EXPECT_TRUE(events.await(KXRC_RECONNECTING, 3));
  }).join();
  queueManager_.start();
  EXPECT_EQ(next(queue_), "2033");
  // Two first connects, the fixture's and the thread's, and one reconnection by the fixture's
  // application make 3. A fourth would come from the thread's connection living on.
  EXPECT_EQ(queueManager_.counters().connects, 3);
}

std::ptrdiff_t entriesIn(const char* folder) {
  return std::distance(std::filesystem::directory_iterator(folder), {});
}

std::ptrdiff_t bytesInUse() {
  // A sanitizer replaces malloc, so the C library's own figures would miss its allocations; they
  // serve where no sanitizer is linked.
  return static_cast<std::ptrdiff_t>(__sanitizer_get_current_allocated_bytes != nullptr
                                         ? __sanitizer_get_current_allocated_bytes()
                                         : mallinfo2().uordblks);
}

TEST_F(Reconnection, LeavesTheCauseInTheErrorLogAndNoLineWithoutOne) {
  // The length is captured once, here, so log() returns just what has been added since.
  const auto log = [before = dataDirectory().read("errors/error.log").size()] {
    return dataDirectory().read("errors/error.log").substr(before);
  };
  queueManager_.failNext(Step::get, {.close = standin::Close::beforeProcessing});
  EXPECT_EQ(next(queue_), "2033");
  EXPECT_EQ(application_.disconnect(), done);
  // The entry may be written after the disconnect has returned, so the log is read again for up to
  // a minute.
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  while (log().empty() && std::chrono::steady_clock::now() < deadline) std::this_thread::yield();
  EXPECT_NE(log().find("127.0.0.1"), std::string::npos) << log();
  EXPECT_EQ(log().find("the return code is 0"), std::string::npos) << log();
}

TEST_F(Reconnection, TracesItsSchedule) {
  std::string trace;
  kx::setTraceSink([&](std::string_view line) { (trace += line) += '\n'; });
  restart();
  // The sink refers to the local string, so it has to be removed before the test returns.
  kx::setTraceSink({});
  const std::string time = R"([0-9]{2}:[0-9]{2}:[0-9]{2}\.[0-9]{4})";
  const std::regex line("Start:" + time + " Last:" + time + " Next:" + time + " Attempts:[0-9] Delay:");
  EXPECT_TRUE(std::regex_search(trace, line));
}

TEST_F(Reconnection, LeavesNothingBehind) {
  KXHOBJ ahead = KXHOBJ_NONE, managed = KXHOBJ_NONE, subscription = KXHOBJ_NONE;
  ASSERT_EQ(application_.open("Q", KXOO_INPUT_SHARED | KXOO_READ_AHEAD, &ahead), done);
  ASSERT_EQ(subscribe(KXSO_CREATE | KXSO_MANAGED, &managed, &subscription), done);
  // Even rounds send the clients elsewhere and odd ones break the connections. Each raises
  // restarts_, as restart does, because await counts KXRC_RECONNECTED from the beginning of the
  // log.
  const auto measureAfter = [&](int reconnections) {
    for (int i = 0; i < reconnections; ++i) {
      i % 2 == 0 ? sendClientsElsewhere(queueManager_) : queueManager_.breakConnections();
      EXPECT_TRUE(events_.await(KXRC_RECONNECTED, ++restarts_));
      EXPECT_EQ(next(queue_), "2033");
    }
    restart();  // the stand-in clears up, too
    EXPECT_EQ(next(ahead), "2033");
    return std::array{entriesIn("/proc/self/task"), entriesIn("/proc/self/fd"), bytesInUse()};
  };
  // The first ten reconnections let buffers and pools reach their usual size, so the 200 that
  // follow are compared with a settled state.
  const auto [threads, descriptors, bytes] = measureAfter(10);
  const auto [threadsLater, descriptorsLater, bytesLater] = measureAfter(200);
  // The last session may still be on its way out.
  EXPECT_LE(threadsLater, threads + 2);
  EXPECT_LE(descriptorsLater, descriptors + 2);
  // 200 * 1024 is 204800 bytes, or 1 KiB for each of the 200 reconnections. The fixture's own log
  // of reasons grows within this, too.
  EXPECT_LE(bytesLater, bytes + 200 * 1024);
}

}  // namespace
