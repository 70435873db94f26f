// Function numbers of connections in traces and failure records.
#pragma once

#include "platform/common/trace.h"

namespace kx {

// Within componentClient.
enum ConnectionFunction : int {
  connectionMonitorInit = 494,
  connectionLock = 940,
  connectionFindById = 941,
  connectionDelete = 942,
  connectionCreate = 943,
  connectionInitThread = 944,
  connectionEvent = 945,
  connectWorker = 950,
  connectChannel = 951,
  connectCheckDefinition = 952,
  connectCopyTlsOptions = 953,
  connectReadTable = 954,
};

}  // namespace kx
