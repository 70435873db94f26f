// The stage for numbered_messages in ./demo: three hosts of a private network that loses a tenth of all
// packets.
#include <cstdio>

#include "tests/twb/harness/isolation.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/harness/process.h"

using namespace harness;

namespace {

// Prints the next line of the process, or "no answer" if there is none, then waits for its end.
// The result depends on the exit code alone, not on the line.
bool report(const char* role, const Host& host, Process& process) {
  std::printf("%-8s on %s: %s\n", role, host.ipv4().c_str(),
              process.readLine().value_or("no answer").c_str());
  return process.wait() == 0;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fputs("usage: lossy_network PATH-OF-numbered_messages\n", stderr);
    return EXIT_FAILURE;
  }
  // A refusal counts as success: the scene is skipped, not failed.
  if (const std::optional<std::string> refusal = isolate(argc, argv)) {
    std::printf("This scene is left out: %s.\n", refusal->c_str());
    return EXIT_SUCCESS;
  }
  Network network(3);
  network.wire().setRule(randomFaults({.loss = 10}, 1));

  const auto command = [&](const char* role) {
    return Arguments{argv[1], role, "prices", "100000", HostInterface};
  };
  Process first(network[1], command("receive")), second(network[2], command("receive"));
  // The sender starts only after both receivers have joined the group and created their topic.
  if (first.readLine() != "listening" || second.readLine() != "listening") return EXIT_FAILURE;
  Process sender(network[0], command("send"));

  bool allIsWell = report("sender", network[0], sender);
  // Unlike &&, this calls report() even after a failure, so each process is still waited for and
  // shown.
  allIsWell &= report("receiver", network[1], first);
  allIsWell &= report("receiver", network[2], second);
  return allIsWell ? EXIT_SUCCESS : EXIT_FAILURE;
}
