/*
 * Exercises mutexes, events and socket waits, mostly with real threads competing. Each event test
 * creates its handles, lets threads meet through post, wait and reset, joins them and only then
 * closes what is left, except where closing early is the point. Shared plain variables are guarded
 * by the primitive under test, so a wrong count shows a broken guarantee. The socket cases wait on
 * one end of a pair and use the other to make it ready.
 */
#include "platform/common/synchronisation.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include "platform/common/socket_errors.h"
#include "platform/common/thread_context.h"
#include "tests/sleeping_thread.h"

namespace kx {
namespace {

TEST(Mutex, BelongsToTheThreadThatHoldsIt) {
  MutexHandle mutex = nullptr;
  // A null handle is refused with a code, whereas destroying one, at the end of this test,
  // succeeds.
  EXPECT_EQ(xcsRequestThreadMutexSem(mutex, waitWithoutLimit), rcBadHandle);
  EXPECT_EQ(xcsReleaseThreadMutexSem(mutex), rcBadHandle);
  EXPECT_FALSE(xcsQueryThreadMutexSem(mutex));

  ASSERT_EQ(xcsCreateThreadMutexSemX(&mutex, 0, 2), rcOk);
  EXPECT_EQ(xcsReleaseThreadMutexSem(mutex), rcNotOwner);
  // The owner may take the mutex again, and each request needs its own release: after two requests
  // the first release leaves it held and the second one frees it.
  EXPECT_EQ(xcsRequestThreadMutexSem(mutex, waitWithoutLimit), rcOk);
  EXPECT_EQ(xcsRequestThreadMutexSem(mutex, waitWithoutLimit), rcOk);
  std::thread([&] {
    // The query asks whether the calling thread is the holder, so it is false here although the
    // mutex is held.
    EXPECT_FALSE(xcsQueryThreadMutexSem(mutex));
    EXPECT_EQ(xcsReleaseThreadMutexSem(mutex), rcNotOwner);
  }).join();
  EXPECT_EQ(xcsReleaseThreadMutexSem(mutex), rcOk);
  EXPECT_TRUE(xcsQueryThreadMutexSem(mutex));
  EXPECT_EQ(xcsReleaseThreadMutexSem(mutex), rcOk);
  EXPECT_FALSE(xcsQueryThreadMutexSem(mutex));

  EXPECT_EQ(xcsRequestThreadMutexSem(mutex, waitWithoutLimit), rcOk);
  // The holder may destroy the mutex without releasing it first, and the handle is set to null.
  EXPECT_EQ(xcsDestroyThreadMutexSem(&mutex), rcOk);
  EXPECT_EQ(mutex, nullptr);
  EXPECT_EQ(xcsDestroyThreadMutexSem(&mutex), rcOk);
}

// Ten threads go through the life of control blocks, mutexes and events together.
TEST(TenThreads, CreateUseAndEndEverythingAtOnce) {
  constexpr int threads = 10;
  constexpr int rounds = 50;
  for (int round = 0; round < rounds; ++round) {
    MutexHandle mutex = nullptr;
    EventHandle start = nullptr;
    ASSERT_EQ(xcsCreateThreadEvent(&start, 0), rcOk);
    int counter = 0;  // guarded by mutex
    std::vector<std::thread> running;
    for (int i = 0; i < threads; ++i)
      running.emplace_back([&, i] {
        EXPECT_EQ(xcsInitialize(initialiseThread, 1032, 0, "", nullptr), rcOk);
        // Even threads wait without limit and odd ones with one, so a single post has to release
        // both kinds of waiter.
        EXPECT_EQ(xcsWaitThreadEvent(start, i % 2 == 0 ? waitWithoutLimit : 60000), rcOk);
        // All ten threads create into the same variable. Calls that find a mutex there must
        // succeed and leave it in place, since counter is guarded only if everybody locks the same
        // one.
        EXPECT_EQ(xcsCreateThreadMutexSemX(&mutex, 0, 2), rcOk);
        // The hold lasts to the end of the lambda, so each thread also creates, posts and closes
        // its own event under the mutex.
        const MutexHold hold(mutex);
        EXPECT_EQ(hold.result(), rcOk);
        ++counter;
        EventHandle own = nullptr;
        EXPECT_EQ(xcsCreateThreadEvent(&own, 0), rcOk);
        EXPECT_EQ(xcsPostThreadEvent(own), rcOk);
        EXPECT_EQ(xcsCloseThreadEvent(&own), rcOk);
      });
    EXPECT_EQ(xcsPostThreadEvent(start), rcOk);
    for (auto& thread : running) thread.join();
    EXPECT_EQ(counter, threads);
    // Safe to destroy only after the joins, because every thread releases its hold on the way out.
    EXPECT_EQ(xcsDestroyThreadMutexSem(&mutex), rcOk);
    EXPECT_EQ(xcsCloseThreadEvent(&start), rcOk);
  }
}

TEST(Event, StaysPostedUntilReset) {
  EventHandle event = nullptr;
  ASSERT_EQ(xcsCreateThreadEvent(&event, 0), rcOk);
  EXPECT_EQ(xcsWaitThreadEvent(event, 0), rcEventTimedOut);
  EXPECT_EQ(xcsPostThreadEvent(event), rcOk);
  EXPECT_EQ(xcsPostThreadEvent(event), rcOk);
  EXPECT_EQ(xcsWaitThreadEvent(event, waitWithoutLimit), rcOk);
  // A successful wait does not consume the post, so a second wait with no time to spare succeeds
  // too.
  EXPECT_EQ(xcsWaitThreadEvent(event, 0), rcOk);
  EXPECT_EQ(xcsResetThreadEvent(event), rcOk);

  const auto before = std::chrono::steady_clock::now();
  EXPECT_EQ(xcsWaitThreadEvent(event, 20), rcEventTimedOut);
  EXPECT_GE(std::chrono::steady_clock::now() - before, std::chrono::milliseconds(20));

  EXPECT_EQ(xcsCloseThreadEvent(&event), rcOk);
  EXPECT_EQ(event, nullptr);
  EXPECT_EQ(xcsWaitThreadEvent(event, 0), rcBadHandle);
}

TEST(Event, PostReachesAllWaitingThreadsEvenWhenResetAtOnce) {
  EventHandle event = nullptr;
  ASSERT_EQ(xcsCreateThreadEvent(&event, 0), rcOk);
  std::atomic<int> released{0};
  std::vector<std::thread> waiting;
  for (int i = 0; i < 4; ++i)
    waiting.emplace_back([&] {
      if (xcsWaitThreadEvent(event, waitWithoutLimit) == rcOk) ++released;
    });
  // Which thread waits already cannot be seen, so post until all have gone.
  while (released < 4) {
    xcsPostThreadEvent(event);
    // The reset follows at once, so a waiter must count as released by the post itself and not by
    // finding the event still posted when it wakes.
    xcsResetThreadEvent(event);
    std::this_thread::yield();
  }
  for (auto& thread : waiting) thread.join();
  // Each round of the loop ends with a reset, so the event is left unposted.
  EXPECT_EQ(xcsWaitThreadEvent(event, 0), rcEventTimedOut);
  EXPECT_EQ(xcsCloseThreadEvent(&event), rcOk);
}

// Both ends wait shortly and long by turns, and what one has written before its post the other one sees.
TEST(Event, HandsOverFromThreadToThread) {
  constexpr int rounds = 2000;
  EventHandle request = nullptr, answer = nullptr;
  ASSERT_EQ(xcsCreateThreadEvent(&request, 0), rcOk);
  ASSERT_EQ(xcsCreateThreadEvent(&answer, 0), rcOk);
  int handed = 0;  // belongs to the thread that was posted last
  std::thread answering([&] {
    for (int i = 0; i < rounds; ++i) {
      EXPECT_EQ(xcsWaitThreadEvent(request, waitWithoutLimit), rcOk);
      // The reset comes before the answer is posted. The other thread sends its next request only
      // after that answer, so no request can be wiped out here.
      xcsResetThreadEvent(request);
      ++handed;
      // A pause in every hundredth round, 20 of the 2000, makes the other end wait long now and
      // then.
      if (i % 100 == 0) xcsUSleep(200);
      xcsPostThreadEvent(answer);
    }
  });
  for (int i = 0; i < rounds; ++i) {
    // In round 3 this writes 6, the other thread makes it 7, and 2 * 3 + 1 is what must be seen
    // after the answer.
    handed = 2 * i;
    xcsPostThreadEvent(request);
    EXPECT_EQ(xcsWaitThreadEvent(answer, 60000), rcOk);
    xcsResetThreadEvent(answer);
    EXPECT_EQ(handed, 2 * i + 1);
  }
  answering.join();
  EXPECT_EQ(xcsCloseThreadEvent(&request), rcOk);
  EXPECT_EQ(xcsCloseThreadEvent(&answer), rcOk);
}

TEST(Event, MayBeClosedByTheThreadThatAPostLetsGo) {
  constexpr int rounds = 2000;
  std::atomic<EventHandle> next{nullptr};
  std::thread posting([&next] {
    for (int i = 0; i < rounds; ++i) {
      EventHandle event = nullptr;
      while ((event = next.exchange(nullptr)) == nullptr) std::this_thread::yield();
      // The waiter may close the event as soon as it is let go, so the post must not touch the
      // event after that moment.
      xcsPostThreadEvent(event);
    }
  });
  for (int i = 0; i < rounds; ++i) {
    EventHandle event = nullptr;
    ASSERT_EQ(xcsCreateThreadEvent(&event, 0), rcOk);
    // The exchange on the other side takes the handle out again, so each event is posted exactly
    // once.
    next = event;
    EXPECT_EQ(xcsWaitThreadEvent(event, waitWithoutLimit), rcOk);
    EXPECT_EQ(xcsCloseThreadEvent(&event), rcOk);
  }
  posting.join();
}

TEST(Event, IsNotClosedWhileAThreadWaits) {
  EventHandle event = nullptr;
  ASSERT_EQ(xcsCreateThreadEvent(&event, 0), rcOk);
  std::atomic<pid_t> waitingThread{0};
  // The handle is captured by value because the close below works on the outer variable, which a
  // successful close sets to null.
  std::thread waiting([&waitingThread, event] {
    waitingThread = gettid();
    EXPECT_EQ(xcsWaitThreadEvent(event, waitWithoutLimit), rcOk);
  });
  while (waitingThread == 0 || !sleeps(waitingThread)) std::this_thread::yield();
  // A refused close leaves the handle as it was, so the event can still be posted and closed
  // later.
  EXPECT_EQ(xcsCloseThreadEvent(&event), rcEventInUse);
  ASSERT_NE(event, nullptr);
  xcsPostThreadEvent(event);
  waiting.join();
  EXPECT_EQ(xcsCloseThreadEvent(&event), rcOk);
}

class SocketWaits : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets), 0); }
  void TearDown() override {
    close(sockets[0]);
    close(sockets[1]);
  }
  // The result is positive when the socket is ready, 0 when the time ran out and negative on
  // failure, with the reason in socketError.
  int wait(SocketWait mode, const timeval* limit, int (*hook)(void*) = nullptr, void* argument = nullptr) {
    return xcsWaitFd(&sockets[0], 1, mode, limit, hook, argument);
  }

  int sockets[2];
};

