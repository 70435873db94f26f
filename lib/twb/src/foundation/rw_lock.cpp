/*
 * Builds a readers-writer lock from one mutex, three condition variables and counts of holders and
 * waiters. The mutex is held only while the counts change, not for the length of a hold. A waiter
 * counts itself before it sleeps; that count keeps new readers out and tells a releasing thread
 * whom to wake.
 */
#include "lib/twb/src/foundation/rw_lock.h"

namespace kx::twb {
namespace {

using Hold = std::unique_lock<std::mutex>;

bool writersWait(const VyrRwLock& lock) {
  return lock.waitingWriters > 0 || lock.waitingUpgraders > 0;
}

bool readersMayGo(const VyrRwLock& lock) {
  return !lock.writer && !writersWait(lock);
}

// Upgraders go first, then writers, then readers.
void wakeNext(VyrRwLock& lock) {
  if (readersMayGo(lock)) {
    if (lock.waitingReaders > 0) lock.readersMayGo.notify_all();
  } else if (lock.readers == 0) {
    (lock.waitingUpgraders > 0 ? lock.upgraderMayGo : lock.writerMayGo).notify_one();
  }
}

void takeShared(VyrRwLock& lock, Hold& hold) {
  ++lock.waitingReaders;
  lock.readersMayGo.wait(hold, [&] { return readersMayGo(lock); });
  --lock.waitingReaders;
  ++lock.readers;
}

void releaseShared(VyrRwLock& lock) {
  --lock.readers;
  // With no writer waiting, no reader can be waiting either, so there is nobody to wake. Otherwise
  // wakeNext acts only once the last reader has left.
  if (writersWait(lock)) wakeNext(lock);
}

void takeExclusive(VyrRwLock& lock, Hold& hold, std::condition_variable& mayGo, int& waiting) {
  ++waiting;
  mayGo.wait(hold, [&] { return !lock.writer && lock.readers == 0; });
  --waiting;
  lock.writer = true;
  ++lock.writeAcquisitions;
}

}  // namespace

void rwlock_rdlock(VyrRwLock& lock) {
  Hold hold(lock.lock);
  takeShared(lock, hold);
}

bool rwlock_tryrdlock(VyrRwLock& lock) {
  const Hold hold(lock.lock);
  if (!readersMayGo(lock)) return false;
  ++lock.readers;
  return true;
}

void rwlock_rdunlock(VyrRwLock& lock) {
  const Hold hold(lock.lock);
  releaseShared(lock);
}

bool rwlock_rdunlock_if_waiters(VyrRwLock& lock) {
  const Hold hold(lock.lock);
  if (!writersWait(lock)) return false;
  releaseShared(lock);
  return true;
}

void rwlock_rdyield(VyrRwLock& lock) {
  Hold hold(lock.lock);
  // Both steps run under one mutex hold. If a writer waits, its count makes takeShared sleep; if
  // none does, the hold is back at once.
  releaseShared(lock);
  takeShared(lock, hold);
}

void rwlock_wrlock(VyrRwLock& lock) {
  Hold hold(lock.lock);
  takeExclusive(lock, hold, lock.writerMayGo, lock.waitingWriters);
}

void rwlock_wrunlock(VyrRwLock& lock) {
  const Hold hold(lock.lock);
  lock.writer = false;
  wakeNext(lock);
}

void rwlock_upgrade(VyrRwLock& lock) {
  Hold hold(lock.lock);
  // The own shared hold must go first: two upgraders that kept theirs would wait for each other
  // forever.
  --lock.readers;
  takeExclusive(lock, hold, lock.upgraderMayGo, lock.waitingUpgraders);
}

void rwlock_downgrade(VyrRwLock& lock) {
  const Hold hold(lock.lock);
  lock.writer = false;
  ++lock.readers;
  // The new shared hold keeps waiting writers asleep until it is released; waiting readers may
  // join it if no writer waits.
  wakeNext(lock);
}

}  // namespace kx::twb
