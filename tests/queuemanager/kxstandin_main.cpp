// A queue manager on its own: kxstandin QUEUE... creates the queues, prints its port and runs until SIGTERM
// comes or standard input closes. SIGHUP stops it for a second.
//
// Before the queues, --netbios NAME, --spx SOCKET (hexadecimal) and --lu62 TPNAME let it listen on local
// links, too.
// --lu62-user and --lu62-password name what LU 6.2 callers must give. --host ADDRESS takes the place of
// loopback. With --multicast ROOT,GROUP,PORT the topics from the root down go over multicast, and at its end
// it prints how many puts it saw.
#include <poll.h>
#include <signal.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <cstdio>
#include <sstream>

#include "tests/queuemanager/command_server.h"
#include "tests/queuemanager/queue_manager.h"

namespace {

struct CommandLine {
  standin::Options options;
  std::string multicast;
};

// Leaves the first argument that is no option in *next.
CommandLine readOptions(int count, char** arguments, int* next) {
  CommandLine line;
  standin::LinkOptions& links = line.options.links;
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
    else if (option == "--host")
      line.options.host = value;
    else if (option == "--multicast")
      line.multicast = value;
    else
      break;
  }
  return line;
}

void defineMulticast(standin::QueueManager& queueManager, const std::string& option) {
  std::istringstream fields(option);
  std::string root;
  standin::MulticastDefinition definition;
  std::getline(std::getline(fields, root, ','), definition.group, ',') >> definition.port;
  queueManager.defineMulticast(root, definition);
}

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
  int firstQueue = 1;
  CommandLine line = readOptions(count, arguments, &firstQueue);
  line.options.commandServer = std::make_shared<standin::CommandServer>();
  standin::QueueManager queueManager(line.options);
  if (!line.multicast.empty()) defineMulticast(queueManager, line.multicast);
  for (int i = firstQueue; i < count; ++i) queueManager.defineQueue(arguments[i]);
  std::printf("%u\n", queueManager.port());
  std::fflush(stdout);
  while (awaitRestart(signals)) {
    queueManager.stop();
    sleep(1);
    queueManager.start();
  }
  if (!line.multicast.empty()) {
    int puts = queueManager.requests(standin::Step::put) + queueManager.requests(standin::Step::putOne);
    std::printf("The queue manager saw %d puts.\n", puts);
  }
  return 0;
}
