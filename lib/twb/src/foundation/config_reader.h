// Reading "key=value" texts from the advanced configuration file, the ancillary parameters and run-time
// changes. The keys themselves belong to transmitter and receiver.
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <string>
#include <string_view>

namespace kx::twb {

// Without white space at the ends, and without all from the first line end on.
std::string_view cfg_trim(std::string_view text);
// Letters a to z, up to the first line end.
std::string cfg_to_upper(std::string_view text);
// Trimmed and in capitals, as keywords are compared.
std::string cfg_keyword(std::string_view text);

// Decimal; what is 0 as such is read again as hexadecimal, so "abc" is 2748. Saturates.
std::int32_t cfg_int_value(std::string_view text);
// Decimal, "0x" hexadecimal or "0" octal.
std::uint64_t cfg_mask_value(std::string_view text);
// NONE, BASIC, MAXIMAL or a number.
std::int32_t cfg_log_level(std::string_view text);

struct ConfigLine {
  enum class Kind {
    comment,  // "#" is the very first character
    empty,    // nothing, not even a blank, before the line end
    noEquals,
    setting,
  };
  Kind kind;
  std::string key;    // trimmed and in capitals; without "=" the line as it came, for the message
  std::string value;  // trimmed
};

ConfigLine splitConfigLine(std::string_view line);

using ConfigLineHandler = std::function<void(std::string_view line)>;

// Hands over each line whole, with its line end, however long it is. False when a read error has ended the
// file early, as with a folder.
bool forEachConfigLine(std::FILE& file, const ConfigLineHandler& handle);
// A null entry is an empty line; a null array has no entries.
void forEachAncillaryParameter(const char* const* entries, std::int32_t count,
                               const ConfigLineHandler& handle);

}  // namespace kx::twb
