// Messages that have come under syncpoint and still wait in their queues when the unit of work ends.
#include <utility>

#include "lib/client/consume/consume.h"
#include "lib/client/flows/exchange_engine.h"
#include "lib/client/readahead/control_flows.h"
#include "lib/client/readahead/queue_list.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/records/object_handles.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

bool hasAskedForMessages(const Work* work) {
  return work->pSess != nullptr && work->pSess->AskedForMessages;
}

// Calls `visit` under the mutex of each queue that the queue manager fills.
template <typename Visit>
void forEachQueue(RKXC* connection, Visit visit) {
  const auto look = [](LookupTable*, LookupEntry* entry, void* visitor) {
    ProxyQueue* queue = static_cast<const RMOH*>(entry->Record)->Proxy;
    if (queue == nullptr || queue->Multicast) return false;
    const ShortLock lock(queue->Mutex);
    (*static_cast<Visit*>(visitor))(queue);
    return false;
  };
  zutLookupIterate(connection->ObjectHandles, LookupWalk::locked, look, &visit);
}

// Application work that goes with them is lost, and so is a unit of work whose state nobody knows.
void backOut(Work* work, RKXC* connection) {
  if ((connection->TransactionFlags & transactionXaModel) != 0) {  // not the client's to end
    connection->TransactionFlags |= transactionBranchMustFail;
    return rpqDropUnseenMessages(work, connection);
  }
  if ((connection->Flags & connUnitOfWorkActive) != 0) connection->Flags |= connUnitOfWorkLost;
  VerbRequest request{.Type = requestBackout};
  std::int32_t compCode, reason;
  rcafCallQMgr(work, connection, nullptr, request, &compCode, &reason);
  if (compCode != KXCC_FAILED) return rpqDropUnseenMessages(work, connection);
  connection->Flags |= connUnitOfWorkLost;
}

}  // namespace

void rpqHoldBackMessages(Work* work, RKXC* connection) {
  if (!hasAskedForMessages(work)) return;
  bool hasLeave = connection->Consumption.IdleIndex == work->pSess->GlobalMsgIndex;
  forEachQueue(connection, [&](ProxyQueue* queue) { hasLeave |= std::exchange(queue->GetHasLeave, false); });
  if (hasLeave) rpqWithdrawLeave(work, connection);
}

void rpqDropUnseenMessages(Work* work, RKXC* connection) {
  if (!hasAskedForMessages(work)) return;
  forEachQueue(connection, [&](ProxyQueue* queue) {
    if (!holdsMessageUnderSyncpoint(queue->pQueueOldest)) return;
    rpqFlush(work, queue, isUnderSyncpoint);
    queue->Status |= queueRequestNeeded | queueCheckDue;
    if (hasActiveConsumer(*queue)) rpqWakeDispatcher(work, connection);
  });
}

void rpqBackOutUnseenMessages(Work* work, RKXC* connection) {
  if (!hasAskedForMessages(work)) return;
  rpqHoldBackMessages(work, connection);
  if (connection->Consumption.UnseenMessages != 0) backOut(work, connection);
}

}  // namespace kx
