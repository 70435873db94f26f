/*
 * Converts a property's value by way of two common forms: text for string targets, and one wide
 * number type for numeric targets. Numbers of every width, and texts that spell a number, are
 * first widened to that type and then checked against the range of the target. What is no number
 * passes only as its own type.
 */
#include "platform/utilities/property_values.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>
#include <optional>
#include <type_traits>

#include "platform/utilities/message_data_conversion.h"
#include "platform/utilities/message_headers.h"

namespace kx {
namespace {

using Number = long double;
// An int64 needs 63 bits beside its sign and a double 53, so the way through Number and back loses
// nothing.
static_assert(std::numeric_limits<Number>::digits >= 63, "holds every value of every number type");

// Calls the action with a number of the type. False for types that are no numbers.
template <typename Action>
bool withNumberOf(std::int32_t type, Action action) {
  // Only the type of the argument counts; the actions overwrite its zero. A boolean is handled as
  // an int32, so true, stored as 1, becomes the text "1".
  switch (type) {
    case KXTYPE_BOOLEAN:
    case KXTYPE_INT32: return action(std::int32_t{});
    case KXTYPE_INT8: return action(std::int8_t{});
    case KXTYPE_INT16: return action(std::int16_t{});
    case KXTYPE_INT64: return action(std::int64_t{});
    case KXTYPE_FLOAT32: return action(float{});
    case KXTYPE_FLOAT64: return action(double{});
    default: return false;
  }
}

bool textOfNumber(const Property& property, std::string* text) {
  return withNumberOf(property.Type, [&](auto number) {
    std::memcpy(&number, property.Value.data(), sizeof number);
    char digits[64];
    // The error is not looked at because the room suffices: the shortest text that restores a
    // double has at most 24 characters, an int64 at most 20.
    text->assign(digits, std::to_chars(digits, std::end(digits), number).ptr);
    return true;
  });
}

std::optional<Number> numberOf(const Property& property) {
  Number result = 0;
  if (property.Type == KXTYPE_STRING) {
    std::string text;
    if (!convertWholeText(property.Ccsid, KXENC_NATIVE, property.Value, KXCCSID_UTF8, KXENC_NATIVE, &text)) {
      return {};
    }
    const char* end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, result);
    // The whole text has to be the number: "12" gives 12, while "12 kg" and an empty text give
    // nothing.
    if (error != std::errc() || stop != end) return {};
    return result;
  }
  const bool isNumber = withNumberOf(property.Type, [&](auto number) {
    std::memcpy(&number, property.Value.data(), sizeof number);
    result = number;
    return true;
  });
  return isNumber ? std::optional(result) : std::nullopt;
}

bool storeNumber(Number from, std::int32_t type, std::int32_t encoding, std::string* value) {
  return withNumberOf(type, [&](auto number) {
    using Stored = decltype(number);
    // Tested before the cast, which is undefined for a number out of range. For an int8, 300 fails
    // by range and 2.5 by its fraction; a float takes 0.1, rounded.
    if (from < std::numeric_limits<Stored>::lowest() || from > std::numeric_limits<Stored>::max() ||
        (std::is_integral_v<Stored> && from != std::trunc(from))) {
      return false;
    }
    number = static_cast<Stored>(from);
    value->assign(reinterpret_cast<const char*>(&number), sizeof number);
    // The other byte order is the same bytes backwards: an int32 of 258 turns from 02 01 00 00
    // into 00 00 01 02.
    if (!isNativeEncoding(encoding)) std::ranges::reverse(*value);
    return true;
  });
}

}  // namespace

bool convertPropertyValue(const Property& property, std::int32_t type, std::int32_t ccsid,
                          std::int32_t encoding, std::string* value) {
  if (type == KXTYPE_STRING) {
    std::string digits;
    const bool isText = property.Type == KXTYPE_STRING;
    if (!isText && !textOfNumber(property, &digits)) return false;
    return convertWholeText(isText ? property.Ccsid : KXCCSID_UTF8, KXENC_NATIVE,
                            isText ? property.Value : digits, ccsid, encoding, value);
  }
  // Even a number that keeps its type goes this way, since its byte order may have to change.
  if (const auto number = numberOf(property)) return storeNumber(*number, type, encoding, value);
  // Byte strings get past this line when asked for as such, and are copied without regard to CCSID
  // or encoding.
  if (type != property.Type) return false;
  *value = property.Value;
  return true;
}

}  // namespace kx
