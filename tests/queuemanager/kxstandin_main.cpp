// A queue manager on its own: kxstandin QUEUE... creates the queues, prints its port and runs until SIGTERM
// comes or standard input closes.
//
// Before the queues, --netbios NAME, --spx SOCKET (hexadecimal) and --lu62 TPNAME let it listen on local
// links, too.
// --lu62-user and --lu62-password name what LU 6.2 callers must give.
#include <poll.h>
#include <signal.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <cstdio>

#include "tests/queuemanager/queue_manager.h"

namespace {

// Leaves the first argument that is no option in *next.
standin::LinkOptions linkOptionsOf(int count, char** arguments, int* next) {
  standin::LinkOptions links;
  for (; *next + 1 < count; *next += 2) {
    std::string_view option = arguments[*next];
    const char* value = arguments[*next + 1];
    if (option == "--netbios")
      links.netbiosName = value;
    else if (option == "--spx")
      links.spxSocket = static_cast<std::uint16_t>(std::stoul(value, nullptr, 16));
    else if (option == "--lu62")
      links.tpName = value;
    else if (option == "--lu62-user")
      links.luUser = value;
    else if (option == "--lu62-password")
      links.luPassword = value;
    else
      break;
  }
  return links;
}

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
  int firstQueue = 1;
  standin::QueueManager queueManager({.links = linkOptionsOf(count, arguments, &firstQueue)});
  for (int i = firstQueue; i < count; ++i) queueManager.defineQueue(arguments[i]);
  std::printf("%u\n", queueManager.port());
  std::fflush(stdout);
  waitForTheEnd(signals);
  return 0;
}
