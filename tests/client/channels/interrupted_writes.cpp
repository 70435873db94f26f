/*
 * Runs an action in a forked child and kills it at a chosen write, to leave a file as a crash
 * would. The child's pwrite and ftruncate count down, and call the kernel directly since they
 * replace the library's functions.
 */
#include "tests/client/channels/interrupted_writes.h"

#include <signal.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>

namespace {

int writesLeft = -1;  // not counted outside of the child
bool lastIsHalfDone = false;

// With 2 left, two calls pass and the third is the last. At -1 nothing is counted.
bool isLast() {
  return writesLeft >= 0 && writesLeft-- == 0;
}

}  // namespace

// These stand in for the C library's in this test program.

extern "C" ssize_t pwrite(int descriptor, const void* data, size_t length, off_t place) {
  const bool last = isLast();
  // Of 100 bytes, 50 reach the file before the kill.
  if (last && lastIsHalfDone) syscall(SYS_pwrite64, descriptor, data, length / 2, place);
  if (last) kill(getpid(), SIGKILL);
  return syscall(SYS_pwrite64, descriptor, data, length, place);
}

extern "C" int ftruncate(int descriptor, off_t length) noexcept {
  if (isLast()) kill(getpid(), SIGKILL);
  return static_cast<int>(syscall(SYS_ftruncate, descriptor, length));
}

bool runInterrupted(int n, bool halfDone, const std::function<void()>& action) {
  const pid_t child = fork();
  if (child == 0) {
    writesLeft = n;
    lastIsHalfDone = halfDone;
    action();
    _exit(0);
  }
  int status = 0;
  waitpid(child, &status, 0);
  // False means that the action ended before its writes ran out.
  return WIFSIGNALED(status);
}
