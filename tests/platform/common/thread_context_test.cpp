/*
 * Follows a thread's control block from its first use to the thread's end, and what happens around
 * it: destructors, created threads, forks and the end of the process. Most bodies run in fresh
 * threads, because the block belongs to a thread and is given up only when that thread ends.
 * Destructors report into the shared list calls, which is read after a join. Cases that would
 * spoil the process for other tests run in a child, whose exit status carries the verdict.
 */
#include "platform/common/thread_context.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "platform/common/failure_records.h"
#include "platform/common/synchronisation.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

std::vector<std::string> calls;  // made by the ending thread, read after it was joined

void noteCall(void*, void* name) {
  calls.emplace_back(static_cast<const char*>(name));
}
// Registration takes an untyped argument. The constness is dropped only for the way there, and
// noteCall reads the text as const again.
void* named(const char* name) {
  return const_cast<char*>(name);
}

// A new thread is used because the test's own thread may already have a block from an earlier
// test.
TEST(ControlBlock, StaysFromFirstUseUntilTheThreadEnds) {
  std::thread([] {
    EXPECT_EQ(xihQueryThreadEntry2(), nullptr);
    ASSERT_EQ(xcsInitialize(initialiseBlockOnly, 9, 0, nullptr, nullptr), rcOk);
    auto* thread = xihQueryThreadEntry2();
    ASSERT_NE(thread, nullptr);
    // Creating the block alone is not counted in setUp, while the two following calls, one for a
    // new pool and one for an adopted pool, bring it to 2.
    EXPECT_EQ(thread->setUp, 0U);

    SubPool pool{};
    ASSERT_EQ(xcsInitialize(initialiseThread, 1032, 0, "", &pool), rcOk);
    EXPECT_EQ(pool, (SubPool{{threadSubPoolKind, thread->threadNumber, 0}}));
    SubPool adopted = xcsIC_SYSTEM_SUBPOOL;
    ASSERT_EQ(xcsInitialize(initialiseAdoptPool, 0, 0, nullptr, &adopted), rcOk);
    EXPECT_EQ(adopted, xcsIC_SYSTEM_SUBPOOL);
    EXPECT_EQ(thread->setUp, 2U);

    EXPECT_EQ(xcsTerminate(adopted, 4), rcOk);
    EXPECT_EQ(xcsTerminate(pool, 9), rcOk);
    EXPECT_EQ(thread->setUp, 0U);
    // Terminating brings the count back to 0, yet the same block stays with the thread.
    EXPECT_EQ(xihQueryThreadEntry2(), thread);
  }).join();
}

// What a verb's clean-up does at thread end: it uses locks and trace, and changes the list it is called from.
void cleanUpLikeAVerb(void*, void*) {
  ASSERT_NE(xihQueryThreadEntry2(), nullptr);
  const FunctionTrace trace(componentClient, 1);
  MutexHandle mutex = nullptr;
  ASSERT_EQ(xcsCreateThreadMutexSemX(&mutex, 0, 2), rcOk);
  EXPECT_EQ(MutexHold(mutex).result(), rcOk);
  EXPECT_EQ(xcsDestroyThreadMutexSem(&mutex), rcOk);
  // A destructor is taken off the list before it runs, so it no longer finds itself there.
  EXPECT_EQ(xcsUnregisterDestructor(1, 2, cleanUpLikeAVerb, nullptr, nullptr, true), rcNoSuchValue);
  // With true as the last argument the entry is run as well as removed, which is why "oldest" is
  // noted before "older". With false, as for "gone", it is only removed.
  EXPECT_EQ(xcsUnregisterDestructor(1, 2, noteCall, nullptr, named("oldest"), true), rcOk);
  // An entry added during the clean-up is now the newest, so it runs next, ahead of "older".
  EXPECT_EQ(xcsRegisterDestructor(1, 2, noteCall, nullptr, named("added meanwhile")), rcOk);
}

