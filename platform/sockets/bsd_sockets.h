// The built-in library "wsock32": the system's own sockets, with errors numbered as the transports expect.
#pragma once

#include <span>

#include "platform/sockets/platform_libraries.h"

namespace kx {

std::span<const LibraryFunction> bsdSocketFunctions();

}  // namespace kx
