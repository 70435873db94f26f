// Reason codes as a reader of traces knows them.
#pragma once

#include <cstdint>

namespace kx {

// The name that the public header gives it, or the empty text.
const char* xtrFormatRC(std::int32_t reason);

}  // namespace kx
