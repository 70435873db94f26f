// Reversible protection of short fields such as stored passwords. It hides them from a casual reader; it does
// not secure them, since every program that shares the files knows the key.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/common/result_codes.h"

namespace kx {

// All four work in place and need a length that is a multiple of 8.

// With the key of this system: the built-in one, or the one in the file that ZVT_SAVE_KEY_FILE names. What
// they write lies in files, so the form never changes.
ResultCode xcsSaveData(void* data, std::size_t length) noexcept;
ResultCode xcsRestoreData(void* data, std::size_t length) noexcept;

// With the caller's key, each 8-byte block by itself.
ResultCode xcsSaveDataEx(void* data, std::size_t length, const std::uint8_t key[8], int flag) noexcept;
ResultCode xcsRestoreDataEx(void* data, std::size_t length, const std::uint8_t key[8], int flag) noexcept;

}  // namespace kx
