/*
 * Takes the report of a failed session and either queues the connection for a reconnect thread or
 * marks it as failed. Verbs are held in rrcWaitReconnect until the outcome is known, and
 * rrcRemoveConn takes a connection out of all this for good. The connection's flags and status
 * change under the session mutex, which is given up before waiting for the reconnect thread or
 * calling the event handler.
 */
#include "lib/client/reconnect/reconnect.h"

#include <kxclient/kxi.h>

#include "lib/client/connection/connection_activity.h"
#include "lib/client/connection/connection_sessions.h"
#include "lib/client/connection/start_mutex.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/reconnect/reconnect_attempt.h"
#include "lib/client/reconnect/reconnect_lanes.h"
#include "lib/client/reconnect/reconnect_state.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/conversation_locks.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

bool isReconnecting(const RKXC& connection) {
  return (connection.Flags & connReconnecting) != 0;
}

// The old session may break after it has only announced its end. What happens to the session of an attempt is
// looked at when that has succeeded.
void noteLateReport(RKXC* connection, RSES* session, std::uint32_t marks, std::int32_t cause) {
  xtr_parms("Failed session (%p)", static_cast<void*>(connection->pFailedSess));
  // Only the session that the attempt is using matters; reports from the one left behind are
  // dropped.
  if (session == nullptr || session != connection->pSess) return;
  session->ReportedMarks |= marks;
  // The cause must not stay 0, since the reconnect thread takes 0 to mean that nothing happened to
  // the new session.
  session->ReportedCause = cause != KXRC_NONE ? cause : KXRC_CONNECTION_BROKEN;
}

// A receive thread runs no callback. Any other keeps the dispatcher out of the event handler meanwhile.
void tellOfMissingThread(Work* work, RKXC* connection) {
  const CONV* conversation = work->pSess->Conversation;
  if (conversation != nullptr && isReceiveThread(conversation->pPrimaryConv)) return;
  // Declared before the scope below, so the thread's own connection and session are restored
  // before the mutex is free again.
  const StartMutexHold betweenTurns(work, connection);
  if (!betweenTurns.isHeld()) return;
  const ReconnectingScope actsAsThread(work, connection);
  tellEventHandler(work, connection, KXCC_FAILED, KXRC_RECONNECT_FAILED);
}

}  // namespace

bool isWorthReconnecting(std::int32_t reason) {
  switch (reason) {
    case KXRC_CONNECTION_BROKEN:
    case KXRC_CONNECTION_QUIESCING:
    case KXRC_UNEXPECTED_ERROR:
    case KXRC_QUEUE_MANAGER_UNAVAILABLE:
    case KXRC_QUEUE_MANAGER_QUIESCING:
    case KXRC_QUEUE_MANAGER_STOPPING: return true;
    default: return false;
  }
}

bool rrcStartReconnect(Work* work, RKXC* connection, std::uint32_t marks, std::int32_t cause) {
  SessionLock lock(connection);
  xtr_parms("pConn->ReconnectStatus(%d)\n", static_cast<int>(connection->ReconnectStatus));
  xtr_parms("pConn->Flags(%d)\n", static_cast<int>(connection->Flags));
  if (isReconnecting(*connection)) {
    noteLateReport(connection, work->pSess, marks, cause);
    return true;
  }
  const bool isReconnectable = (connection->ReconnectStatus & reconnectPossible) != 0;
  // The report is about a session that the connection no longer uses, so it must not break the
  // present one. This also ensures that tellOfMissingThread finds a session.
  if (isReconnectable && (work->pSess == nullptr || work->pSess != connection->pSess)) return true;

  if (cause != KXRC_NONE) connection->ReconnectCause = cause;
  if (!isReconnectable) {
    connection->Flags |= marks;
    xtr_parms("Session not reconnectable");
    return false;
  }
  // Takes the reconnect mutex while the session mutex is held, so the two must not be taken the
  // other way round.
  if (enterReconnectLane(connection)) {
    markQueued(connection, marks);
    lock.release();
    rpqWakeReaders(connection);
    return true;
  }

  // No thread can serve the connection. It is marked as failed first, so that the state is settled
  // when the event handler hears of it.
  connection->FailedReopenOutcome = {KXCC_FAILED, KXRC_RESOURCE_UNAVAILABLE};
  connection->ReconnectStatus |= reconnectRequested;
  markFailed(connection, KXRC_RECONNECT_FAILED);
  lock.release();
  tellOfMissingThread(work, connection);
  return false;
}

void rrcWaitReconnect(Work* work, RKXC* connection, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = KXRC_CONNECTION_BROKEN;
  // A thread that may not wait gets the failure set above.
  if (!mayWaitForReconnection(work)) return;
  { const RestScope waits(work, connection); }

  // Taken only after the rest has ended, so that the outcome is read in one piece and nobody is
  // kept from changing it meanwhile.
  const SessionLock lock(connection);
  if (work->pSess == nullptr && connection->Reconnect.CompCode != KXCC_FAILED) return;
  *compCode = connection->Reconnect.CompCode;
  *reason = connection->Reconnect.Reason;
}

void rrcRemoveConn(Work*, RKXC* connection) {
  SessionLock lock(connection);
  // Comes first, so that a later report of a failure cannot queue the connection again.
  connection->ReconnectStatus &= ~reconnectPossible;
  if (connection->Reconnection.Lane == nullptr) return;  // it has never been queued
  leaveReconnectLane(connection);
  // The reconnect thread takes the session mutex to finish a successful attempt; waiting for it
  // with the mutex held would block both.
  lock.release();
  awaitReconnectThread(connection);
  lock.take();
  // An attempt that was under way may have succeeded meanwhile; only a connection that is still
  // queued is broken.
  if (isReconnecting(*connection)) markFailed(connection, KXRC_CONNECTION_BROKEN);
}

}  // namespace kx
