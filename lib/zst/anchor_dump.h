// The anchor's part in failure records.
#pragma once

#include "platform/common/failure_records.h"

namespace kx {

// Never waits for the lock. Without it the switches of transaction managers are left out.
ResultCode zswDumpAnchor(DumpContext& context);

}  // namespace kx
