#include "platform/common/key_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <charconv>
#include <cstring>
#include <string_view>

#include "platform/common/text.h"

namespace kx {

namespace {

bool keyFromText(std::string_view text, std::span<std::uint8_t> key) {
  const std::string_view digits = trimmed(text);
  if (digits.size() != 2 * key.size()) return false;
  for (std::size_t i = 0; i < key.size(); ++i) {
    const char* pair = digits.data() + 2 * i;
    if (std::from_chars(pair, pair + 2, key[i], 16).ptr != pair + 2) return false;
  }
  return true;
}

}  // namespace

bool readKeyFile(const char* path, std::span<std::uint8_t> key) noexcept {
  const int descriptor = open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (descriptor < 0) return false;
  std::array<char, 256> text;
  const ssize_t length = read(descriptor, text.data(), text.size());
  close(descriptor);
  const bool valid = length >= 0 && keyFromText({text.data(), static_cast<std::size_t>(length)}, key);
  explicit_bzero(text.data(), text.size());
  return valid;
}

}  // namespace kx
