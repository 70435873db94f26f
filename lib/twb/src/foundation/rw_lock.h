// A readers-writer lock that prefers writers, so a thread must never take a second shared hold.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace kx::twb {

struct VyrRwLock {
  std::mutex lock;  // guards the counts
  std::condition_variable readersMayGo, writerMayGo, upgraderMayGo;
  int readers = 0;
  bool writer = false;
  int waitingReaders = 0, waitingWriters = 0, waitingUpgraders = 0;
  // Exclusive holds and upgrades so far. While it stands still, nothing that the lock guards has changed.
  std::atomic<std::uint32_t> writeAcquisitions{0};
};

void rwlock_rdlock(VyrRwLock& lock);
// False when a writer holds the lock or waits for it.
bool rwlock_tryrdlock(VyrRwLock& lock);
void rwlock_rdunlock(VyrRwLock& lock);
// False, and the hold is kept, when no writer waits.
bool rwlock_rdunlock_if_waiters(VyrRwLock& lock);
// Lets the waiting writers in, and takes the shared hold again.
void rwlock_rdyield(VyrRwLock& lock);
void rwlock_wrlock(VyrRwLock& lock);
void rwlock_wrunlock(VyrRwLock& lock);
// Another writer may come in between: look again at all that was found under the shared hold.
void rwlock_upgrade(VyrRwLock& lock);
void rwlock_downgrade(VyrRwLock& lock);

// Gives back, at the end of its scope, whatever it holds then.
class RwHold {
 public:
  enum Mode { none, shared, exclusive };

  RwHold(VyrRwLock& lock, Mode mode) : lock_(lock) { take(mode); }
  ~RwHold() { release(); }
  RwHold(const RwHold&) = delete;
  RwHold& operator=(const RwHold&) = delete;

  Mode mode() const { return mode_; }

  // These two while nothing is held.
  void take(Mode mode) {
    if (mode == shared) rwlock_rdlock(lock_);
    if (mode == exclusive) rwlock_wrlock(lock_);
    mode_ = mode;
  }
  bool tryShared() {
    if (rwlock_tryrdlock(lock_)) mode_ = shared;
    return mode_ == shared;
  }

  void release() {
    if (mode_ == shared) rwlock_rdunlock(lock_);
    if (mode_ == exclusive) rwlock_wrunlock(lock_);
    mode_ = none;
  }

  // These three with the shared hold.
  bool releaseIfWritersWait() {
    if (rwlock_rdunlock_if_waiters(lock_)) mode_ = none;
    return mode_ == none;
  }
  void yield() { rwlock_rdyield(lock_); }
  void upgrade() {
    rwlock_upgrade(lock_);
    mode_ = exclusive;
  }

  void downgrade() {
    rwlock_downgrade(lock_);
    mode_ = shared;
  }

 private:
  VyrRwLock& lock_;
  Mode mode_ = none;
};

}  // namespace kx::twb
