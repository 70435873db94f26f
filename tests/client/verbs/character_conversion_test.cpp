/*
 * Converts short UTF-8 texts to UTF-16 through the conversion verb and checks both the bytes and
 * the refusals. A helper makes the call and leaves the result in the fixture, where the tests cut
 * the target to the returned length before comparing.
 */
#include "tests/client/verbs/application.h"

namespace {

class CharacterConversion : public VerbTest {
 protected:
  Answer convert(std::int32_t options, std::string_view source, std::int32_t targetLength) {
    // Question marks show which bytes the verb has left alone.
    target_.assign(40, '?');
    Answer answer;
    KXXCNVC(application_.hconn, options, KXCCSID_UTF8, static_cast<std::int32_t>(source.size()),
            source.data(), 1200, targetLength, target_.data(), &length_, &answer.compCode, &answer.reason);
    return answer;
  }
  std::string target_;
  std::int32_t length_ = -1;
};

TEST_F(CharacterConversion, TurnsTextsIntoTheWantedCharactersAndByteOrder) {
  using std::literals::operator""sv;
  ASSERT_EQ(convert(KXCNVC_TARGET_BIG_ENDIAN, "aé", 40), done);
  // The three bytes of the source become two units of two bytes each, so the length must be 4. The
  // sv suffix is needed because the expected text contains zero bytes.
  EXPECT_EQ(std::string_view(target_).substr(0, length_), "\0a\0\xE9"sv);
  ASSERT_EQ(convert(KXCNVC_TARGET_LITTLE_ENDIAN | KXCNVC_SOURCE_LITTLE_ENDIAN, "aé", 40), done);
  EXPECT_EQ(std::string_view(target_).substr(0, length_), "a\0\xE9\0"sv);
}

TEST_F(CharacterConversion, RefusesWhatItCannotDo) {
  // Three characters need six bytes in UTF-16, and there is room for two.
  EXPECT_EQ(convert(0, "abc", 2), failed(KXRC_CONVERTED_STRING_TOO_BIG));
  EXPECT_EQ(convert(0x8, "abc", 40), failed(KXRC_OPTIONS_INVALID));
  EXPECT_EQ(convert(0x1000, "abc", 40), failed(KXRC_OPTIONS_INVALID));
  EXPECT_EQ(convert(0x337, "abc", -1), failed(KXRC_BUFFER_LENGTH_INVALID));
  Answer answer;
  KXXCNVC(application_.hconn, 0, KXCCSID_UTF8, 3, nullptr, 1200, 40, target_.data(), &length_,
          &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_BUFFER_MISSING));
  KXXCNVC(application_.hconn, 0, KXCCSID_UTF8, 3, "abc", 1200, 40, target_.data(), nullptr, &answer.compCode,
          &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_DATA_LENGTH_INVALID));
  application_.hconn += 2;
  EXPECT_EQ(convert(0, "abc", 40), failed(KXRC_CONNECTION_HANDLE_INVALID));
  // Put back so that the fixture's connection can still be ended.
  application_.hconn -= 2;
}

}  // namespace
