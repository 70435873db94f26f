// Texts that a structure gives by a string descriptor.
#pragma once

#include <kxclient/kxi_structures.h>

#include <string_view>

namespace kx {

constexpr std::int32_t stringEndsWithNul = -1;  // KXCHARV::StringLength

// Where the text is: at the pointer, else at the offset from the structure that holds the descriptor. Null
// when neither is given.
inline char* stringAddress(const void* structure, const KXCHARV& string) {
  if (string.StringPtr) return static_cast<char*>(string.StringPtr);
  if (string.StringOffset == 0) return nullptr;
  return const_cast<char*>(static_cast<const char*>(structure)) + string.StringOffset;
}

// The text itself; empty when there is none.
inline std::string_view stringText(const void* structure, const KXCHARV& string) {
  const char* text = stringAddress(structure, string);
  if (!text) return {};
  if (string.StringLength == stringEndsWithNul) return text;
  return string.StringLength > 0 ? std::string_view(text, string.StringLength) : std::string_view();
}

}  // namespace kx