TEST(ThreadEnd, RunsEachDestructorOnceNewestFirst) {
  calls.clear();
  // The routine runs after all destructors, and the block must still exist then.
  registerThreadEndRoutine([](bool lastThread) {
    calls.emplace_back(lastThread ? "last thread" : "thread end");
    EXPECT_NE(xihQueryThreadEntry2(), nullptr);
  });
  // This thread needs a block too, otherwise the one started below would be the last and report
  // "last thread".
  xcsInitialize(initialiseBlockOnly, 9, 0, nullptr, nullptr);
  std::thread([] {
    xcsInitialize(initialiseBlockOnly, 9, 0, nullptr, nullptr);
    xcsRegisterDestructor(1, 2, noteCall, nullptr, named("oldest"));
    xcsRegisterDestructor(1, 2, noteCall, nullptr, named("older"));
    xcsRegisterDestructor(1, 2, cleanUpLikeAVerb, nullptr, nullptr);
    xcsRegisterDestructor(1, 2, noteCall, nullptr, named("newest"));
    xcsRegisterDestructor(1, 2, noteCall, nullptr, named("gone"));
    EXPECT_EQ(xcsUnregisterDestructor(1, 2, noteCall, nullptr, named("gone"), false), rcOk);
  }).join();
  registerThreadEndRoutine(nullptr);
  EXPECT_EQ(calls, (std::vector<std::string>{"newest", "oldest", "added meanwhile", "older", "thread end"}));
}

// Shared between the creator and threadBody. The plain fields are read by the creator only after
// it has waited for the thread, and mayEnd is atomic because both sides use it at the same time.
struct StartedThread {
  std::uint32_t number = 0;
  std::atomic<bool> mayEnd{false};
  std::uint32_t numberSeen = 0;
  ResultCode waitOnItself = rcOk;
  sigset_t signals{};
};

void threadBody(void* argument) {
  auto& started = *static_cast<StartedThread*>(argument);
  // The number must be stored before the body starts, and it must equal the one in the thread's
  // own block, otherwise 0 is kept as a mark.
  started.numberSeen = started.number;
  if (xihQueryThreadEntry2()->threadNumber != started.number) started.numberSeen = 0;
  started.waitOnItself = xcsWaitThread(started.number);
  // With no new set given, this only reads the mask the thread was started with.
  pthread_sigmask(SIG_SETMASK, nullptr, &started.signals);
  while (!started.mayEnd) sleepMilliseconds(1);
}

TEST(CreatedThread, CanBeWaitedForBySeveralAndLate) {
  StartedThread started;
  ASSERT_EQ(xcsCreateKXThread(29, &started.number, 1, threadBody, &started), rcOk);
  std::atomic<int> waited{0};
  std::vector<std::thread> waiters;
  for (int i = 0; i < 3; ++i)
    waiters.emplace_back([&] {
      // A waiter that comes after the end gets rcThreadEnded instead of rcOk, and both count as
      // having waited.
      const auto code = xcsWaitThread(started.number);
      if (code == rcOk || code == rcThreadEnded) ++waited;
    });
  // No waiter can be through yet, because the body loops until mayEnd is set.
  EXPECT_EQ(waited, 0);
  started.mayEnd = true;
  for (auto& waiter : waiters) waiter.join();

  EXPECT_EQ(waited, 3);
  EXPECT_EQ(xcsWaitThread(started.number), rcThreadEnded);
  EXPECT_EQ(started.numberSeen, started.number);
  EXPECT_EQ(started.waitOnItself, rcOwnThread);
  // A created thread starts with SIGTERM blocked, but SIGSEGV stays open.
  EXPECT_TRUE(sigismember(&started.signals, SIGTERM));
  EXPECT_FALSE(sigismember(&started.signals, SIGSEGV));
}

