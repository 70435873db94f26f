// Trace lines that somebody at a terminal may follow.
#pragma once

#include <cstdint>

namespace kx {

struct Work;

// Traces a line, and writes it to standard output, too, while the work area echoes lines of this kind (one of
// the console options in thread_work_area.h).
[[gnu::format(printf, 3, 4)]] void traceWithEcho(const Work* work, std::uint32_t consoleOption,
                                                 const char* format, ...);

}  // namespace kx
