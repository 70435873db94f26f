/*
 * Lays down the 28 bytes that open a segment, field by field in their order, so that a writer can
 * go on with its own fields right behind them.
 */
#pragma once

#include <cstdint>

#include "lib/client/flows/protocol.h"
#include "lib/client/flows/segment_writer.h"

namespace kx {

// Begins a segment. cccSend fills in the length.
inline void writeSegmentHeader(SegmentWriter& segment, std::uint8_t type, std::uint8_t flags,
                               std::uint16_t ccsid) {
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

}  // namespace kx
