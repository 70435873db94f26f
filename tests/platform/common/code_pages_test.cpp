/*
 * Exercises text conversion between numbered character sets, and the choice of the set that the
 * process uses by default. The tests go through one helper that gives the conversion an output
 * buffer of exactly the stated size and hands back code, text and length together. Known byte
 * sequences are checked in both directions, then refusals, short buffers and random input. The
 * last test changes locale variables and depends on the order of its steps, since one settled
 * choice carries over to the next.
 */
#include "platform/common/code_pages.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "platform/common/thread_context.h"

namespace {

using kx::ByteOrder;

// The length is kept apart from the text because it also matters after a failure: with too little
// room it tells how much is needed.
struct Converted {
  kx::ResultCode code;
  std::string text;
  std::size_t length;
};

Converted convert(std::int32_t from, ByteOrder fromOrder, std::int32_t to, ByteOrder toOrder,
                  std::string_view text, std::size_t room = 100) {
  std::vector<char> out(room);  // on the heap and of the exact size, so that a write past it shows
  // Goes in as the room available and comes back as the length written or needed.
  std::size_t length = room;
  const kx::ResultCode code =
      kx::convertText(from, fromOrder, to, toOrder, text.data(), text.size(), out.data(), &length);
  // After a failure the buffer is not read, as the length may then exceed its size.
  return {code, code == kx::rcOk ? std::string(out.data(), length) : "", length};
}

TEST(CodePages, EachCharacterSetHasItsBytes) {
  // The bracket is there because the EBCDIC sets disagree on it: it is BA in 37, 4A in 500 and AD
  // in 1047, while the u-umlaut is DC in all three.
  const std::string text = "\u00FC[";
  // The two-byte rows state their length of 4, since a string literal would otherwise end at its
  // first zero byte. Little-endian gives FC 00 5B 00, big-endian 00 FC 00 5B.
  const struct {
    std::int32_t ccsid;
    ByteOrder order;
    std::string_view bytes;
  } cases[] = {
      {1208, ByteOrder::ofThisMachine, "\xC3\xBC["},      {819, ByteOrder::ofThisMachine, "\xFC["},
      {850, ByteOrder::ofThisMachine, "\x81["},           {437, ByteOrder::ofThisMachine, "\x81["},
      {1252, ByteOrder::ofThisMachine, "\xFC["},          {5348, ByteOrder::ofThisMachine, "\xFC["},
      {37, ByteOrder::ofThisMachine, "\xDC\xBA"},         {500, ByteOrder::ofThisMachine, "\xDC\x4A"},
      {1047, ByteOrder::ofThisMachine, "\xDC\xAD"},       {1140, ByteOrder::ofThisMachine, "\xDC\xBA"},
      {1275, ByteOrder::ofThisMachine, "\x9F["},          {1200, ByteOrder::littleEndian, {"\xFC\0[\0", 4}},
      {13488, ByteOrder::littleEndian, {"\xFC\0[\0", 4}}, {17584, kx::byteOrderOf(546), {"\xFC\0[\0", 4}},
      {1200, kx::byteOrderOf(273), {"\0\xFC\0[", 4}},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.ccsid);
    EXPECT_EQ(row.bytes, convert(1208, ByteOrder::ofThisMachine, row.ccsid, row.order, text).text);
    EXPECT_EQ(text, convert(row.ccsid, row.order, 1208, ByteOrder::ofThisMachine, row.bytes).text);
  }
}

TEST(CodePages, WhatCannotBeConvertedIsNeverReplaced) {
  const auto code = [](std::int32_t from, std::int32_t to, std::string_view text) {
    return convert(from, ByteOrder::littleEndian, to, ByteOrder::littleEndian, text).code;
  };
  EXPECT_EQ(kx::rcOk, code(1208, 5348, "\u20AC"));
  EXPECT_EQ(kx::rcNotConvertible, code(1208, 1252, "\u20AC")) << "only 5348 has the euro sign";
  EXPECT_EQ(kx::rcNotConvertible, code(1208, 819, "\u4E2D"));
  // C3 opens a two-byte UTF-8 sequence whose second byte is absent.
  EXPECT_EQ(kx::rcNotConvertible, code(1208, 819, "cut \xC3"));
  // Three bytes cannot be whole UTF-16 units.
  EXPECT_EQ(kx::rcNotConvertible, code(1200, 1208, {"a\0b", 3}));
  // In little-endian order this is D800, the first half of a surrogate pair without its second
  // half.
  EXPECT_EQ(kx::rcNotConvertible, code(1200, 1208, {"\x00\xD8", 2}));
  // Each number is tried as source and as target, because either side may be the one that is
  // refused.
  for (const std::int32_t unknown : {0, -37, 1027, 9061, 99999}) {
    EXPECT_EQ(kx::rcUnknownCcsid, code(unknown, 1208, "a")) << unknown;
    EXPECT_EQ(kx::rcUnknownCcsid, code(1208, unknown, "a")) << unknown;
  }
}