// The status that the child ends with, or -1 when a signal ended it, such as the alarm of one that hangs.
int statusOfChild(int (*body)()) {
  const pid_t child = fork();
  if (child == 0) {
    alarm(30);
    // Leaves without the exit handlers and static destructors, which belong to the parent.
    _exit(body());
  }
  int status = 0;
  waitpid(child, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// A fork copies only the calling thread. A lock held by another thread at that moment stays locked
// in the child for good, so a child that touched it would hang until the alarm.
TEST(Fork, ChildOfAnInitialisedProcessIsRefusedAndTouchesNoLock) {
  std::atomic<bool> stop{false};
  std::vector<std::thread> busy;  // so that some lock is held at the moment of most forks
  // The sink discards its lines but keeps tracing at work in the busy threads and in the child.
  setTraceSink([](std::string_view) {});
  for (int i = 0; i < 3; ++i)
    busy.emplace_back([&] {
      while (!stop) {
        // A new thread each time, so that a control block is created and given up again and again.
        std::thread([] { xcsInitialize(initialiseBlockOnly, 9, 0, nullptr, nullptr); }).join();
        xtr_parms("busy");
      }
    });
  ASSERT_EQ(xcsInitialize(initialiseBlockOnly, 9, 0, nullptr, nullptr), rcOk);
  EXPECT_FALSE(inForkedProcess());
  for (int i = 0; i < 20; ++i) {
    EXPECT_EQ(statusOfChild([] {
                xtr_parms("child");
                xcsFFSTSFn({}, componentClient, 1, 1, rcSystemFailure);
                const bool refused = xcsInitialize(initialiseThread, 0, 0, "", nullptr) == rcSystemFailure;
                return inForkedProcess() && refused && xcsWaitThread(1) != rcOk ? 0 : 1;
              }),
              0);
  }
  stop = true;
  for (auto& thread : busy) thread.join();
  // Taken away only after the joins, since the busy threads trace to the last.
  setTraceSink(nullptr);
}

TEST(Fork, ChildOfAnUnusedProcessStartsAfresh) {
  // Any earlier test that initialised the process leaves its id here, and a child would then be
  // refused.
  if (xihProcess.processId != 0) GTEST_SKIP() << "needs a process of its own";
  EXPECT_EQ(statusOfChild([] {
              const auto code = xcsInitialize(initialiseThread, 0, 0, "", nullptr);
              return code == rcOk && !inForkedProcess() ? 0 : 1;
            }),
            0);
}

// Runs in a process of its own, where the marked end concerns nobody else.
void endProcessWithThreadsAtWork() {
  StartedThread started;
  // Nobody sets mayEnd, so a wait that really waited for this thread would never return.
  xcsCreateKXThread(16, &started.number, 0, threadBody, &started);
  EventHandle event = nullptr;
  xcsCreateThreadEvent(&event, 0);
  xcsMarkProcessEnding();
  const bool waitsForNothing = xcsWaitThread(started.number) == rcThreadEnded &&
                               xcsWaitThreadEvent(event, waitWithoutLimit) == rcSystemFailure;
  calls.clear();
  std::thread([] {
    xcsInitialize(initialiseBlockOnly, 9, 0, nullptr, nullptr);
    xcsRegisterDestructor(1, 2, noteCall, nullptr, named("late"));
  }).join();
  // The created thread still reads started on this stack, so the process ends here instead of
  // returning.
  _exit(waitsForNothing && calls.empty() ? 0 : 1);
}

TEST(ProcessEnd, WaitsForNothingAndRunsNoDestructors) {
  // In this style the child starts the program anew and runs only this test, without threads left
  // from others.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(endProcessWithThreadsAtWork(), testing::ExitedWithCode(0), "");
}

TEST(CheckPointer, FindsThePageThatCannotBeRead) {
  const auto page = static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
  auto* area = static_cast<char*>(
      mmap(nullptr, 200 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  ASSERT_NE(area, MAP_FAILED);
  EXPECT_EQ(xcsCheckPointer(area + 5, 200 * page - 5, Access::read), rcOk);
  ASSERT_EQ(mprotect(area + 100 * page, page, PROT_NONE), 0);
  // The range ends exactly where page 100 begins: 5 + (100 * page - 5) = 100 * page. One byte
  // more, as in the next check, reaches the barred page.
  EXPECT_EQ(xcsCheckPointer(area + 5, 100 * page - 5, Access::read), rcOk);
  EXPECT_NE(xcsCheckPointer(area + 5, 100 * page - 4, Access::read), rcOk);
  EXPECT_NE(xcsCheckPointer(area, 200 * page, Access::read), rcOk);
  EXPECT_NE(xcsCheckPointer(nullptr, 1, Access::read), rcOk);
  // The largest length makes the end wrap around below the start, which must not pass as a short
  // range.
  EXPECT_NE(xcsCheckPointer(area, static_cast<std::size_t>(-1), Access::read), rcOk);
  munmap(area, 200 * page);
}

}  // namespace
}  // namespace kx
