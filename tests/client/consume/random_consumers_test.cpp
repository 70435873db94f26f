// Several consumers of one connection, whose callbacks put, commit, back out and suspend at random, while
// another application feeds their queues and takes from them. What they are told is compared with what lies
// there.
#include <atomic>
#include <list>
#include <map>

#include "tests/client/consume/callback_fixture.h"
#include "tests/client/consume/random_run.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Shorter limits fail now and then on a busy machine.
constexpr auto longestWait = 2s, longestSilence = 5s;

// One queue with its registration and what its callback has been told. It lives in a list, since
// the listener's action refers to it.
struct Consumer {
  const std::string queue;
  const std::int32_t waitInterval;
  KXHOBJ hobj = KXHOBJ_NONE;
  Listener listener{};
  // Written in the callback and read by the thread that runs the round, hence atomic.
  std::atomic<Clock::time_point> mustHearBy = Clock::now() + longestSilence;
  int messages = 0;  // that it has had

  // Sets the time by which the next call must come. With a wait interval of 40 that is 40 ms and 5
  // s from now. With interval 0, a message is followed by another call, but a call without one is
  // the last for the time being, so there is no limit until a message comes.
  void hears(const Call& call) {
    if (call.hasMessage()) ++messages;
    const bool isToldAgain = waitInterval > 0 || call.hasMessage();
    mustHearBy = isToldAgain ? Clock::now() + std::chrono::milliseconds(waitInterval) + longestSilence
                             : Clock::time_point::max();
  }
};

class RandomConsumers : public Callbacks {
 protected:
  void SetUp() override { directory_.write("client.ini", "CHANNELS:\n  ReconDelay=(0)(10,7)\n"); }
  void TearDown() override { end(); }

  bool oneIn(int number) { return chance_.below(number) == 0; }
  // A power of two from 1 to 128, for oneIn: 1 means at each chance, 128 hardly ever in a round.
  int anyFrequency() { return 1 << chance_.below(8); }
  // After a second always the first one: only who is left alone can wait in vain.
  Consumer& any() {
    const bool isLate = Clock::now() > beginOfRound_ + 1s;
    return *std::next(consumers_.begin(), isLate ? 0 : chance_.below(static_cast<int>(consumers_.size())));
  }

  void beginRound(std::int32_t connectOptions) {
    // Consumption ends first, because the actions refer to the consumers and write to the lists
    // that are cleared next.
    end();
    consumers_.clear();
    messages_.clear();
    inUnitOfWork_.clear();
    log_.clear();
    beginOfRound_ = Clock::now();
    begin({}, KXCNO_HANDLE_SHARE_BLOCK | connectOptions);
    inside_.emplace(*application_);
  }

  void addConsumer(std::int32_t syncpointOption,
                   void (RandomConsumers::*action)(const Consumer&, const Call&)) {
    // The name is made before the element is added, so the queues are Q0, Q1 and so on. A third of
    // the consumers get interval 0, the others 1 to 60 ms.
    Consumer& consumer = consumers_.emplace_back("Q" + std::to_string(consumers_.size()),
                                                 oneIn(3) ? 0 : chance_.below(60) + 1);
    queueManager_->defineQueue(consumer.queue);
    consumer.listener.action = [this, &consumer, action](const Call& call) {
      log_.push_back(consumer.queue + ": " + call.text);
      consumer.hears(call);
      (this->*action)(consumer, call);
    };
    consumer.hobj = open(oneIn(2) ? KXOO_READ_AHEAD : 0, consumer.queue.c_str());
    ASSERT_EQ(consumer.listener.consume(hconn(), consumer.hobj, syncpointOption, KXCBDO_NONE,
                                        consumer.waitInterval),
              done);
  }

  // ---- The other application ----

  void supply(const std::string& queue, bool isPersistent, Clock::duration grace) {
    // Held over the put as well, so that a callback that receives the message at once waits in
    // take until its history is complete.
    const std::lock_guard hold(mutex_);
    // The size only grows during a round, also through entries that callbacks add for their own
    // texts. Numbers may therefore be skipped, but none comes twice.
    standin::Message message{"s" + std::to_string(messages_.size())};
    message.descriptor.persistence = isPersistent ? KXPER_PERSISTENT : KXPER_NOT_PERSISTENT;
    messages_[message.data].graceUntil = Clock::now() + grace;
    queueManager_->put(queue, message);
  }

  void feedAndTake(const std::stop_token& stop) {
    constexpr std::size_t backlog = 20;
    const int pause = chance_.below(10), othersOneIn = anyFrequency();
    Application application(*queueManager_);
    ASSERT_EQ(application.connect(), done);
    while (!stop.stop_requested()) {
      // Mostly feeds the first consumer; how seldom the others get something is drawn once for
      // each round.
      const std::string& queue = (oneIn(othersOneIn) ? any() : consumers_.front()).queue;
      for (int left = chance_.below(8); left > 0 && queueManager_->depth(queue) < backlog; --left)
        supply(queue, oneIn(2), longestWait);
      if (oneIn(4)) {
        KXHOBJ hobj = KXHOBJ_NONE;
        EXPECT_EQ(application.open(queue, KXOO_INPUT_SHARED, &hobj), done);
        // Empties the queue past the consumers, until a get fails. The string serves as the
        // buffer, so it is brought back to 100 bytes before each get.
        for (std::string data(100, ' '); application.get(hobj, &data) == done;) data.resize(100);
        EXPECT_EQ(application.close(&hobj), done);
      }
      // The 1 is added because below needs a limit above zero, and pause may be 0.
      std::this_thread::sleep_for(std::chrono::milliseconds(chance_.below(pause + 1)));
    }
    EXPECT_EQ(application.disconnect(), done);
  }

