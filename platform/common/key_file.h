// Keys that an administrator keeps in a file.
#pragma once

#include <cstdint>
#include <span>

namespace kx {

// Reads a key of just this length, written as hexadecimal digits; blanks and line ends around them do not
// count. False when the file cannot be read or holds anything else.
bool readKeyFile(const char* path, std::span<std::uint8_t> key) noexcept;

}  // namespace kx
