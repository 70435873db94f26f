// Puts that do not wait for their reply.
#include <set>
#include <thread>

#include "tests/client/verbs/application.h"

namespace {

using standin::Field;
using standin::Step;
using Identifiers = std::multiset<std::string>;

// Takes an array of exactly 24 bytes, of whatever byte type the structure has. The explicit length
// keeps zero bytes inside the identifier.
template <typename Byte>
std::string identifier(const Byte (&bytes)[24]) {
  return {reinterpret_cast<const char*>(bytes), sizeof bytes};
}

class AsynchronousPuts : public VerbTest {
 protected:
  static constexpr std::int32_t options = KXPMO_ASYNC_RESPONSE | KXPMO_NO_SYNCPOINT | KXPMO_NEW_MSG_ID;

  // The identifier that the application learns at once.
  static std::string put(const Application& application, KXHOBJ queue) {
    // Descriptor, options and answer are local, and the application is only read, so several
    // threads can put through the same one.
    KXMD md = KXMD_DEFAULT;
    md.Persistence = KXPER_NOT_PERSISTENT;
    KXPMO pmo = putOptions(options);
    Answer answer;
    KXPUT(application.hconn, queue, &md, &pmo, 4, "data", &answer.compCode, &answer.reason);
    EXPECT_EQ(answer, done);
    return identifier(md.MsgId);
  }
  // Of all messages, once the queue manager has taken them.
  Identifiers identifiersOnQueue(Application& application) {
    // The puts themselves did not wait; the commit, sent behind them on the same connection, does.
    // Without it some messages might not be on the queue yet.
    EXPECT_EQ(application.commit(), done);
    Identifiers found;
    for (const auto& message : queueManager_.messages("Q"))
      found.insert(identifier(message.descriptor.messageId));
    return found;
  }
};

TEST_F(AsynchronousPuts, GoOnWhileTheQueueManagerIsSilent) {
  Identifiers given{put(application_, queue_)};  // brings identifiers for the others
  queueManager_.stall();
  // If one of these waited for a reply, the test would hang here, because resume comes after the
  // loop.
  for (int i = 0; i < 100; ++i) given.insert(put(application_, queue_));
  queueManager_.resume();
  EXPECT_EQ(identifiersOnQueue(application_), given);
}

// Whatever range of identifiers the queue manager offers at a time.
TEST_F(AsynchronousPuts, OfManyThreadsNeverShareAnIdentifier) {
  // Each thread puts 700 messages through the shared connection and 700 through its own, 11200 in
  // all.
  constexpr int threads = 8, putsOfEach = 700;
  Application shared(queueManager_);
  KXHOBJ sharedQueue;
  ASSERT_EQ(shared.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  ASSERT_EQ(shared.open("Q", KXOO_OUTPUT, &sharedQueue), done);
  // The shared connection alone needs 5600 identifiers, more than one range of 1000 holds, so the
  // threads also meet where a new range begins.
  queueManager_.failNext(Step::serviceProvider, {.times = 0, .numbers = {{Field::tagCount, 1000}}});

  std::vector<std::string> given[threads];
  std::vector<std::thread> running;
  // Each thread fills its own vector, so no lock is needed; the vectors are read after the joins.
  for (auto& ofThread : given)
    running.emplace_back([&] {
      Application own(queueManager_);
      KXHOBJ ownQueue;
      ASSERT_EQ(own.connect(), done);
      ASSERT_EQ(own.open("Q", KXOO_OUTPUT, &ownQueue), done);
      for (int i = 0; i < putsOfEach; ++i) {
        ofThread.push_back(put(shared, sharedQueue));
        ofThread.push_back(put(own, ownQueue));
      }
      // The commit at the end covers the shared connection only, so the own connections are
      // finished before the queue is looked at.
      EXPECT_EQ(own.disconnect(), done);
    });
  for (std::thread& thread : running) thread.join();

  Identifiers all;
  for (const auto& ofThread : given) all.insert(ofThread.begin(), ofThread.end());
  // The multiset keeps duplicates and the set drops them, so the full 11200 here means that no
  // identifier was given twice.
  EXPECT_EQ(std::set(all.begin(), all.end()).size(), 2U * threads * putsOfEach);
  EXPECT_TRUE(identifiersOnQueue(shared) == all);
  EXPECT_EQ(shared.disconnect(), done);
}

}  // namespace
