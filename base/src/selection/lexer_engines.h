// What the lexer's three engines differ in.
#pragma once

#include <array>

#include "base/src/selection/encodings.h"

namespace kx {

// `meaning` gives the ASCII character that a unit stands for, and 0 where the language has no use for it.

// Single-byte code pages on the base of ASCII, and UTF-8.
struct AsciiEngine {
  using Unit = unsigned char;
  static constexpr char name[] = "ASCII";
  static constexpr Unit lineBreak = 0x0A;

  static constexpr bool isSpace(char16_t unit) {
    return (unit >= 0x09 && unit <= 0x0D) || (unit >= 0x1C && unit <= 0x20);
  }
  static constexpr char meaning(char16_t unit) { return unit < 0x80 ? static_cast<char>(unit) : '\0'; }
};

inline constexpr std::array<char, 0x100> asciiOfEbcdic = [] {
  std::array<char, 0x100> table{};
  for (char ascii = '!'; ascii <= 'z'; ++ascii) table[ebcdicOf(ascii)] = ascii;
  table[0] = '\0';
  return table;
}();

struct EbcdicEngine {
  using Unit = unsigned char;
  static constexpr char name[] = "EBCDIC";
  static constexpr Unit lineBreak = 0x0C;

  static constexpr bool isSpace(Unit unit) {
    return unit == 0x40 || unit == 0x05 || unit == 0x15 || unit == 0x25 || (unit >= 0x0B && unit <= 0x0D);
  }
  static constexpr char meaning(Unit unit) { return asciiOfEbcdic[unit]; }
};

struct UnicodeEngine {
  using Unit = char16_t;
  static constexpr char name[] = "UNICODE";
  static constexpr Unit lineBreak = 0x000A;

  static constexpr bool isSpace(Unit unit) {
    constexpr Unit figureSpace = 0x2007;
    if (unit >= 0x2000 && unit <= 0x200A) return unit != figureSpace;
    return AsciiEngine::isSpace(unit) || unit == 0x1680 || unit == 0x180E || unit == 0x2028 ||
           unit == 0x2029 || unit == 0x202F || unit == 0x205F || unit == 0x3000;
  }
  static constexpr char meaning(Unit unit) { return AsciiEngine::meaning(unit); }
};

}  // namespace kx
