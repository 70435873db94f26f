#include "platform/common/synchronisation.h"

#include <errno.h>
#include <linux/futex.h>
#include <poll.h>
#include <sched.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <limits>
#include <mutex>
#include <new>
#include <thread>

#include "platform/common/fair_lock.h"
#include "platform/common/socket_errors.h"
#include "platform/common/thread_context.h"

namespace kx {

constinit thread_local std::int32_t socketError = 0;

using SteadyClock = std::chrono::steady_clock;

// ---- Short waits ----

namespace {

// Sleeping and waking take longer than many a wait. Where it is likely to be short, a thread looks for this
// long before it sleeps.
constexpr std::chrono::microseconds shortWait{50};
constexpr int looksBetweenTimes = 16;

// Threads that look at a mutex or an event must not slow down those that use what lies beside it.
constexpr std::size_t cacheLine = 64;

// With one processor, the other thread could not run meanwhile.
bool hasSeveralProcessors() {
  static const bool several = [] {
    cpu_set_t usable;
    return sched_getaffinity(0, sizeof usable, &usable) != 0 || CPU_COUNT(&usable) > 1;
  }();
  return several;
}

void pauseProcessor() {
#ifdef __x86_64__
  __builtin_ia32_pause();
#endif
}

}  // namespace

// ---- Mutexes ----

struct alignas(cacheLine) Mutex {
  const bool isFair;  // tells which of the two locks serves
  std::mutex lock{};
  FairLock fairLock{};
  std::atomic<bool> isWatched{false};  // by the one thread that looks before it sleeps
  // Only its owner can find its own mark here, so relaxed access is enough.
  std::atomic<const void*> owner{nullptr};
  int depth = 0;  // guarded by the lock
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

bool tryLock(Mutex& mutex) {
  return mutex.isFair ? mutex.fairLock.tryLock() : mutex.lock.try_lock();
}

void unlock(Mutex& mutex) {
  mutex.isFair ? mutex.fairLock.unlock() : mutex.lock.unlock();
}

// When many threads want the mutex, the next one is awake when it becomes free, while the others sleep.
bool lockSoon(Mutex& mutex) {
  if (tryLock(mutex)) return true;
  if (!hasSeveralProcessors() || mutex.isWatched.exchange(true, std::memory_order_relaxed)) return false;
  const auto end = SteadyClock::now() + shortWait;
  bool locked = false;
  do {
    for (int i = 0; i < looksBetweenTimes; ++i) pauseProcessor();
    locked = tryLock(mutex);
  } while (!locked && SteadyClock::now() < end);
  mutex.isWatched.store(false, std::memory_order_relaxed);
  return locked;
}

bool lockLater(Mutex& mutex, std::int32_t milliseconds, bool urgent) {
  return mutex.isFair ? mutex.fairLock.lockWithin(milliseconds, urgent)
                      : lockWithin(mutex.lock, milliseconds);
}

ResultCode request(MutexHandle mutex, std::int32_t milliseconds, bool urgent) {
  if (mutex == nullptr) return rcBadHandle;
  const auto* caller = callersMark();
  if (mutex->owner.load(std::memory_order_relaxed) != caller) {
    if (isEndingTheProcess()) {
      if (!tryLock(*mutex)) return rcSystemFailure;
    } else if (milliseconds == 0) {
      if (!tryLock(*mutex)) return rcEventTimedOut;
    } else if (!lockSoon(*mutex) && !lockLater(*mutex, milliseconds, urgent)) {
      return rcEventTimedOut;
    }
    mutex->owner.store(caller, std::memory_order_relaxed);
  }
  ++mutex->depth;
  return rcOk;
}

}  // namespace

ResultCode xcsCreateThreadMutexSemX(MutexHandle* place, int, int option) {
  const std::atomic_ref slot(*place);
  if (slot.load(std::memory_order_acquire) != nullptr) return rcOk;
  static constinit std::mutex creation;
  const std::lock_guard hold(creation);
  if (slot.load(std::memory_order_relaxed) != nullptr) return rcOk;  // another thread was faster
  auto* created = new (std::nothrow) Mutex{.isFair = option == mutexIsFair};
  slot.store(created, std::memory_order_release);
  return created != nullptr ? rcOk : rcNoStorage;
}

ResultCode xcsRequestThreadMutexSem(MutexHandle mutex, std::int32_t milliseconds) {
  return request(mutex, milliseconds, false);
}

ResultCode requestMutexUrgently(MutexHandle mutex, std::int32_t milliseconds) {
  return request(mutex, milliseconds, true);
}

ResultCode xcsReleaseThreadMutexSem(MutexHandle mutex) {
  if (mutex == nullptr) return rcBadHandle;
  if (!xcsQueryThreadMutexSem(mutex)) return rcNotOwner;
  if (--mutex->depth > 0) return rcOk;
  mutex->owner.store(nullptr, std::memory_order_relaxed);
  unlock(*mutex);
  return rcOk;
}

bool xcsQueryThreadMutexSem(MutexHandle mutex) {
  return mutex != nullptr && mutex->owner.load(std::memory_order_relaxed) == callersMark();
}

ResultCode xcsDestroyThreadMutexSem(MutexHandle* place) {
  auto* mutex = std::atomic_ref(*place).exchange(nullptr);
  if (xcsQueryThreadMutexSem(mutex)) unlock(*mutex);
  delete mutex;
  return rcOk;
}

// ---- Events ----

// A poster wakes after the change that lets the waiting threads go, and one of them may have closed the event
// by then. So that change is the last thing a poster does to an event: the word tells with the same step
// whether anybody sleeps, and the wake needs only its address. A wake that comes too late finds nobody, or
// somebody who looks at another word at the same place and sleeps on.
struct alignas(cacheLine) Event {
  std::atomic<std::uint32_t> state{0};  // see below
  std::atomic<int> waiting{0};
  std::atomic<bool> waitsAreShort{false};
};

namespace {

// Event::state. The posts are counted, since a post may be reset before a waiting thread looks.
constexpr std::uint32_t eventIsPosted = 0x1;
constexpr std::uint32_t eventHasSleepers = 0x2;
constexpr std::uint32_t onePost = 0x4;
constexpr std::uint32_t postsOf(std::uint32_t state) {
  return state / onePost;
}

// False when the deadline has passed. May end early.
bool sleepWhile(const std::atomic<std::uint32_t>& word, std::uint32_t value, const timespec* deadline) {
  constexpr int operation = FUTEX_WAIT_BITSET | FUTEX_PRIVATE_FLAG;  // with a deadline by CLOCK_MONOTONIC
  return syscall(SYS_futex, &word, operation, value, deadline, nullptr, FUTEX_BITSET_MATCH_ANY) == 0 ||
         errno != ETIMEDOUT;
}

void wakeSleepers(const std::atomic<std::uint32_t>* address) {
  syscall(SYS_futex, address, FUTEX_WAKE | FUTEX_PRIVATE_FLAG, std::numeric_limits<int>::max());
}

bool isPostedSoon(const Event& event, std::uint32_t postsBefore, SteadyClock::time_point end) {
  do {
    for (int i = 0; i < looksBetweenTimes; ++i) {
      if (postsOf(event.state.load(std::memory_order_acquire)) != postsBefore) return true;
      pauseProcessor();
    }
  } while (SteadyClock::now() < end);
  return false;
}

// False when the deadline has passed.
bool sleepUntilPosted(Event& event, std::uint32_t postsBefore, const timespec* deadline) {
  for (bool inTime = true;;) {
    auto state = event.state.load(std::memory_order_acquire);
    if (postsOf(state) != postsBefore) return true;
    if (!inTime) return false;
    // Fails when a post comes in between.
    if ((state & eventHasSleepers) == 0 &&
        !event.state.compare_exchange_weak(state, state | eventHasSleepers, std::memory_order_relaxed))
      continue;
    inTime = sleepWhile(event.state, state | eventHasSleepers, deadline);
  }
}

}  // namespace

ResultCode xcsCreateThreadEvent(EventHandle* place, int) {
  auto* event = new (std::nothrow) Event;
  if (event == nullptr) return rcNoStorage;
  *place = event;
  return rcOk;
}

ResultCode xcsPostThreadEvent(EventHandle event) {
  if (event == nullptr) return rcBadHandle;
  auto before = event->state.load(std::memory_order_relaxed);
  while (!event->state.compare_exchange_weak(before, ((before & ~eventHasSleepers) | eventIsPosted) + onePost,
                                             std::memory_order_acq_rel, std::memory_order_relaxed)) {
  }
  // The event may be gone from here on.
  if ((before & eventHasSleepers) != 0) wakeSleepers(&event->state);
  return rcOk;
}

ResultCode xcsResetThreadEvent(EventHandle event) {
  if (event == nullptr) return rcBadHandle;
  event->state.fetch_and(~eventIsPosted, std::memory_order_acq_rel);
  return rcOk;
}

ResultCode xcsWaitThreadEvent(EventHandle event, std::int32_t milliseconds) {
  if (event == nullptr) return rcBadHandle;
  const auto before = event->state.load(std::memory_order_acquire);
  if ((before & eventIsPosted) != 0) return rcOk;
  if (milliseconds == 0) return rcEventTimedOut;
  if (isEndingTheProcess()) return rcSystemFailure;  // callers start another wait when the time ran out

  const bool limited = milliseconds > 0;
  const timespec deadline = limited ? timeIn(CLOCK_MONOTONIC, milliseconds) : timespec{};
  const auto start = SteadyClock::now();
  event->waiting.fetch_add(1, std::memory_order_relaxed);
  const bool posted = (event->waitsAreShort.load(std::memory_order_relaxed) &&
                       isPostedSoon(*event, postsOf(before), start + shortWait)) ||
                      sleepUntilPosted(*event, postsOf(before), limited ? &deadline : nullptr);
  const bool wasShort = hasSeveralProcessors() && SteadyClock::now() - start < shortWait;
  event->waitsAreShort.store(wasShort, std::memory_order_relaxed);
  event->waiting.fetch_sub(1, std::memory_order_release);  // another thread may close the event from here on
  return posted ? rcOk : rcEventTimedOut;
}

ResultCode xcsCloseThreadEvent(EventHandle* place) {
  auto* event = *place;
  if (event == nullptr) return rcOk;
  if (event->waiting.load(std::memory_order_acquire) > 0) return rcEventInUse;
  *place = nullptr;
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
