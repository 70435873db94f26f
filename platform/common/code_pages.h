// Conversion between coded character sets, and the character set of the process.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/common/result_codes.h"

namespace kx {

constexpr std::int32_t ccsidUtf8 = 1208;
constexpr std::int32_t ccsidUtf16 = 1200;
constexpr std::int32_t ccsidDefault = 850;  // where the process has none

// Byte order of UTF-16 text; the other character sets have only one.
enum class ByteOrder { ofThisMachine = 0, bigEndian = 1, littleEndian = 2 };

// The byte order that a message's encoding (such as 546) names for integers and text.
constexpr ByteOrder byteOrderOf(std::int32_t encoding) {
  switch (encoding & 0xF) {
    case 1: return ByteOrder::bigEndian;
    case 2: return ByteOrder::littleEndian;
    default: return ByteOrder::ofThisMachine;
  }
}

// Converts text whole or not at all. *outLength: room in, bytes out, or the bytes needed with
// rcOutputTooSmall. rcUnknownCcsid for a character set that is not known, rcNotConvertible when the text is
// malformed or has characters that the other character set lacks.
ResultCode convertText(std::int32_t from, ByteOrder fromOrder, std::int32_t to, ByteOrder toOrder,
                       const char* text, std::size_t length, char* out, std::size_t* outLength) noexcept;

// The CCSID of the process, ccsidDefault when it has none.
std::int32_t processCcsid() noexcept;

// Settles the CCSID of the process: the configured one when positive, else, unless one is settled already,
// that of the locale in the environment.
void settleProcessCcsid(std::int32_t configured) noexcept;

}  // namespace kx
