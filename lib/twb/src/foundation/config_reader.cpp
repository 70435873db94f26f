/*
 * Cuts configuration texts into lines, lines into keys and values, and values into numbers. The
 * two walkers hand over raw lines, which splitConfigLine can classify; the number readers then
 * take the value it has trimmed. Nothing is stored between calls, and malformed text is never an
 * exception but a kind of line or a number such as 0.
 */
#include "lib/twb/src/foundation/config_reader.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "lib/twb/src/foundation/log.h"
#include "platform/common/text.h"

namespace kx::twb {
namespace {

constexpr std::string_view whiteSpace = " \t\n\v\f\r";

// A NUL in a file ends the line, as it ends a caller's text.
std::string_view upToLineEnd(std::string_view text) {
  // The length is given because the set holds a NUL, at which a plain literal would end. Without a
  // line end the whole text remains.
  return text.substr(0, text.find_first_of(std::string_view("\r\n\0", 3)));
}

std::int32_t saturated(std::string_view text, int base) {
  using Limits = std::numeric_limits<std::int32_t>;
  // The copy provides the closing NUL that strtol needs. Reading stops at the first character that
  // does not fit, so "12 ms" is 12, and "3000000000" is clamped to 2147483647.
  const long value = std::strtol(std::string(text).c_str(), nullptr, base);
  return static_cast<std::int32_t>(std::clamp<long>(value, Limits::min(), Limits::max()));
}

}  // namespace

std::string_view cfg_trim(std::string_view text) {
  // White space goes first, so a line end in front does not leave the result empty. The second
  // trim removes blanks that stood before the cut. The view points into the caller's text.
  return trimmed(upToLineEnd(trimmed(text, whiteSpace)), whiteSpace);
}

std::string cfg_to_upper(std::string_view text) {
  std::string upper(text);
  for (std::size_t at = 0, end = upToLineEnd(text).size(); at < end; ++at)
    if (upper[at] >= 'a' && upper[at] <= 'z') upper[at] = static_cast<char>(upper[at] - 'a' + 'A');
  return upper;
}

std::string cfg_keyword(std::string_view text) {
  return cfg_to_upper(cfg_trim(text));
}

std::int32_t cfg_int_value(std::string_view text) {
  const std::int32_t decimal = saturated(text, 10);
  // "0x10" reads as 0 in decimal and then as 16, while "10" stays 10.
  return decimal != 0 ? decimal : saturated(text, 16);
}

std::uint64_t cfg_mask_value(std::string_view text) {
  return std::strtoull(std::string(text).c_str(), nullptr, 0);
}

std::int32_t cfg_log_level(std::string_view text) {
  // The names are compared before any number is tried, since "BASIC" would read as hexadecimal BA,
  // 186. They must match whole, so the text has to come trimmed.
  const std::string name = cfg_to_upper(text);
  if (name == "NONE") return static_cast<std::int32_t>(Level::none);
  if (name == "BASIC") return static_cast<std::int32_t>(Level::detail);
  if (name == "MAXIMAL") return static_cast<std::int32_t>(Level::trace);
  return cfg_int_value(text);
}

ConfigLine splitConfigLine(std::string_view line) {
  if (line.starts_with('#')) return {ConfigLine::Kind::comment, {}, {}};
  const auto content = upToLineEnd(line);
  if (content.empty()) return {ConfigLine::Kind::empty, {}, {}};
  // The first equals sign splits, so "a=b=c" gives the key "A" and the value "b=c". One behind the
  // line end does not count.
  const auto equals = content.find('=');
  if (equals == std::string_view::npos) return {ConfigLine::Kind::noEquals, std::string(line), {}};
  return {ConfigLine::Kind::setting, cfg_keyword(line.substr(0, equals)),
          std::string(cfg_trim(line.substr(equals + 1)))};
}

bool forEachConfigLine(std::FILE& file, const ConfigLineHandler& handle) {
  std::string line;
  // The unlocked read requires that no other thread uses the file meanwhile. Reading by character
  // keeps NULs and sets no limit to the length.
  for (int character; (character = getc_unlocked(&file)) != EOF;) {
    line += static_cast<char>(character);
    if (character != '\n') continue;
    handle(line);
    line.clear();
  }
  // A line that an error has cut could name another file.
  const bool isWhole = std::ferror(&file) == 0;
  // The last line may lack a line feed. Lines before a read error have already been handled by
  // then.
  if (!line.empty() && isWhole) handle(line);
  return isWhole;
}

void forEachAncillaryParameter(const char* const* entries, std::int32_t count,
                               const ConfigLineHandler& handle) {
  if (entries == nullptr) return;
  for (std::int32_t index = 0; index < count; ++index)
    handle(entries[index] != nullptr ? entries[index] : "");
}

}  // namespace kx::twb
