// The anchor that this copy uses, and the lock that guards it.
#pragma once

#include <pthread.h>

#include <atomic>

#include "lib/zst/installation_anchor.h"

namespace kx {

// Both are set once, the lock first: whoever sees the anchor may take its lock.
extern constinit std::atomic<pthread_mutex_t*> anchorLock;
extern constinit std::atomic<ZswAnchor*> anchorInUse;

// This installation's entry. None when its identifier is not one of those that the anchor has room for.
zswINSTALL* thisInstallation(ZswAnchor* anchor);

// The holder may take the lock again. Without an anchor only the mutex is taken, before there is one. False
// when the lock is not to be had, or, without waiting, held by another thread.
bool zswLock(pthread_mutex_t* lock, ZswAnchor* anchor, bool wait);
// Gives back one level. A lock that another thread holds stays as it is, and the call is reported.
void zswUnlock(pthread_mutex_t* lock, ZswAnchor* anchor);

// Holds the lock until the end of the scope, if it was to be had.
class AnchorHold {
 public:
  AnchorHold(pthread_mutex_t* lock, ZswAnchor* anchor, bool wait = true)
      : lock_(lock), anchor_(anchor), held_(zswLock(lock, anchor, wait)) {}
  ~AnchorHold() {
    if (held_) zswUnlock(lock_, anchor_);
  }
  AnchorHold(const AnchorHold&) = delete;
  AnchorHold& operator=(const AnchorHold&) = delete;

  explicit operator bool() const { return held_; }

 private:
  pthread_mutex_t* lock_;
  ZswAnchor* anchor_;
  bool held_;
};

}  // namespace kx
