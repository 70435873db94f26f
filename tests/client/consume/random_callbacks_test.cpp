// Callbacks that move numbered messages to and fro, and at random do everything to each other's connections,
// while the queue manager restarts.
#include <atomic>
#include <list>
#include <map>

#include "tests/client/consume/callback_fixture.h"
#include "tests/client/consume/random_run.h"

namespace {

using namespace std::chrono_literals;

constexpr int movers = 8, messages = 400;

// Even numbers carry from IN to OUT and odd ones back, so of eight movers four work in each
// direction and the messages keep circulating.
struct Mover {
  Mover(const standin::QueueManager& queueManager, int place)
      : application(queueManager), number(place), from(place % 2 == 0 ? "IN" : "OUT") {}

  Application application;
  const int number;
  const std::string from, to = from == "IN" ? "OUT" : "IN";
  // Atomic, since a controlling thread replaces the handle while callbacks of this mover read it
  // to resume themselves.
  std::atomic<KXHOBJ> input = KXHOBJ_NONE;
  Listener consumer{};
};

class RandomCallbacks : public Callbacks {
 protected:
  void SetUp() override {
    directory_.write("client.ini", "CHANNELS:\n  ReconDelay=(0)(10,7)\n  ACConnsPerThread=2\n");
    prepare();
    for (const char* name : {"IN", "OUT"})
      queueManager_->defineQueue(name, {.defaultPersistence = KXPER_PERSISTENT});
    for (int number = 0; number < messages; ++number) {
      standin::Message message{std::to_string(number)};
      // Persistent, because the queue manager is restarted again and again, and the end demands
      // all 400 back.
      message.descriptor.persistence = KXPER_PERSISTENT;
      queueManager_->put("IN", message);
    }
    for (int number = 0; number < movers; ++number) {
      Mover& mover = movers_.emplace_back(*queueManager_, number);
      mover.consumer.action = [&](const Call& call) { move(mover, call); };
      ASSERT_EQ(mover.application.connect(KXCNO_RECONNECT | (number % 3 == 0 ? KXCNO_HANDLE_SHARE_NO_BLOCK
                                                                             : KXCNO_HANDLE_SHARE_BLOCK)),
                done);
      registerAnew(mover);
    }
  }

  Mover& any() { return *std::next(movers_.begin(), chance_.below(movers)); }

  // On one thread. Refused while consumption runs.
  void registerAnew(Mover& mover) {
    // Works on a copy of the application, as other threads and callbacks use the same connection
    // meanwhile.
    Application application = mover.application;
    KXHOBJ input = mover.input;
    if (input != KXHOBJ_NONE) application.close(&input);
    // Looks at the handle again: a new one is opened only if the close has cleared it, otherwise
    // the old one is registered once more.
    if (input == KXHOBJ_NONE) application.open(mover.from, KXOO_INPUT_SHARED, &input);
    mover.input = input;
    mover.consumer.consume(application.hconn, input, KXGMO_SYNCPOINT);
  }

  void move(const Mover& mover, const Call& call) {
    Application application = mover.application;
    // The message was taken under syncpoint and is put under syncpoint, so one commit covers both
    // halves of the move. In one case of three it is not put at all, and the back-out returns it
    // to its queue.
    const bool isMoved = call.hasMessage() && chance_.below(3) != 0 &&
                         application.put1(mover.to, call.text, KXPMO_SYNCPOINT) == done;
    // Comes between put and commit, so that other connections are disturbed while this unit of
    // work is still open.
    interfere(mover.number);
    if (isMoved && application.commit() == done)
      ++moves_;
    else
      application.backOut();
    if (!call.hasMessage()) {
      KXCBD callback = KXCBD_DEFAULT;
      // Goes to this one consumer by its handle, whereas control acts on the whole connection.
      change(call.hconn, KXOP_RESUME, mover.input, &callback);
    }
    if (chance_.below(8) == 0) control(call.hconn, chance_.below(2) == 0 ? KXOP_STOP : KXOP_SUSPEND);
  }

  // Two callbacks that stop each other's connection would wait for ever.
  void interfere(int number) {
    Mover& mover = any();
    if (mover.number == number) return;
    if (chance_.below(8) != 0) {
      Application other = mover.application;
      // Q is a queue of its own, so these messages do not disturb the count on IN and OUT.
      other.put1("Q", "of another callback", KXPMO_SYNCPOINT);
      other.commit();
    } else if (mover.number > number) {
      // Waits can only lead from a lower number to a higher one, so they form no circle: 2 may
      // stop 5, but 5 does nothing when it draws 2.
      control(mover.application.hconn, chance_.below(2) == 0 ? KXOP_STOP : KXOP_SUSPEND);
    }
  }

  void controlThem(const std::stop_token& stop, bool registers) {
    while (!stop.stop_requested()) {
      Mover& mover = any();
      const KXHCONN hconn = mover.application.hconn;
      control(hconn, KXOP_START, chance_.below(2) == 0 ? KXCTLO_THREAD_AFFINITY : KXCTLO_NONE);
      control(hconn, KXOP_RESUME);
      std::this_thread::sleep_for(1ms);
      if (chance_.below(4) != 0) continue;
      // Registration is refused while consumption runs, hence the stop. Another thread may start
      // the connection again in between; then the old registration simply stays.
      control(hconn, KXOP_STOP);
      if (registers) registerAnew(mover);
    }
  }

  Chance chance_;
  const ShortPatience patience_;
  // A list, because each consumer's action keeps a reference to its mover, and list elements stay
  // where they are as the list grows.
  std::list<Mover> movers_;
  std::atomic<int> moves_ = 0;
};

TEST_F(RandomCallbacks, CommitEachMessageOnceOrLeaveItOnItsQueue) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(setting("KX_TEST_SECONDS", 1));
  {
    // At the end of this block the threads are asked to stop and joined, so none of them starts a
    // connection that is being disconnected below.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 3; ++i)
      threads.emplace_back([&, i](const std::stop_token& stop) { controlThem(stop, i == 0); });
    while (std::chrono::steady_clock::now() < end) {
      std::this_thread::sleep_for(std::chrono::milliseconds(chance_.below(300)));
      queueManager_->stop();
      queueManager_->start();
    }
  }
  for (const Mover& mover : movers_) {
    Application application = mover.application;  // callbacks of the others still look at this one
    while (application.disconnect() == failed(KXRC_CALL_IN_PROGRESS)) std::this_thread::yield();
  }

  // Counted after the disconnects, when no unit of work is open any more. 400 different texts mean
  // that none is lost, and one place for each means that none was committed twice.
  std::map<std::string, int> places;
  for (const char* queue : {"IN", "OUT"})
    for (const standin::Message& message : queueManager_->messages(queue)) ++places[message.data];
  EXPECT_EQ(places.size(), std::size_t{messages});
  for (const auto& [text, times] : places) EXPECT_EQ(times, 1) << text;
  std::printf("%d moves\n", moves_.load());
}

}  // namespace
