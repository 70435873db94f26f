// The sessions of a connection: the mutex that guards them, and their end.
#pragma once

#include "lib/client/records/connection_record.h"

namespace kx {

// Do nothing when `locked` says that the mutex is held, or not held, already.
void rccLockSessionMutex(RKXC* connection, bool* locked);
void rccUnlockSessionMutex(RKXC* connection, bool* locked);

// Holds the session mutex until the end of the scope, except where it is released on the way.
class SessionLock {
 public:
  explicit SessionLock(RKXC* connection) : connection_(connection) { take(); }
  ~SessionLock() { release(); }
  SessionLock(const SessionLock&) = delete;
  SessionLock& operator=(const SessionLock&) = delete;

  void take() { rccLockSessionMutex(connection_, &locked_); }
  void release() { rccUnlockSessionMutex(connection_, &locked_); }

 private:
  RKXC* connection_;
  bool locked_ = false;
};

// With the mutex: takes a session out of its connection, and answers it for the caller to release without the
// mutex. None when a visitor will do that.
RSES* rccGiveUpSession(RSES** place);

// Before another session: that an earlier one was lost no longer counts.
void rccForgetLoss(RKXC* connection);

// Each also leaves the thread without a current session.
void rccReleaseSession(Work* work, RSES* session);
void rccReleaseFailedSession(Work* work, RKXC* connection);
void rccReleaseSessionLocked(Work* work, RKXC* connection);

}  // namespace kx
