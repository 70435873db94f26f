#include "platform/console/interrupt.h"

#include <pthread.h>
#include <sched.h>

#include <atomic>
#include <cerrno>

namespace kx {
namespace {

constexpr pthread_t noThread{};

constinit std::atomic<bool> interrupted = false;
constinit std::atomic<pthread_t> watcher = noThread;
constinit std::atomic<int> runningHandlers = 0;

// The system gives the signal to any thread, and only the watcher's own wakes it.
void uscCtrlHandler(int signal) {
  const int error = errno;
  ++runningHandlers;
  interrupted = true;
  const pthread_t thread = watcher;
  if (thread != noThread && thread != pthread_self()) pthread_kill(thread, signal);
  --runningHandlers;
  errno = error;
}

bool threadTakesInterrupts() {
  sigset_t blocked;
  pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
  return sigismember(&blocked, SIGINT) == 0;
}

}  // namespace

InterruptWatch::InterruptWatch() {
  sigaction(SIGINT, nullptr, &before_);
  if (before_.sa_handler == SIG_IGN) return;
  if (threadTakesInterrupts()) watcher = pthread_self();
  struct sigaction action {};  // without SA_RESTART
  action.sa_handler = uscCtrlHandler;
  sigaction(SIGINT, &action, nullptr);
}

InterruptWatch::~InterruptWatch() {
  if (before_.sa_handler == SIG_IGN) return;
  // A signal that is being passed on must not meet the old handler. Any system call takes it.
  watcher = noThread;
  while (runningHandlers != 0) sched_yield();
  if (interrupted) sched_yield();
  sigaction(SIGINT, &before_, nullptr);
}

bool wasInterrupted() {
  return interrupted;
}

void forgetInterrupt() {
  interrupted = false;
}

}  // namespace kx
