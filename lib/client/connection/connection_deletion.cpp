/*
 * Takes a connection apart but leaves the record itself allocated. rccReleaseConnection frees it
 * afterwards: a thread-bound one when UseCount is 0, a shareable one when the last hold on its
 * table entry goes. The order of the steps matters, since other threads may still be waiting for
 * the connection.
 */
#include "lib/client/connection/connection_exits.h"
#include "lib/client/connection/connection_functions.h"
#include "lib/client/connection/connection_sessions.h"
#include "lib/client/connection/connection_sharing.h"
#include "lib/client/connection/connection_storage.h"
#include "lib/client/connection/connections.h"
#include "lib/client/connection/conversation_classes.h"
#include "lib/client/connection/transaction_model.h"
#include "lib/client/consume/consume.h"
#include "lib/client/multicast/multicast.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/records/object_handles.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/failure_records.h"
#include "platform/utilities/connection_handle_numbers.h"
#include "platform/utilities/message_handles.h"

namespace kx {
namespace {

void leaveThread(Work* work, RKXC* connection) {
  RKXC** link = &work->Thread->connectionChain;
  while (*link != nullptr && *link != connection) link = &(*link)->Next;
  // A connection that is not in the chain is recorded as a failure, and the deletion goes on.
  if (*link == connection)
    *link = connection->Next;
  else
    xcsFFSTSFn({"connection_deletion", __LINE__}, componentClient, connectionDelete, 10, rcNoSuchValue,
               {.number = {connection->Hconn}});
}

}  // namespace

void rccDeleteConnection(Work* work, RKXC* connection) {
  const FunctionTrace trace(componentClient, connectionDelete);
  // Set first: a thread that gets the hold after waiting checks this flag, and is then refused
  // with KXRC_CONNECTION_HANDLE_INVALID.
  connection->Flags |= connDeleting;
  rrcRemoveConn(work, connection);
  rmcCloseAll(work, connection);
  rpqEndConsumption(work, connection);
  endMessageProtection(work, connection);
  zstDeleteMessageHandleResources(&connection->MessageHandles);
  endApiExits(work, connection);
  zutLookupRemove(zutCommonAnchor().Connections, connection->TableEntry);
  // Has to follow the removal from the table, so that no new thread arrives by handle number
  // during the wait.
  rccAwaitSharingConnects(connection);
  rccReleaseFailedSession(work, connection);
  rccReleaseSessionLocked(work, connection);
  rcafReleaseConvClass(connection);
  forgetTransactionManager(connection);
  if (isThreadBound(connection->Hconn)) leaveThread(work, connection);
  rccFreeObjectHandles(work, connection);
  if (connection->FailedReopen != nullptr) {
    freeObjectHandle(connection->FailedReopen);
    connection->FailedReopen = nullptr;
  }
}

}  // namespace kx
