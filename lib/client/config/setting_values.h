// Storing the texts and numbers of settings.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "lib/client/records/transport_config.h"

namespace kx {

// A copy that lives as long as the process; equal texts share one.
const char* keepText(std::string_view text);

std::optional<std::string> environmentText(const char* name);
// The same for names of files and libraries, which count for nothing in a program that runs with the rights
// of another user.
std::optional<std::string> environmentPath(const char* name);

// False when the text is not made of digits alone. The number lands only in a field that is still -1.
bool cprParseNumber(std::int32_t* field, std::string_view text);

// Takes a number off the start of the text, the nearest one when it is out of range.
std::optional<std::int32_t> takeNumber(std::string_view* text);
inline std::int32_t leadingNumber(std::string_view text) {
  return takeNumber(&text).value_or(0);
}

// These two store only in a field that begins with textUnset, and cut the text to fit.

template <std::size_t size>
void cprCopyString(char (&field)[size], std::string_view text) {
  if (field[0] != textUnset) return;
  field[text.copy(field, size - 1)] = '\0';
}

template <std::size_t size>
void cprCopyPadded(char (&field)[size], std::string_view text) {
  if (field[0] != textUnset) return;
  const auto length = text.copy(field, size);
  std::fill(field + length, field + size, ' ');
}

}  // namespace kx
