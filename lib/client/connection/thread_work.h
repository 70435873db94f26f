// The work area of a thread, from its first verb to its end.
#pragma once

#include <cstdint>

#include "platform/channel/thread_work_area.h"

namespace kx {

// Finds the thread's work area or makes it, with the common services and the configuration behind it.
// Non-zero with completion code 2 when that fails.
std::int32_t rccInitThreadWork(ThreadControlBlock* thread, Work** work, std::int32_t* compCode,
                               std::int32_t* reason);
std::int32_t rccTermThreadWork(Work* work);

}  // namespace kx
