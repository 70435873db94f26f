#pragma once

#include <sched.h>

#include "platform/common/synchronisation.h"

namespace kx {

// Holds a mutex that nobody keeps over a wait, and may give it up in between. Such a mutex is always free
// soon, so even the thread that ends the process, which is refused every wait, gets it.
class ShortLock {
 public:
  explicit ShortLock(MutexHandle mutex) : mutex_(mutex) { lock(); }
  ~ShortLock() { unlock(); }
  ShortLock(const ShortLock&) = delete;
  ShortLock& operator=(const ShortLock&) = delete;

  void lock() {
    if (isHeld_) return;
    while (xcsRequestThreadMutexSem(mutex_, waitWithoutLimit) != rcOk) sched_yield();
    isHeld_ = true;
  }

  void unlock() {
    if (isHeld_) xcsReleaseThreadMutexSem(mutex_);
    isHeld_ = false;
  }

 private:
  MutexHandle mutex_;
  bool isHeld_ = false;
};

}  // namespace kx
