/*
 * Runs timer tasks on one thread with a clock that advances by counted cycles. Each cycle takes
 * over added tasks, drops cancelled ones, runs those that are due, sleeps and counts itself. Other
 * threads only append to pending or mark entries as cancelled under the lock. The thread alone
 * unlinks active entries while it runs, so it can walk that list and call tasks without the lock.
 */
#include "lib/twb/src/foundation/task_timer.h"

#include <algorithm>
#include <cmath>

#include "lib/twb/src/foundation/clocks.h"
#include "lib/twb/src/foundation/operation.h"

namespace kx::twb {
namespace {

using std::chrono::milliseconds;

// How long a sleep of 1 ms takes here. It is the middle one of ten: a single delay would else make the
// clock run fast for seconds, and time-outs end early.
double measureShortestSleep(StopFlag& stop) {
  std::array<double, 10> sleeps;
  for (double& sleep : sleeps) {
    const double start = vyr_time_now();
    stop.sleep(milliseconds(1));
    sleep = (vyr_time_now() - start) * 1000;
  }
  std::ranges::sort(sleeps);
  // Index 4 of the ten sorted values, the fifth shortest.
  return std::clamp(sleeps[(sleeps.size() - 1) / 2], 1.0, 50.0);
}

// Counts cycles as time, and holds their rate against the monotonic clock about once a second.
class CycleClock {
 public:
  CycleClock(VyrTaskTimer& timer, double cycleMilli) : timer_(timer) {
    timer_.adjustments = 0;
    setRate(1000 / cycleMilli);
  }

  std::uint64_t now() const { return now_; }

  void countCycle() {
    // Counting from the base keeps rounding errors from adding up: at 100 cycles a second, the
    // third cycle is at base + 30 ms.
    now_ = base_ + static_cast<std::uint64_t>(std::floor(++cycles_ * 1000 / rate_ + 0.5));
    if (cycles_ > rate_ - 0.5) measureRate();
  }

 private:
  void setRate(double rate) {
    rate = std::clamp(rate, 5.0, 1000.0);
    // An unchanged rate is not counted as an adjustment.
    if (std::fabs(rate - rate_) <= 1e-6) return;
    rate_ = rate;
    timer_.effectiveCycleMilli = static_cast<std::int32_t>(1000 / rate);
    ++timer_.adjustments;
  }

  void measureRate() {
    const double time = vyr_time_now();
    // The limits keep one long stall from bending the rate too far.
    const double elapsedMilli = std::clamp((time - lastMeasured_) * 1000, 750.0, 1250.0);
    // If 100 cycles counted as 1000 ms took 1100 ms, the rate falls from 100 to 90.9, and each
    // cycle then counts as 11 ms.
    setRate(static_cast<double>(now_ - base_) * rate_ / elapsedMilli);
    lastMeasured_ = time;
    // Starting from the time already reached means a correction changes the clock's speed but
    // never makes it jump.
    base_ = now_;
    cycles_ = 0;
  }

  VyrTaskTimer& timer_;
  double rate_ = 0;    // cycles a second
  double cycles_ = 0;  // since the last measurement
  double lastMeasured_ = vyr_time_now();
  std::uint64_t base_ = calibratedMilliseconds();
  std::uint64_t now_ = base_;
};

void takeOverChanges(VyrTaskTimer& timer) {
  const std::lock_guard hold(timer.lock);
  // Splicing moves the list nodes without allocating, so it cannot fail for want of memory.
  timer.active.splice(timer.active.end(), timer.pending);
  timer.active.remove_if([](const VyrTaskTimer::Entry& entry) { return entry.cancelled; });
  timer.activeTasks = static_cast<std::int32_t>(timer.active.size());
}

void runTask(VyrTaskTimer& timer, VyrTaskTimer::Entry& entry, std::uint64_t now) {
  VyrTimerTask& task = entry.task;
  runPass("TaskTimer", [&] { task.due = task.callback(task.due, now, task.argument, task.data); });
  if (task.data[0] != entry.identity) {
    // The callback may have changed the word, and a cancel on another thread compares identity
    // under the lock.
    const std::lock_guard hold(timer.lock);
    entry.identity = task.data[0];
  }
  // This only marks the entry, which the caller's loop still stands on. It goes in the next cycle.
  if (task.oneShot) task_timer_cancel(timer, task);
}

}  // namespace

bool task_timer_add(VyrTaskTimer& timer, const VyrTimerTask& task) noexcept {
  try {
    const std::lock_guard hold(timer.lock);
    // A callback may add tasks too: they land in pending, so the list being walked does not
    // change.
    timer.pending.push_back({.task = task, .identity = task.data[0]});
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

bool task_timer_cancel(VyrTaskTimer& timer, const VyrTimerTask& task) {
  const std::lock_guard hold(timer.lock);
  bool found = false;
  for (auto* list : {&timer.active, &timer.pending})
    for (auto& entry : *list)
      if (entry.task.callback == task.callback && entry.task.argument == task.argument &&
          entry.identity == task.data[0])
        found = entry.cancelled = true;
  return found;
}

void task_timer_clear(VyrTaskTimer& timer) {
  const std::lock_guard hold(timer.lock);
  timer.active.clear();
  timer.pending.clear();
  timer.activeTasks = 0;
}

void TaskTimer(VyrTaskTimer& timer) {
  const milliseconds cycle(std::clamp(timer.cycleMilli, 1, 100));
  // Adds the overshoot of a 1 ms sleep to the cycle: 10 ms with a measured 1.1 ms gives 10.1 ms.
  CycleClock clock(timer, static_cast<double>(cycle.count()) + measureShortestSleep(timer.stop) - 1);
  timer.now = clock.now();
  timer.cycles = 0;
  timer.running = true;

  while (!timer.stop.requested()) {
    ++timer.cycles;
    takeOverChanges(timer);
    timer.now = clock.now();
    // The clock stands still during this loop, so all tasks of a cycle see the same time.
    for (auto& entry : timer.active)
      if (entry.task.due <= clock.now()) runTask(timer, entry, clock.now());
    timer.stop.sleep(cycle);
    clock.countCycle();
  }

  task_timer_clear(timer);
  timer.running = false;
}

}  // namespace kx::twb
