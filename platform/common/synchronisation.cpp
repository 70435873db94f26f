#include "platform/common/synchronisation.h"

#include <errno.h>
#include <poll.h>
#include <pthread.h>
#include <time.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <limits>
#include <mutex>
#include <new>
#include <thread>

#include "platform/common/thread_context.h"
#include "platform/sockets/socket_errors.h"

namespace kx {

constinit thread_local std::int32_t socketError = 0;

// ---- Mutexes ----

struct Mutex {
  std::mutex lock;
  // Only its owner can find its own mark here, so relaxed access is enough.
  std::atomic<const void*> owner{nullptr};
  int depth = 0;  // guarded by lock
};

namespace {

// The address tells the threads apart, also those without a control block.
const void* callersMark() {
  static constinit thread_local char mark = 0;
  return &mark;
}

timespec timeIn(clockid_t clock, std::int32_t milliseconds) {
  timespec time;
  clock_gettime(clock, &time);
  const auto nanoseconds = time.tv_nsec + milliseconds % 1000 * 1000000L;
  return {time.tv_sec + milliseconds / 1000 + nanoseconds / 1000000000L, nanoseconds % 1000000000L};
}

// The plain call in place of std::timed_mutex, whose clock the thread sanitizer does not know.
bool lockWithin(std::mutex& lock, std::int32_t milliseconds) {
  if (milliseconds < 0) {
    lock.lock();
    return true;
  }
  const timespec deadline = timeIn(CLOCK_REALTIME, milliseconds);
  return pthread_mutex_timedlock(lock.native_handle(), &deadline) == 0;
}

}  // namespace

ResultCode xcsCreateThreadMutexSemX(MutexHandle* place, int, int) {
  const std::atomic_ref slot(*place);
  if (slot.load(std::memory_order_acquire) != nullptr) return rcOk;
  static constinit std::mutex creation;
  const std::lock_guard hold(creation);
  if (slot.load(std::memory_order_relaxed) != nullptr) return rcOk;  // another thread was faster
  auto* created = new (std::nothrow) Mutex;
  slot.store(created, std::memory_order_release);
  return created != nullptr ? rcOk : rcNoStorage;
}

ResultCode xcsRequestThreadMutexSem(MutexHandle mutex, std::int32_t milliseconds) {
  if (mutex == nullptr) return rcBadHandle;
  const auto* caller = callersMark();
  if (mutex->owner.load(std::memory_order_relaxed) != caller) {
    if (isEndingTheProcess()) {
      if (!mutex->lock.try_lock()) return rcSystemFailure;
    } else if (!lockWithin(mutex->lock, milliseconds)) {
      return rcEventTimedOut;
    }
    mutex->owner.store(caller, std::memory_order_relaxed);
  }
  ++mutex->depth;
  return rcOk;
}

ResultCode xcsReleaseThreadMutexSem(MutexHandle mutex) {
  if (mutex == nullptr) return rcBadHandle;
  if (!xcsQueryThreadMutexSem(mutex)) return rcNotOwner;
  if (--mutex->depth > 0) return rcOk;
  mutex->owner.store(nullptr, std::memory_order_relaxed);
  mutex->lock.unlock();
  return rcOk;
}

bool xcsQueryThreadMutexSem(MutexHandle mutex) {
  return mutex != nullptr && mutex->owner.load(std::memory_order_relaxed) == callersMark();
}

ResultCode xcsDestroyThreadMutexSem(MutexHandle* place) {
  auto* mutex = std::atomic_ref(*place).exchange(nullptr);
  if (xcsQueryThreadMutexSem(mutex)) mutex->lock.unlock();
  delete mutex;
  return rcOk;
}

// ---- Events ----

// The plain condition variable, set to the steady clock: std::condition_variable waits through
// pthread_cond_clockwait, which the thread sanitizer does not know and reports as races.
struct Event {
  std::mutex lock;
  pthread_cond_t changed;
  bool posted = false;
  std::uint64_t posts = 0;  // lets a waiting thread see a post that was reset before it woke
  int waiting = 0;
};

namespace {

bool createCondition(pthread_cond_t* condition) {
  pthread_condattr_t attributes;
  if (pthread_condattr_init(&attributes) != 0) return false;
  pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC);
  const int error = pthread_cond_init(condition, &attributes);
  pthread_condattr_destroy(&attributes);
  return error == 0;
}

// Sleeps until the condition is signalled. False when the deadline has passed.
bool waitForChange(Event& event, const timespec* deadline) {
  auto* lock = event.lock.native_handle();
  if (deadline == nullptr) return pthread_cond_wait(&event.changed, lock) == 0;
  return pthread_cond_timedwait(&event.changed, lock, deadline) == 0;
}

}  // namespace

