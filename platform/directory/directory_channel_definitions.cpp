#include "platform/directory/directory_channel_definitions.h"

#include <atomic>

namespace kx {

namespace {

constexpr DirectoryChannelDefinitions noDirectory = {.available = [] { return std::int32_t{1}; }};

constinit std::atomic<const DirectoryChannelDefinitions*> directoryInUse{&noDirectory};

}  // namespace

const DirectoryChannelDefinitions& directoryChannelDefinitions() noexcept {
  return *directoryInUse;
}

void useDirectoryChannelDefinitions(const DirectoryChannelDefinitions* directory) noexcept {
  directoryInUse = directory == nullptr ? &noDirectory : directory;
}

}  // namespace kx
