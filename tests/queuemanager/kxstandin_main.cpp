// A queue manager on its own: kxstandin QUEUE... creates the queues, prints its port and runs until SIGTERM
// comes or standard input closes.
#include <poll.h>
#include <signal.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <cstdio>

#include "tests/queuemanager/command_server.h"
#include "tests/queuemanager/queue_manager.h"

namespace {

// Before any thread starts, so that no thread takes the signal.
int blockedSignals() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGTERM);
  sigaddset(&signals, SIGINT);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  return signalfd(-1, &signals, SFD_CLOEXEC);
}

void waitForTheEnd(int signals) {
  pollfd watched[] = {{signals, POLLIN, 0}, {STDIN_FILENO, POLLIN, 0}};
  char ignored[256];
  do {
    poll(watched, 2, -1);
    if (watched[0].revents != 0) return;
  } while (watched[1].revents == 0 || read(STDIN_FILENO, ignored, sizeof ignored) > 0);
}

}  // namespace

int main(int count, char** arguments) {
  int signals = blockedSignals();
  standin::QueueManager queueManager({.commandServer = std::make_shared<standin::CommandServer>()});
  for (int i = 1; i < count; ++i) queueManager.defineQueue(arguments[i]);
  std::printf("%u\n", queueManager.port());
  std::fflush(stdout);
  waitForTheEnd(signals);
  return 0;
}