ResultCode xcsCreateThreadEvent(EventHandle* place, int) {
  auto* event = new (std::nothrow) Event;
  if (event == nullptr) return rcNoStorage;
  if (!createCondition(&event->changed)) {
    delete event;
    return rcNoStorage;
  }
  *place = event;
  return rcOk;
}

ResultCode xcsPostThreadEvent(EventHandle event) {
  if (event == nullptr) return rcBadHandle;
  // Wakes under the lock: a woken thread may close the event, and waits for the lock first.
  const std::lock_guard hold(event->lock);
  event->posted = true;
  ++event->posts;
  if (event->waiting > 0) pthread_cond_broadcast(&event->changed);
  return rcOk;
}

ResultCode xcsResetThreadEvent(EventHandle event) {
  if (event == nullptr) return rcBadHandle;
  const std::lock_guard hold(event->lock);
  event->posted = false;
  return rcOk;
}

ResultCode xcsWaitThreadEvent(EventHandle event, std::int32_t milliseconds) {
  if (event == nullptr) return rcBadHandle;
  const std::lock_guard hold(event->lock);
  if (event->posted) return rcOk;
  if (milliseconds == 0) return rcEventTimedOut;
  if (isEndingTheProcess()) return rcSystemFailure;  // callers start another wait when the time ran out

  const bool limited = milliseconds > 0;
  const timespec deadline = limited ? timeIn(CLOCK_MONOTONIC, milliseconds) : timespec{};
  const auto postsBefore = event->posts;
  ++event->waiting;
  while (event->posts == postsBefore && waitForChange(*event, limited ? &deadline : nullptr)) {
  }
  --event->waiting;
  return event->posts != postsBefore ? rcOk : rcEventTimedOut;
}

ResultCode xcsCloseThreadEvent(EventHandle* place) {
  auto* event = *place;
  if (event == nullptr) return rcOk;
  {
    const std::lock_guard hold(event->lock);
    if (event->waiting > 0) return rcEventInUse;
  }
  *place = nullptr;
  pthread_cond_destroy(&event->changed);
  delete event;
  return rcOk;
}

// ---- Sleeps ----

void sleepSeconds(unsigned seconds) {
  std::this_thread::sleep_for(std::chrono::seconds(seconds));
}

void sleepMilliseconds(unsigned milliseconds) {
  std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

void xcsUSleep(std::uint64_t microseconds) {
  std::this_thread::sleep_for(std::chrono::microseconds(microseconds));
}

// ---- Sockets ----

namespace {

using SteadyClock = std::chrono::steady_clock;

constexpr int maximumSockets = 8;
constexpr std::chrono::milliseconds hookInterval{200};

// Milliseconds for poll until the deadline, rounded up so that it does not wake just before.
int pollTime(SteadyClock::time_point deadline) {
  const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - SteadyClock::now()).count();
  return static_cast<int>(std::clamp<std::int64_t>(left, 0, std::numeric_limits<int>::max()));
}

int failedWait(std::int32_t reason) {
  socketError = reason;
  return -1;
}

}  // namespace

int xcsWaitFd(const int* sockets, int count, SocketWait mode, const timeval* limit, int (*hook)(void*),
              void* argument) {
  if (count < 1 || count > maximumSockets) return failedWait(socketInvalidArgument);
  pollfd waits[maximumSockets];
  for (int i = 0; i < count; ++i)
    waits[i] = {sockets[i], static_cast<short>(mode == SocketWait::readable ? POLLIN : POLLOUT), 0};

  auto deadline = SteadyClock::time_point::max();
  if (limit != nullptr)
    deadline =
        SteadyClock::now() + std::chrono::seconds(limit->tv_sec) + std::chrono::microseconds(limit->tv_usec);

  for (;;) {
    if (hook != nullptr && hook(argument) == -1) return failedWait(socketInterrupted);
    const auto wake = hook != nullptr ? std::min(deadline, SteadyClock::now() + hookInterval) : deadline;
    const bool forEver = wake == SteadyClock::time_point::max();
    const int ready = poll(waits, static_cast<nfds_t>(count), forEver ? -1 : pollTime(wake));
    if (ready < 0 && errno != EINTR) return failedWait(socketErrorFromSystem(errno));
    for (int i = 0; ready > 0 && i < count; ++i)
      if ((waits[i].revents & POLLNVAL) != 0) return failedWait(socketNotASocket);
    if (ready > 0) return ready;
    if (!forEver && SteadyClock::now() >= deadline) return 0;
  }
}

}  // namespace kx
