/*
 * Checks that a thread's work area is set up by its first verb and taken down on request or at the
 * thread's end, and what then becomes of its connections. Ending a thread deletes those bound to
 * it and those it still holds, while an idle shared one lives on for other threads.
 */
#include "lib/client/connection/thread_work.h"

#include <cstdlib>
#include <thread>

#include "platform/common/code_pages.h"
#include "platform/utilities/connection_handle_numbers.h"
#include "tests/client/connection/client_thread.h"

namespace kx {
namespace {

bool exists(std::int32_t hconn) {
  // Only the return code matters here, so none of the entry's details are asked for.
  return zutLookupGet(zutCommonAnchor().Connections, LookupBy::assignedHandle, hconn, nullptr, nullptr,
                      nullptr) == rcOk;
}

TEST(ThreadWork, LivesFromTheFirstVerbToTheLastConnection) {
  setenv("KXCCSID", "1208", 1);
  Work* work = useClient();
  EXPECT_EQ(useClient(), work);
  EXPECT_EQ(processCcsid(), 1208);
  EXPECT_EQ(work->Thread->setUp, 1U);

  ThreadControlBlock* thread = work->Thread;
  rccTermThreadWork(work);
  EXPECT_EQ(thread->workArea, nullptr);
  EXPECT_EQ(thread->setUp, 0U);
  EXPECT_TRUE(thread->destructors.empty());
  EXPECT_EQ(useClient(), thread->workArea);
}

TEST(ThreadWork, EndOfAThreadDeletesItsConnections) {
  std::int32_t bound = 0, another = 0, held = 0, idle = 0;
  std::thread([&] {
    Work* work = useClient();
    bound = connect(work, KXCNO_HANDLE_SHARE_NONE, "QM1")->Hconn;
    another = connect(work, KXCNO_HANDLE_SHARE_NONE, "QM2")->Hconn;
    idle = connect(work, KXCNO_HANDLE_SHARE_BLOCK)->Hconn;
    held = connect(work, KXCNO_HANDLE_SHARE_BLOCK)->Hconn;

    // The thread ends in the middle of two verbs, one inside the other.
    Outcome outcome;
    LookupEntry* token = nullptr;
    for (int i = 0; i < 2; ++i) {
      // The second lock succeeds because the nesting says that it comes from inside the first.
      // Neither is released, so the thread ends with both in force.
      work->ExitNesting = static_cast<std::uint16_t>(i);
      rccLockConnection(work, held, lockEstablished, &token, 0, 0, &outcome.compCode, &outcome.reason);
      EXPECT_EQ(outcome, done);
    }
  }).join();
  for (const std::int32_t hconn : {bound, another, held}) EXPECT_FALSE(exists(hconn));
  EXPECT_TRUE(exists(idle));
  EXPECT_EQ(disconnect(useClient(), idle), done);
}

}  // namespace
}  // namespace kx
