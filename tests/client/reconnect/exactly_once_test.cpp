// Numbered messages go through two queues while their queue manager takes one blow after another.
//
// KX_TEST_ROUNDS sets the number of blows, KX_TEST_MESSAGES that of the messages, KX_TEST_SEED repeats a run.
#include <atomic>
#include <cstring>
#include <list>
#include <random>
#include <thread>
#include <utility>

#include "tests/client/reconnect/reconnect_fixture.h"

namespace {

using standin::Step;

constexpr int producers = 4;
constexpr int largestUnit = 3;  // messages
constexpr auto patience = std::chrono::minutes(2);
constexpr Answer backedOut = failed(KXRC_UNIT_OF_WORK_BACKED_OUT);
constexpr Answer unknown = failed(KXRC_OUTCOME_UNKNOWN);

// An unset variable gives the default; text that does not begin with a number gives 0.
int setting(const char* name, int otherwise) {
  const char* text = getenv(name);
  return text != nullptr ? atoi(text) : otherwise;
}

bool becomesTrue(const std::function<bool()>& condition) {
  const auto end = std::chrono::steady_clock::now() + patience;
  // Gives up as soon as the test has failed anywhere, so that the threads end soon instead of
  // using up their patience.
  while (!condition() && !testing::Test::HasFailure() && std::chrono::steady_clock::now() < end)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  return condition();
}

// An application that connects and opens once.
struct Client : Application {
  Client(const standin::QueueManager& queueManager, const char* from, std::int32_t readAhead, const char* to)
      : Application(queueManager) {
    EXPECT_EQ(connect(KXCNO_RECONNECT | KXCNO_HANDLE_SHARE_BLOCK | KXCNO_ALL_CONVERSATIONS_SHARE), done);
    EXPECT_EQ(open(from, KXOO_INPUT_SHARED | KXOO_OUTPUT | readAhead, &input), done);
    EXPECT_EQ(open(to, KXOO_OUTPUT, &output), done);
  }

  KXHOBJ input = KXHOBJ_NONE;
  KXHOBJ output = KXHOBJ_NONE;
};

// Ends the unit of work after its last verb has answered.
Answer conclude(Application& application, Answer last) {
  // A commit may succeed, be backed out or stay unknown, and the caller has to cope with each. If
  // the last verb failed, the unit must already be doomed; it is backed out here so that the next
  // one starts afresh.
  if (last == done) {
    const Answer answer = application.commit();
    EXPECT_TRUE(answer == done || answer == backedOut || answer == unknown) << answer;
    return answer;
  }
  EXPECT_EQ(last, backedOut);
  EXPECT_EQ(application.backOut(), done);
  return backedOut;
}

// The put joins the unit of work of the message just delivered, so both are committed or neither
// is. CallbackArea holds the address of the client, which must outlive the consumer.
void moveInCallback(KXHCONN hconn, KXMD*, KXGMO*, void* buffer, KXCBC* context) {
  const auto& client = *static_cast<const Client*>(context->CallbackArea);
  Application application = client;
  if (context->CallType == KXCBCT_MESSAGE_REMOVED) {
    const std::string_view data(static_cast<const char*>(buffer), context->DataLength);
    conclude(application, application.put(client.output, data, KXPMO_SYNCPOINT));
    return;
  }
  Answer answer{context->CompCode, context->Reason};
  // A call without a message brings a failure. The unit is backed out first, and then the consumer
  // is resumed to get its messages again.
  conclude(application, answer);
  KXCBD callback = KXCBD_DEFAULT;
  KXCB(hconn, KXOP_RESUME, &callback, client.input, nullptr, nullptr, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, done);
}

// Producers put numbers to IN, movers take them to OUT, and the test's own thread strikes in
// between. The two sides pace each other: producers raise produced_ and pause once it reaches
// allowed_, while the striking thread raises allowed_ and waits for produced_.
class ExactlyOnce : public testing::Test {
 protected:
  // A producer's marker tells how many of its messages are committed.
  void produce(Client& client, int producer) {
    std::mt19937 random(seed_ + producer);
    const int share = messages_ / producers;
    const std::int32_t options = KXPMO_SYNCPOINT | (producer % 2 == 0 ? KXPMO_ASYNC_RESPONSE : 0);
    // The marker is taken and its successor put in the same unit of work as the numbers. If that
    // unit is backed out, the old marker is there again and the same numbers are put anew.
    int before = 0, after = 0;  // the last unit of work
    for (Answer outcome = done; !HasFailure();) {
      std::string marker(20, '\0');
      Answer answer = client.get(client.input, &marker, KXGMO_SYNCPOINT | KXGMO_WAIT, 60000);
      ASSERT_EQ(answer, done);
      const int committed = std::stoi(marker);
      // With before 3 and after 5, the marker must say 5 after a commit that succeeded and 3 after
      // a back-out; after an unknown outcome either will do.
      ASSERT_TRUE((committed == after && outcome != backedOut) || (committed == before && outcome != done))
          << "the marker says " << committed << " after " << outcome << " for " << before << " to " << after;
      unknownOutcomes_ += outcome == unknown;
      // Counts what the marker confirms, not what was put, so an unknown outcome is counted
      // correctly: in the example by 2 or by 0.
      produced_ += committed - before;
      // Leaves with the marker taken but not committed; the back-out after the loop returns it.
      if (committed == share) break;

      becomesTrue([&] { return produced_ < allowed_; });
      before = committed;
      // One to three messages, but none beyond the share. The ranges of the producers do not
      // overlap: with a share of 500, producer 2 puts 1000 to 1499.
      after = std::min(share, before + 1 + static_cast<int>(random() % largestUnit));
      for (int i = before; i < after && answer == done; ++i)
        answer = client.put(client.output, std::to_string(producer * share + i), options);
      if (answer == done) answer = client.put(client.input, std::to_string(after), options);
      outcome = conclude(client, answer);
    }
    EXPECT_EQ(client.backOut(), done);
  }

