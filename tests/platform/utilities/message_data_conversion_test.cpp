#include "platform/utilities/message_data_conversion.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <string_view>

namespace kx {
namespace {

constexpr std::int32_t latin1 = 819, ebcdic = 500, unknown = 99999;

struct Text {
  std::string out = std::string(8, '.');
  std::int32_t length = -1, compCode = 0, reason = 0;

  Text(std::int32_t fromCcsid, std::int32_t fromEncoding, std::string_view text, std::int32_t toCcsid,
       std::int32_t toEncoding, std::int32_t room) {
    vxtConvertCharsFn(fromCcsid, fromEncoding, static_cast<std::int32_t>(text.size()), text.data(), toCcsid,
                      toEncoding, room, out.data(), &length, &compCode, &reason);
  }
};

TEST(CharacterConversion, ConvertsOrTellsWhyNot) {
  const Text converted(latin1, 0, "\xE9t\xE9", KXCCSID_UTF8, 0, 8);
  EXPECT_EQ(converted.compCode, KXCC_OK);
  EXPECT_EQ(converted.out.substr(0, converted.length), "été");

  const Text tooSmall(latin1, 0, "\xE9t\xE9", KXCCSID_UTF8, 0, 4);
  EXPECT_EQ(tooSmall.reason, KXRC_CONVERTED_STRING_TOO_BIG);
  EXPECT_EQ(tooSmall.length, 5);

  EXPECT_EQ(Text(unknown, 0, "a", latin1, 0, 8).reason, KXRC_SOURCE_CCSID_INVALID);
  EXPECT_EQ(Text(latin1, 0, "a", unknown, 0, 8).reason, KXRC_TARGET_CCSID_INVALID);
  EXPECT_EQ(Text(KXCCSID_UTF8, 0, "\xFF", latin1, 0, 8).reason, KXRC_SOURCE_CCSID_INVALID);
}

TEST(CharacterConversion, TakesByteOrderFromEitherKindOfEncoding) {
  constexpr std::int32_t utf16 = 1200, bigEndian = 1;
  const Text little(latin1, 0, "ab", utf16, KXENC_NATIVE, 8);
  EXPECT_EQ(little.out.substr(0, 4), std::string_view("a\0b\0", 4));
  EXPECT_EQ(Text(utf16, bigEndian, {"\0a", 2}, latin1, 0, 8).out[0], 'a');
}

class MessageConversion : public testing::Test {
 protected:
  // The buffer is `room` long; a longer message is in it only in part.
  std::string convert(std::string_view data, std::int32_t room, bool acceptTruncated = false) {
    std::string buffer(data.substr(0, room));
    buffer.resize(room, '.');
    length_ = static_cast<std::int32_t>(data.size());
    vpiConvertData(KXENC_NATIVE, KXCCSID_UTF8, acceptTruncated, &descriptor_, buffer.data(), room, &length_,
                   &compCode_, &reason_);
    return buffer.substr(0, length_);
  }
  void describe(const char* format, std::int32_t ccsid) {
    std::memcpy(descriptor_.Format, format, sizeof descriptor_.Format);
    descriptor_.CodedCharSetId = ccsid;
  }

  KXMD descriptor_ = KXMD_DEFAULT;
  std::int32_t length_ = 0, compCode_ = 0, reason_ = 0;
};

TEST_F(MessageConversion, ConvertsStringsInPlace) {
  describe(KXFMT_STRING, ebcdic);
  EXPECT_EQ(convert("\x81\x82\x83", 8), "abc");
  EXPECT_EQ(compCode_, KXCC_OK);
  EXPECT_EQ(descriptor_.CodedCharSetId, KXCCSID_UTF8);
}

TEST_F(MessageConversion, LeavesWhatItCannotConvert) {
  const std::string text = "\xE9t\xE9";
  for (const auto& [format, ccsid, reason] : {std::tuple{KXFMT_STRING, latin1, KXRC_CONVERTED_DATA_TOO_BIG},
                                              {KXFMT_STRING, unknown, KXRC_SOURCE_CCSID_INVALID},
                                              {KXFMT_ADMIN, latin1, KXRC_NOT_CONVERTED},
                                              {KXFMT_RF_HEADER_2, latin1, KXRC_NOT_CONVERTED},
                                              {KXFMT_NONE, latin1, KXRC_NONE}}) {
    describe(format, ccsid);
    EXPECT_EQ(convert(text, 4), text) << reason;
    EXPECT_EQ(reason_, reason);
    EXPECT_EQ(compCode_, reason == KXRC_NONE ? KXCC_OK : KXCC_WARNING);
    EXPECT_EQ(descriptor_.CodedCharSetId, ccsid);
  }
}

TEST_F(MessageConversion, CutsBetweenCharacters) {
  describe(KXFMT_STRING, latin1);
  EXPECT_EQ(convert("\xE9t\xE9", 4, true), "ét");
  EXPECT_EQ(reason_, KXRC_TRUNCATED_ACCEPTED);

  // A message that the buffer holds only in part, up to the first byte of its last character.
  constexpr std::int32_t shiftJis = 943;
  describe(KXFMT_STRING, shiftJis);
  EXPECT_EQ(convert("ab\x82\xA0", 3, true), "ab");
  EXPECT_EQ(reason_, KXRC_NONE);
}

}  // namespace
}  // namespace kx
