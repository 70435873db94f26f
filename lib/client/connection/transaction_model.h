#pragma once

#include <cstdint>

namespace kx {

struct RKXC;
struct Work;

// Settles whose unit of work the connection is in, at its first call in syncpoint. Non-zero refuses the call.
std::int32_t rcxaCheckTxnModel(Work* work, RKXC* connection);

}  // namespace kx
