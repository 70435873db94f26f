// What the two callback verbs share.
#pragma once

#include <cstdint>

namespace kx {

struct RKXC;
struct Work;

// Why the thread's session cannot have callbacks, or 0.
std::int32_t checkSessionForCallbacks(const Work* work);

}  // namespace kx
