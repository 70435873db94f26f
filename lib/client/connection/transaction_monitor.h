// A transaction monitor that runs applications in this process is told of every connection.
#pragma once

#include <atomic>
#include <cstdint>

#include "lib/client/records/connection_record.h"

namespace kx {

using TransactionMonitor = void (*)(std::int32_t hconn, std::int32_t* compCode, std::int32_t* reason);

extern constinit std::atomic<TransactionMonitor> transactionMonitor;  // set once, for good

// A worse outcome of the monitor takes the place of the given one.
void rcafCallBantCallback(RKXC* connection, std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
