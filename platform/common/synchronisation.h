// Mutexes, events, sleeps and the wait for sockets.
#pragma once

#include <sys/time.h>

#include <cstdint>

#include "platform/common/result_codes.h"

namespace kx {

// ---- Mutexes ----

// Its holder may take it again, and can be told from others. A handle is null until it is created.
struct Mutex;
using MutexHandle = Mutex*;

inline constexpr std::int32_t waitWithoutLimit = -1;

// Option of a mutex: its waiters get it in the order of their arrival. With any other, a thread that takes
// the mutex again and again may keep them waiting for as long as it likes.
inline constexpr int mutexIsFair = 4;

// Creates the mutex on first use. A mutex that exists is kept, also when several threads create it at once,
// so call it before every first look at the handle: it costs one load.
ResultCode xcsCreateThreadMutexSemX(MutexHandle* place, int reserved, int option);
// rcEventTimedOut when another thread held it all the time. rcBadHandle for a null handle.
ResultCode xcsRequestThreadMutexSem(MutexHandle mutex, std::int32_t milliseconds);
// The same, ahead of the ordinary waiters of a fair mutex.
ResultCode requestMutexUrgently(MutexHandle mutex, std::int32_t milliseconds);
// Gives back one level. rcNotOwner when another thread, or none, holds the mutex.
ResultCode xcsReleaseThreadMutexSem(MutexHandle mutex);
// True when the calling thread holds the mutex.
bool xcsQueryThreadMutexSem(MutexHandle mutex);
// Clears the handle. The mutex may be held by the caller, and by no other thread.
ResultCode xcsDestroyThreadMutexSem(MutexHandle* place);

// Holds a mutex until the end of the scope, if the request succeeded.
class MutexHold {
 public:
  explicit MutexHold(MutexHandle mutex)
      : mutex_(mutex), result_(xcsRequestThreadMutexSem(mutex, waitWithoutLimit)) {}
  ~MutexHold() {
    if (result_ == rcOk) xcsReleaseThreadMutexSem(mutex_);
  }
  MutexHold(const MutexHold&) = delete;
  MutexHold& operator=(const MutexHold&) = delete;

  ResultCode result() const { return result_; }

 private:
  MutexHandle mutex_;
  ResultCode result_;
};

// ---- Events ----

// Stays posted until it is reset, and lets all waiting threads go.
struct Event;
using EventHandle = Event*;

ResultCode xcsCreateThreadEvent(EventHandle* place, int reserved);
ResultCode xcsPostThreadEvent(EventHandle event);
ResultCode xcsResetThreadEvent(EventHandle event);
// waitWithoutLimit, or 0 to test the event. rcEventTimedOut when the time ran out; rcSystemFailure when the
// thread would have to wait but ends the process.
ResultCode xcsWaitThreadEvent(EventHandle event, std::int32_t milliseconds);
// Clears the handle. rcEventInUse while a thread still waits on the event.
ResultCode xcsCloseThreadEvent(EventHandle* place);

// ---- Sleeps ----

void sleepSeconds(unsigned seconds);
void sleepMilliseconds(unsigned milliseconds);
void xcsUSleep(std::uint64_t microseconds);

// ---- Sockets ----

// The calling thread's last socket error, in the numbering of socket_errors.h.
[[gnu::visibility("hidden")]] extern constinit thread_local std::int32_t socketError;

enum class SocketWait { readable = 1, writable = 2 };

// Waits until one of the sockets is ready: above 0 ready, 0 the limit has passed (null = no limit), below 0
// failed, with the reason in socketError. The hook, if any, is asked at once and every 200 ms; -1 from it
// ends the wait with socketInterrupted. Signals do not end it.
int xcsWaitFd(const int* sockets, int count, SocketWait mode, const timeval* limit,
              int (*hook)(void* argument), void* argument);

}  // namespace kx
