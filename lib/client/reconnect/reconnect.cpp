#include "lib/client/reconnect/reconnect.h"

#include <kxclient/kxi.h>

#include "lib/client/records/connection_record.h"
#include "platform/common/trace.h"

namespace kx {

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

// No connection is re-established yet.
bool rrcStartReconnect(Work*, RKXC* connection, std::uint32_t marks, std::int32_t cause) {
  if (cause != KXRC_NONE) connection->ReconnectCause = cause;
  connection->Flags |= marks;
  xtr_parms("Session not reconnectable");
  return false;
}

void rrcWakeReconnectThread() {}

void rrcWaitReconnect(Work*, RKXC*, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = KXRC_CONNECTION_BROKEN;
}

void rrcRemoveConn(Work*, RKXC*) {}

}  // namespace kx
