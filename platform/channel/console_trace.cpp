/*
 * Formats a line once for both the trace and standard output.
 */
#include "platform/channel/console_trace.h"

#include <cstdarg>
#include <cstdio>

#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {

void traceWithEcho(const Work* work, std::uint32_t consoleOption, const char* format, ...) {
  const bool echo = (work->Flags & workConsoleTrace) != 0 && (work->ConsoleTraceOptions & consoleOption) != 0;
  if (!echo && !traceIsOn()) return;

  char line[1024];
  va_list arguments;
  va_start(arguments, format);
  // Cuts the line at 1023 characters.
  std::vsnprintf(line, sizeof line, format, arguments);
  va_end(arguments);
  xtr_parms("%s", line);
  if (echo) {
    std::puts(line);
    // Shows the line at once, even when output goes to a pipe.
    std::fflush(stdout);
  }
}

}  // namespace kx
