// Threads that work at the same time: each with a connection of its own, or all with the same handle.
#include <map>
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
  static constexpr int messagesOfEach = 1250;

  // With a handle that makes nobody wait, calls that come together are refused and repeated.
  static Answer repeated(auto verb) {
    Answer answer = verb();
    while (answer == failed(KXRC_CALL_IN_PROGRESS)) {
      std::this_thread::yield();
      answer = verb();
    }
    return answer;
  }

  void putAndGet(Application application, KXHOBJ queue, int thread, std::vector<std::string>* received) {
    if (!GetParam().oneConnection) {
      ASSERT_EQ(application.connect(GetParam().options), done);
      ASSERT_EQ(application.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue), done);
    }
    for (int i = 0; i < messagesOfEach; ++i) {
      const std::string data = std::to_string(thread) + "." + std::to_string(i);
      ASSERT_EQ(repeated([&] { return application.put(queue, data); }), done);
      std::string buffer;
      ASSERT_EQ(repeated([&] {
                  buffer.assign(20, '\0');
                  return application.get(queue, &buffer);
                }),
                done);
      received->push_back(buffer);
    }
    if (!GetParam().oneConnection) {
      EXPECT_EQ(application.disconnect(), done);
    }
  }
};

TEST_P(Threads, LoseAndDoubleNoMessage) {
  Application shared(queueManager_);
  KXHOBJ queue = KXHOBJ_NONE;
  if (GetParam().oneConnection) {
    ASSERT_EQ(shared.connect(GetParam().options), done);
    ASSERT_EQ(shared.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue), done);
  }
  std::vector<std::string> received[threads];
  std::vector<std::thread> running;
  for (int i = 0; i < threads; ++i)
    running.emplace_back([&, i] { putAndGet(shared, queue, i, &received[i]); });
  for (std::thread& thread : running) thread.join();

  std::map<std::string, int> times;
  for (const auto& ofThread : received)
    for (const std::string& data : ofThread) ++times[data];
  EXPECT_EQ(times.size(), static_cast<std::size_t>(threads * messagesOfEach));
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
