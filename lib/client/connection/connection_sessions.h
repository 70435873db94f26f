// The sessions of a connection: the mutex that guards them, and their end.
#pragma once

#include "lib/client/records/connection_record.h"

namespace kx {

// Do nothing when `locked` says that the mutex is held, or not held, already.
void rccLockSessionMutex(RKXC* connection, bool* locked);
void rccUnlockSessionMutex(RKXC* connection, bool* locked);

// Before another session: that an earlier one was lost no longer counts.
void rccForgetLoss(RKXC* connection);

// Each also leaves the thread without a current session.
void rccReleaseSession(Work* work, RSES* session);
void rccReleaseFailedSession(Work* work, RKXC* connection);
void rccReleaseSessionLocked(Work* work, RKXC* connection);

}  // namespace kx
