#include "lib/client/reconnect/reconnect.h"

#include <kxclient/kxi.h>

namespace kx {

// Only connections that share a socket are reconnectable, and there are none yet.
void rrcStartReconnect(Work*, RKXC*) {}

void rrcWaitReconnect(Work*, RKXC*, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = KXRC_CONNECTION_BROKEN;
}

void rrcRemoveConn(Work*, RKXC*) {}

}  // namespace kx
