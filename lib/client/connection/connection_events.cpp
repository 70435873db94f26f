/*
 * Turns an event on a shared socket into its effect on one connection. Each event is translated
 * into a reason and flag marks, and reconnection gets the first chance to deal with it. Only if
 * that does not start is the event raised for the application and are waiting readers woken.
 */
#include "lib/client/connection/connection_events.h"

#include "lib/client/connection/connection_functions.h"
#include "lib/client/connection/connection_sessions.h"
#include "lib/client/consume/consume.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/records/connection_record.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

struct Meaning {
  std::int32_t reason;
  std::uint32_t marks;
};

Meaning meaningOf(SocketEvent event) {
  switch (event) {
    case SocketEvent::connectionQuiescing: return {KXRC_CONNECTION_QUIESCING, connQuiescing};
    case SocketEvent::queueManagerQuiescing: return {KXRC_QUEUE_MANAGER_QUIESCING, connQuiescing};
    case SocketEvent::reconnectElsewhere:
      // Looks like quiescing to the application, but is marked as broken, unlike the two cases
      // above, which mark only connQuiescing.
      return {KXRC_QUEUE_MANAGER_QUIESCING, connEndFailedSession | connBroken};
    default: return {KXRC_CONNECTION_BROKEN, connBroken};
  }
}

std::int32_t tell(Work* work, const CONV* member, RKXC* connection, SocketEvent event) {
  if (hasOption(member, convReconnecting)) return 0;  // the connection has left it behind
  if (event == SocketEvent::noReconnection) {
    const SessionLock lock(connection);
    // From now on a broken connection counts as lost in the locking code, instead of as one that
    // may still recover.
    connection->ReconnectStatus &= ~reconnectPossible;
    return 0;
  }
  const bool reconnectable = (connection->ReconnectStatus & reconnectPossible) != 0;
  // A request to move means nothing to a connection that cannot reconnect, so it carries on
  // undisturbed.
  if (event == SocketEvent::reconnectElsewhere && !reconnectable) return 0;

  const auto [reason, marks] = meaningOf(event);
  if (rrcStartReconnect(work, connection, marks, reason)) return 0;
  rpqRaiseConnEvent(work, connection, reason);
  rpqWakeReaders(connection);
  return 0;
}

}  // namespace

std::int32_t ccxConnectionEvent(Work* work, CONV* member, SocketEvent event) {
  FunctionTrace trace(componentClient, connectionEvent);
  work->pSess = member->pSess;
  std::int32_t result = 0;
  // A session may have no connection; the event is then dropped with result 0.
  if (RKXC* connection = member->pSess->Connection; connection != nullptr) {
    xcsSetTraceIdent(connection->TraceId, 1);
    result = tell(work, member, connection, event);
    xcsClearTraceIdent();
  }
  work->pSess = nullptr;
  return trace.result(result);
}

}  // namespace kx
