/*
 * Checks how vyrInitStructure treats the caller's memory when it refuses a request and when it
 * fills a structure. Each try starts from memory with a known pattern, so a single byte written in
 * a refused call would show. Accepted types must carry the requested version and the marker in
 * their header.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "lib/twb/include/vyr.h"

namespace {

// Larger than any structure.
using Memory = std::vector<std::uint64_t>;
const Memory untouched(1024, 0xA5A5A5A5A5A5A5A5);

TEST(Structures, ARefusedOneStaysAsItWas) {
  const struct {
    std::vector<int> types;
    int version, error;
  } cases[] = {
      {{VYR_STRUCT_TX_CONFIG, 0}, VYR_OLDEST_API_VERSION - 1, VYR_ERR_API_VERSION},
      {{VYR_STRUCT_TX_DESTINATION}, VYR_OLDEST_API_VERSION, VYR_ERR_API_VERSION},
      {{-1, 0, 27}, VYR_API_VERSION, VYR_ERR_BAD_PARAMETER},
  };
  // The second case shows that a valid version can still be too old for one structure: the oldest
  // one is refused for TX_DESTINATION.
  for (const auto& [types, version, expected] : cases) {
    for (const int type : types) {
      Memory memory = untouched;
      int error = 0;
      EXPECT_EQ(vyrInitStructure(type, memory.data(), version, &error), VYR_FAILURE) << type;
      EXPECT_EQ(error, expected) << type;
      EXPECT_TRUE(memory == untouched) << type;
    }
  }
  // With no place for the structure or the error, the call must still just fail.
  EXPECT_EQ(vyrInitStructure(VYR_STRUCT_TX_CONFIG, nullptr, VYR_API_VERSION, nullptr), VYR_FAILURE);
}

TEST(Structures, AFilledOneHasItsHeaderAtItsOwnPlace) {
  for (const int type : {1, 2, 3, 4, 5, 6, 7, 9, 10, 14, 20, 21, 22, 23, 24}) {
    Memory memory = untouched;
    ASSERT_EQ(vyrInitStructure(type, memory.data(), 2500, nullptr), VYR_SUCCESS) << type;
    vyrStructHeader header;
    std::memcpy(&header, memory.data(), sizeof header);
    EXPECT_EQ(header.api_version, 2500) << type;
    EXPECT_EQ(header.marker, VYR_STRUCT_MARKER) << type;
  }

  // This structure is read through its header member, not from the start of the memory as in the
  // loop.
  vyrShmInfo segment;
  ASSERT_EQ(vyrInitStructure(VYR_STRUCT_SHM_INFO, &segment, VYR_API_VERSION, nullptr), VYR_SUCCESS);
  EXPECT_EQ(segment.size, 0);
  EXPECT_EQ(segment.header.marker, VYR_STRUCT_MARKER);
}

}  // namespace
