// Threads that work at the same time: each with a connection of its own, or all with the same handle.
#include <atomic>
#include <cstdlib>
#include <thread>

#include "tests/client/verbs/application.h"

namespace {

struct Sharing {
  const char* name;
  std::int32_t options;
  bool oneConnection;
};
std::ostream& operator<<(std::ostream& out, const Sharing& sharing) {
  return out << sharing.name;
}

class Threads : public VerbTest, public testing::WithParamInterface<Sharing> {
 protected:
  static constexpr int threads = 8;

  // KX_TEST_MESSAGES asks for another number than that of every day.
  static int messagesOfEach() {
    const char* wanted = getenv("KX_TEST_MESSAGES");
    return wanted != nullptr ? std::atoi(wanted) : 1250;
  }

  // Begins with its number. Now and then one takes several segments.
  static std::string message(int number) {
    const int fill = number % 100 == 0 ? 40'000 : number % 100;
    return std::to_string(number) + std::string(static_cast<std::size_t>(fill), '-');
  }

  // With a handle that makes nobody wait, calls that come together are refused and repeated.
  static Answer repeated(auto verb) {
    Answer answer = verb();
    while (answer == failed(KXRC_CALL_IN_PROGRESS)) {
      std::this_thread::yield();
      answer = verb();
    }
    return answer;
  }

  void putAndGet(Application application, KXHOBJ queue, int first) {
    if (!GetParam().oneConnection) {
      ASSERT_EQ(application.connect(GetParam().options), done);
      ASSERT_EQ(application.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue), done);
    }
    constexpr std::size_t room = 41'000;
    std::string received;
    for (int number = first; number < first + messagesOfEach(); ++number) {
      ASSERT_EQ(repeated([&] { return application.put(queue, message(number)); }), done);
      ASSERT_EQ(repeated([&] {
                  received.resize(room);
                  return application.get(queue, &received);
                }),
                done);
      const int itsNumber = std::atoi(received.c_str());
      ASSERT_EQ(received, message(itsNumber));
      ++timesReceived_.at(static_cast<std::size_t>(itsNumber));
    }
    if (!GetParam().oneConnection) {
      EXPECT_EQ(application.disconnect(), done);
    }
  }

  std::vector<std::atomic<int>> timesReceived_ =
      std::vector<std::atomic<int>>(static_cast<std::size_t>(threads * messagesOfEach()));
};

TEST_P(Threads, LoseDoubleAndAlterNoMessage) {
  Application shared(queueManager_);
  KXHOBJ queue = KXHOBJ_NONE;
  if (GetParam().oneConnection) {
    ASSERT_EQ(shared.connect(GetParam().options), done);
    ASSERT_EQ(shared.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue), done);
  }
  std::vector<std::thread> running;
  for (int i = 0; i < threads; ++i)
    running.emplace_back([&, i] { putAndGet(shared, queue, i * messagesOfEach()); });
  for (std::thread& thread : running) thread.join();

  EXPECT_TRUE(
      std::all_of(timesReceived_.begin(), timesReceived_.end(), [](int times) { return times == 1; }));
  EXPECT_TRUE(queueManager_.messages("Q").empty());
  if (GetParam().oneConnection) {
    EXPECT_EQ(shared.disconnect(), done);
  }
}

constexpr Sharing sharings[] = {
    {"OwnConnections", KXCNO_HANDLE_SHARE_NONE, false},
    {"HandleThatBlocks", KXCNO_HANDLE_SHARE_BLOCK, true},
    {"HandleThatRefuses", KXCNO_HANDLE_SHARE_NO_BLOCK, true},
};
INSTANTIATE_TEST_SUITE_P(With, Threads, testing::ValuesIn(sharings),
                         [](const auto& sharing) { return std::string(sharing.param.name); });

}  // namespace
