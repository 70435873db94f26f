// What the sample exits tell the test that has them loaded.
#pragma once

#include <kxclient/kxi_exits.h>

#include <cstdint>
#include <cstdlib>
#include <functional>
#include <string>
#include <vector>

struct ExitJournal {
  std::vector<std::string> calls;  // "kind.number/reason", and for security messages what they said
  KXCXP parameters;                // of the last call,
  KXCD definition;                 // as the exit found them
  std::function<void(KXCXP& parameters, KXCD& definition)> delegate;  // what the exit "delegating" does
};

// The libraries of the exits find the test's journal through the environment.
constexpr const char* journalVariable = "SAMPLE_EXIT_JOURNAL";

inline ExitJournal* exitJournal() {
  const char* address = std::getenv(journalVariable);
  return address == nullptr ? nullptr : reinterpret_cast<ExitJournal*>(std::strtoull(address, nullptr, 16));
}
