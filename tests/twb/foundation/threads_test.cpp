// Threads, locks, timers and rates.
#include <gtest/gtest.h>
#include <sched.h>

#include <bit>
#include <thread>

#include "lib/twb/src/foundation/api_mutex.h"
#include "lib/twb/src/foundation/clocks.h"
#include "lib/twb/src/foundation/pacing.h"
#include "lib/twb/src/foundation/poll_wait.h"
#include "lib/twb/src/foundation/rate_limiter.h"
#include "lib/twb/src/foundation/rw_lock.h"
#include "lib/twb/src/foundation/task_timer.h"
#include "lib/twb/src/foundation/token_bucket.h"
#include "tests/twb/harness/system.h"

namespace kx::twb {
namespace {

using namespace std::chrono_literals;
using harness::eventually;

// Waits for a word that a mutex guards.
bool becomes(std::mutex& lock, const int& word, int value) {
  return eventually([&] {
    // The lock is taken anew for each look, so the thread that is to change the word can get in
    // between.
    const std::lock_guard hold(lock);
    return word == value;
  });
}

TEST(ApiMutex, IsRecursiveAndKeepsOthersOutForTheirTime) {
  const auto takenElsewhere = [](double seconds) {
    bool taken = false;
    // A thread of its own is needed, as the mutex would let its holder in again. The temporary is
    // joined at once, so taken is written before it is read.
    std::jthread([&] { taken = static_cast<bool>(vyr_tx_api_lock_timed(seconds)); }).join();
    return taken;
  };
  ApiHold outer = vyr_tx_api_lock();
  EXPECT_TRUE(vyr_tx_api_lock_timed(0));
  const double start = vyr_time_now();
  EXPECT_FALSE(takenElsewhere(0.02));
  EXPECT_GE(vyr_time_now() - start, 0.019);
  outer.unlock();
  EXPECT_TRUE(takenElsewhere(0));
}

TEST(ApiMutex, AThreadThatTakesItAgainAndAgainLetsOthersIn) {
  // Each hold lasts 2 ms or more, so 500 of them are at least a second, twice the longest single
  // try of 0.5 s.
  constexpr int TooMany = 500;
  std::atomic<int> holds = 0;
  const std::jthread greedy([&](std::stop_token stop) {
    while (!stop.stop_requested()) {
      // The hold lasts until the end of the loop's body, sleep included, so the mutex is free only
      // for the instant between two turns.
      const ApiHold hold = vyr_rx_api_lock();
      ++holds;
      std::this_thread::sleep_for(2ms);
    }
  });
  std::jthread([&] {
    // Else its wake-up may push the greedy thread off a busy processor, and let it in by luck.
    const sched_param unused{};
    ASSERT_EQ(sched_setscheduler(0, SCHED_BATCH, &unused), 0);
    for (int round = 0; round < 10; ++round) {
      for (const int seen = holds; holds == seen;) std::this_thread::yield();
      const int before = holds;
      while (!vyr_rx_api_lock_timed(round % 2 == 0 ? 0.01 : 0.5) && holds - before < TooMany) continue;
      ASSERT_LT(holds - before, TooMany);
    }
  }).join();
}

TEST(Threads, AStopWaitsNoLongerThanItsDeadlineAndMayBeRepeated) {
  StopFlag stop;
  VyrThread thread;
  bool joinedItself = true;
  ASSERT_EQ(cumCreateThread(thread, {}, "Sleeper",
                            [&] {
                              joinedItself = vyr_detach_thread(nullptr, thread, deadlineIn(60000));
                              stop.sleep(1h);
                            }),
            0);
  // The sleeper is in for an hour, so this gives up after 10 ms and must leave the thread joinable
  // for the second try.
  EXPECT_FALSE(vyr_detach_thread(nullptr, thread, deadlineIn(10)));
  EXPECT_TRUE(thread.running());

  stop.request();
  EXPECT_TRUE(vyr_detach_thread(nullptr, thread, deadlineIn(60000)));
  EXPECT_FALSE(thread);
  EXPECT_FALSE(joinedItself);
}

TEST(Threads, AffinityBindsTheNewThreadAndLeavesTheCaller) {
  const auto processors = [] {
    cpu_set_t set;
    sched_getaffinity(0, sizeof set, &set);
    std::uint64_t mask = 0;
    for (unsigned processor = 0; processor < 64; ++processor)
      mask |= std::uint64_t{CPU_ISSET(processor, &set) != 0} << processor;
    return mask;
  };
  // Of the allowed processors 0, 1 and 3, mask 1011, bit_floor keeps 1000, so the binding asks for
  // one that is surely permitted.
  const std::uint64_t own = processors(), highest = std::bit_floor(own);
  ThreadAttributes attributes;
  ASSERT_TRUE(vyr_set_thread_attributes(0, highest, 0, attributes, "Bound", nullptr));

  std::uint64_t seen = 0;
  VyrThread thread;
  ASSERT_EQ(cumCreateThread(thread, attributes, "Bound", [&] { seen = processors(); }), 0);
  thread.join();
  EXPECT_EQ(seen, highest);
  EXPECT_EQ(processors(), own);
  EXPECT_FALSE(vyr_set_thread_attributes(0, ~own, 0, attributes, "Nowhere", nullptr));
}

TEST(Threads, PriorityAndStackSizeAreComputed) {
  ThreadAttributes attributes;
  // A percentage out of range gives a message but still sets the level of the nearest end: -5 ends
  // at -15 as 0 does, and 150 at 15 as 100 does.
  for (const auto& [percent, level] :
       {std::pair{-5, -15}, {0, -15}, {20, -2}, {21, -1}, {60, 0}, {80, 1}, {99, 2}, {100, 15}, {150, 15}}) {
    EXPECT_EQ(vyr_priority_from_percent(attributes, percent).empty(), percent >= 0 && percent <= 100);
    EXPECT_EQ(attributes.priority, level) << percent;
  }
  EXPECT_EQ(vyr_set_stack_size(attributes, getpagesize() + 1), "");
  EXPECT_NE(vyr_set_stack_size(attributes, 1), "");
  EXPECT_EQ(attributes.stackSize, 2 * getpagesize());
}

TEST(RwLock, AWaitingWriterGoesBeforeNewReaders) {
  VyrRwLock lock;
  std::string order;
  RwHold first(lock, RwHold::shared);
  EXPECT_FALSE(first.releaseIfWritersWait());

  const auto visit = [&](RwHold::Mode mode, char mark) {
    const RwHold hold(lock, mode);
    order += mark;
  };
  std::jthread writer(visit, RwHold::exclusive, 'w');
  // The writer has to be waiting before the reader starts, or the reader could share the lock with
  // the first hold and put its mark in front.
  ASSERT_TRUE(becomes(lock.lock, lock.waitingWriters, 1));
  EXPECT_FALSE(rwlock_tryrdlock(lock));
  std::jthread reader(visit, RwHold::shared, 'r');
  ASSERT_TRUE(becomes(lock.lock, lock.waitingReaders, 1));

  EXPECT_TRUE(first.releaseIfWritersWait());
  reader.join();
  EXPECT_EQ(order, "wr");
}

TEST(RwLock, UpgradesDowngradesAndYieldsNeverLetTwoWritersInOrStandStill) {
  constexpr int threads = 6, rounds = 500;
  VyrRwLock lock;
  int left = 0, right = 0;
  const auto work = [&](bool upgrades) {
    for (int round = 0; round < rounds; ++round) {
      RwHold hold(lock, upgrades ? RwHold::shared : RwHold::exclusive);
      if (upgrades) hold.upgrade();
      // Both are plain numbers that change only under an exclusive hold. Two writers at once could
      // lose a count or leave the two unequal.
      right = ++left;
      if (round % 2 == 0) continue;
      hold.downgrade();
      hold.yield();
      EXPECT_EQ(left, right);
    }
  };
  std::vector<std::jthread> workers;
  for (int index = 0; index < threads; ++index) workers.emplace_back(work, index % 2 == 0);
  // Destroying the threads joins them. Then 6 threads of 500 rounds must have made 3000 writes, an
  // upgrade being counted as one write acquisition like an exclusive hold.
  workers.clear();
  EXPECT_EQ(right, threads * rounds);
  EXPECT_EQ(lock.writeAcquisitions, threads * rounds);
}

TEST(TaskTimer, RunsTasksWhenTheySayAndLetsThemAddOthers) {
  struct Run {
    VyrTaskTimer timer;
    std::vector<std::uint64_t> times;
    std::atomic<int> oneShots{0}, cancelled{0};
  } run;
  static constexpr TaskCallback count = [](std::uint64_t, std::uint64_t now, void* counter, TaskData&) {
    ++*static_cast<std::atomic<int>*>(counter);
    return now;
  };
  // What a callback returns is the time of its next run. The first three runs ask for one 20
  // later, the fourth adds the one-shot and returns UINT64_MAX, so that it does not run again.
  const TaskCallback everyTwenty = [](std::uint64_t, std::uint64_t now, void* argument, TaskData& data) {
    Run& own = *static_cast<Run*>(argument);
    own.times.push_back(now);
    if (++data[0] < 4) return now + 20;
    task_timer_add(own.timer, {.callback = count, .argument = &own.oneShots, .oneShot = true});
    return UINT64_MAX;
  };
  const VyrTimerTask unwanted{.callback = count, .argument = &run.cancelled};
  run.timer.cycleMilli = 0;
  task_timer_add(run.timer, {.callback = everyTwenty, .argument = &run});
  task_timer_add(run.timer, unwanted);
  EXPECT_TRUE(task_timer_cancel(run.timer, unwanted));

  std::jthread thread([&] { TaskTimer(run.timer); });
  // The one-shot leaves the timer after its run, while the task that put itself off without end
  // stays active, hence 1.
  EXPECT_TRUE(eventually([&] { return run.oneShots == 1 && run.timer.activeTasks == 1; }));
  run.timer.stop.request();
  thread.join();

  ASSERT_EQ(run.times.size(), 4);
  for (std::size_t index = 1; index < 4; ++index) EXPECT_GE(run.times[index], run.times[index - 1] + 20);
  EXPECT_EQ(run.oneShots, 1);
  EXPECT_EQ(run.cancelled, 0);
  EXPECT_EQ(run.timer.activeTasks, 0);
}

TEST(Clocks, TheWallClockIsTheSystemsAndRandomNumbersSpread) {
  const auto before = static_cast<double>(vyr_time_ms_epoch());
  const double wall = vyr_wallclock() * 1000;
  EXPECT_GE(wall, before - 50);
  EXPECT_LE(wall, static_cast<double>(vyr_time_ms_epoch()) + 50);

  double state = 0;
  std::array<int, 4> quarters{};
  for (int draw = 0; draw < 4000; ++draw) ++quarters.at(static_cast<std::size_t>(vyr_random(state) * 4));
  for (const int drawn : quarters) EXPECT_NEAR(drawn, 1000, 250);
}

TEST(Clocks, TwoRandomStatesThatAreSeededTogetherHaveNothingInCommon) {
  int closePairs = 0;
  for (int pair = 0; pair < 1000; ++pair) {
    double one = 0, other = 0;
    // Two independent draws are this close with a chance of 1 - 0.99 * 0.99, or 0.0199.
    closePairs += std::abs(vyr_random(one) - vyr_random(other)) < 0.01;
  }
  EXPECT_LT(closePairs, 100);  // of which 20 are to be expected
}

TEST(Pacer, NeverRunsAheadAndMakesUpForTenMillisecondsAtMost) {
  VyrPacer pacer;
  const auto secondsFor = [&](int operations, double start) {
    for (int count = 0; count < operations; ++count) pacer_spin(pacer);
    return vyr_time_now() - start;
  };
  const double start = vyr_time_now();
  pacer_set_rate(pacer, 1000);
  EXPECT_GE(secondsFor(20, start), 0.0199);
  std::this_thread::sleep_for(50ms);
  // At 1000 a second 31 operations take 31 ms. At most 10 of the idle 50 ms may be made up, so
  // about 20 must still pass; without that bound all 31 could go at once.
  EXPECT_GE(secondsFor(31, vyr_time_now()), 0.0199);

  pacer_set_rate(pacer, 1e12);
  int asked = 0;
  pacer_spin(pacer, [&] { return ++asked == 2; });
  pacer_set_rate(pacer, 0);
  pacer_spin(pacer, [&] { return ++asked > 0; });
  EXPECT_EQ(asked, 2);
}

TEST(RateTicker, TicksOnceInAsManyCallsAsAMillisecondHas) {
  VyrRateTicker ticker;
  rate_ticker_init(ticker, 0, 5000);
  int ticks = 0;
  for (int call = 0; call < 1000; ++call) ticks += rate_ticker_due(ticker, false);
  // 5000 calls a second are 5 in a millisecond, so 1000 calls give 200 ticks, give or take the one
  // at the edge.
  EXPECT_NEAR(ticks, 200, 1);
  EXPECT_TRUE(rate_ticker_due(ticker, true));
}

TEST(RateLimiter, ADebtIsPaidOffByRefills) {
  EXPECT_EQ(rate_limiter_create(0, 5), nullptr);
  const auto limiter = rate_limiter_create(100, 5);  // half a token in each refill
  // Leaves a debt that four refills, 2 tokens, do not cover and the fifth does, so each take in
  // the loop fails and the one behind it succeeds.
  EXPECT_TRUE(rate_limiter_take(*limiter, 2.9, false));
  for (int refill = 0; refill < 5; ++refill) {
    EXPECT_FALSE(rate_limiter_take(*limiter, 1, false));
    rate_limiter_refill(*limiter, 0, 0);
  }
  EXPECT_TRUE(rate_limiter_take(*limiter, 1, false));

  std::atomic<bool> paid{false};
  std::jthread taker([&] {
    paid = rate_limiter_take(*limiter, 2, true);
    EXPECT_FALSE(rate_limiter_take(*limiter, 1e9, true));
  });
  EXPECT_TRUE(eventually([&] {
    rate_limiter_refill(*limiter, 0, 0);
    return paid.load();
  }));
  // Nobody refills any more, so only this ends the second take; without it the taker would never
  // be joined.
  rate_limiter_disable(*limiter);
}

TEST(TokenBucket, IsRefilledByTheTimeThatPassedUpToItsDepth) {
  const auto bucket = init_bucket(128000, 1000);
  const double start = bucket->lastRefill;
  EXPECT_EQ(bucket->depth, 258560);
  EXPECT_FALSE(token_bucket_take(*bucket, 258561));
  // This is more than the bucket holds, and the rest is not kept as a debt: half a second at
  // 128000 then gives 64000, not 258560 - 300000 + 64000 = 22560.
  token_bucket_charge(*bucket, 300000);
  token_bucket_refill(*bucket, start + 0.5);
  EXPECT_NEAR(bucket->tokens, 64000, 1);

  std::jthread taker([&] { EXPECT_TRUE(token_bucket_take(*bucket, 200000)); });
  // The jump of 1000 seconds fills the bucket to its depth and no further, so 258560 - 200000 =
  // 58560 is left, whether the taker waited or came later.
  token_bucket_refill(*bucket, start + 1000);
  taker.join();
  EXPECT_EQ(bucket->tokens, 58560);
  EXPECT_EQ(token_bucket_set_rate(*bucket, 1), 100);
  EXPECT_EQ(token_bucket_set_rate(*bucket, 1000), 128);

  taker = std::jthread([&] { token_bucket_take(*bucket, 200000); });
  token_bucket_stop(*bucket);
}

TEST(PollWait, LosesNoSignalWhetherItSpinsOrSleeps) {
  for (const std::int32_t interval : {0, 20}) {
    VyrPollWait ping, pong;
    poll_wait_init(ping, interval);
    poll_wait_init(pong, interval);
    std::atomic<int> answered{0};
    const std::jthread partner([&] {
      for (poll_wait(ping); !ping.closed; poll_wait(ping)) {
        ++answered;
        poll_wait_signal(pong);
      }
    });
    for (int round = 1; round <= 200; ++round) {
      poll_wait_signal(ping);
      poll_wait(pong);
      // Equality holds only if each signal ends one wait: one that comes before its waiter must be
      // kept, or both sides would wait for ever.
      EXPECT_EQ(answered, round);
    }
    poll_wait_close(ping);
  }
}

TEST(PollWait, EndsAtItsLimitAndAWaiterTooManyWakesAnother) {
  VyrPollWait wait;
  poll_wait_init(wait, spinWithoutEnd);
  poll_wait(wait, 1, 1ms);
  poll_wait_init(wait, 0);
  poll_wait(wait, 1, 1ms);

  std::jthread sleeper([&] { poll_wait(wait, 1); });
  ASSERT_TRUE(becomes(wait.lock, wait.blocked, 1));
  // The sleeper has the only place that the limit of 1 allows, so this call wakes it instead of
  // sleeping beside it, and no signal may be left over.
  poll_wait(wait, 1);
  sleeper.join();
  EXPECT_FALSE(wait.pending);
}

}  // namespace
}  // namespace kx::twb
