// Periodic work: one thread wakes in every cycle and runs the tasks that are due.
//
// Its clock counts cycles. A task that blocks stops that clock, and the time is never made up.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <list>
#include <mutex>

#include "lib/twb/src/foundation/threads.h"

namespace kx::twb {

// Belongs to the task's owner. The first word also tells tasks apart.
using TaskData = std::array<std::uint32_t, 4>;

// Gives the next due time; one that is not in the future means the next cycle. Runs without the timer's lock.
using TaskCallback = std::uint64_t (*)(std::uint64_t due, std::uint64_t now, void* argument, TaskData& data);

struct VyrTimerTask {
  std::uint64_t due = 0;  // milliseconds on the timer's clock
  TaskCallback callback = nullptr;
  void* argument = nullptr;
  TaskData data{};
  bool oneShot = false;
};

struct VyrTaskTimer {
  int cycleMilli = 10;  // set before the start; used as 1 to 100
  StopFlag stop;

  // Published by the thread.
  std::atomic<bool> running{false};
  std::atomic<std::uint64_t> now{0};
  std::atomic<std::uint32_t> cycles{0};
  std::atomic<std::int32_t> activeTasks{0};
  std::atomic<std::int32_t> effectiveCycleMilli{0};
  std::atomic<std::uint32_t> adjustments{0};

  struct Entry {
    VyrTimerTask task;
    std::uint32_t identity;  // the first data word as the task last left it
    bool cancelled = false;
  };
  std::mutex lock;           // guards the lists and the entries' last two fields
  std::list<Entry> active;   // changed by the thread alone while it runs
  std::list<Entry> pending;  // active from the next cycle on
};

// Also before the thread starts. False when memory runs out.
bool task_timer_add(VyrTaskTimer& timer, const VyrTimerTask& task) noexcept;
// Cancels the tasks with this callback, argument and first data word. One that is due may still run once.
// False when there is none.
bool task_timer_cancel(VyrTaskTimer& timer, const VyrTimerTask& task);
// Only while the thread does not run.
void task_timer_clear(VyrTaskTimer& timer);

// The thread's body. It returns, without tasks, once timer.stop is requested.
void TaskTimer(VyrTaskTimer& timer);

}  // namespace kx::twb
