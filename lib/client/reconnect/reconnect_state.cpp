/*
 * Moves a connection into and out of reconnection, changing its marks, outcome and session
 * pointers together. Queueing parks the session in pFailedSess and resets the Ended event; success
 * and failure share one ending, which leaves the lane and posts that event.
 */
#include "lib/client/reconnect/reconnect_state.h"

#include <utility>

#include "lib/client/connection/connection_activity.h"
#include "lib/client/reconnect/reconnect_lanes.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/session_record.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

void endReconnection(RKXC* connection, ReconnectOutcome outcome, std::uint32_t marksThatGo) {
  ReconnectionRecord& record = connection->Reconnection;
  connection->Reconnect = outcome;
  // A LastAttempt of zero tells the lane's thread that the next reconnection has yet to begin.
  record.ReconnectStart = record.LastAttempt = 0;
  record.IsDue = false;  // the next connect of its thread may use the record again
  connection->ReconnectStatus &= ~reconnectBarsVisits;
  leaveReconnectLane(connection);
  connection->Flags &= ~(connReconnecting | connEndFailedSession | marksThatGo);
  // Posted last, so that whoever wakes finds the outcome and the marks settled.
  if (record.Ended != nullptr) xcsPostThreadEvent(record.Ended);
}

}  // namespace

void markQueued(RKXC* connection, std::uint32_t marks) {
  xcsResetThreadEvent(connection->Reconnection.Ended);
  connection->ReconnectStatus |= reconnectRequested;
  connection->Flags |= marks | connReconnecting | connReconnected;
  // Not for a connection that is queued already: pSess is null then, and pFailedSess would lose
  // the parked session.
  RSES* session = std::exchange(connection->pSess, nullptr);
  xtr_parms("Setting pConn->pFailedSess to (%p)\n", static_cast<void*>(session));
  connection->pFailedSess = session;
  if (session != nullptr && session->Conversation != nullptr)
    setOption(session->Conversation, convReconnecting);
}

void markReconnected(RKXC* connection) {
  endReconnection(connection, {}, connBroken | connQuiescing);
}

void markFailed(RKXC* connection, std::int32_t reason) {
  connection->ReconnectStatus &= ~reconnectPossible;
  connection->Flags |= connBroken;
  // With no session parked, pSess stays as it is.
  if (connection->pFailedSess != nullptr) connection->pSess = std::exchange(connection->pFailedSess, nullptr);
  endReconnection(connection, {KXCC_FAILED, reason}, 0);
}

}  // namespace kx
