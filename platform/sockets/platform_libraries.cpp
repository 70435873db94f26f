/*
 * Finds libraries and their functions by name. platformLoadLibrary looks in a locked registry of
 * built-in tables first and asks the system's loader otherwise; platformFindFunction then searches
 * whichever of the two the PlatformLibrary holds.
 */
#include "platform/sockets/platform_libraries.h"

#include <cerrno>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/groupclock/group_clock_service.h"
#include "platform/sockets/bsd_sockets.h"
#include "platform/sockets/link_libraries.h"

namespace kx {
namespace {

using Registry = std::map<std::string, std::span<const LibraryFunction>, std::less<>>;

// Initialised at compile time, so it can be used by a registration that runs during static
// initialisation.
constinit std::mutex registryLock;

std::span<const LibraryFunction> groupClockFunctions() {
  static const LibraryFunction functions[] = {{"OpenDWT", reinterpret_cast<void*>(OpenDWT)},
                                              {"CloseDWT", reinterpret_cast<void*>(CloseDWT)},
                                              {"ReadDWTx", reinterpret_cast<void*>(ReadDWTx)},
                                              {"GetDWTerrstr", reinterpret_cast<void*>(GetDWTerrstr)}};
  return functions;
}

// Kept until the process ends: other threads may still load then.
Registry& builtInLibraries() {
  static auto& registry = *new Registry{{"wsock32", bsdSocketFunctions()},
                                        {"ws2_32", bsdSocketFunctions()},
                                        {groupClockLibraryName, groupClockFunctions()},
                                        {"netapi32", netbiosFunctions()},
                                        {"wcpic32", cpicFunctions()}};
  return registry;
}

}  // namespace

void registerBuiltInLibrary(const char* name, std::span<const LibraryFunction> functions) {
  std::lock_guard hold(registryLock);
  // Libraries loaded before keep the span they were given; a replacement reaches later loads.
  builtInLibraries().insert_or_assign(name, functions);
}

int platformLoadLibrary(const char* name, PlatformLibrary* library) {
  {
    // The lock ends with this block, so loading from the system holds up no other lookup. Names
    // must match exactly: "wsock32" is found here, "WSOCK32" is not.
    std::lock_guard hold(registryLock);
    const auto found = builtInLibraries().find(std::string_view(name));
    if (found != builtInLibraries().end()) {
      *library = {.functions = found->second, .handle = {}};
      return 0;
    }
  }
  *library = {};
  const auto result = xcsLoadFunction(name, xcsIC_NULL_SUBPOOL, nullptr, &library->handle, 0);
  if (result == rcOk) return 0;
  // Just a library that was not found gives ENOENT. Every other failure, such as one that exists
  // but cannot be loaded, gives ELIBACC.
  return result == rcLibraryNotFound ? ENOENT : ELIBACC;
}

int platformFindFunction(const PlatformLibrary& library, const char* name, void** address) {
  // A built-in library has an empty handle, which is how the two kinds are told apart.
  if (library.handle.library != nullptr)
    return xcsQueryProcAddr(library.handle, name, address) == rcOk ? 0 : ENOSYS;
  for (const auto& function : library.functions) {
    if (std::string_view(function.name) != name) continue;
    *address = function.address;
    return 0;
  }
  // *address is left untouched here, so a caller's null pointer stays null.
  return ENOSYS;
}

}  // namespace kx
