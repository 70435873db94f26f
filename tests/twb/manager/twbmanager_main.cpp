// The tests' coordination manager as a program, for the demo and to be killed. README.md tells how to use it.
#include <cstdio>
#include <span>

#include "tests/twb/harness/isolation.h"
#include "tests/twb/harness/process.h"
#include "tests/twb/manager/manager.h"

namespace {

using harness::say;
using manager::Manager;

constexpr char Usage[] =
    "usage: twbmanager ADDRESS PORT [--version N] [--monitor LEVEL MILLISECONDS] [--topic NAME]...\n"
    "                  [--map NAME GROUP PORT]... [--store NAME CONNECTION SOURCE TOPIC]...\n";

// The words begin with the port, since main takes the address itself. Options follow in any order,
// and each takes its values from the words right behind it.
manager::Settings settingsOf(std::span<char*> words) {
  const auto word = [&] {
    if (words.empty()) throw std::invalid_argument("a value is missing");
    // The exchange moves the span on by one word and hands back the old span, whose front is the
    // word taken.
    return std::string(std::exchange(words, words.subspan(1)).front());
  };
  manager::Settings settings{.port = static_cast<std::uint16_t>(std::stoi(word()))};
  while (!words.empty()) {
    const std::string option = word();
    if (option == "--version") {
      settings.version = std::stoi(word());
    } else if (option == "--monitor") {
      settings.monitoringLevel = std::stoi(word());
      settings.monitoringIntervalMilli = std::stoi(word());
    } else if (option == "--topic") {
      // Leaves a mapping that an earlier --map or --store gave this topic as it is.
      settings.table.try_emplace(word());
    } else if (option == "--map") {
      // Finds or creates the entry, so --map and --store for one name fill the same mapping.
      manager::Mapping& mapping = settings.table[word()];
      mapping.group = word();
      mapping.port = std::stoi(word());
    } else if (option == "--store") {
      manager::Mapping& mapping = settings.table[word()];
      // Braces evaluate their items from left to right, so the words land as connection, source
      // and topic.
      mapping.store = {word(), word(), word()};
    } else {
      throw std::invalid_argument("there is no option " + option);
    }
  }
  return settings;
}

void obey(const Manager& manager, const std::string& command) {
  if (command == "state") {
    for (const std::string& line : manager.description()) say(line);
  } else if (command == "positions") {
    for (const auto& [key, positions] : manager.positions()) {
      for (const manager::Position& position : positions) {
        say(std::to_string(position.sequence) + " " + std::to_string(position.stream) + " " + key.object);
      }
    }
  }
  // Closes the answer to an unknown command too, so whoever asked knows where to stop reading.
  say("end");
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc < 3) throw std::invalid_argument("an address and a port are needed");
  const std::string address = argv[1];
  // Compares the text, so "localhost" is refused as well.
  if (!harness::isIsolated() && address != "127.0.0.1" && address != "::1") {
    throw std::invalid_argument("outside a test's network it listens on loopback only");
  }
  Manager manager(address, settingsOf({argv + 2, argv + argc}));
  say("ready");
  // Ends with status 0 once there is no further command to hear.
  while (const std::optional<std::string> command = harness::hear()) {
    // Told before any answer, so that nobody who kills this program misses them.
    for (const std::string& violation : manager.takeViolations()) say("violation: " + violation);
    obey(manager, *command);
  }
  return 0;
} catch (const std::exception& error) {
  std::fprintf(stderr, "twbmanager: %s\n%s", error.what(), Usage);
  return 2;
}