  // ---- Callbacks, one at a time ----

  void work(const Consumer& consumer, const Call& call) {
    EXPECT_TRUE(call.hasMessage() || call.text == "2033") << call.text;
    // The queue is judged first, since the puts and the end of the unit of work below change what
    // lies there.
    call.hasMessage() ? take(call) : expectNoMessage(consumer);
    if (oneIn(sleepsOneIn_)) std::this_thread::sleep_for(1ms);
    if (oneIn(putsOneIn_)) putTo(any().queue);
    // A unit of work ends after one to five calls, and half the time already when a consumer is
    // told that there is nothing.
    if (--untilEnd_ <= 0 || (!call.hasMessage() && oneIn(2))) endUnitOfWork();
    if (oneIn(50)) control(call.hconn, KXOP_SUSPEND);
  }

  // Whatever a restart gives back is to be taken again.
  void empty(const Consumer& consumer, const Call& call) {
    if (call.hasMessage()) {
      inUnitOfWork_.push_back(call.text);
      // Counts deliveries, so messages that come again after a restart add to a consumer's share.
      expectFairShares(consumer);
    } else if (call.text == "2033") {
      expectNoMessage(consumer);
    }
    // Goes on with the same unit of work as long as messages come and the drawn number is not used
    // up. A call without a message ends it at once.
    if (--untilEnd_ > 0 && call.hasMessage()) return;
    untilEnd_ = chance_.below(5) + 1;
    // After a restart the commit may fail. The messages then come again, so the list is emptied in
    // either case.
    if (inside_->commit() != done) inside_->backOut();
    log_.push_back("commit: " + std::to_string(inside_->answer.reason));
    inUnitOfWork_.clear();
    if (call.text != "2003") return;
    KXCBD callback = KXCBD_DEFAULT;
    // Comes after the end of the unit of work, so the consumer starts again with a new one.
    change(call.hconn, KXOP_RESUME, consumer.hobj, &callback);
  }

  void take(const Call& call) {
    const std::lock_guard hold(mutex_);
    // The count may not exceed the back-outs made by callbacks. A text seen for the first time
    // gets a new entry with 0.
    EXPECT_LE(call.md->BackoutCount, messages_[call.text].backOuts) << call.text << recently();
    // A message belongs to the unit of work if its get says so outright, or says so for persistent
    // ones and it is persistent. One that is not persistent, taken with
    // KXGMO_SYNCPOINT_IF_PERSISTENT, is gone for good and is not noted.
    if ((call.getOptions & KXGMO_SYNCPOINT) != 0 ||
        ((call.getOptions & KXGMO_SYNCPOINT_IF_PERSISTENT) != 0 && call.md->Persistence == KXPER_PERSISTENT))
      inUnitOfWork_.push_back(call.text);
  }

  // A restart gives back what is in the unit of work, of which its consumer hears later.
  void expectNoMessage(const Consumer& consumer) {
    const auto there = queueManager_->messages(consumer.queue);
    const std::lock_guard hold(mutex_);
    // Looks for a message that the consumer should have been given. One that the other application
    // put less than its grace ago does not count, as the call may have been decided before it
    // came. Nor does one in the open unit of work. Texts put by callbacks have no grace, as
    // callbacks run one at a time.
    const auto overlooked = std::ranges::find_if(there, [&](const standin::Message& message) {
      return messages_[message.data].graceUntil <= Clock::now() &&
             std::ranges::count(inUnitOfWork_, message.data) == 0;
    });
    // Only the first failure is reported, since those that follow from it would bury its log.
    if (overlooked != there.end() && !HasFailure())
      ADD_FAILURE() << overlooked->data << " lies on " << consumer.queue << recently();
  }

  // While all queues are full.
  void expectFairShares(const Consumer& consumer) {
    const Consumer& last = *std::ranges::min_element(consumers_, {}, &Consumer::messages);
    // Allows twice the smallest share and 20 more: if the last has had 10, another may have had
    // 40, but not 41.
    if (consumer.messages > 2 * last.messages + 20 && !HasFailure())
      ADD_FAILURE() << consumer.queue << " has had " << consumer.messages << " messages, and " << last.queue
                    << " only " << last.messages << recently();
  }

  void putTo(const std::string& queue) {
    const std::string text = "c" + std::to_string(++puts_);
    const bool inUnitOfWork = oneIn(2);
    log_.push_back("put " + text + " to " + queue + (inUnitOfWork ? " in the unit of work" : ""));
    // No history is written here; the first look at the text creates one without grace and without
    // back-outs.
    EXPECT_EQ(inside_->put1(queue, text, inUnitOfWork ? KXPMO_SYNCPOINT : KXPMO_NO_SYNCPOINT), done);
  }

