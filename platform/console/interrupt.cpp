#include "platform/console/interrupt.h"

#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <ctime>

namespace kx {
namespace {

constexpr pthread_t noThread{};

constinit std::atomic<bool> interrupted = false;
constinit std::atomic<pthread_t> watcher = noThread;
constinit std::atomic<int> runningHandlers = 0;

// A signal that comes just before a wait does not end it. So this timer repeats the signal to the watcher,
// which alone uses it.
constinit timer_t repeater{};
constinit std::atomic<bool> hasRepeater = false;

void makeRepeater() {
  sigevent event{};
  event.sigev_notify = SIGEV_THREAD_ID;
  event.sigev_signo = SIGINT;
  event._sigev_un._tid = gettid();
  hasRepeater = timer_create(CLOCK_MONOTONIC, &event, &repeater) == 0;
}

void repeatSoon() {
  constexpr itimerspec once{.it_interval = {}, .it_value = {.tv_sec = 0, .tv_nsec = 50'000'000}};
  if (hasRepeater) timer_settime(repeater, 0, &once, nullptr);
}

// The system gives the signal to any thread, and only the watcher's own wakes it.
void uscCtrlHandler(int signal) {
  const int error = errno;
  ++runningHandlers;
  interrupted = true;
  const pthread_t thread = watcher;
  if (thread == pthread_self())
    repeatSoon();
  else if (thread != noThread)
    pthread_kill(thread, signal);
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
  if (threadTakesInterrupts()) {
    makeRepeater();
    watcher = pthread_self();
  }
  struct sigaction action {};  // without SA_RESTART
  action.sa_handler = uscCtrlHandler;
  sigaction(SIGINT, &action, nullptr);
}

InterruptWatch::~InterruptWatch() {
  if (before_.sa_handler == SIG_IGN) return;
  // A signal that is being passed on or repeated must not meet the old handler. Any system call takes it.
  watcher = noThread;
  if (hasRepeater.exchange(false)) timer_delete(repeater);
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
