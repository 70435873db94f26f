// Conversion between coded character sets, and the character set of the process.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/common/result_codes.h"

namespace kx {

constexpr std::int32_t ccsidUtf8 = 1208;
constexpr std::int32_t ccsidUtf16 = 1200;
constexpr std::int32_t ccsidDefault = 850;  // where the process has none

constexpr bool isUtf16(std::int32_t ccsid) {
  return ccsid == ccsidUtf16 || ccsid == 13488 || ccsid == 17584;
}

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

// The same with UTF-16 little-endian on both sides.
inline ResultCode xcsConvertString(std::int32_t from, std::int32_t to, const char* text, std::size_t length,
                                   char* out, std::size_t* outLength) noexcept {
  return convertText(from, ByteOrder::littleEndian, to, ByteOrder::littleEndian, text, length, out,
                     outLength);
}

// Pairs of hexadecimal digits in that CCSID, in either case, to at most `maximum` bytes. rcNotConvertible for
// any other text.
ResultCode xcsConvertStringToByteString(std::int32_t encoding, std::int32_t ccsid, std::size_t length,
                                        const char* hexText, std::size_t maximum, std::uint8_t* out,
                                        std::size_t* outLength) noexcept;

enum class CcsidEncoding : std::int16_t {
  ebcdic = 1,
  ascii = 2,
  utf16 = 4,
  utf8 = 5,
  mixedEbcdic = 6,
  mixedAscii = 7,  // and whatever else has characters of several bytes
  ucs2 = 8,
};
enum class CcsidType : std::int16_t { singleByte = 1, multiByte = 2, utf8 = 3 };

struct CcsidClass {
  CcsidEncoding encoding;
  CcsidType type;
};

// rcUnknownCcsid for a character set that cannot be converted. The first spares the tables where it can.
ResultCode xcsQueryCCSIDType(std::int32_t ccsid, CcsidClass* answer) noexcept;
ResultCode xcsQueryCCSIDTypeFn(std::int32_t ccsid, CcsidClass* answer) noexcept;

// The CCSID of the process, ccsidDefault when it has none.
std::int32_t processCcsid() noexcept;

inline ResultCode xcsGetQMCCSID(std::int32_t* ccsid) noexcept {
  *ccsid = processCcsid();
  return rcOk;
}

// Settles the CCSID of the process: the configured one when positive, else, unless one is settled already,
// that of the locale in the environment.
void settleProcessCcsid(std::int32_t configured) noexcept;

}  // namespace kx
