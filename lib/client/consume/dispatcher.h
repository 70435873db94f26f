// The threads that run callbacks. Each gives turns to the connections that are attached to it.
//
// A dispatcher touches a connection only with the asynchronous-consume mutex or with the connection's start
// mutex, for which it never waits. So whoever has both may take the connection away from it.
#pragma once

#include <cstdint>

#include "lib/client/records/connection_record.h"

namespace kx {

// Bits of rpqDISPATCHER::Flags.
constexpr std::uint32_t dispatcherWaiting = 0x1;
constexpr std::uint32_t dispatcherStartWait = 0x2;  // the thread of a start and wait; on no list
constexpr std::uint32_t dispatcherDedicated = 0x4;  // to a connection that asked for thread affinity

// Guarded by the asynchronous-consume mutex.
struct rpqDISPATCHER {
  char EyeCatcher[4]{'R', 'P', 'Q', 'D'};
  rpqDISPATCHER* Next = nullptr;
  std::uint32_t Thread = 0;
  std::uint32_t Flags = 0;
  std::int32_t AttachedCount = 0;
  RKXC* FirstConnection = nullptr;  // the one that has waited longest for a turn
  EventHandle WakeEvent = nullptr;
};

// The process-wide asynchronous-consume mutex. Each does nothing when `held` says that it has been done.
std::int32_t rpqLockAsync(bool* held);
std::int32_t rpqUnlockAsync(bool* held);

// With the start mutex.
void rpqDetachDispatcher(RKXC* connection);
// Whether there is a dispatcher that this thread can wait for.
bool canHandOver(const Work* work, RKXC* connection);

// ---- Requests of the control verb ----

// Clears them, and lets those go on who wait for that.
void acknowledgeRequests(RKXC* connection, std::uint32_t requests);

// A verb that gives the connection up until its request is carried out. No messages are delivered and no
// other verb begins before it is back.
class VerbAway {
 public:
  explicit VerbAway(RKXC* connection);
  ~VerbAway();
  VerbAway(const VerbAway&) = delete;
  VerbAway& operator=(const VerbAway&) = delete;

  bool canWait() const { return connection_->DispatchEvent != nullptr; }
  // Also returns when the connection has lost its dispatcher. False when the wait fails.
  bool await(std::uint32_t request) const;

 private:
  RKXC* connection_;
};

// Makes the calling thread the connection's dispatcher until its consumption ends. The thread has the hold
// and the start mutex, and keeps them.
class OwnDispatcher {
 public:
  explicit OwnDispatcher(RKXC* connection);
  ~OwnDispatcher();
  OwnDispatcher(const OwnDispatcher&) = delete;
  OwnDispatcher& operator=(const OwnDispatcher&) = delete;

  bool isReady() const { return record_.WakeEvent != nullptr; }
  // The reason for which it has ended, or 0 after a stop or a suspension.
  std::int32_t run(Work* work);

 private:
  RKXC* connection_;
  rpqDISPATCHER record_{.Flags = dispatcherStartWait};
};

}  // namespace kx
