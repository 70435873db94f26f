/*
 * Checks a mutex created with the fair option: who gets it next, and that it still excludes when
 * waiters give up. The first test lines up threads one at a time and reads the order in which they
 * got the mutex from a string. The second lets six threads compete with different time limits and
 * counts what they appended.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "platform/common/fair_lock.h"
#include "platform/common/synchronisation.h"

namespace {

class FairMutex : public testing::Test {
 protected:
  FairMutex() { kx::xcsCreateThreadMutexSemX(&mutex, 0, kx::mutexIsFair); }
  ~FairMutex() override { kx::xcsDestroyThreadMutexSem(&mutex); }

  // Returns once the new thread sleeps in the line.
  void queueUp(char name, decltype(kx::requestMutexUrgently)* request) {
    // Stays 0 until the new thread runs; there is no such task in /proc, so the loop below keeps
    // waiting.
    std::atomic<pid_t> thread = 0;
    threads.emplace_back([&, name, request] {
      thread = gettid();
      ASSERT_EQ(kx::rcOk, request(mutex, kx::waitWithoutLimit));
      // Needs no lock of its own, as it is changed while the mutex is held.
      order += name;
      kx::xcsReleaseThreadMutexSem(mutex);
    });
    // The thread must be seen sleeping in a row of looks about a millisecond apart, longer than
    // the lock's patience; any other state starts the count again. A short sleep before it joins
    // the line is thus not mistaken for waiting there.
    for (int asleep = 0; asleep < kx::FairLock::patience + 5; kx::sleepMilliseconds(1)) {
      std::string state;
      std::getline(std::ifstream("/proc/self/task/" + std::to_string(thread) + "/stat"), state);
      asleep = state.find(") S ") != std::string::npos ? asleep + 1 : 0;
    }
  }
  void joinAll() {
    for (auto& thread : threads) thread.join();
  }

  kx::MutexHandle mutex = nullptr;
  std::vector<std::thread> threads;
  std::string order;
};

TEST_F(FairMutex, GoesToUrgentWaitersFirstAndToItsLastHolderLast) {
  kx::xcsRequestThreadMutexSem(mutex, 0);
  queueUp('a', kx::xcsRequestThreadMutexSem);
  queueUp('X', kx::requestMutexUrgently);
  // This urgent waiter gives up after its limit and must leave no gap behind: Y still follows X.
  std::thread([&] { EXPECT_EQ(kx::rcEventTimedOut, kx::requestMutexUrgently(mutex, 1)); }).join();
  queueUp('b', kx::xcsRequestThreadMutexSem);
  queueUp('Y', kx::requestMutexUrgently);
  kx::xcsReleaseThreadMutexSem(mutex);
  {
    // The thread that has just released the mutex asks again at once and still comes after the
    // four that were waiting.
    const kx::MutexHold again(mutex);
    order += '.';
  }
  joinAll();
  EXPECT_EQ("XYab.", order);
}

TEST_F(FairMutex, ExcludesAndLosesNoWaiterAmongThoseWhoGiveUp) {
  constexpr int rounds = 5000;
  for (const std::int32_t limit : {kx::waitWithoutLimit, kx::waitWithoutLimit, 0, 0, 1, 1})
    threads.emplace_back([&, limit] {
      for (int i = 0; i < rounds; ++i) {
        while (kx::xcsRequestThreadMutexSem(mutex, limit) != kx::rcOk) std::this_thread::yield();
        // An unguarded append by several threads would lose characters, so the expected length of
        // 6 times 5000, or 30000, shows that the mutex excluded them.
        order += '.';
        kx::xcsReleaseThreadMutexSem(mutex);
      }
    });
  joinAll();
  EXPECT_EQ(threads.size() * rounds, order.size());
}

}  // namespace
