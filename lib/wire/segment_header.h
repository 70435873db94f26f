/*
 * Writes the plain 28-byte segment header in little-endian form, and reads the few fields a
 * receiver needs from a header in either byte order.
 */
#pragma once

#include <cstdint>

#include "lib/wire/protocol.h"
#include "lib/wire/segment_reader.h"
#include "lib/wire/segment_writer.h"

namespace kx {

// Begins a segment. cccSend fills in the length.
inline void writeSegmentHeader(SegmentWriter& segment, std::uint8_t type, std::uint8_t flags,
                               std::uint16_t ccsid) {
  // The order of the calls is the layout; the widths, 4 + 4 + 1 + 1 + 1 + 1 + 8 + 4 + 2 + 2, add
  // up to tshLength.
  segment.raw("TSH ", 4);
  segment.u32(0);
  segment.u8(byteOrderLittleEndian);
  segment.u8(type);
  segment.u8(flags);
  segment.u8(0);
  segment.zeros(8);
  segment.s32(nativeEncoding);
  segment.u16(ccsid);
  segment.u16(0);
}

struct SegmentHeader {
  std::uint8_t ByteOrder = 0;
  std::uint8_t Type = 0;
  std::uint8_t Flags1 = 0;
  std::uint8_t Flags2 = 0;
  std::uint16_t Ccsid = 0;
};

// All zero for a segment that is too short to have one.
inline SegmentHeader readSegmentHeader(const char* segment, std::size_t length) {
  SegmentHeader header;
  if (length < tshLength) return header;
  // A single byte needs no swapping, so it is taken first: the reader must know it before it can
  // read Ccsid.
  header.ByteOrder = static_cast<std::uint8_t>(segment[tshByteOrder]);
  SegmentReader reader(segment, length, header.ByteOrder);
  reader.seek(tshSegmentType);
  header.Type = reader.u8();
  header.Flags1 = reader.u8();
  header.Flags2 = reader.u8();
  reader.seek(tshCcsid);
  header.Ccsid = reader.u16();
  return header;
}

}  // namespace kx