TEST_F(SocketWaits, TellReadyFromLateFromFailed) {
  const timeval none{0, 0};
  const timeval aLittle{0, 20000};
  // Nothing has been sent yet, so there is room to write at once, while reading has to wait for
  // the other end.
  EXPECT_GT(wait(SocketWait::writable, nullptr), 0);
  EXPECT_EQ(wait(SocketWait::readable, &none), 0);
  EXPECT_EQ(wait(SocketWait::readable, &aLittle), 0);
  ASSERT_EQ(write(sockets[1], "x", 1), 1);
  EXPECT_GT(wait(SocketWait::readable, nullptr), 0);

  // Closing a duplicate yields a dead descriptor number and leaves sockets[0] open for TearDown.
  const int closed = dup(sockets[0]);
  close(closed);
  EXPECT_LT(xcsWaitFd(&closed, 1, SocketWait::readable, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(socketError, socketNotASocket);
}

TEST_F(SocketWaits, HookEndsAWaitThatIsUnderWay) {
  std::atomic<int> asked{0};
  const auto endsAtThirdQuestion = [](void* count) {
    // The hook answers 0 twice and -1 the third time, and the wait must stop there without asking
    // again.
    return ++*static_cast<std::atomic<int>*>(count) == 3 ? -1 : 0;
  };
  socketError = 0;
  EXPECT_LT(wait(SocketWait::readable, nullptr, endsAtThirdQuestion, &asked), 0);
  EXPECT_EQ(socketError, socketInterrupted);
  EXPECT_EQ(asked, 3);
}

TEST_F(SocketWaits, SignalsDoNotEndAWait) {
  // Static because a signal handler is a plain function and the lambda can capture nothing.
  static std::atomic<int> signals{0};
  struct sigaction count {};
  count.sa_handler = [](int) { ++signals; };
  struct sigaction before;
  sigaction(SIGUSR1, &count, &before);
  // The value -2 stands for a wait that has not returned, so the loop below also ends if a signal
  // wrongly ends the wait.
  std::atomic<int> result{-2};
  std::thread waiting([&] { result = wait(SocketWait::readable, nullptr); });
  while (signals < 3 && result == -2) {
    pthread_kill(waiting.native_handle(), SIGUSR1);
    std::this_thread::yield();
  }
  ASSERT_EQ(write(sockets[1], "x", 1), 1);
  waiting.join();
  EXPECT_GT(result, 0);
  // The former action returns only after the join, since by default SIGUSR1 ends the process.
  sigaction(SIGUSR1, &before, nullptr);
}

}  // namespace
}  // namespace kx
