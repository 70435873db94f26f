/*
 * Brings the copies of the client in one process to a common anchor, through a variable that
 * libkxzsd.so exports. shareAnchor finds the library's path, loads it, looks up the variable and
 * its mutex, and under that mutex either stores the caller's anchor or takes the one already
 * there. A failure at any step gives an empty SharedAnchor, so the caller goes on with its own.
 */
#include "lib/zst/shared_anchor.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "lib/zst/anchor_functions.h"
#include "lib/zst/anchor_lock.h"
#include "platform/common/failure_records.h"
#include "platform/common/host_services.h"
#include "platform/installation/shared_installation_anchor.h"

namespace kx {
namespace {

constexpr std::size_t pathSize = 260;

// False when the path does not fit.
bool findLibrary(char path[pathSize]) {
  char data[pathSize];
  std::int32_t length = sizeof data;
  // Stays -1 when neither source gives a directory, so the range check below covers that case,
  // too.
  int written = -1;
  // secure_getenv gives null in a program that runs with raised privileges, so the variable cannot
  // choose the library to load there.
  if (const char* directory = secure_getenv("ZVT_KXZSD_LOCATION"))
    written = std::snprintf(path, pathSize, "%s/libkxzsd.so", directory);
  else if (xcsQueryValue(valueDataDirectory, data, &length) == rcOk)
    written = std::snprintf(path, pathSize, "%s/shared/4096/libkxzsd.so", data);
  // snprintf returns the length it wanted: 259 characters and the NUL just fit, while 260 or more
  // means that the path was cut.
  return written >= 0 && written < static_cast<int>(pathSize);
}

struct SharedVariables {
  decltype(&zswKXILock) lock = nullptr;
  decltype(&zswKXIAnchor) anchor = nullptr;
};

bool findVariables(LibraryHandle library, SharedVariables* variables) {
  void* lock = nullptr;
  void* anchor = nullptr;
  if (xcsQueryProcAddrEx(library, "zswKXILock", &lock) != rcOk ||
      xcsQueryProcAddrEx(library, "zswKXIAnchor", &anchor) != rcOk)
    return false;
  variables->lock = static_cast<decltype(variables->lock)>(lock);
  variables->anchor = static_cast<decltype(variables->anchor)>(anchor);
  return true;
}

// Whatever else has been left in that place is not written to.
bool isAnchor(const ZswAnchor* anchor, const ZswAnchor& own) {
  if (xcsCheckPointer(anchor, sizeof *anchor, Access::read) == rcOk &&
      std::memcmp(anchor->EyeCatcher, own.EyeCatcher, sizeof own.EyeCatcher) == 0 &&
      anchor->Version == own.Version && anchor->StrucLength == own.StrucLength)
    return true;
  constexpr ResultCode foreignAnchor = 6107;
  xcsFFSTFn({"shared_anchor", __LINE__}, componentEntry, anchorFunctionInitialize, 20, foreignAnchor, {},
            {{"zswKXIAnchor", anchor, sizeof *anchor}});
  return false;
}

// The caller holds the lock, since test and store are two steps. An anchor just stored is compared
// with itself; one found there may be foreign, and then null is returned and the variable stays as
// it is.
ZswAnchor* publishOrAdopt(ZswAnchor** place, ZswAnchor* own) {
  if (*place == nullptr) {
    xtr_parms("Setting zswKXIAnchor to %p", static_cast<void*>(own));
    *place = own;
  } else {
    xtr_parms("zswKXIAnchor already set to %p", static_cast<void*>(*place));
  }
  return isAnchor(*place, *own) ? *place : nullptr;
}

}  // namespace

SharedAnchor shareAnchor(ZswAnchor* own) {
  char path[pathSize];
  LibraryHandle library;
  if (xcsIsEnvironment("ZVT_NO_KXZSD") || !findLibrary(path) ||
      xcsLoadFunction(path, xcsIC_NULL_SUBPOOL, nullptr, &library, 0) != rcOk)
    return {};

  SharedVariables variables;
  SharedAnchor shared;
  if (findVariables(library, &variables)) {
    if (const AnchorHold hold(variables.lock, nullptr); hold)
      shared = {publishOrAdopt(variables.anchor, own), variables.lock};
  }
  // With an anchor the library has to stay loaded, because the mutex handed back lies in it.
  if (shared.anchor == nullptr) xcsUnloadFunction(library);
  return shared;
}

}  // namespace kx
