// Bytes as they travel: big-endian numbers, written by appending and read from the front.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>

namespace harness {

using Bytes = std::string;

// Thrown by everything here that reads bytes which do not keep to their format.
struct Malformed : std::runtime_error {
  using std::runtime_error::runtime_error;
};

inline Bytes bigEndian(std::uint64_t value, int width) {
  Bytes bytes(width, '\0');
  for (int place = width - 1; place >= 0; --place, value >>= 8) bytes[place] = static_cast<char>(value);
  return bytes;
}
inline Bytes u8(std::uint64_t value) {
  return bigEndian(value, 1);
}
inline Bytes u16(std::uint64_t value) {
  return bigEndian(value, 2);
}
inline Bytes u32(std::uint64_t value) {
  return bigEndian(value, 4);
}
inline Bytes u64(std::uint64_t value) {
  return bigEndian(value, 8);
}

class Reader {
 public:
  explicit Reader(std::string_view bytes) : rest_(bytes) {}

  std::string_view take(std::size_t count) {
    if (count > rest_.size()) throw Malformed("the bytes end too soon");
    const std::string_view taken = rest_.substr(0, count);
    rest_.remove_prefix(count);
    return taken;
  }
  Bytes bytes(std::size_t count) { return Bytes(take(count)); }
  std::uint8_t u8() { return number(1); }
  std::uint16_t u16() { return number(2); }
  std::uint32_t u32() { return number(4); }
  std::uint64_t u64() { return number(8); }

  std::string_view rest() const { return rest_; }
  void expectEnd() const {
    if (!rest_.empty()) throw Malformed("bytes are left over");
  }

 private:
  std::uint64_t number(int width) {
    std::uint64_t value = 0;
    for (const unsigned char byte : take(width)) value = value << 8 | byte;
    return value;
  }

  std::string_view rest_;
};

// Between the text of an IPv4 or IPv6 address and its 4 or 16 bytes.
Bytes addressBytes(const std::string& text);
std::string addressText(std::string_view bytes);

// Pairs of hexadecimal digits, with any blanks between them.
Bytes fromHex(std::string_view digits);

}  // namespace harness