  void moveWithGets(Client& client, const std::stop_token& stop) {
    while (!stop.stop_requested() && !HasFailure()) {
      std::string data(20, '\0');
      // The short wait lets the loop notice a request to stop while the queue is empty.
      const Answer answer = client.get(client.input, &data, KXGMO_SYNCPOINT | KXGMO_WAIT, 50);
      if (answer == failed(KXRC_NO_MSG_AVAILABLE)) continue;
      ASSERT_EQ(answer, done);
      conclude(client, client.put(client.output, data, KXPMO_SYNCPOINT));
    }
  }

  static void moveWithCallback(Client& client, std::int32_t options) {
    KXCBD callback = KXCBD_DEFAULT;
    callback.CallbackArea = &client;
    callback.CallbackFunction = moveInCallback;
    KXMD md = KXMD_DEFAULT;
    KXGMO gmo = getOptions(options);
    KXCTLO control = KXCTLO_DEFAULT;
    Answer answer;
    KXCB(client.hconn, KXOP_REGISTER, &callback, client.input, &md, &gmo, &answer.compCode, &answer.reason);
    ASSERT_EQ(answer, done);
    KXCTL(client.hconn, KXOP_START, &control, &answer.compCode, &answer.reason);
    ASSERT_EQ(answer, done);
  }

  void strike(std::mt19937& random) {
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 2000));
    // The seed fixes the sequence of draws, so adding or reordering one changes the blows that a
    // given seed repeats.
    switch (random() % 4) {
      case 0:
        queueManager_.stop();
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 10000));
        return queueManager_.start();
      case 1: {
        constexpr Step cut[]{Step::messageAhead, Step::get, Step::put, Step::commit};
        return queueManager_.failNext(cut[random() % std::size(cut)], {.breakOffAfter = 1 + random() % 51});
      }
      // The commit is carried out but the connection closes, which leaves the client to find out
      // the outcome.
      case 2: return queueManager_.failNext(Step::commit, {.close = standin::Close::afterProcessing});
      default: return sendClientsElsewhere(queueManager_);
    }
  }

  // For as long as they get on. A look at a queue copies it and holds them up, so a long one is looked at
  // seldom.
  void awaitMovers() {
    auto lastProgress = std::chrono::steady_clock::now();
    for (int moved = 0; moved < messages_ && !HasFailure();) {
      // Grows with the number of messages: 2000 of them make it 40 milliseconds.
      std::this_thread::sleep_for(std::chrono::microseconds(20) * messages_);
      const int depth = static_cast<int>(queueManager_.messages("OUT").size());
      // Patience runs from the last change of depth, not from the start, so a slow run may go on
      // as long as it moves.
      if (std::exchange(moved, depth) != depth) lastProgress = std::chrono::steady_clock::now();
      ASSERT_TRUE(std::chrono::steady_clock::now() - lastProgress < patience)
          << moved << " are moved, " << queueManager_.messages("IN").size() << " wait";
    }
  }

  // Rounded down to a multiple of the producers, so that their shares cover all the numbers: 2003
  // becomes 2000.
  const int messages_ = setting("KX_TEST_MESSAGES", 2000) / producers * producers;
  const int blows_ = setting("KX_TEST_ROUNDS", 50);
  // The shift keeps the random value within the range of int.
  const unsigned seed_ = setting("KX_TEST_SEED", static_cast<int>(std::random_device()() >> 1));
  standin::QueueManager queueManager_;
  std::atomic<int> produced_ = 0;
  std::atomic<int> allowed_ = 0;  // so that the blows come while there is work
  std::atomic<int> unknownOutcomes_ = 0;
};

