/*
 * Wraps the Linux calls that the harness shares: waiting with a deadline, owning descriptors,
 * enlarging buffers, writing settings and counting entries below /proc. Failures go through
 * checked(), which turns a negative result into an exception.
 */
#include "tests/twb/harness/system.h"

#include <dirent.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <system_error>

namespace harness {
namespace {

int entriesOf(const char* path) {
  DIR* directory = opendir(path);
  if (directory == nullptr) checked(-1, path);
  int count = 0;
  while (const dirent* entry = readdir(directory)) count += entry->d_name[0] != '.';
  closedir(directory);
  return count;
}

}  // namespace

bool eventually(const std::function<bool()>& condition, Duration limit) {
  const auto deadline = Clock::now() + limit;
  // The condition is tried at least once, even with a limit of 0.
  while (!condition()) {
    if (Clock::now() >= deadline) return false;
    usleep(1000);
  }
  return true;
}

long checked(long result, const char* what) {
  // Reads errno, so nothing may come between the failed call and this one.
  if (result < 0) throw std::system_error(errno, std::generic_category(), what);
  return result;
}

Descriptor::~Descriptor() {
  if (number_ >= 0) close(number_);
}

bool readableBefore(int descriptor, Clock::time_point deadline) {
  for (;;) {
    // Rounded up, so that 300 microseconds left wait 1 ms instead of none. A deadline in the past
    // gives 0, which still looks once; a negative number would wait for ever.
    const long left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now()).count();
    pollfd wanted{descriptor, POLLIN, 0};
    const int ready = poll(&wanted, 1, static_cast<int>(std::max(left, 0L)));
    if (ready >= 0 || errno != EINTR) return checked(ready, "poll") > 0;
  }
}

void enlargeReceiveBuffer(int socket) {
  const int size = 128 << 20;
  // This call may exceed the system's limit but needs a privilege; the plain option below is cut
  // to the limit without an error.
  if (setsockopt(socket, SOL_SOCKET, SO_RCVBUFFORCE, &size, sizeof size) == 0) return;
  checked(setsockopt(socket, SOL_SOCKET, SO_RCVBUF, &size, sizeof size), "SO_RCVBUF");
}

void writeSetting(const std::string& path, const std::string& value) {
  const Descriptor file(checked(open(path.c_str(), O_WRONLY | O_CLOEXEC), path.c_str()));
  checked(write(file.get(), value.data(), value.size()), path.c_str());
}

int openDescriptors() {
  return entriesOf("/proc/self/fd") - 1;  // one of them reads the directory
}

int runningThreads() {
  return entriesOf("/proc/self/task");
}

}  // namespace harness
