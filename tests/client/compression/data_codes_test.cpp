#include "lib/client/compression/data_codes.h"

#include <gtest/gtest.h>

#include <string>

#include "lib/client/records/conversation_results.h"

namespace {

std::string encoded(const std::string& plain, std::size_t room, std::int32_t* code) {
  std::string output(room, '\0');
  *code = kx::rcmRLEEncode(plain.data(), output.data(), plain.size(), &room);
  return output.substr(0, room);
}

std::string decoded(const std::string& coded, std::size_t room, std::int32_t* code) {
  std::string output(room, '\0');
  *code = kx::rcmRLEDecode(coded.data(), output.data(), coded.size(), &room);
  return output.substr(0, room);
}

}  // namespace

TEST(RunLengthCode, ShortensRunsAndDoublesTheEscape) {
  const struct {
    std::string plain, coded;
  } cases[]{
      {"", ""},
      {"abcdefghijklmnopqrstuvwxyz", "abcdefghijklmnopqrstuvwxyz"},
      {"AAAAA\xAB"
       "B",
       "\xAB"
       "A\x05\xAB\xAB"
       "B"},
      {"aaab", "aaab"},
      {"0123456789aaaa",
       "0123456789\xAB"
       "a\x04"},
      {std::string(300, 'x'),
       "\xAB"
       "x\xFF\xAB"
       "x\x2D"},
      {std::string(258, 'x'),
       "\xAB"
       "x\xFFxxx"},
      {std::string(5, '\xAB'), std::string(10, '\xAB')},
      {std::string(9, '\0') + "abababab", std::string("\xAB\0\x09", 3) + "abababab"},
  };
  for (const auto& [plain, coded] : cases) {
    std::int32_t code = -1;
    EXPECT_EQ(coded, encoded(plain, coded.size(), &code));
    EXPECT_EQ(0, code);
    EXPECT_EQ(plain, decoded(coded, plain.size(), &code));
    EXPECT_EQ(0, code);
    if (plain.empty()) continue;
    encoded(plain, coded.size() - 1, &code);
    EXPECT_EQ(kx::outputTooLong, code);
    decoded(coded, plain.size() - 1, &code);
    EXPECT_EQ(kx::outputTooLong, code);
  }
}

TEST(RunLengthCode, RefusesACutEscape) {
  for (const char* cut : {"ab\xAB",
                          "ab\xAB"
                          "c"}) {
    std::int32_t code = 0;
    decoded(cut, 300, &code);
    EXPECT_EQ(kx::badDataReceived, code);
  }
}
