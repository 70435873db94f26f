#pragma once

#include <cstdint>

#include "platform/common/result_codes.h"

namespace kx {

// What an application is told of the failure that ended its connect.
std::int32_t connectReasonOf(ResultCode failure);

}  // namespace kx
