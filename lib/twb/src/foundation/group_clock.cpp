/*
 * Reads the time of a group clock service whose library is loaded for its first user and unloaded
 * after its last. twb_dwt_init counts a GroupClock in under a lock and then opens the service; the
 * destructor counts it out under the same lock. In between the function pointers do not change, so
 * readings take no lock. When a reading fails, twb_dwt_get_time answers from the wall clock and
 * has the owner's time source fall back.
 */
#include "lib/twb/src/foundation/group_clock.h"

#include <cstring>
#include <mutex>

#include "lib/twb/src/foundation/messages.h"
#include "lib/twb/src/foundation/text.h"
#include "platform/groupclock/group_clock_service.h"
#include "platform/sockets/platform_libraries.h"

namespace kx::twb {

using namespace foundation_messages;

namespace {

// Stays as it is while it has users, who therefore read it without the lock.
struct ClockLibrary {
  int users = 0;
  LibraryHandle handle;  // none for one that is built in
  decltype(&OpenDWT) open = nullptr;
  decltype(&CloseDWT) close = nullptr;  // must exist, and is never called
  decltype(&ReadDWTx) read = nullptr;
  decltype(&GetDWTerrstr) errorText = nullptr;
};

// Not the library's API mutex: the last user of an instance may be any thread, under any lock.
constinit std::mutex librariesLock;
// Unicast instances share this one with the receivers, and count as its users.
constinit ClockLibrary receiversLibrary;
constinit ClockLibrary transmittersLibrary;

ClockLibrary& libraryOf(InstanceKind kind) {
  return kind == InstanceKind::transmitter ? transmittersLibrary : receiversLibrary;
}

const char* nameOf(InstanceKind kind) {
  if (kind == InstanceKind::transmitter) return "VYR transmitter";
  return kind == InstanceKind::unicast ? "WUF instance" : "VYR receiver";
}

// The caller holds librariesLock. Clearing the whole record also drops the function pointers,
// which would dangle once a loaded library has gone.
void unload(ClockLibrary& library) {
  if (library.handle.library != nullptr) xcsUnloadFunction(library.handle);
  library = {};
}

// Null, or the reason of the failure.
const char* load_dwt_library(ClockLibrary& library) {
  PlatformLibrary loaded;
  if (const int error = platformLoadLibrary(groupClockLibraryName, &loaded); error != 0)
    return strerrordesc_np(error);
  // Stored before the lookups, so that unload can release the library when a symbol is missing.
  // The record is then empty again, and the next user makes a new attempt.
  library.handle = loaded.handle;

  const auto find = [&]<typename Function>(const char* name, Function& function) {
    void* address = nullptr;
    if (platformFindFunction(loaded, name, &address) != 0) return false;
    function = reinterpret_cast<Function>(address);
    return true;
  };
  if (find("OpenDWT", library.open) && find("CloseDWT", library.close) && find("ReadDWTx", library.read) &&
      find("GetDWTerrstr", library.errorText))
    return nullptr;
  unload(library);
  return "error resolving DWT symbol";
}

std::unique_ptr<GroupClock> newUser(InstanceKind kind, Logger logger) {
  ClockLibrary& library = libraryOf(kind);
  // Held through loading and counting, so that two threads cannot both find no users and load
  // twice.
  const std::lock_guard hold(librariesLock);
  if (library.users == 0) {
    if (const char* reason = load_dwt_library(library)) {
      vyr_log(logger, clockLibraryNotLoaded, nameOf(kind), reason);
      return nullptr;
    }
    vyr_log(logger, clockLibraryLoaded, nameOf(kind));
  }
  std::unique_ptr<GroupClock> clock(new GroupClock{.owner = kind, .logger = logger});
  ++library.users;
  return clock;
}

void reportFirstFailure(const GroupClock& clock, int result) {
  const bool transmitter = clock.owner == InstanceKind::transmitter;
  vyr_log(clock.logger, transmitter ? transmitterClockReadFailed : receiverClockReadFailed, result,
          libraryOf(clock.owner).errorText(result));
  if (!clock.raiseFallback) return;
  clock.raiseFallback(formatted(
      "The TWB Synchronised Group Clock get time callback received bad or unsychronized return code "
      "when reading Synchronised Group Clock. The return code is %d.",
      result));
}

}  // namespace

GroupClock::~GroupClock() {
  const std::lock_guard hold(librariesLock);
  if (--libraryOf(owner).users == 0) unload(libraryOf(owner));
}

std::unique_ptr<GroupClock> twb_dwt_init(InstanceKind kind, Logger logger, std::string_view cluster) {
  auto clock = newUser(kind, logger);
  if (clock == nullptr) return nullptr;

  const ClockLibrary& library = libraryOf(kind);
  const std::string name(cluster);
  const int result = library.open(name.empty() || name == "default" ? nullptr : name.c_str(), &clock->handle);
  if (result != groupClockOk) {
    vyr_log(logger, clockNotOpened, nameOf(kind), result, library.errorText(result));
    // Destroys the clock, perhaps the library's last user, so the error text had to be fetched
    // before.
    return nullptr;
  }
  vyr_log(logger, clockOpened, nameOf(kind));
  return clock;
}

double twb_dwt_get_time(void* argument) {
  auto& clock = *static_cast<GroupClock*>(argument);
  GroupClockTime time{};
  const int result = libraryOf(clock.owner).read(&time, clock.handle);
  // The exchange stores this result and gives the one before, so a failure is reported when it
  // follows a good reading: good, bad, bad, good, bad reports at the second and the fifth. Of
  // several threads that fail at once, one gets the good result and reports.
  if (clock.lastResult.exchange(result) == groupClockOk && result != groupClockOk)
    reportFirstFailure(clock, result);
  // An unsynchronised time is reported but still used. 5 s and 250,000,000 ns give 5.25.
  if (result == groupClockOk || result == groupClockUnsynchronised)
    return static_cast<double>(time.seconds) + time.nanoseconds * 1e-9;

  if (clock.ownersTime != nullptr && clock.ownersTime->fallBackFrom(twb_dwt_get_time))
    vyr_log(clock.logger,
            clock.owner == InstanceKind::transmitter ? transmitterClockReplaced : receiverClockReplaced);
  return vyr_wallclock();
}

// Any result but OK, unsynchronised included, gives 1000 here, and lastResult stays as it is.
// Nanoseconds are cut to whole milliseconds: 5 s and 250,999,999 ns give 5250.
std::uint64_t twb_dwt_get_time_ms(void* argument) {
  constexpr std::uint64_t afterFailure = 1000;
  const auto& clock = *static_cast<GroupClock*>(argument);
  GroupClockTime time{};
  if (libraryOf(clock.owner).read(&time, clock.handle) != groupClockOk) return afterFailure;
  return static_cast<std::uint64_t>(time.seconds * 1000 + time.nanoseconds / 1'000'000);
}

}  // namespace kx::twb
