// A reconnectable application, and what its event handler hears.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <vector>

#include "tests/client/verbs/application.h"
#include "tests/queuemanager/shared_socket.h"

// The delays are read once in a process, so all tests of this program have the same.
inline void configureReconnection() {
  // Both statics are set at the first call; later calls just check the result again. SetUp calls
  // this before it connects, as the variable has to be there when the client looks for its file.
  static const std::string file = dataDirectory().write(
      "client.ini", "CHANNELS:\n  ReconDelay=(0)(2,3)(10,7)\n  KXReconnectTimeout=200\n");
  static const int set = setenv("KXCLNTCF", file.c_str(), 1);
  ASSERT_EQ(set, 0);
}

inline void tellClients(standin::QueueManager& queueManager, standin::Action action,
                        std::uint32_t parameter = 0) {
  queueManager.sendUnasked(standin::socketAction({.action = action, .parameter1 = parameter}));
}
// Parameter 1 lets the clients reconnect, whereas with 0 the same notice turns reconnection off.
inline void sendClientsElsewhere(standin::QueueManager& queueManager) {
  tellClients(queueManager, standin::Action::noMoreConversations, 1);
}

// Collects reasons in the order of their arrival. Handlers write and tests wait, possibly on
// different threads, so the mutex guards the list and the action. A log has to outlive the
// connections it listens to, since they hold its address.
class EventLog {
 public:
  using Action = std::function<void(KXHCONN, KXCBC*)>;

  // Runs in the handler, before the event is noted.
  void onEvent(Action action) {
    const std::lock_guard lock(mutex_);
    action_ = std::move(action);
  }

  Answer listenTo(KXHCONN hconn) {
    KXCBD handler = KXCBD_DEFAULT;
    handler.CallbackType = KXCBT_EVENT_HANDLER;
    handler.Options = KXCBDO_EVENT_CALL;
    handler.CallbackArea = this;
    // The action is copied out under the lock and runs without it, so it may take its time or use
    // this log without a deadlock. Noting comes last: whoever await wakes can rely on what the
    // action did.
    handler.CallbackFunction = [](KXHCONN connection, KXMD*, KXGMO*, void*, KXCBC* context) {
      auto* log = static_cast<EventLog*>(context->CallbackArea);
      log->action()(connection, context);
      log->note(context->Reason);
    };
    Answer answer;
    KXCB(hconn, KXOP_REGISTER, &handler, KXHOBJ_NONE, nullptr, nullptr, &answer.compCode, &answer.reason);
    return answer;
  }

  void note(std::int32_t reason) {
    const std::lock_guard lock(mutex_);
    reasons_.push_back(reason);
    changed_.notify_all();
  }
  // Counts from the beginning of the log, not from the call, so an event that came earlier
  // satisfies it at once. To wait for the second KXRC_RECONNECTED, pass 2. Returns false after a
  // minute.
  bool await(std::int32_t reason, std::ptrdiff_t times = 1) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, std::chrono::minutes(1),
                             [&] { return std::ranges::count(reasons_, reason) >= times; });
  }
  std::ptrdiff_t count(std::int32_t reason) {
    const std::lock_guard lock(mutex_);
    return std::ranges::count(reasons_, reason);
  }
  // A reason that came several times in a row stands there once.
  std::vector<std::int32_t> reasons() {
    const std::lock_guard lock(mutex_);
    std::vector<std::int32_t> heard;
    // Drops neighbouring repeats and keeps later returns: A, A, B, A becomes A, B, A.
    std::ranges::unique_copy(reasons_, std::back_inserter(heard));
    return heard;
  }

 private:
  Action action() {
    const std::lock_guard lock(mutex_);
    return action_;
  }

  // Does nothing, but can be called; an empty std::function would throw at the first event.
  Action action_ = [](KXHCONN, KXCBC*) {};
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::int32_t> reasons_;
};

// Connected with reconnection, with the queue Q open.
class ReconnectTest : public testing::Test {
 protected:
  using Step = standin::Step;
  using Reasons = std::vector<std::int32_t>;

  // prepare comes after the queue manager has its objects and before the connect, so a derived
  // class can still change the definition, the options or the queues. The log listens before the
  // queue is opened.
  void SetUp() override {
    configureReconnection();
    queueManager_.defineQueue("Q", {.attributes = {.integers = {{settableAttribute, 0}}}});
    queueManager_.defineTopic("PRICES", "prices");
    prepare();
    ASSERT_EQ(application_.connect(connectOptions_), done);
    ASSERT_EQ(events_.listenTo(application_.hconn), done);
    ASSERT_EQ(application_.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT | KXOO_INQUIRE | KXOO_SET, &queue_),
              done);
  }
  virtual void prepare() {}

  void TearDown() override {
    if (application_.hconn != KXHCONN_NONE) application_.disconnect();
    // Sockets may close a little after the disconnect returns, hence the wait. One left open fails
    // the test.
    EXPECT_TRUE(queueManager_.waitUntil([](const standin::Counters& now) { return now.sockets == 0; }));
    EXPECT_EQ(queueManager_.problems(), "");
  }

  // Returns when the handler has heard that the connection is back.
  void restart(const std::function<void()>& meanwhile = [] {}) {
    queueManager_.stop();
    meanwhile();
    queueManager_.start();
    // restarts_ is the number of KXRC_RECONNECTED events expected so far. A test that reconnects
    // in another way and then calls restart has to raise it as well, or an old event would end
    // this wait too early.
    ASSERT_TRUE(events_.await(KXRC_RECONNECTED, ++restarts_));
  }

  // The outcome of the call itself goes to application_.answer, replacing what was there; the
  // caller gets the structure.
  KXSTS status(std::int32_t type) {
    KXSTS status = KXSTS_DEFAULT;
    status.Version = 2;
    KXSTAT(application_.hconn, type, &status, &application_.answer.compCode, &application_.answer.reason);
    return status;
  }

  // Gives either the data or the reason as text, so one comparison covers both: a get that finds
  // no message returns "2033".
  std::string next(KXHOBJ queue, std::int32_t options = KXGMO_NO_SYNCPOINT, std::int32_t waitInterval = 0) {
    std::string data(100, '\0');
    const Answer answer = application_.get(queue, &data, options, waitInterval);
    return answer == done ? data : std::to_string(answer.reason);
  }

  // The topic string is the same "gold" to which the tests publish. Both handles are written
  // through the pointers, and with KXSO_MANAGED the queue handle is a result, too.
  Answer subscribe(std::int32_t options, KXHOBJ* queue, KXHOBJ* subscription, const char* name = "",
                   std::int32_t expiry = KX_UNLIMITED) {
    KXSD sd = KXSD_DEFAULT;
    sd.Options = options;
    sd.SubExpiry = expiry;
    sd.ObjectString = {const_cast<char*>("gold"), 0, 0, KX_NUL_TERMINATED, KXCCSID_DEFAULT};
    sd.SubName = {const_cast<char*>(name), 0, 0, KX_NUL_TERMINATED, KXCCSID_DEFAULT};
    Answer answer;
    KXSUB(application_.hconn, &sd, queue, subscription, &answer.compCode, &answer.reason);
    return answer;
  }

  static constexpr std::int32_t settableAttribute = 10;

  standin::QueueManager queueManager_;
  // Has to stay below queueManager_, because members are initialised in the order of their
  // declaration.
  Application application_{queueManager_};
  std::int32_t connectOptions_ = KXCNO_RECONNECT;
  EventLog events_;
  KXHOBJ queue_ = KXHOBJ_NONE;
  int restarts_ = 0;
};
