// A queue manager on its own: kxstandin QUEUE... creates the queues, prints its port and runs until SIGTERM
// comes or standard input closes. SIGHUP stops it for a second.
#include <poll.h>
#include <signal.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <cstdio>

#include "tests/queuemanager/queue_manager.h"

namespace {

// Before any thread starts, so that no thread takes the signal.
int blockedSignals() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGTERM);
  sigaddset(&signals, SIGINT);
  sigaddset(&signals, SIGHUP);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  return signalfd(-1, &signals, SFD_CLOEXEC);
}

// False when it is to end instead.
bool awaitRestart(int signals) {
  pollfd watched[] = {{signals, POLLIN, 0}, {STDIN_FILENO, POLLIN, 0}};
  char ignored[256];
  do {
    poll(watched, 2, -1);
    signalfd_siginfo signal;
    if (watched[0].revents != 0)
      return read(signals, &signal, sizeof signal) > 0 && signal.ssi_signo == SIGHUP;
  } while (watched[1].revents == 0 || read(STDIN_FILENO, ignored, sizeof ignored) > 0);
  return false;
}

}  // namespace

int main(int count, char** arguments) {
  int signals = blockedSignals();
  standin::QueueManager queueManager;
  for (int i = 1; i < count; ++i) queueManager.defineQueue(arguments[i]);
  std::printf("%u\n", queueManager.port());
  std::fflush(stdout);
  while (awaitRestart(signals)) {
    queueManager.stop();
    sleep(1);
    queueManager.start();
  }
  return 0;
}
