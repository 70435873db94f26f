#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

#include "lib/client/connection/connection_record.h"

namespace kx {

struct ConnectRequest {
  const char* QMgrName;
  const KXCNO* Options = nullptr;  // none: the defaults
  RKXC* Reconnect = nullptr;       // the connection that is being re-established
  bool Application = false;        // told to the partner
  bool TransactionOpen = false;
};

// Connects over the first channel that works. None when no connection was made or kept.
RKXC* rcafConnect(Work* work, const ConnectRequest& request, std::int32_t* hconn, LookupEntry** releaseToken,
                  std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
