#pragma once

#include <cstdint>

namespace kx {

struct Work;

// The partner allows other conversations on the socket of the thread's current session.
std::int32_t startSharing(Work* work);

}  // namespace kx
