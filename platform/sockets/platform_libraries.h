// Libraries that transports load by name: those built into the client first, then the system's.
#pragma once

#include <span>

#include "platform/common/host_services.h"

namespace kx {

struct LibraryFunction {
  const char* name;
  void* address;
};

template <typename Function>
LibraryFunction entry(const char* name, Function* function) {
  return {name, reinterpret_cast<void*>(function)};
}

struct PlatformLibrary {
  std::span<const LibraryFunction> functions;  // of a built-in library
  LibraryHandle handle;                        // of any other
};

// Builds a library in, in place of one of the same name. The functions are constant.
void registerBuiltInLibrary(const char* name, std::span<const LibraryFunction> functions);

// Both give 0 or the system's error.
int platformLoadLibrary(const char* name, PlatformLibrary* library);
int platformFindFunction(const PlatformLibrary& library, const char* name, void** address);

}  // namespace kx
