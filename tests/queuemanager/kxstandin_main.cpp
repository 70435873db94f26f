// A queue manager on its own, for the demo, scripts and first programs. The usage below tells the rest.
#include <poll.h>
#include <signal.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <cstdio>
#include <optional>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "tests/queuemanager/command_server.h"
#include "tests/queuemanager/queue_manager.h"

namespace {

constexpr char usage[] = R"(usage: kxstandin [OPTION VALUE]... QUEUE...
Creates the queues, prints its port and runs until Ctrl+C. SIGHUP stops it for a second.

  --host ADDRESS               listens there, not on 127.0.0.1
  --netbios NAME               listens on this local link, too
  --spx SOCKET                 the same, in hexadecimal
  --lu62 TPNAME                the same
  --lu62-user USER             whom callers over LU 6.2 must name
  --lu62-password PASSWORD     and with which password
  --multicast ROOT,GROUP,PORT  sends the topics from the root down over multicast, and counts puts
)";

struct CommandLine {
  standin::Options options;
  std::string multicast;
  std::vector<std::string> queues;
};

// False when there is no such option.
bool setOption(std::string_view option, const char* value, CommandLine& line) {
  standin::LinkOptions& links = line.options.links;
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
    return false;
  return true;
}

// Nothing when the usage is to be shown.
std::optional<CommandLine> readCommandLine(int count, char** arguments) {
  CommandLine line;
  for (int i = 1; i < count; ++i) {
    if (arguments[i][0] != '-')
      line.queues.push_back(arguments[i]);
    else if (i + 1 < count && setOption(arguments[i], arguments[i + 1], line))
      ++i;
    else
      return std::nullopt;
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

// False when it is to end instead: by a signal, or because the other end of its standard input was closed. It
// reads nothing there, since a terminal stops a program in the background that does.
bool awaitRestart(int signals) {
  pollfd watched[] = {{signals, POLLIN, 0}, {STDIN_FILENO, POLLRDHUP, 0}};
  poll(watched, 2, -1);
  signalfd_siginfo signal;
  return watched[0].revents != 0 && read(signals, &signal, sizeof signal) > 0 && signal.ssi_signo == SIGHUP;
}

}  // namespace

int main(int count, char** arguments) {
  std::optional<CommandLine> line = readCommandLine(count, arguments);
  if (!line) {
    std::fputs(usage, stderr);
    return 2;
  }
  int signals = blockedSignals();
  line->options.commandServer = std::make_shared<standin::CommandServer>();
  standin::QueueManager queueManager(line->options);
  if (!line->multicast.empty()) defineMulticast(queueManager, line->multicast);
  for (const std::string& queue : line->queues) queueManager.defineQueue(queue);
  std::printf("%u\n", queueManager.port());
  std::fflush(stdout);
  while (awaitRestart(signals)) {
    queueManager.stop();
    sleep(1);
    queueManager.start();
  }
  if (!line->multicast.empty()) {
    int puts = queueManager.requests(standin::Step::put) + queueManager.requests(standin::Step::putOne);
    std::printf("The queue manager saw %d puts.\n", puts);
  }
  return 0;
}
