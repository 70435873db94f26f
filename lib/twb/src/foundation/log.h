// The log call. Its lines go to the trace, whatever their level, and nowhere while the trace is off.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "lib/twb/src/foundation/sequence_number.h"
#include "platform/common/trace.h"

namespace kx::twb {

enum class Level : std::int32_t {
  none = 0,
  status = 1,
  error = 3,
  warning = 4,
  information = 5,
  detail = 6,
  moreDetail = 7,
  fullDetail = 8,
  trace = 9,
};

// In the text, "{0}" stands for the first argument, and single quotes keep braces literal.
struct LogMessage {
  std::uint32_t number;
  Level level;
  const char* text;

  constexpr LogMessage at(Level other) const { return {number, other, text}; }
};

// Binds an instance to its log configurations: see log_config.h. Null is allowed wherever one is taken.
struct VyrLogComponent;
using Logger = const VyrLogComponent*;

// An argument that is written as "0x" and capital digits.
struct Hex {
  std::uint64_t value;

  template <std::integral Number>
  explicit constexpr Hex(Number number) : value(static_cast<std::make_unsigned_t<Number>>(number)) {}
  explicit Hex(const void* address) : value(reinterpret_cast<std::uintptr_t>(address)) {}
};

// One argument, not yet turned into text. A text is not copied.
struct LogArgument {
  enum class Kind { character, integer, unsignedInteger, hexadecimal, real, text };

  LogArgument(char value) : kind(Kind::character), integer(value) {}
  template <std::signed_integral Number>
  LogArgument(Number value) : kind(Kind::integer), integer(value) {}
  template <std::unsigned_integral Number>
  LogArgument(Number value) : kind(Kind::unsignedInteger), unsignedInteger(value) {}
  template <typename Enumeration>
  requires std::is_enum_v<Enumeration> LogArgument(Enumeration value)
      : kind(Kind::integer), integer(static_cast<std::int64_t>(value)) {}
  LogArgument(SequenceNumber number) : LogArgument(number.value) {}
  LogArgument(Hex hex) : kind(Kind::hexadecimal), unsignedInteger(hex.value) {}
  LogArgument(double value) : kind(Kind::real), real(value) {}
  LogArgument(std::string_view value) : kind(Kind::text), text(value) {}
  LogArgument(const std::string& value) : LogArgument(std::string_view(value)) {}
  LogArgument(const char* value) : LogArgument(std::string_view(value != nullptr ? value : "(null)")) {}

  Kind kind;
  union {
    std::int64_t integer;
    std::uint64_t unsignedInteger;
    double real;
    std::string_view text;
  };
};

inline constexpr std::size_t logTextSize = 1024;

// Fills the template in. Gives the length of the text, which is cut to the output and terminated.
std::size_t expandLogTemplate(std::span<char> output, std::string_view text,
                              std::span<const LogArgument> arguments) noexcept;

// Number 0 is a part of a record.
void writeLogLine(std::uint32_t number, std::string_view text,
                  std::span<const LogArgument> arguments) noexcept;

// The arguments are evaluated also while the trace is off: ask vyr_log_is_enabled before building one.
template <typename... Arguments>
void vyr_log(Logger, const LogMessage& message, const Arguments&... arguments) noexcept {
  if (traceIsOn()) [[unlikely]]
    writeLogLine(message.number, message.text, std::array<LogArgument, sizeof...(arguments)>{arguments...});
}

// True when the trace is on and one of the logger's configurations lets the message pass.
bool logFilterPasses(Logger logger, Level level, std::uint32_t number) noexcept;
inline bool vyr_log_is_enabled(Logger logger, Level level, std::uint32_t number) noexcept {
  return traceIsOn() && logFilterPasses(logger, level, number);
}
inline bool vyr_log_is_enabled(Logger logger, const LogMessage& message) noexcept {
  return vyr_log_is_enabled(logger, message.level, message.number);
}

// A message of several lines. It is open when the filter let it pass; a closed one takes no text.
class VyrLogRecord {
 public:
  VyrLogRecord() = default;
  VyrLogRecord(Logger logger, Level level, std::uint32_t number) noexcept
      : open_(vyr_log_is_enabled(logger, level, number)) {}

  explicit operator bool() const { return open_; }

 private:
  bool open_ = false;
};

template <typename... Arguments>
void vyr_log_text(const VyrLogRecord& record, std::string_view text, const Arguments&... arguments) noexcept {
  if (record) writeLogLine(0, text, std::array<LogArgument, sizeof...(arguments)>{arguments...});
}

}  // namespace kx::twb
