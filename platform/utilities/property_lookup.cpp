/*
 * Finds a property by name and hands its value over in a typed form, and judges whether names
 * could belong to a property. A lookup first brings the name into UTF-8, then tries the
 * descriptor's identifiers, the application's entries and the data's entries, and stops at the
 * first match. Strings end up in the caller's character set: as a view into the message where
 * nothing needs converting, otherwise as a copy owned by the value. The name checks share one
 * answer and differ in whether they can try a conversion or only see a length.
 */
#include "platform/utilities/property_lookup.h"

#include <cstring>
#include <span>

#include "platform/common/code_pages.h"
#include "platform/utilities/message_data_conversion.h"

namespace kx {
namespace {

using Type = TypedValue::Type;
using Identifier = std::span<const std::uint8_t>;

void answer(std::int32_t why, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = why == KXRC_NONE ? KXCC_OK : KXCC_FAILED;
  *reason = why;
}

// A text already in the wanted character set is not copied, so the value is usable only as long as
// the message is. A failed conversion resets the whole value, which takes away the string type set
// before and leaves null.
void takeString(std::string_view text, std::int32_t from, std::int32_t to, TypedValue* value) {
  value->type = Type::string;
  if (from == to) {
    value->data = text;
  } else if (!convertWholeText(from, KXENC_NATIVE, text, to, KXENC_NATIVE, &value->converted.emplace())) {
    *value = {};
  }
}

template <typename Number>
Number numberIn(const Property& property) {
  Number number;
  // Copied bytewise because a value may lie at any alignment within the entries. The length is not
  // checked here: the value must hold at least sizeof number bytes.
  std::memcpy(&number, property.Value.data(), sizeof number);
  return number;
}

void takeProperty(const Property& property, std::int32_t ccsid, TypedValue* value) {
  const auto integer = [&](Type type, std::int64_t number) {
    value->type = type;
    value->integer = number;
  };
  const auto real = [&](Type type, double number) {
    value->type = type;
    value->real = number;
  };
  switch (property.Type) {
    case KXTYPE_STRING: return takeString(property.Value, property.Ccsid, ccsid, value);
    // Any number other than 0 counts as true, so a stored 5 comes back as 1.
    case KXTYPE_BOOLEAN: return integer(Type::boolean, numberIn<std::int32_t>(property) != 0);
    case KXTYPE_INT8: return integer(Type::int8, numberIn<std::int8_t>(property));
    case KXTYPE_INT16: return integer(Type::int16, numberIn<std::int16_t>(property));
    case KXTYPE_INT32: return integer(Type::int32, numberIn<std::int32_t>(property));
    case KXTYPE_INT64: return integer(Type::int64, numberIn<std::int64_t>(property));
    case KXTYPE_FLOAT32: return real(Type::float32, numberIn<float>(property));
    case KXTYPE_FLOAT64: return real(Type::float64, numberIn<double>(property));
    case KXTYPE_BYTE_STRING:
      value->type = Type::byteString;
      value->data = property.Value;
      return;
    // The value stays null as zrfGetProperty2 set it, yet lookUp still reports the property as
    // found.
    default: return;
  }
}

// An empty span means that the name is no identifier. The comparison is exact, so "jmsmessageid"
// is looked for among the entries instead.
Identifier identifierNamed(const KXMD& descriptor, std::string_view name) {
  if (name == "JMSMessageID") return descriptor.MsgId;
  if (name == "JMSCorrelationID") return descriptor.CorrelId;
  if (name == "JMSXGroupID") return descriptor.GroupId;
  return {};
}

void takeIdentifier(Identifier identifier, std::int32_t ccsid, bool asBytes, TypedValue* value) {
  if (asBytes) {
    value->type = Type::byteString;
    value->data = {reinterpret_cast<const char*>(identifier.data()), identifier.size()};
    return;
  }
  constexpr char digits[] = "0123456789abcdef";
  std::string text = "ID:";
  // The high half of the byte comes first: 0x4A becomes "4a". An identifier of 24 bytes thus gives
  // 3 + 48 = 51 characters.
  for (const std::uint8_t byte : identifier) text += {digits[byte >> 4], digits[byte & 0xF]};
  // The text is local, but with two different CCSIDs takeString writes a new string into the value
  // and keeps no view of this one. UTF-8 therefore has to take the path below, which moves the
  // text into the value.
  if (ccsid != ccsidUtf8) return takeString(text, ccsidUtf8, ccsid, value);
  value->type = Type::string;
  value->converted = std::move(text);
}

bool lookUp(const PropertySources& message, std::string_view name, std::int32_t ccsid, bool asIdentifier,
            TypedValue* value) {
  const Identifier identifier =
      message.descriptor ? identifierNamed(*message.descriptor, name) : Identifier();
  // With a descriptor present, its identifier hides any property of the same name among the
  // entries.
  if (!identifier.empty()) {
    takeIdentifier(identifier, ccsid, asIdentifier, value);
    return true;
  }
  for (const std::string_view entries : {message.applicationEntries, message.dataEntries}) {
    Property property;
    // A damaged entry ends the search of this source just as its end does, and the next source
    // still gets its turn.
    for (std::size_t position = 0; readProperty(entries, &position, &property);) {
      if (property.Name != name) continue;
      takeProperty(property, ccsid, value);
      return true;
    }
  }
  return false;
}

// The result for the body is set whether or not the name passes, so callers can read it in both
// cases.
void checkName(bool isSound, bool* refersToBody, std::int32_t* compCode, std::int32_t* reason) {
  *refersToBody = false;
  answer(isSound ? KXRC_NONE : KXRC_SELECTION_STRING_INVALID, compCode, reason);
}

bool fitsAsUtf8(std::string_view name, std::int32_t ccsid, ByteOrder order) {
  // Without room the conversion only measures.
  std::size_t length = 0;
  const ResultCode code =
      convertText(ccsid, order, ccsidUtf8, order, name.data(), name.size(), nullptr, &length);
  // Only "too small" shows that the text converts and that the length was measured; every other
  // code refuses the name. The limit applies to the UTF-8 form, so 65535 bytes pass and 65536 do
  // not.
  return code == rcOutputTooSmall && length <= longestPropertyName;
}

}  // namespace

void zrfGetProperty2(const PropertySources& message, std::string_view name, std::int32_t ccsid,
                     bool asIdentifier, TypedValue* value, std::int32_t* compCode, std::int32_t* reason) {
  *value = {};
  // Declared out here because lookUp works on a view of it.
  std::string converted;
  const bool isUtf8 = ccsid == ccsidUtf8;
  // A name that does not convert cannot match any entry, so it is reported as not found rather
  // than as a conversion error.
  const bool found =
      (isUtf8 || convertWholeText(ccsid, KXENC_NATIVE, name, ccsidUtf8, KXENC_NATIVE, &converted)) &&
      lookUp(message, isUtf8 ? name : converted, ccsid, asIdentifier, value);
  answer(found ? KXRC_NONE : KXRC_PROPERTY_NOT_FOUND, compCode, reason);
}

void zrfCheckForKnownASCIIName(std::string_view name, bool* refersToBody, std::int32_t* compCode,
                               std::int32_t* reason) {
  // Without a CCSID no conversion can be tried, so the length is taken as it comes. Characters may
  // grow in UTF-8, and zrfValidatePropertyName can still refuse a name that passes here.
  checkName(name.size() <= longestPropertyName, refersToBody, compCode, reason);
}

void zrfCheckForKnownEBCDICName(std::string_view name, bool* refersToBody, std::int32_t* compCode,
                                std::int32_t* reason) {
  checkName(name.size() <= longestPropertyName, refersToBody, compCode, reason);
}

void zrfCheckForKnownUTF8Name(std::string_view name, bool* refersToBody, std::int32_t* compCode,
                              std::int32_t* reason) {
  zrfValidatePropertyName(ccsidUtf8, NameEncoding::utf8, name, refersToBody, compCode, reason);
}

void zrfCheckForKnownLUCS2Name(std::string_view name, bool* refersToBody, std::int32_t* compCode,
                               std::int32_t* reason) {
  zrfValidatePropertyName(ccsidUtf16, NameEncoding::ucs2Little, name, refersToBody, compCode, reason);
}

void zrfCheckForKnownBUCS2Name(std::string_view name, bool* refersToBody, std::int32_t* compCode,
                               std::int32_t* reason) {
  zrfValidatePropertyName(ccsidUtf16, NameEncoding::ucs2Big, name, refersToBody, compCode, reason);
}

void zrfValidatePropertyName(std::int32_t ccsid, NameEncoding encoding, std::string_view name,
                             bool* refersToBody, std::int32_t* compCode, std::int32_t* reason) {
  // Of the encoding only ucs2Big makes a difference; all others are converted as little endian.
  const ByteOrder order = encoding == NameEncoding::ucs2Big ? ByteOrder::bigEndian : ByteOrder::littleEndian;
  checkName(fitsAsUtf8(name, ccsid, order), refersToBody, compCode, reason);
}

}  // namespace kx
