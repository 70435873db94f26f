// The built-in libraries "netapi32" and "wcpic32", which run over local links.
#pragma once

#include <span>

#include "platform/sockets/platform_libraries.h"

namespace kx {

std::span<const LibraryFunction> netbiosFunctions();
std::span<const LibraryFunction> cpicFunctions();

}  // namespace kx
