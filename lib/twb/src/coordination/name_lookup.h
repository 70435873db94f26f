// Look-ups of names, each of which a silent name server may keep for many seconds. They run on threads of
// their own, which nobody waits for: these own all that they touch, and may outlive the client instance.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "lib/twb/src/foundation/threads.h"
#include "lib/twb/src/network/addresses.h"

namespace kx::twb::cm {

// Of one name, shared by all who await it. It ends with the last of them.
struct NameLookup {
  const std::string name;

  // Under the lock of its list. What it has found changes no more once it has ended.
  Deadline due = {};  // of the next try
  bool running = false;
  bool ended = false;
  ResolvedHost found = {};  // or why the last try has failed
};
using AwaitedName = std::shared_ptr<NameLookup>;

// Those of a client instance that have not ended. Its lock is held for moments, and nothing is taken inside.
struct NameLookups {
  std::mutex lock;
  std::condition_variable ended;
  std::vector<std::weak_ptr<NameLookup>> open;
  std::ptrdiff_t threads = 0;
};
using SharedNameLookups = std::shared_ptr<NameLookups>;

AwaitedName lookUpName(const SharedNameLookups& lookups, const std::string& name);
bool hasEnded(NameLookups& lookups, const NameLookup& lookup);
// Begins those that are due, as far as there are threads. Whoever awaits a name calls it again and again.
void startDueLookups(const SharedNameLookups& lookups);

// Gives what is found by the deadline. False when the look-up still goes on.
bool awaitName(const SharedNameLookups& lookups, const NameLookup& lookup, Deadline deadline,
               ResolvedHost& found);

}  // namespace kx::twb::cm
