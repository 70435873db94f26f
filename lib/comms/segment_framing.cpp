/*
 * Tells from the first bytes whether a segment or a TLS record begins there, and where the segment
 * ends. The eye-catcher decides how long the header is, and the checks of length and type build on
 * that. Nothing is kept between calls, so a caller asks again with the same start when more bytes
 * have arrived.
 */
#include "lib/comms/segment_framing.h"

#include <cstring>

#include "lib/wire/protocol.h"

namespace kx {
namespace {

constexpr std::uint32_t socketActionLength = 20;  // behind the header

// Copied with memcpy, since the number may lie at any address. The bytes 54 53 48 20 come out as
// 0x54534820.
std::uint32_t bigEndian(const char* data) {
  std::uint32_t value = 0;
  std::memcpy(&value, data, sizeof value);
  return __builtin_bswap32(value);
}

// The values that the first 4 bytes have, read as a big-endian number.
enum EyeCatcher : std::uint32_t {
  tshAscii = 0x54534820,
  tshmAscii = 0x5453484D,
  tshcAscii = 0x54534843,
  tshEbcdic = 0xE3E2C840,
  tshmEbcdic = 0xE3E2C8D4,
  tshcEbcdic = 0xE3E2C8C3,
};

// Of TLS.
constexpr std::uint8_t handshakeRecord = 0x16;
constexpr std::uint8_t leastMajorVersion = 3;

// 0 when the data begins with no header.
std::uint32_t headerLength(const char* data) {
  switch (bigEndian(data)) {
    case tshAscii:
    case tshcAscii:
    case tshEbcdic:
    case tshcEbcdic: return tshLength;
    case tshmAscii:
    case tshmEbcdic: return tshmLength;
    default: return 0;
  }
}

}  // namespace

bool startsSegment(const char* data) {
  return headerLength(data) != 0;
}

SegmentFrame frameSegment(const char* data, std::uint32_t held, std::uint32_t largest) {
  if (held < tshSegmentLength) return {Framing::incomplete, 0};
  const auto header = headerLength(data);
  if (header == 0) return {Framing::bad, 0};
  if (held < tshByteOrder) return {Framing::incomplete, 0};

  const auto length = bigEndian(data + tshSegmentLength);
  // The stated length includes the header. With a largest of 32768, a stated 40000 is bad at once,
  // before its bytes are waited for.
  if (length < header || length > largest) return {Framing::bad, length};
  if (held < length) return {Framing::incomplete, length};

  // In the longer header the type lies further back by the difference of the two lengths; for the
  // plain header that is 0. The byte is read only now, because the whole segment has to be held
  // first.
  const auto type = static_cast<std::uint8_t>(data[header - tshLength + tshSegmentType]);
  const bool cut = type == segmentSocketAction && length < header + socketActionLength;
  return {cut ? Framing::bad : Framing::complete, length};
}

bool startsTlsAnswer(const char* data) {
  constexpr char alertRecord = 0x15;
  return (data[0] == alertRecord || data[0] == handshakeRecord) && data[1] == leastMajorVersion;
}

bool startsTlsHandshake(const char* data) {
  constexpr std::uint8_t clientHello = 1;
  const auto byte = [data](int offset) { return static_cast<std::uint8_t>(data[offset]); };
  if (byte(0) == handshakeRecord && byte(1) >= leastMajorVersion && byte(5) == clientHello) return true;
  // The older form has a header of two or three bytes.
  const int header = byte(0) >= 0x80 ? 2 : 3;
  // A first byte of 0x80 means a header of two bytes, so byte 2 has to be 1 and byte 3 at least 3.
  return byte(header) == clientHello && byte(header + 1) >= leastMajorVersion;
}

}  // namespace kx
