// The stage for price_publisher and price_subscriber in ./demo: a private network with a host for each of
// them, and one for the queue manager.
#include <cstdio>
#include <cstdlib>

#include "tests/twb/harness/isolation.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/harness/process.h"

using namespace harness;

namespace {

// Prints lines until the process has no more, then waits for its exit code. For a subscriber that
// takes until its own wait for further publications runs out.
bool report(const std::string& title, const Host& host, Process& process) {
  std::printf("\n%s, on %s:\n", title.c_str(), host.ipv4().c_str());
  while (const std::optional<std::string> line = process.readLine()) std::printf("  %s\n", line->c_str());
  return process.wait() == 0;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fputs("usage: price_network FOLDER-OF-THE-PROGRAMS\n", stderr);
    return EXIT_FAILURE;
  }
  if (const std::optional<std::string> refusal = isolate(argc, argv)) {
    std::printf("This scene is left out: %s.\n", refusal->c_str());
    return EXIT_SUCCESS;
  }
  const std::string programs = std::string(argv[1]) + "/";
  Network network(4);

  const std::string& server = network[0].ipv4();
  Process queueManager(
      network[0], {programs + "kxstandin", "--host", server, "--multicast", "prices,239.255.10.11,5000"});
  // The first line of the queue manager is taken as its port: "4000" on host H makes "H(4000)".
  // Without a line the parentheses stay empty.
  const std::string address = server + "(" + queueManager.readLine().value_or("") + ")";
  // Set before the publisher and the subscribers start, as no argument tells them the address.
  setenv("KXSERVER", ("PRICES/TCP/" + address).c_str(), 1);
  std::printf("The queue manager at %s names a multicast group for the topics below \"prices\".\n",
              address.c_str());

  const std::string fruit = "prices/fruit/#", coffee = "prices/drinks/coffee", dear = "cents > 1200";
  Process byWildcard(network[1], {programs + "price_subscriber", fruit});
  Process bySelector(network[2], {programs + "price_subscriber", coffee, dear});
  // The publisher must not start earlier, or a subscriber could miss its first prices. Reading the
  // line here also keeps it out of the reports.
  if (byWildcard.readLine() != "subscribed" || bySelector.readLine() != "subscribed") return EXIT_FAILURE;
  Process publisher(network[3], {programs + "price_publisher"});

  bool allIsWell = report("The publisher", network[3], publisher);
  // The &= lets each report run, whatever the ones before it gave.
  allIsWell &= report("The subscriber of " + fruit, network[1], byWildcard);
  allIsWell &= report("The subscriber of " + coffee + " where " + dear, network[2], bySelector);
  // Comes after the reports, which have waited for the programs that use the queue manager to end.
  queueManager.closeInput();
  std::printf("\n%s\n", queueManager.readLine().value_or("The queue manager did not answer.").c_str());
  return allIsWell && queueManager.wait() == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}