  void endUnitOfWork() {
    untilEnd_ = chance_.below(5) + 1;
    const bool commits = !oneIn(5);
    log_.push_back(commits ? "commit" : "back out");
    if (commits) {
      EXPECT_EQ(inside_->commit(), done) << recently();
    } else {
      const std::lock_guard hold(mutex_);
      // Counted before the back-out, because afterwards the messages may come again at once with
      // the higher count. The new entry also drops the grace: a message that has been delivered
      // once is known to be there.
      for (const std::string& text : inUnitOfWork_)
        messages_[text] = {.backOuts = messages_[text].backOuts + 1};
      EXPECT_EQ(inside_->backOut(), done);
    }
    inUnitOfWork_.clear();
  }

  std::string recently() const {
    std::string text;
    // The last 20 entries: with 25 in the log it begins at index 5.
    for (std::size_t i = log_.size() < 20 ? 0 : log_.size() - 20; i < log_.size(); ++i)
      text += "\n  " + log_[i];
    return text;
  }

  // ---- Rounds ----

  void mingle() {
    constexpr std::int32_t options[]{KXGMO_NO_SYNCPOINT, KXGMO_SYNCPOINT, KXGMO_SYNCPOINT_IF_PERSISTENT};
    // Other rounds run for less than a second, too short for the grace of 2 s or the silence of 5
    // s to run out.
    const bool isLong = seconds_ >= 60 && oneIn(10);  // enough for these limits
    beginRound(KXCNO_NONE);
    putsOneIn_ = anyFrequency();
    sleepsOneIn_ = anyFrequency();
    for (int left = chance_.below(3) + 2; left > 0; --left)
      addConsumer(options[chance_.below(3)], &RandomConsumers::work);
    ASSERT_EQ(control(hconn(), KXOP_START), done);
    // Joined when this function returns, before the next round clears the consumers that it
    // chooses from.
    const std::jthread other([&](const std::stop_token& stop) { feedAndTake(stop); });
    const auto end = Clock::now() + (isLong ? 10s : std::chrono::milliseconds(chance_.below(1000)));
    while (Clock::now() < end && !HasFailure()) {
      std::this_thread::sleep_for(std::chrono::milliseconds(chance_.below(20)));
      if (oneIn(10)) control(hconn(), KXOP_SUSPEND);
      // Resumes each time, also when nothing was suspended here, because callbacks suspend the
      // connection as well and nobody else would wake it.
      control(hconn(), KXOP_RESUME);
      for (const Consumer& consumer : consumers_)
        EXPECT_TRUE(Clock::now() < consumer.mustHearBy.load()) << consumer.queue << " hears nothing";
    }
  }

  void emptyDuringRestarts() {
    constexpr int messagesEach = 200;
    beginRound(KXCNO_RECONNECT);
    for (int left = chance_.below(3) + 2; left > 0; --left)
      addConsumer(KXGMO_SYNCPOINT, &RandomConsumers::empty);
    // All queues are filled before the start, as shares can be compared only while each consumer
    // has something to take.
    for (const Consumer& consumer : consumers_)
      for (int left = messagesEach; left > 0; --left) supply(consumer.queue, true, {});
    ASSERT_EQ(control(hconn(), KXOP_START), done);
    for (int left = chance_.below(10); left > 0; --left) {
      std::this_thread::sleep_for(std::chrono::milliseconds(chance_.below(100)));
      queueManager_->stop();
      queueManager_->start();
    }
    const auto isEmpty = [&](const Consumer& consumer) { return queueManager_->depth(consumer.queue) == 0; };
    EXPECT_TRUE(eventually([&] { return HasFailure() || std::ranges::all_of(consumers_, isEmpty); }));
  }

  struct History {
    int backOuts = 0;                   // by callbacks
    Clock::time_point graceUntil = {};  // of another application's message: 2033 may come before it
  };

  const int seconds_ = setting("KX_TEST_SECONDS", 3);
  Chance chance_;
  Clock::time_point beginOfRound_;
  std::list<Consumer> consumers_;
  // Guards messages_, which the feeding thread and the callbacks both use.
  std::mutex mutex_;
  std::map<std::string, History> messages_;

  // Of the callbacks alone.
  std::optional<Application> inside_;
  std::vector<std::string> inUnitOfWork_;
  Log log_;
  int untilEnd_ = 0, putsOneIn_ = 1, sleepsOneIn_ = 1, puts_ = 0;
};

TEST_F(RandomConsumers, HearTheTruthAboutTheirQueues) {
  const auto end = Clock::now() + std::chrono::seconds(seconds_);
  int rounds = 0;
  // The time is checked between rounds, so the last round may run past the end.
  for (; Clock::now() < end && !HasFailure(); ++rounds) oneIn(4) ? emptyDuringRestarts() : mingle();
  std::printf("%d rounds\n", rounds);
}

}  // namespace
