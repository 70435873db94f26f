#include "lib/client/connection/connection_lock.h"
#include "lib/client/connection/connection_storage.h"
#include "lib/client/connection/connections.h"
#include "lib/client/connection/start_mutex.h"
#include "lib/client/reconnect/reconnect.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

// Whether the thread may use its connection, which no verb of another thread may hold.
RKXC* useConnection(Work* work, RKXC* connection, bool heldIsFine, std::int32_t* compCode,
                    std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  if (connection == nullptr) {
    *reason = KXRC_CONNECTION_HANDLE_INVALID;
  } else if ((connection->Flags & connBroken) != 0) {
    *reason = KXRC_CONNECTION_BROKEN;
  } else if (connection->Owner != nullptr && !heldIsFine) {
    *reason = KXRC_CALL_IN_PROGRESS;
  } else {
    *compCode = KXCC_OK;
    *reason = KXRC_NONE;
    work->pSess = connection->pSess;
  }
  return connection;
}

// The transaction manager may use the connection while it registers it, and beside a verb that only waits for
// the messages that it delivers to consumers.
bool isOpenToTransactionManager(const Work* work, const RKXC* connection) {
  if (connection->Owner != work) return false;
  if ((connection->Flags & connInRegistration) != 0) return true;
  return (connection->Flags & (connConsumeStarted | connStartedWithWait)) != 0 && connection->UseCount == 1;
}

}  // namespace

RKXC* rccFindXaConnection(Work* work, std::int32_t rmid, std::int32_t* compCode, std::int32_t* reason) {
  RKXC* connection = work->Thread->connectionChain;
  while (connection != nullptr && connection->Rmid != rmid) connection = connection->Next;
  const bool heldIsFine = connection != nullptr && isOpenToTransactionManager(work, connection);
  return useConnection(work, connection, heldIsFine, compCode, reason);
}

bool rccHoldXaConnection(Work* work, RKXC* connection) {
  if (!takeHold(work, connection)) return false;
  noteConnection(work, connection);
  work->pSess = connection->pSess;
  return true;
}

RKXC* rccFindTaskConnection(Work* work, std::int32_t* compCode, std::int32_t* reason) {
  return useConnection(work, work->Thread->connectionChain, false, compCode, reason);
}

void rccDeleteIdleConnection(Work* work, RKXC* connection) {
  if (connection->Owner == work) return;
  rrcRemoveConn(work, connection);  // a callback may be waiting for it, with the start mutex
  if (!takeHoldBetweenTurns(work, connection)) return;
  rccDeleteConnection(work, connection);
  rccReleaseConnection(work, connection, nullptr);
}

}  // namespace kx
