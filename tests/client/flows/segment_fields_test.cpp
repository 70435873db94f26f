/*
 * Checks the writer and the reader that place numbers and texts in a segment. Both move a position
 * forward and remember when a field did not fit, which complete() tells afterwards. The tests read
 * back what was written, run into the end of an area, and take numbers from a big-endian partner.
 */
#include <gtest/gtest.h>

#include <array>
#include <cstring>

#include "lib/wire/segment_reader.h"
#include "lib/wire/segment_writer.h"

namespace {

TEST(SegmentFields, WhatIsWrittenIsReadBack) {
  std::array<char, 32> segment{};
  kx::SegmentWriter writer(segment.data(), segment.size());
  writer.u32BigEndian(32);
  writer.u8(7);
  writer.align4();
  writer.text("QM1", 8);
  writer.s64(-2);
  // 4 + 1, aligned to 8, then 8 of text and 8 of number make 24.
  EXPECT_EQ(24U, writer.position());
  ASSERT_TRUE(writer.complete());

  kx::SegmentReader reader(segment.data(), segment.size());
  EXPECT_EQ(32U, reader.u32BigEndian());
  EXPECT_EQ(7, reader.u8());
  reader.align4();
  char name[8];
  ASSERT_TRUE(reader.raw(name, sizeof name));
  EXPECT_EQ(0, std::memcmp("QM1     ", name, sizeof name));
  // Reads only the first half of the eight bytes, on a little-endian machine the low one,
  // 0xFFFFFFFE.
  EXPECT_EQ(-2, reader.s32());
  EXPECT_TRUE(reader.complete());
}

TEST(SegmentFields, NothingIsWrittenOrReadBeyondTheEnd) {
  std::array<char, 8> area;
  area.fill('x');
  // The writer may use 6 of the 8 bytes. The second number needs bytes 4 to 7, so none of it may
  // be written, not even the half that fits.
  kx::SegmentWriter writer(area.data(), 6);
  writer.u32(0);
  writer.u32(0);
  EXPECT_FALSE(writer.complete());
  EXPECT_EQ('x', area[4]);

  kx::SegmentReader reader(area.data(), 6);
  reader.seek(4);
  EXPECT_EQ(0U, reader.u32());
  EXPECT_FALSE(reader.complete());
  // In plain size_t arithmetic 4 plus this length wraps round to 3, which would seem to fit.
  EXPECT_FALSE(reader.holds(4, static_cast<std::size_t>(-1)));
}

TEST(SegmentFields, ABigEndianPartnersNumbersAreTurned) {
  const unsigned char segment[] = {0, 0, 1, 2, 3, 4};
  kx::SegmentReader reader(segment, sizeof segment, kx::byteOrderBigEndian);
  EXPECT_EQ(0x102U, reader.u32());
  EXPECT_EQ(0x304U, reader.u16());
}

}  // namespace
