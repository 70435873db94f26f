// Properties as the selection language asks for them: by a name in its own character set, wherever a message
// has them. What converts may throw std::bad_alloc.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/utilities/property_block.h"

namespace kx {

// ---- Values ----

// Each may be absent. They are searched in this order.
struct PropertySources {
  const KXMD* descriptor = nullptr;       // for JMSMessageID, JMSCorrelationID and JMSXGroupID
  std::string_view applicationEntries{};  // of a property block
  std::string_view dataEntries{};
};

struct TypedValue {
  enum class Type { string, boolean, byteString, int8, int16, int32, int64, float32, float64, null };

  Type type = Type::null;
  std::int64_t integer = 0;                // of any width; a boolean is 0 or 1
  double real = 0;                         // of either width
  std::string_view data{};                 // a string or a byte string, where it lies in the message
  std::optional<std::string> converted{};  // in place of `data`, a string that had to be made
};

// The name is in that CCSID, and so is a string that comes back; one that the CCSID cannot hold is null. The
// identifiers of the descriptor are their 24 bytes with `asIdentifier`, else "ID:" and hexadecimal digits.
// Fails with 2471, and a null value, when there is no such property.
void zrfGetProperty2(const PropertySources& message, std::string_view name, std::int32_t ccsid,
                     bool asIdentifier, TypedValue* value, std::int32_t* compCode, std::int32_t* reason);

// ---- Names ----

enum class NameEncoding : std::uint8_t { none, ascii, ebcdic, utf8, ucs2Little, ucs2Big };

// A name passes when it converts to UTF-8 and a property could have it. No name refers to the body of the
// message. The first five know only the family of the character set; the last has the final word.
void zrfCheckForKnownASCIIName(std::string_view name, bool* refersToBody, std::int32_t* compCode,
                               std::int32_t* reason);
void zrfCheckForKnownEBCDICName(std::string_view name, bool* refersToBody, std::int32_t* compCode,
                                std::int32_t* reason);
void zrfCheckForKnownUTF8Name(std::string_view name, bool* refersToBody, std::int32_t* compCode,
                              std::int32_t* reason);
void zrfCheckForKnownLUCS2Name(std::string_view name, bool* refersToBody, std::int32_t* compCode,
                               std::int32_t* reason);
void zrfCheckForKnownBUCS2Name(std::string_view name, bool* refersToBody, std::int32_t* compCode,
                               std::int32_t* reason);
void zrfValidatePropertyName(std::int32_t ccsid, NameEncoding encoding, std::string_view name,
                             bool* refersToBody, std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
