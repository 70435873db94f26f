#include "lib/client/connection/connection_sessions.h"

#include <utility>

#include "lib/client/connection/connection_sharing.h"
#include "lib/client/exits/channel_exits.h"
#include "lib/client/records/session_record.h"
#include "lib/client/session/session_end.h"
#include "lib/client/session/session_storage.h"
#include "lib/client/sharing/shared_connections.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

// What the conversations of a socket have in common goes with the last of them, which may be at any time now.
void forgetSocket(RSES* session) {
  session->PrimarySession = nullptr;
  session->StatusEntry = nullptr;
  session->MonitoringSampleRate = 0;
}

// The last conversation takes the socket along and ends like one with a socket of its own.
void leaveSharedSocket(Work* work, RSES* session) {
  if ((session->Flags & sessionEndedByExit) != 0 && session->ProtocolLevel >= levelOfAcknowledgedEnds)
    ccxEndConversationWait(work, session->Conversation);
  bool last = false;
  ccxEndConversation(work, session->Conversation, &last);
  if (!last) forgetSocket(session);
  // Not earlier: the receive thread may have been in them.
  rexTermChannelExits(work, terminateDataExits);
  if (last) {
    session->Kind = sessionKindNone;
    rmsEndSession("", work);
  } else {
    ccxFreeConversation(session->Conversation);
    freeSession(session);
  }
}

}  // namespace

void rccLockSessionMutex(RKXC* connection, bool* locked) {
  if (*locked) return;
  xcsCreateThreadMutexSemX(&connection->SessionMutex, 0, 0);
  *locked = xcsRequestThreadMutexSem(connection->SessionMutex, waitWithoutLimit) == rcOk;
}

void rccUnlockSessionMutex(RKXC* connection, bool* locked) {
  if (std::exchange(*locked, false)) xcsReleaseThreadMutexSem(connection->SessionMutex);
}

RSES* rccGiveUpSession(RSES** place) {
  RSES* session = std::exchange(*place, nullptr);
  if (session == nullptr || session->Visitors == 0) return session;
  session->IsGivenUp = true;
  return nullptr;
}

void rccForgetLoss(RKXC* connection) {
  connection->Flags &= ~connBroken;
  if ((connection->Flags & connReconnecting) == 0) connection->ReconnectCause = KXRC_NONE;
}

void rccReleaseSession(Work* work, RSES* session) {
  if (session == nullptr) return;
  CONV* conversation = session->Conversation;
  xtr_parms("Sess=%p PrimarySess=%p Conv=%p", static_cast<void*>(session),
            static_cast<void*>(session->PrimarySession), static_cast<void*>(conversation));
  work->pSess = session;
  if (conversation != nullptr && hasOption(conversation, convShared))
    leaveSharedSocket(work, session);
  else
    rmsEndSession("", work);
  work->pSess = nullptr;
}

void rccReleaseFailedSession(Work* work, RKXC* connection) {
  if (connection->pFailedSess != nullptr) rccAwaitSharingConnects(connection);  // they may have found it
  rccReleaseSession(work, std::exchange(connection->pFailedSess, nullptr));
}

// The mutex is not held while the session ends: that takes a flow, and the threads that the session waits for
// may want the mutex themselves.
void rccReleaseSessionLocked(Work* work, RKXC* connection) {
  if ((connection->Flags & connEstablished) != 0) rccAwaitSharingConnects(connection);
  bool locked = false;
  rccLockSessionMutex(connection, &locked);
  RSES* session = rccGiveUpSession(&connection->pSess);
  rccUnlockSessionMutex(connection, &locked);
  rccReleaseSession(work, session);
  work->pSess = nullptr;
}

}  // namespace kx
