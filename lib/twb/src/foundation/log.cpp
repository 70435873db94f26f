/*
 * Expands log templates into text and hands the finished line to the trace. writeLogLine passes a
 * stack buffer to expandLogTemplate, which copies plain characters and, for each placeholder
 * outside quotes, has an argument rendered. Rendered pieces are views into a small digit buffer or
 * into the argument itself, so they must be copied before either goes.
 */
#include "lib/twb/src/foundation/log.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <optional>

namespace kx::twb {
namespace {

// Placeholders reach arguments 0 to 15; a higher number is written as unknown.
constexpr std::size_t mostArguments = 16;
constexpr std::size_t longestArgument = 511;

// Room for any number.
using Digits = std::array<char, 48>;

template <typename... How>
std::string_view toText(Digits& digits, How... how) {
  return {digits.data(), std::to_chars(digits.data(), digits.data() + digits.size(), how...).ptr};
}

std::string_view hexadecimal(Digits& digits, std::uint64_t value) {
  // The prefix stays outside the range that is turned into capitals: 255 gives 0xFF.
  char* const first = std::ranges::copy(std::string_view("0x"), digits.data()).out;
  char* const end = std::to_chars(first, digits.data() + digits.size(), value, 16).ptr;
  std::transform(first, end, first,
                 [](char digit) { return digit >= 'a' ? char(digit - 'a' + 'A') : digit; });
  return {digits.data(), end};
}

std::string_view real(Digits& digits, double value) {
  if (std::isnan(value)) return "NaN";
  if (std::isinf(value)) return value < 0 ? "-Infinity" : "Infinity";
  if (value == 0) return "0.0";
  const double size = std::fabs(value);
  // Outside this range fixed notation would lose digits or grow long, so eight significant digits
  // are used: 1.5e12 gives 1.5e+12.
  if (size < 1e-5 || size >= 1e10) return toText(digits, value, std::chars_format::general, 8);

  // Four decimals are enough when the value times 10000 is whole. 2.5 becomes 2.5000 and is
  // trimmed to 2.5, and 3 keeps one zero as 3.0; 1.23456 needs the nine decimals.
  const bool fourDigitsDo = size * 1e4 == std::floor(size * 1e4);
  auto text = toText(digits, value, std::chars_format::fixed, fourDigitsDo ? 4 : 9);
  while (text.ends_with('0') && !text.ends_with(".0")) text.remove_suffix(1);
  return text;
}

std::string_view render(Digits& digits, const LogArgument& argument) {
  switch (argument.kind) {
    case LogArgument::Kind::character:
      digits[0] = static_cast<char>(argument.integer);
      return {digits.data(), 1};
    case LogArgument::Kind::integer: return toText(digits, argument.integer);
    case LogArgument::Kind::unsignedInteger: return toText(digits, argument.unsignedInteger);
    case LogArgument::Kind::hexadecimal: return hexadecimal(digits, argument.unsignedInteger);
    case LogArgument::Kind::real: return real(digits, argument.real);
    case LogArgument::Kind::text: break;
  }
  return argument.text.substr(0, longestArgument);
}

// Takes what stands up to the matching brace, and the brace. Nothing when the text ends first.
std::optional<std::string_view> takePlaceholder(std::string_view& text) {
  // Starts at 1 for the brace that the caller has taken. From "0,{x}} ms" it takes "0,{x}" and
  // leaves " ms".
  int depth = 1;
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (text[at] == '{') ++depth;
    if (text[at] != '}' || --depth > 0) continue;
    const auto placeholder = text.substr(0, at);
    text.remove_prefix(at + 1);
    return placeholder;
  }
  return std::nullopt;
}

// A placeholder that begins with no number stands for the first argument.
std::string_view replacement(Digits& digits, std::string_view placeholder,
                             std::span<const LogArgument> arguments) {
  std::int64_t number = 0;
  const auto read = std::from_chars(placeholder.data(), placeholder.data() + placeholder.size(), number);
  const auto count = static_cast<std::int64_t>(std::min(arguments.size(), mostArguments));
  // A number too large to read leaves the 0 in place, so without the check of the error it would
  // pass for the first argument. With no arguments even 0 is unknown.
  if (read.ec == std::errc::result_out_of_range || number < 0 || number >= count) return "*UNKNOWN*";
  return render(digits, arguments[static_cast<std::size_t>(number)]);
}

}  // namespace

std::size_t expandLogTemplate(std::span<char> output, std::string_view text,
                              std::span<const LogArgument> arguments) noexcept {
  if (output.empty()) return 0;
  std::size_t length = 0;
  const auto appendIfItFits = [&](std::string_view piece) {
    // Strictly less, to leave room for the terminator: with 3 bytes left, 2 characters fit and 3
    // do not. A piece that does not fit is dropped whole, and a shorter one after it may still get
    // in.
    if (piece.size() < output.size() - length) length += piece.copy(&output[length], piece.size());
  };

  bool quoted = false;
  while (!text.empty()) {
    const auto character = text.substr(0, 1);
    text.remove_prefix(1);
    // Must come before the test for a single quote: a doubled quote writes one quote and leaves
    // the quoting as it is.
    if (character == "'" && text.starts_with('\'')) {
      appendIfItFits(character);
      text.remove_prefix(1);
    } else if (character == "'") {
      quoted = !quoted;
    } else if (character == "{" && !quoted) {
      const auto placeholder = takePlaceholder(text);
      // An unclosed brace ends the line; the text before it is kept.
      if (!placeholder) break;
      Digits digits;
      appendIfItFits(replacement(digits, *placeholder, arguments));
    } else {
      appendIfItFits(character);
    }
  }
  output[length] = '\0';
  return length;
}

void writeLogLine(std::uint32_t number, std::string_view text,
                  std::span<const LogArgument> arguments) noexcept {
  // Callers log a failure and then look at its reason.
  const int error = errno;
  char line[logTextSize];
  // The line goes to the trace as an argument, not as the format, so percent signs in it stay
  // literal.
  expandLogTemplate(line, text, arguments);
  if (number != 0)
    xtr_parms("Vyr.%u %s", number, line);
  else
    xtr_parms("Vyr. %s", line);
  errno = error;
}

}  // namespace kx::twb
