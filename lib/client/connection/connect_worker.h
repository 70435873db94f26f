#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

#include "lib/client/records/connection_record.h"

namespace kx {

class AddressCosts;

struct ConnectRequest {
  const char* QMgrName;
  KXCNO* Options = nullptr;    // none: the defaults
  RKXC* Connection = nullptr;  // held, and to be connected; none: the worker finds or makes one
  bool Application = false;    // told to the partner
  bool TransactionOpen = false;
  AddressCosts* Costs = nullptr;  // decide the order of the addresses; none: it is the written one
};

// Connects over the first channel that works. The calling thread holds the connection that comes back; the
// release token goes into rccReleaseConnection. None when no connection was made or kept: a connection that
// could not be connected is gone, unless it is being re-established.
RKXC* rcafConnect(Work* work, const ConnectRequest& request, std::int32_t* hconn, LookupEntry** releaseToken,
                  std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