TEST(CodePages, TooLittleRoomGivesTheLengthNeeded) {
  const std::string text(3000, 'x');
  // 3000 characters of two bytes need 6000 bytes, so 5999 is short by one and must still report
  // the full need.
  for (const std::size_t room : {0, 1, 5999}) {
    const Converted result = convert(819, ByteOrder::littleEndian, 1200, ByteOrder::littleEndian, text, room);
    EXPECT_EQ(kx::rcOutputTooSmall, result.code);
    EXPECT_EQ(6000U, result.length);
  }
  EXPECT_EQ(kx::rcOk, convert(819, ByteOrder::littleEndian, 1200, ByteOrder::littleEndian, text, 6000).code);
  // An empty text with no room at all is a success, even though its data pointer is null.
  EXPECT_EQ(kx::rcOk, convert(819, ByteOrder::littleEndian, 1200, ByteOrder::littleEndian, {}, 0).code);
}

void convertGarbage() {
  constexpr std::int32_t ccsids[] = {1208, 1200, 850, 37, 932, 939, 943, 1386, 1392};
  // A fixed seed repeats the same sequence, so a failing round can be run again.
  std::mt19937 random(1);
  for (int round = 0; round < 3000; ++round) {
    const std::int32_t from = ccsids[random() % std::size(ccsids)];
    const std::int32_t to = ccsids[random() % std::size(ccsids)];
    std::string text(random() % 40, '\0');
    for (char& character : text) character = static_cast<char>(random());
    // Texts have 0 to 39 bytes and buffers 0 to 59, so that empty input and short output both come
    // up often.
    const Converted result =
        convert(from, ByteOrder::littleEndian, to, ByteOrder::bigEndian, text, random() % 60);
    ASSERT_TRUE(result.code == kx::rcOk || result.code == kx::rcNotConvertible ||
                result.code == kx::rcOutputTooSmall)
        << from << " to " << to << ": " << result.code;
  }
}

TEST(CodePages, GarbageEndsWithACode) {
  convertGarbage();  // with converters of its own for each call
  ASSERT_EQ(kx::rcOk, kx::xcsInitialize(kx::initialiseBlockOnly, 9, 0, nullptr, nullptr));
  convertGarbage();  // with those that the thread keeps
}

TEST(CodePages, TheProcessTakesTheConfiguredCharacterSetElseThatOfTheLocale) {
  // An empty LC_ALL counts as unset, which lets LC_CTYPE decide ahead of LANG.
  setenv("LC_ALL", "", 1);
  setenv("LC_CTYPE", "C", 1);
  setenv("LANG", "de_DE.ISO-8859-1", 1);
  kx::settleProcessCcsid(-1);
  EXPECT_EQ(850, kx::processCcsid()) << "a locale without code set";
  // With LC_CTYPE gone, LANG decides, and its ISO-8859-1 is 819.
  unsetenv("LC_CTYPE");
  kx::settleProcessCcsid(-1);
  EXPECT_EQ(819, kx::processCcsid());
  setenv("LC_ALL", "en_US.UTF-8@euro", 1);
  // LC_ALL now names UTF-8, yet 0 keeps the 819 settled before; the explicit 437 below does
  // replace it.
  kx::settleProcessCcsid(0);
  EXPECT_EQ(819, kx::processCcsid()) << "settled already";
  kx::settleProcessCcsid(437);
  EXPECT_EQ(437, kx::processCcsid());
}

}  // namespace
