// The catalogue: every message that an administrator reads.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace kx {

struct MessageText {
  std::uint32_t code;  // severity in the high half, number in the low one
  std::string_view text;
};

// Sorted by number.
std::span<const MessageText> messageTexts() noexcept;

}  // namespace kx
