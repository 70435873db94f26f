/*
 * Resolves names on up to four detached threads, so that callers decide for themselves how long to
 * wait. lookUpName shares or adds an entry, startDueLookups starts threads, and each thread
 * resolves what is due until nothing is left. A temporary failure keeps the entry open for a later
 * try, while any other outcome ends it and wakes those in awaitName. The list holds weak pointers,
 * so an entry lives as long as somebody awaits it or a thread works on it.
 */
#include "lib/twb/src/coordination/name_lookup.h"

#include <netdb.h>

#include <algorithm>
#include <system_error>
#include <thread>

#include "lib/twb/src/coordination/records.h"

namespace kx::twb::cm {
namespace {

constexpr std::ptrdiff_t mostThreads = 4;

// Every other code, success included, ends the look-up.
bool isTemporary(const NetworkError& error) {
  return error.code == EAI_AGAIN || error.code == EAI_SYSTEM || error.code == EAI_MEMORY;
}

// A topic takes the family that it needs.
ResolvedHost resolve(const std::string& name) {
  try {
    return resolveHost(name, "", {.family = AF_UNSPEC, .type = SOCK_DGRAM});
  } catch (const std::bad_alloc&) {
    // Reported as a temporary error, so the name is tried again. An exception that left the thread
    // would end the process.
    return {.addresses = {}, .error = {.code = EAI_MEMORY, .text = {}}};
  }
}

// ---- With the lock of the list ----

bool isDue(const NameLookup& lookup) {
  // A new look-up has the clock's epoch as its due time, so it is due at once.
  return !lookup.running && lookup.due <= std::chrono::steady_clock::now();
}

// Null when none is due. The one that has waited longest goes first, so that none is passed over for ever.
AwaitedName takeDueLookup(NameLookups& lookups) {
  AwaitedName next;
  for (const std::weak_ptr<NameLookup>& open : lookups.open)
    if (AwaitedName lookup = open.lock(); lookup && isDue(*lookup) && (!next || lookup->due < next->due))
      next = std::move(lookup);
  // Marked under the lock, so that no other thread takes the same one.
  if (next) next->running = true;
  return next;
}

void finishTry(NameLookups& lookups, NameLookup& lookup, ResolvedHost found) {
  lookup.running = false;
  lookup.ended = !isTemporary(found.error);
  lookup.found = std::move(found);
  // The pause counts from the end of the try, not from its start.
  lookup.due = deadlineIn(periods.nameRepetitionMilli);
  if (!lookup.ended) return;
  std::erase_if(lookups.open, [&](const auto& open) { return open.lock().get() == &lookup; });
  lookups.ended.notify_all();
}

// ---- Without it ----

void lookUpWhatIsDue(const SharedNameLookups& lookups) {
  std::unique_lock hold(lookups->lock);
  // The shared pointer keeps the entry alive during the unlocked resolve, even if all who awaited
  // it have given up.
  while (const AwaitedName lookup = takeDueLookup(*lookups)) {
    hold.unlock();
    ResolvedHost found = resolve(lookup->name);
    hold.lock();
    finishTry(*lookups, *lookup, std::move(found));
  }
  // Still under the lock that found nothing due, so startDueLookups does not count on a thread
  // that is about to end.
  --lookups->threads;
}

}  // namespace

AwaitedName lookUpName(const SharedNameLookups& lookups, const std::string& name) {
  const std::lock_guard hold(lookups->lock);
  for (const std::weak_ptr<NameLookup>& open : lookups->open)
    if (AwaitedName lookup = open.lock(); lookup && lookup->name == name) return lookup;
  const auto lookup = std::make_shared<NameLookup>(name);
  lookups->open.push_back(lookup);
  return lookup;
}

bool hasEnded(NameLookups& lookups, const NameLookup& lookup) {
  const std::lock_guard hold(lookups.lock);
  return lookup.ended;
}

void startDueLookups(const SharedNameLookups& lookups) {
  const std::lock_guard hold(lookups->lock);
  std::erase_if(lookups->open, [](const auto& open) { return open.expired(); });
  // Running look-ups count too, because their threads are in the total. With 1 running and 2 due,
  // 3 are wanted and 2 threads are added; with 6 due, it stops at 4.
  const std::ptrdiff_t wanted = std::ranges::count_if(lookups->open, [](const auto& open) {
    const AwaitedName lookup = open.lock();
    return lookup && (lookup->running || isDue(*lookup));
  });
  try {
    // The count rises only after a thread has started, so it stays right when the start throws.
    // The thread gets its own copy of the shared pointer.
    for (; lookups->threads < std::min(wanted, mostThreads); ++lookups->threads)
      std::thread(lookUpWhatIsDue, lookups).detach();
  } catch (const std::system_error&) {
    // There is no thread to be had. The next call tries again.
  }
}

// Waits in slices, because a repeated try needs a new call of startDueLookups. On false, `found`
// holds the outcome of the last finished try, if there was one.
bool awaitName(const SharedNameLookups& lookups, const NameLookup& lookup, Deadline deadline,
               ResolvedHost& found) {
  do {
    startDueLookups(lookups);
    std::unique_lock hold(lookups->lock);
    lookups->ended.wait_until(hold, std::min(deadline, std::chrono::steady_clock::now() + longestWaitSlice),
                              [&] { return lookup.ended; });
    found = lookup.found;
    if (lookup.ended) return true;
  } while (std::chrono::steady_clock::now() < deadline);
  return false;
}

}  // namespace kx::twb::cm
