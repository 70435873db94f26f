// Applications whose connections share a socket, and who do not notice.
#include <atomic>
#include <chrono>
#include <functional>
#include <random>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "tests/client/sharing/longest_news.h"
#include "tests/client/verbs/application.h"

namespace {

using standin::Step;

constexpr std::int32_t shares = KXCNO_HANDLE_SHARE_NONE | KXCNO_ALL_CONVERSATIONS_SHARE;
// The number of threads, of queues (Q0 to Q9) and of gets that HearOfItsLossAtOnce waits for:
// these must stay equal, since each thread there waits in one get on its own queue.
constexpr int connections = 10;

class SharedSocketVerbs : public VerbTest {
 protected:
  void prepare() override {
    for (int i = 0; i < connections; ++i) queueManager_.defineQueue(queueOf(i));
  }
  static std::string queueOf(int number) { return "Q" + std::to_string(number); }

  // Returns only when all ten threads have been joined, so the work may hold references to the
  // caller's locals. A failed ASSERT inside the work leaves only that thread's function; the other
  // threads go on.
  static void inTenThreads(const std::function<void(int number)>& work) {
    std::vector<std::thread> threads;
    for (int i = 0; i < connections; ++i) threads.emplace_back(work, i);
    for (auto& thread : threads) thread.join();
  }
};

TEST_F(SharedSocketVerbs, LoseDoubleAndMixUpNothing) {
  constexpr int rounds = 40;
  constexpr int messages = 50;
  inTenThreads([&](int number) {
    for (int round = 0; round < rounds; ++round) {
      Application application(queueManager_);
      ASSERT_EQ(application.connect(shares), done);
      KXHOBJ queue = KXHOBJ_NONE;
      ASSERT_EQ(application.open(queueOf(number), KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue), done);
      for (int message = 0; message < messages; ++message) {
        // The number tells the messages of one thread apart, the letter tells the threads apart,
        // and the length varies. Message 3 of round 2 in thread 1 is "103" and 111 times 'b'. The
        // longest has 4 digits and 1813 letters, well within the 5000 bytes of the get below.
        const auto data =
            std::to_string(round * messages + message) +
            std::string(static_cast<std::size_t>(message * 37), static_cast<char>('a' + number));
        ASSERT_EQ(application.put(queue, data), done);
        std::string received(5000, '\0');
        ASSERT_EQ(application.get(queue, &received), done);
        ASSERT_EQ(received, data);
      }
      ASSERT_EQ(application.disconnect(), done);
    }
  });
  // Each get above took back what was just put, so a message still here would be a double.
  for (int i = 0; i < connections; ++i) EXPECT_TRUE(queueManager_.messages(queueOf(i)).empty());
  // Of 400 connects, more than 200 must show up as started conversations, or the run has shared
  // too little to prove its point.
  EXPECT_GT(queueManager_.requests(Step::startConversation), connections * rounds / 2);
}

TEST_F(SharedSocketVerbs, HearOfItsLossAtOnce) {
  // Written by the breaking thread and read by the ten others, hence atomic.
  std::atomic<std::chrono::steady_clock::time_point> lost{};
  std::thread breaking([&] {
    EXPECT_TRUE(
        queueManager_.waitUntil([](const standin::Counters& now) { return now.waitingGets == connections; }));
    // Taken before the break: a get may return while breakConnections is still running, and would
    // otherwise measure from the clock's epoch.
    lost = std::chrono::steady_clock::now();
    queueManager_.breakConnections();
  });
  inTenThreads([&](int number) {
    Application application(queueManager_);
    ASSERT_EQ(application.connect(shares), done);
    KXHOBJ queue = KXHOBJ_NONE;
    ASSERT_EQ(application.open(queueOf(number), KXOO_INPUT_SHARED, &queue), done);
    std::string data(100, '\0');
    // The wait has no limit and nobody puts a message, so only the loss of the connection can end
    // this get.
    EXPECT_EQ(application.get(queue, &data, KXGMO_WAIT | KXGMO_NO_SYNCPOINT, KX_UNLIMITED),
              failed(KXRC_CONNECTION_BROKEN));
    EXPECT_LT(std::chrono::steady_clock::now() - lost.load(), longestNews);
    EXPECT_EQ(application.disconnect(), failed(KXRC_CONNECTION_BROKEN));
  });
  breaking.join();
  // The fixture's own connection, idle all the while, is lost as well.
  EXPECT_EQ(application_.disconnect(), failed(KXRC_CONNECTION_BROKEN));
}

// A verb whose socket may go at any moment either works or says so. Whether to go on with the connection.
bool worked(const Answer& answer) {
  if (answer == done) return true;
  const std::set<std::int32_t> losses{KXRC_CONNECTION_BROKEN, KXRC_QUEUE_MANAGER_UNAVAILABLE,
                                      KXRC_HOST_NOT_AVAILABLE, KXRC_CHANNEL_ERROR};
  // Any other answer, a warning included, counts as a test failure, but the caller still gets
  // false and gives up the connection in the same way.
  EXPECT_TRUE(answer.compCode == KXCC_FAILED && losses.contains(answer.reason)) << answer;
  return false;
}

// What is got was put once, and by nobody else.
void useConnection(Application& application, const std::string& queue, const std::string& data,
                   std::set<std::string>* underWay) {
  KXHOBJ hobj = KXHOBJ_NONE;
  if (!worked(application.open(queue, KXOO_INPUT_SHARED | KXOO_OUTPUT, &hobj))) return;
  // Noted before the put, because a put that reports a broken connection may still have left its
  // message on the queue, for a later life of this thread to get.
  underWay->insert(data);
  if (!worked(application.put(hobj, data))) return;
  std::string received(100, '\0');
  if (!worked(application.get(hobj, &received))) return;
  // The message may come from an earlier life, so it is looked up in the set and not compared with
  // data. Erasing gives 0 for a second copy and for a message of another thread.
  EXPECT_EQ(underWay->erase(received), 1U) << received;
  worked(application.close(&hobj));
}

TEST_F(SharedSocketVerbs, SurviveSocketsThatBreakAtAnyMoment) {
  constexpr int breaks = 40;
  std::atomic<bool> ends = false;
  std::thread breaking([&] {
    // Seeded by default, so the numbers are the same in every run; only the timing of the threads
    // differs.
    std::minstd_rand random;
    for (int i = 0; i < breaks; ++i) {
      // Waits for 0 to 19 further connects: at 100 connects and a remainder of 7 the break comes
      // after the 107th. The sleep of less than a millisecond then moves it to some point within
      // the verbs that follow.
      const auto connects = queueManager_.counters().connects + static_cast<int>(random() % 20);
      EXPECT_TRUE(
          queueManager_.waitUntil([&](const standin::Counters& now) { return now.connects >= connects; }));
      std::this_thread::sleep_for(std::chrono::microseconds(random() % 1000));
      queueManager_.breakConnections();
    }
    // Set only after the last break, since the waits above need the ten threads to go on
    // connecting.
    ends = true;
  });
  inTenThreads([&](int number) {
    std::set<std::string> underWay;
    // The life also counts up when a connect fails, so a text such as "3/17" is never put twice.
    for (int life = 0; !ends; ++life) {
      Application application(queueManager_);
      if (!worked(application.connect(shares))) continue;
      useConnection(application, queueOf(number), std::to_string(number) + "/" + std::to_string(life),
                    &underWay);
      // Called even if useConnection gave up early. The handle must be reset whether or not the
      // disconnect works.
      worked(application.disconnect());
      EXPECT_EQ(application.hconn, KXHCONN_NONE);
    }
  });
  breaking.join();
}

void expectRoundTrip(const standin::QueueManager& queueManager) {
  Application application(queueManager);
  ASSERT_EQ(application.connect(shares), done);
  KXSTS status = KXSTS_DEFAULT;
  KXSTAT(application.hconn, KXSTAT_RECONNECTION, &status, &application.answer.compCode,
         &application.answer.reason);
  // The round trip has to work on the first connection, not by way of a reconnection.
  EXPECT_EQ(status.Reason, KXRC_NONE);
  KXHOBJ queue = KXHOBJ_NONE;
  ASSERT_EQ(application.open("ORDERS", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue), done);
  ASSERT_EQ(application.put(queue, "one tea"), done);
  std::string received(100, '\0');
  EXPECT_EQ(application.get(queue, &received), done);
  EXPECT_EQ(received, "one tea");
  EXPECT_EQ(application.disconnect(), done);
}

// They would send messages ahead on a shared socket.
TEST(PartnersWithoutDirectGets, ServeGetsAllTheSame) {
  for (const int level : {12, 10, 9, 8}) {
    SCOPED_TRACE(level);
    standin::QueueManager queueManager({.level = level});
    queueManager.defineQueue("ORDERS");
    expectRoundTrip(queueManager);
    EXPECT_EQ(queueManager.problems(), "");
  }
}

TEST(PartnersWithoutDirectGets, AreMadeByTheEnvironment) {
  // Set before the application exists; the queue manager keeps its default level, so the variable
  // is the only difference.
  setenv("KX_NOSYNCGET", "1", 1);
  standin::QueueManager queueManager;
  queueManager.defineQueue("ORDERS");
  expectRoundTrip(queueManager);
}

}  // namespace
