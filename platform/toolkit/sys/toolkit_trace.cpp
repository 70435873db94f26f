/*
 * Writes trace lines to one file for the whole process and moves on to a new file when the size is
 * reached. startTrace opens the file and sets the flag that trace checks first; trace builds a
 * line on the stack, and writeLine writes it under the mutex that also guards starting, stopping
 * and changing files. When the next file cannot be opened, lines are dropped until the trace is
 * stopped.
 */
#include "platform/toolkit/sys/toolkit_trace.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <mutex>

namespace htv {
namespace {

// Initialised at compile time, so that static constructors elsewhere can already trace.
constinit std::atomic<bool> tracing{false};
constinit std::mutex traceMutex;  // taken last; guards the file

struct TraceFile {
  char name[PATH_MAX]{};
  int descriptor = -1;
  std::int32_t size = 0;
  std::int32_t count = 0;
} constinit file;

// In a directory that others can write, a file of this name may be a trap.
int openPrivately(const char* name) {
  // O_NOFOLLOW refuses a symbolic link, and O_NONBLOCK keeps a FIFO from holding up the caller.
  // The checks below use the descriptor, so they concern the very file that was opened; fchmod
  // covers one that existed with wider rights.
  const int descriptor =
      open(name, O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600);
  if (descriptor < 0) return -1;
  struct stat status;
  if (fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == geteuid() &&
      fchmod(descriptor, 0600) == 0)
    return descriptor;
  close(descriptor);
  return -1;
}

void beginNextFile() {
  // Goes from the oldest down, so that no file is overwritten before it has moved. With a count of
  // 3, FILE.1 becomes FILE.2, then FILE becomes FILE.1. With a count of 1 nothing moves, and the
  // unlink below discards the full file.
  for (auto age = file.count - 1; age > 0; --age) {
    char younger[sizeof file.name + 16], older[sizeof younger];
    std::snprintf(younger, sizeof younger, "%s.%d", file.name, age - 1);
    std::snprintf(older, sizeof older, "%s.%d", file.name, age);
    std::rename(age == 1 ? file.name : younger, older);
  }
  unlink(file.name);
  close(file.descriptor);
  file.descriptor = openPrivately(file.name);
}

void writeLine(const char* line, std::size_t length) {
  const std::lock_guard hold(traceMutex);
  if (file.descriptor < 0) return;
  // Checked before writing, so a file can pass its size by one line. A size of 0 or less means no
  // limit.
  if (file.size > 0 && lseek(file.descriptor, 0, SEEK_END) >= file.size) beginNextFile();
  [[maybe_unused]] const auto written = write(file.descriptor, line, length);
}

// Time, process and thread.
std::size_t writeHead(char* line, std::size_t size) {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  tm local{};
  localtime_r(&now.tv_sec, &local);
  // Four decimals: 123456789 nanoseconds print as 1234.
  return static_cast<std::size_t>(std::snprintf(line, size, "%02d:%02d:%02d.%04ld %d.%d ", local.tm_hour,
                                                local.tm_min, local.tm_sec, now.tv_nsec / 100000, getpid(),
                                                gettid()));
}

}  // namespace

Status startTrace(const char* name, std::int32_t fileSize, std::int32_t fileCount) {
  const std::lock_guard hold(traceMutex);
  if (tracing) return traceRanAlready;
  if (name == nullptr || std::strlen(name) >= sizeof file.name) return traceNotStarted;
  file = {.descriptor = openPrivately(name), .size = fileSize, .count = fileCount};
  if (file.descriptor < 0) return traceNotStarted;
  std::strcpy(file.name, name);
  tracing = true;
  return traceStarted;
}

Status stopTrace() {
  const std::lock_guard hold(traceMutex);
  if (!tracing.exchange(false)) return traceDidNotRun;
  if (file.descriptor >= 0) close(file.descriptor);
  file = {};
  return traceStopped;
}

bool isTracing() noexcept {
  return tracing.load(std::memory_order_relaxed);
}

void trace(const char* format, ...) noexcept {
  if (!isTracing()) return;
  const int error = errno;  // callers tell a callback's failure by it
  int cancellation;
  // Writing is a cancellation point, and a thread cancelled there would leave in the middle of a
  // line or a change of files.
  pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &cancellation);

  char line[2048];
  auto length = writeHead(line, sizeof line);
  va_list arguments;
  va_start(arguments, format);
  const int wanted = std::vsnprintf(line + length, sizeof line - length, format, arguments);
  va_end(arguments);
  // vsnprintf answers the length it wanted, which can exceed the buffer. The cap of 2047 leaves
  // room for the line end, which replaces the NUL.
  length = std::min(length + static_cast<std::size_t>(std::max(wanted, 0)), sizeof line - 1);
  line[length++] = '\n';
  writeLine(line, length);

  pthread_setcancelstate(cancellation, nullptr);
  errno = error;
}

}  // namespace htv
