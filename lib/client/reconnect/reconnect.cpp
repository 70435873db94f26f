#include "lib/client/reconnect/reconnect.h"

#include <kxclient/kxi.h>

#include "lib/client/records/connection_record.h"
#include "platform/common/trace.h"

namespace kx {

// No connection is re-established yet.
void rrcStartReconnect(Work*, RKXC* connection, std::uint32_t marks) {
  connection->Flags |= marks;
  xtr_parms("Session not reconnectable");
}

void rrcWaitReconnect(Work*, RKXC*, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = KXRC_CONNECTION_BROKEN;
}

void rrcRemoveConn(Work*, RKXC*) {}

}  // namespace kx
