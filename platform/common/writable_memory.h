// The pointer check for areas that a verb is to fill.
#pragma once

#include <cstddef>

#include "platform/common/result_codes.h"

namespace kx {

// 0 when the calling process may read and write the area, which stays as it is. Never faults.
ResultCode xcsCheckPointerForWrite(void* area, std::size_t length);

}  // namespace kx
