// Topic strings with wildcards, and the names that they match.
//
// Topic levels: '+' is one level and '#' any number of them, where they fill a whole level.
// Characters: '*' is any run of characters, '?' one character of UTF-8, and '%' escapes the next byte.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "platform/common/result_codes.h"

namespace kx {

// ---- By a subscription's scheme selector ----

constexpr std::int32_t selectorOfCharacterWildcards = 1;  // every other value means topic levels

bool ktpHasWildcard(std::string_view topic, std::int32_t selector);
// False also without memory.
bool ktpMatchFilter(std::string_view name, std::string_view filter, std::int32_t selector);

// ---- By options, of which only these two bits count ----

constexpr std::uint32_t wildcardCharacters = 0x100000;
constexpr std::uint32_t wildcardLevels = 0x200000;

constexpr std::uint32_t pieceBeforeAnyLevels = 0x1;  // a '#' follows; the '/' between is in neither piece

// One wildcard, one escape, or the text between them.
struct FilterPiece {
  std::uint32_t Offset;
  std::uint32_t Length;
  std::uint32_t Flags;
  bool operator==(const FilterPiece&) const = default;
};

// A compiled filter, to be used together with its text.
struct KTWC {
  char EyeCatcher[4]{'K', 'T', 'W', 'C'};
  std::uint32_t Levels = 0;
  std::vector<FilterPiece> Pieces;
};

// The first wildcard at or behind the position, or npos.
std::size_t ktpFindWildcard(std::string_view filter, std::size_t position, std::uint32_t options);
std::size_t ktpSubstringLength(std::string_view filter, std::size_t position, std::uint32_t options);
std::size_t ktpCountSubstrings(std::string_view filter, std::uint32_t options);

// May throw std::bad_alloc.
KTWC ktpCompileWildcard(std::string_view filter, std::uint32_t options);
std::uint32_t ktpCountLevels(std::string_view filter, const KTWC& compiled, std::uint32_t options);

constexpr ResultCode rcNoWildcardScheme = resultCode(0x20800893);  // its low half is reason 2195

// 1 for a match, 0 for none, or rcNoWildcardScheme.
std::int32_t ktpMatchString(std::string_view filter, const KTWC& compiled, std::uint32_t options,
                            std::string_view name);
bool ktpMatchLevels(std::span<const FilterPiece> pieces, std::string_view filter, std::string_view name);
bool ktpMatchChars(std::span<const FilterPiece> pieces, std::string_view filter, std::string_view name);

}  // namespace kx