TEST_F(ExactlyOnce, EveryNumberArrives) {
  configureReconnection();
  printf("seed %u\n", seed_);
  for (const char* name : {"IN", "OUT"})
    queueManager_.defineQueue(name, {.defaultPersistence = KXPER_PERSISTENT});
  // A list, as its elements stay in place when more are added; threads and callbacks hold
  // references to them. It is declared before the threads, so these are joined before the clients
  // go.
  std::list<Client> clients;
  Client& withGets = clients.emplace_back(queueManager_, "IN", 0, "OUT");
  moveWithCallback(clients.emplace_back(queueManager_, "IN", 0, "OUT"), KXGMO_SYNCPOINT);
  // IN makes its messages persistent by default, so this option puts these gets under syncpoint
  // too.
  moveWithCallback(clients.emplace_back(queueManager_, "IN", KXOO_READ_AHEAD, "OUT"),
                   KXGMO_SYNCPOINT_IF_PERSISTENT);
  std::jthread mover([&](const std::stop_token& stop) { moveWithGets(withGets, stop); });
  std::vector<std::jthread> threads;
  for (int producer = 0; producer < producers; ++producer) {
    const std::string markers = "MARKER." + std::to_string(producer);
    queueManager_.defineQueue(markers, {.defaultPersistence = KXPER_PERSISTENT});
    // The marker must be there before its producer starts, as that begins by getting it.
    queueManager_.put(markers, {"0"});
    Client& client = clients.emplace_back(queueManager_, markers.c_str(), 0, "IN");
    threads.emplace_back([&, producer] { produce(client, producer); });
  }

  std::mt19937 random(seed_);
  // Spreads the blows evenly: 2000 messages and 50 blows put the first at 39 and the second at 78.
  // The wider type keeps the product from overflowing.
  const auto mark = [&](int blow) { return static_cast<int>(std::int64_t{messages_} * blow / (blows_ + 1)); };
  for (int blow = 1; blow <= blows_; ++blow) {
    // Raised to the next mark before this one is awaited, so that producers still have work when
    // the blow falls.
    allowed_ = mark(blow + 1);
    if (!becomesTrue([&] { return produced_ >= mark(blow); })) break;
    strike(random);
  }
  // One more than can be produced, so no producer is held back any longer.
  allowed_ = messages_ + 1;
  // Joins the producers, so nothing is added to IN while the movers empty it. The mover with gets
  // is stopped after that, since it has to help.
  threads.clear();
  awaitMovers();
  mover = {};
  for (Client& client : clients) EXPECT_NE(client.disconnect().compCode, KXCC_FAILED);

  std::vector<int> arrivals(messages_);
  // A number outside the range makes at() throw. Counting the entries equal to 1 reveals both lost
  // and doubled messages, which a mere total could hide.
  for (const standin::Message& message : queueManager_.messages("OUT"))
    ++arrivals.at(std::stoi(message.data));
  EXPECT_EQ(std::ranges::count(arrivals, 1), messages_);
  EXPECT_TRUE(queueManager_.messages("IN").empty());
  EXPECT_EQ(queueManager_.problems(), "");
  // Fewer reconnections than blows would mean that some blows hit nothing.
  EXPECT_GE(queueManager_.requests(Step::reconnected), blows_);
  printf(
      "%d messages, %d blows, %d reconnections, %d unknown outcomes of producers, %d messages to callbacks\n",
      messages_, blows_, queueManager_.requests(Step::reconnected), unknownOutcomes_.load(),
      queueManager_.requests(Step::messageAhead));
}

}  // namespace
