// The user's interrupt at the console. This is the one place where the library handles a signal.
#pragma once

#include <signal.h>

namespace kx {

// While it lasts, SIGINT is noted and ends the system call that this thread waits in, or the next one. An
// ignored SIGINT stays ignored. One at a time in the process.
class InterruptWatch {
 public:
  InterruptWatch();
  ~InterruptWatch();
  InterruptWatch(const InterruptWatch&) = delete;
  InterruptWatch& operator=(const InterruptWatch&) = delete;

 private:
  struct sigaction before_ {};
};

bool wasInterrupted();
void forgetInterrupt();

}  // namespace kx
