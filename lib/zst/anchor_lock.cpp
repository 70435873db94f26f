#include "lib/zst/anchor_lock.h"

#include <unistd.h>

#include "lib/zst/anchor_functions.h"
#include "platform/common/failure_records.h"

namespace kx {

constinit std::atomic<pthread_mutex_t*> anchorLock{nullptr};
constinit std::atomic<ZswAnchor*> anchorInUse{nullptr};

namespace {

// Copies of the client number their threads apart, so the system's number tells the owner.
std::uint32_t currentThread() {
  return static_cast<std::uint32_t>(gettid());
}

// Failure records show from it when the thread had the lock.
void noteInHistory(std::uint32_t thread) {
  constexpr std::uint32_t lockMarker = 0xB804;
  ThreadControlBlock* control = xihQueryThreadEntry2();
  if (control == nullptr) return;
  control->functions.note(lockMarker);
  control->functions.note(thread);
}

}  // namespace

zswINSTALL* thisInstallation(ZswAnchor* anchor) {
  const std::int32_t identifier = xihProcess.installationId;
  return identifier >= 0 && identifier < installationIds ? &anchor->Installations[identifier] : nullptr;
}

bool zswLock(pthread_mutex_t* lock, ZswAnchor* anchor, bool wait) {
  const FunctionTrace trace(componentEntry, anchorFunctionLock);
  const int error = wait ? pthread_mutex_lock(lock) : pthread_mutex_trylock(lock);
  if (error != 0) {
    xtr_parms("Critical section held by someone else");
    return false;
  }
  const std::uint32_t thread = currentThread();
  if (anchor != nullptr) {
    ++anchor->LockRequests;
    ++anchor->LockDepth;
    anchor->LockOwnerTid = thread;
  }
  noteInHistory(thread);
  return true;
}

void zswUnlock(pthread_mutex_t* lock, ZswAnchor* anchor) {
  const FunctionTrace trace(componentEntry, anchorFunctionUnlock);
  const std::uint32_t thread = currentThread();
  noteInHistory(thread);
  if (anchor != nullptr) {
    const std::uint32_t owner = anchor->LockOwnerTid;
    if (owner != thread) {
      xcsFFSTSFn({"anchor_lock", __LINE__}, componentEntry, anchorFunctionUnlock, 25, rcNotOwner,
                 {.number = {static_cast<std::int32_t>(owner), static_cast<std::int32_t>(thread)}});
      return;
    }
    if (--anchor->LockDepth == 0) anchor->LockOwnerTid = 0;
  }
  pthread_mutex_unlock(lock);
}

}  // namespace kx
