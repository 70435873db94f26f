// Sessions whose channel has the sample exits.
#pragma once

#include <dlfcn.h>

#include <cstdio>
#include <string>

#include "lib/client/exits/channel_exits.h"
#include "tests/client/exits/exit_journal.h"
#include "tests/client/session/session_fixture.h"
#include "tests/queuemanager/queue_manager.h"

constexpr const char* exitLibrary = KX_BUILD_DIRECTORY "/sample_channel_exits.so";

inline std::string sampleExit(const std::string& function) {
  return std::string(exitLibrary) + "(" + function + ")";
}

inline bool isExitLibraryLoaded() {
  void* library = dlopen(exitLibrary, RTLD_NOLOAD | RTLD_NOW);
  if (library != nullptr) dlclose(library);
  return library != nullptr;
}

// The exits of this process write into the journal.
class ExitWatch {
 public:
  ExitWatch() {
    char address[32];
    std::snprintf(address, sizeof address, "%p", static_cast<void*>(&journal));
    setenv(journalVariable, address, 1);
  }
  ~ExitWatch() { unsetenv(journalVariable); }

  std::vector<std::string> takeCalls() { return std::exchange(journal.calls, {}); }

  ExitJournal journal;
};

using Calls = std::vector<std::string>;

inline kx::ChannelExit scripted(const std::string& script) {
  return {sampleExit("scripted"), script};
}

inline std::string errorLog() {
  return dataDirectory().read("errors/error.log");
}
