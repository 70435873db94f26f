#include "lib/comms/segment_framing.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <string_view>
#include <vector>

namespace {

constexpr std::uint32_t largest = 1000;

std::string header(std::string_view eyeCatcher, std::uint32_t length, std::size_t held, int type = 4) {
  std::string data(held, '\0');
  eyeCatcher.copy(data.data(), 4);
  for (int i = 0; i < 4 && 4 + i < static_cast<int>(held); ++i)
    data[4 + i] = static_cast<char>(length >> (24 - 8 * i));
  const std::size_t typeAt = eyeCatcher.substr(0, 4) == "TSHM" ? 17 : 9;
  if (held > typeAt) data[typeAt] = static_cast<char>(type);
  return data;
}

TEST(SegmentFraming, TellsSegmentsFromOtherData) {
  using enum kx::Framing;
  const struct {
    std::string data;
    kx::Framing state;
  } cases[] = {
      {"TS", incomplete},
      {"TSHX", bad},
      {"tsh ", bad},
      {header("TSH ", 28, 6), incomplete},
      {header("TSH ", 28, 27), incomplete},
      {header("TSH ", 28, 28), complete},
      {header("TSH ", 28, 99), complete},
      {header("TSH ", 27, 8), bad},
      {header("TSH ", 0, 8), bad},
      {header("TSHM", 35, 40), bad},
      {header("TSHM", 36, 36), complete},
      {header("\xE3\xE2\xC8\xD4", 36, 36), complete},
      {header("TSHC", largest, largest), complete},
      {header("TSHC", largest + 1, 8), bad},
      {header("TSHC", 0xFFFFFFFF, 8), bad},
      {header("TSHC", 47, 47, 12), bad},  // a socket action needs its body
      {header("TSHC", 48, 48, 12), complete},
      {header("TSHM", 55, 55, 12), bad},
      {header("TSHM", 56, 56, 12), complete},
  };
  for (const auto& [data, state] : cases)
    EXPECT_EQ(state, kx::frameSegment(data.data(), static_cast<std::uint32_t>(data.size()), largest).state)
        << testing::PrintToString(data);
}

TEST(SegmentFraming, RecognisesTlsHandshakes) {
  EXPECT_TRUE(kx::startsTlsHandshake("\x16\x03\x01\x00\x4A\x01\x00\x00"));
  EXPECT_TRUE(kx::startsTlsHandshake("\x80\x4A\x01\x03\x01\x00\x00\x00"));
  EXPECT_TRUE(kx::startsTlsHandshake("\x00\x00\x00\x01\x03\x00\x00\x00"));
  EXPECT_FALSE(kx::startsTlsHandshake("TSH \x00\x00\x00\x1C"));
  EXPECT_FALSE(kx::startsTlsHandshake("GET / HT"));
}

// The sanitizers watch the reads, so the bytes lie in a block of just their size.
TEST(SegmentFraming, SurvivesGarbage) {
  std::mt19937 random(11);
  for (int i = 0; i < 20000; ++i) {
    std::vector<char> data(random() % 64);
    for (auto& byte : data) byte = static_cast<char>(random());
    if (random() % 2 == 0) std::string_view("TSHM\0\0\0", 7).copy(data.data(), data.size());
    const auto frame = kx::frameSegment(data.data(), static_cast<std::uint32_t>(data.size()), largest);
    EXPECT_TRUE(frame.state != kx::Framing::complete || frame.length <= data.size());
  }
}

}  // namespace
