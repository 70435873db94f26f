// Bytes as one word of a line between a test and its application.
#pragma once

#include <string>
#include <string_view>

namespace hexadecimal {

inline std::string digitsOf(std::string_view bytes) {
  constexpr char digit[] = "0123456789ABCDEF";
  std::string digits;
  for (const unsigned char byte : bytes) digits += {digit[byte / 16], digit[byte % 16]};
  return digits;
}

inline std::string bytesOf(const std::string& digits) {
  std::string bytes;
  for (std::size_t place = 0; place < digits.size(); place += 2)
    bytes += static_cast<char>(std::stoi(digits.substr(place, 2), nullptr, 16));
  return bytes;
}

}  // namespace hexadecimal
