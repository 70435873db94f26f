#include "lib/twb/src/foundation/threads.h"

#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <new>

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb {

using namespace foundation_messages;

// ---- Stopping ----

void StopFlag::request() {
  const std::lock_guard hold(lock_);
  requested_.store(true, std::memory_order_release);
  changed_.notify_all();
}

bool StopFlag::sleep(std::chrono::microseconds time) {
  std::unique_lock hold(lock_);
  return !changed_.wait_for(hold, time, [this] { return requested(); });
}

// ---- Attributes ----

namespace {

constexpr int priorityIdle = -15;
constexpr int priorityTimeCritical = 15;

// Tries the mask out on the calling thread, which then gets its own back.
int tryAffinity(std::uint64_t mask) {
  cpu_set_t own;
  if (sched_getaffinity(0, sizeof own, &own) != 0) return errno;
  const int error = vyr_set_thread_affinity(mask);
  if (error == 0) sched_setaffinity(0, sizeof own, &own);
  return error;
}

}  // namespace

std::string vyr_priority_from_percent(ThreadAttributes& attributes, int percentage) {
  attributes.priority = percentage <= 0    ? priorityIdle
                        : percentage < 100 ? (percentage - 1) / 20 - 2
                                           : priorityTimeCritical;
  if (percentage >= 0 && percentage <= 100) return {};
  return formatted("Invalid thread priority percentage(%d), will use %s", percentage,
                   percentage < 0 ? "THREAD_PRIORITY_IDLE" : "THREAD_PRIORITY_TIME_CRITICAL");
}

std::string vyr_set_stack_size(ThreadAttributes& attributes, std::int64_t requested) {
  const auto grain = static_cast<std::size_t>(std::max(sysconf(_SC_PAGESIZE), 1024L));
  const auto rounded =
      (static_cast<std::size_t>(std::max<std::int64_t>(requested, 0)) + grain - 1) / grain * grain;
  if (rounded <= attributes.stackSize)
    return formatted(" default stacksize is bigger than requested: %zu %zu ", attributes.stackSize, rounded);
  attributes.stackSize = rounded;
  return {};
}

int vyr_set_thread_affinity(std::uint64_t mask) {
  if (mask == 0) return 0;
  cpu_set_t ofProcess, wanted;
  if (sched_getaffinity(getpid(), sizeof ofProcess, &ofProcess) != 0) return errno;
  CPU_ZERO(&wanted);
  for (unsigned processor = 0; processor < 64; ++processor)
    if ((mask >> processor & 1) != 0 && CPU_ISSET(processor, &ofProcess)) CPU_SET(processor, &wanted);
  if (CPU_COUNT(&wanted) == 0) return EINVAL;
  return sched_setaffinity(0, sizeof wanted, &wanted) == 0 ? 0 : errno;
}

bool vyr_set_thread_attributes(int priorityPercent, std::uint64_t affinity, std::int64_t stackSize,
                               ThreadAttributes& attributes, const char* threadName, Logger logger) {
  attributes = {};
  if (priorityPercent > 0) vyr_priority_from_percent(attributes, priorityPercent);
  if (stackSize > 0) vyr_set_stack_size(attributes, stackSize);
  if (affinity != 0) {
    if (const int error = tryAffinity(affinity); error == 0)
      attributes.affinity = affinity;
    else
      vyr_log(logger, affinityNotSet, Hex{affinity}, threadName,
              formatted("vyr_set_thread_affinity: pthread_attr_init failed, rc=%d", error));
  }
  return priorityPercent > 0 || stackSize > 0 || attributes.affinity != 0;
}

const char* print_thread_priority() {
  return "Thread priority is THREAD_PRORITY_NORMAL ";
}

// ---- Threads ----

// Shared with the thread, whose body may be what frees the VyrThread.
struct VyrThread::State {
  const char* name = "";
  std::uint64_t affinity = 0;
  std::uint32_t number = 0;
  std::function<void()> body;  // the thread's once it runs

  std::mutex lock;
  std::condition_variable changed;
  bool ended = false;  // guarded by lock
  std::atomic<bool> joined{false};

  static void run(void* start);
};

void VyrThread::State::run(void* start) {
  const std::unique_ptr<std::shared_ptr<State>> owned(static_cast<std::shared_ptr<State>*>(start));
  State& state = **owned;
  char shownName[16];  // all that the system keeps
  copyText(shownName, state.name);
  pthread_setname_np(pthread_self(), shownName);
  vyr_set_thread_affinity(state.affinity);

  runPass(state.name, state.body);
  state.body = nullptr;

  const std::lock_guard hold(state.lock);
  state.ended = true;
  state.changed.notify_all();
}

VyrThread::operator bool() const {
  return state_ != nullptr && !state_->joined;
}

bool VyrThread::running() const {
  if (state_ == nullptr) return false;
  const std::lock_guard hold(state_->lock);
  return !state_->ended;
}

bool VyrThread::isCaller() const {
  return state_ != nullptr && id() == currentThreadId();
}

std::uint64_t VyrThread::id() const {
  return state_ != nullptr ? state_->number : 0;
}

const char* VyrThread::name() const {
  return state_ != nullptr ? state_->name : "";
}

bool VyrThread::waitUntil(Deadline deadline) const {
  if (state_ == nullptr) return true;
  if (isCaller()) return false;
  std::unique_lock hold(state_->lock);
  return state_->changed.wait_until(hold, deadline, [this] { return state_->ended; });
}

void VyrThread::join() {
  if (*this && xcsWaitThread(state_->number) != rcOwnThread) state_->joined = true;
}

int cumCreateThread(VyrThread& thread, const ThreadAttributes& attributes, const char* name,
                    std::function<void()> body) {
  constexpr int libraryThreadKind = 2;
  constexpr int startOption = 0x201;

  auto state = std::make_shared<VyrThread::State>();
  state->name = name;
  state->affinity = attributes.affinity;
  state->body = std::move(body);
  auto* start = new std::shared_ptr(state);

  // The body may look at its own record at once.
  thread.join();
  thread.state_ = state;
  const ResultCode result =
      xcsCreateKXThread(libraryThreadKind, &state->number, startOption, VyrThread::State::run, start);
  if (result != rcOk) {
    delete start;
    thread.state_ = nullptr;
  }
  return result;
}

bool vyr_detach_thread(Logger logger, VyrThread& thread, Deadline deadline) {
  if (!thread) return true;
  if (!thread.waitUntil(deadline)) {
    vyr_log(logger, threadNotCancelled, thread.name(), thread.id());
    return false;
  }
  thread.join();
  vyr_log(logger, threadDetached, thread.name(), thread.id());
  return true;
}

std::uint64_t currentThreadId() {
  const ThreadControlBlock* thread = xihQueryThreadEntry2();
  return thread != nullptr ? thread->threadNumber : 0;
}

std::uint64_t currentSystemThreadId() {
  return static_cast<std::uint64_t>(gettid());
}

}  // namespace kx::twb
