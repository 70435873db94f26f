// The toolkit's own trace: handshake steps, alerts, chains and revocation answers. Never keys, passwords or
// the data of a socket.
#pragma once

#include <cstdint>

#include "platform/toolkit/toolkit_interface.h"

#pragma GCC visibility push(default)
namespace htv {

// A file that has reached its size becomes FILE.1, and so on up to the count. Lines are never held back.
Status startTrace(const char* file, std::int32_t fileSize, std::int32_t fileCount);
Status stopTrace();

bool isTracing() noexcept;
[[gnu::format(printf, 1, 2)]] void trace(const char* format, ...) noexcept;

}  // namespace htv
#pragma GCC visibility pop
