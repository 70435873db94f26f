// The identifiers that a thread gives its multicast messages, since no queue manager does.
#pragma once

#include <cstdint>

namespace kx {

struct Work;

// "CM", machine, process and thread, the time at which the thread's count last began, and that count. Fails
// only when the machine cannot be told.
std::int32_t rmcMakeMsgId(Work* work, unsigned char identifier[24]);

}  // namespace kx
