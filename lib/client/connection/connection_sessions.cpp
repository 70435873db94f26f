#include "lib/client/connection/connection_sessions.h"

#include <utility>

#include "lib/client/connection/connection_sharing.h"
#include "lib/client/session/session_end.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

void rccLockSessionMutex(RKXC* connection, bool* locked) {
  if (*locked) return;
  xcsCreateThreadMutexSemX(&connection->SessionMutex, 0, 0);
  *locked = xcsRequestThreadMutexSem(connection->SessionMutex, waitWithoutLimit) == rcOk;
}

void rccUnlockSessionMutex(RKXC* connection, bool* locked) {
  if (std::exchange(*locked, false)) xcsReleaseThreadMutexSem(connection->SessionMutex);
}

void rccReleaseSession(Work* work, RSES* session) {
  if (session == nullptr) return;
  work->pSess = session;
  rmsEndSession("", work);
  work->pSess = nullptr;
}

void rccReleaseFailedSession(Work* work, RKXC* connection) {
  rccReleaseSession(work, std::exchange(connection->pFailedSess, nullptr));
}

// The mutex is not held while the session ends: that takes a flow, and the threads that the session waits for
// may want the mutex themselves.
void rccReleaseSessionLocked(Work* work, RKXC* connection) {
  if ((connection->Flags & connEstablished) != 0) rccAwaitSharingConnects(connection);
  bool locked = false;
  rccLockSessionMutex(connection, &locked);
  RSES* session = std::exchange(connection->pSess, nullptr);
  rccUnlockSessionMutex(connection, &locked);
  rccReleaseSession(work, session);
  work->pSess = nullptr;
}

}  // namespace kx
