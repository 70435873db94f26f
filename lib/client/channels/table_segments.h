// The segments that a channel table's file consists of.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/client/channels/table_file.h"

namespace kx {

constexpr std::string_view tableMagic = "ZVTR";
constexpr std::string_view endMarker = {"\0\0\0\0", 4};  // a segment length of 0
constexpr std::string_view emptyTable = {"ZVTR\0\0\0\0", 8};
constexpr std::uint32_t firstSegment = 4;
constexpr std::int64_t largestTable = std::int64_t{1} << 30;

struct rfiSegmentHeader {
  std::uint32_t seglength;  // of the whole segment
  std::uint32_t reclength;  // 0 in a free one
  std::uint32_t locked;     // written as 0 and never looked at
  std::uint32_t prev;       // neighbours in the order of the keys; 0 for none
  std::uint32_t next;
};
static_assert(sizeof(rfiSegmentHeader) == 20);

// 0, or why there is no sound segment at this place. The end marker is a segment of length 0.
std::int32_t readSegment(const rfiFILE& file, std::uint32_t place, rfiSegmentHeader* header);
TableKey keyAt(const rfiFILE& file, std::uint32_t segment);

// Reads the state of the open file, and what it holds.
std::int32_t loadTable(rfiFILE* file);
// Finds the records, for readers and for the next writer alike.
void findRecords(rfiFILE* file);

// Puts right what an interrupted writer left, and refuses a damaged table before it writes a byte.
std::int32_t mendTable(rfiFILE* file);

}  // namespace kx
