// The library's threads. None is ever killed: it is asked to stop, and then waited for.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "lib/twb/src/foundation/log.h"

namespace kx::twb {

// ---- Stopping ----

// Asked between waits: true when the caller must stop waiting. May be empty.
using StopCheck = std::function<bool()>;
inline bool mustStop(const StopCheck& check) {
  return check && check();
}

// No wait of a library thread goes on for longer than this without a look at its stop check.
inline constexpr std::chrono::milliseconds longestWaitSlice{100};

// A request to stop that also ends sleeps.
class StopFlag {
 public:
  void request();
  bool requested() const { return requested_.load(std::memory_order_acquire); }
  // False when the stop was requested before the time had passed.
  bool sleep(std::chrono::microseconds time);

 private:
  std::mutex lock_;
  std::condition_variable changed_;
  std::atomic<bool> requested_{false};  // set under lock_
};

// ---- Attributes ----

// Priority and stack size are computed and shown, but not applied.
struct ThreadAttributes {
  std::size_t stackSize = 0;
  int priority = 0;            // -15 idle, -2 to 2, 15 time critical
  std::uint64_t affinity = 0;  // one bit a processor; 0 leaves the thread as it starts
};

// Both give a remark when the value was not taken as it is, else the empty text.
std::string vyr_priority_from_percent(ThreadAttributes& attributes, int percentage);
std::string vyr_set_stack_size(ThreadAttributes& attributes, std::int64_t requested);
// Binds the calling thread to those processors of the mask that the process may use. 0 or an errno value.
int vyr_set_thread_affinity(std::uint64_t mask);
// Makes the attributes from configuration values. A mask that cannot be used is logged and left out; the
// calling thread keeps its own. True when at least one value was taken.
bool vyr_set_thread_attributes(int priorityPercent, std::uint64_t affinity, std::int64_t stackSize,
                               ThreadAttributes& attributes, const char* threadName, Logger logger);
const char* print_thread_priority();

// ---- Threads ----

using Deadline = std::chrono::steady_clock::time_point;
inline Deadline deadlineIn(std::int64_t milliseconds) {
  return std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
}

// Its destructor waits for the thread, unless it runs on that thread: ask the thread to stop first.
class VyrThread {
 public:
  VyrThread() = default;
  VyrThread(VyrThread&&) noexcept = default;
  VyrThread& operator=(VyrThread&&) = delete;
  ~VyrThread() { join(); }

  // Started and not yet joined.
  explicit operator bool() const;
  // Started, and its body has not returned.
  bool running() const;
  bool isCaller() const;
  // As messages show it; 0 without a thread.
  std::uint64_t id() const;
  const char* name() const;

  // True once the body has returned. False at once on the thread itself.
  bool waitUntil(Deadline deadline) const;
  void join();

 private:
  friend int cumCreateThread(VyrThread&, const ThreadAttributes&, const char*, std::function<void()>);
  struct State;
  std::shared_ptr<State> state_;
};

// 0, or the result of the common services. The name is a constant. The body lets no exception out: see
// runPass.
int cumCreateThread(VyrThread& thread, const ThreadAttributes& attributes, const char* name,
                    std::function<void()> body);

// What a stop does with each thread that it has asked to end: joins it, or gives false when it still runs at
// the deadline or is the caller. Logs either. True for a thread that was never started or is joined already.
bool vyr_detach_thread(Logger logger, VyrThread& thread, Deadline deadline);

// The number of the calling thread in the trace, and the system's.
std::uint64_t currentThreadId();
std::uint64_t currentSystemThreadId();

}  // namespace kx::twb
