/*
 * Checks the message texts, how inserts are filled into them, and the error log that is written
 * from them. One test goes through the whole table and enforces its form, others compare single
 * texts with the expected result, and random input looks for writes beyond the buffer. The log
 * tests each use a data directory of their own and read the file back, including the moment when a
 * full log is set aside.
 */
#include "platform/common/message_catalogue.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <map>
#include <random>
#include <regex>
#include <string>
#include <thread>
#include <vector>

#include "platform/common/message_texts.h"
#include "tests/temporary_directory.h"

namespace {

using kx::MessageInserts;

MessageInserts inserts(std::int32_t number1, std::int32_t number2, std::string_view text1 = {},
                       std::string_view text2 = {}, std::string_view text3 = {}) {
  MessageInserts result;
  result.number[0] = number1;
  result.number[1] = number2;
  result.text[0] = text1;
  result.text[1] = text2;
  result.text[2] = text3;
  return result;
}

std::string filled(const char* text, const MessageInserts& given) {
  char buffer[200];
  EXPECT_EQ(kx::rcOk, kx::xcsReplaceInserts(text, given, buffer, sizeof buffer));
  return buffer;
}

// A message that was cut also comes back as "no text", as any code other than success counts as
// failure here.
std::string message(std::uint32_t code, int option, const MessageInserts& given = {}) {
  char buffer[500];
  return kx::xcsGetMessage(code, option, given, buffer, sizeof buffer) == kx::rcOk ? buffer : "no text";
}

TEST(MessageCatalogue, EveryTextIsWellFormedAndFitsItsPlace) {
  // Largest lengths for the texts with these numbers. A longer wording fails the test and would
  // not fit where the text is placed.
  const std::map<std::uint32_t, std::size_t> limits = {{0x5618, 20}, {0x5619, 19}, {0x5620, 19}, {0x5624, 49},
                                                       {0x5649, 49}, {0x5650, 19}, {0x5749, 49}, {0x5750, 49},
                                                       {0x5751, 49}, {0x5752, 49}};
  const std::regex marker("\\{(N[12](:x|:words)?|T[123])\\}");
  const std::regex bracketWithMarker("\\[[^\\[\\]]*\\$[^\\[\\]]*\\]");
  std::uint32_t previous = 0;
  for (const kx::MessageText& entry : kx::messageTexts()) {
    const std::uint32_t number = entry.code & 0xFFFF;
    SCOPED_TRACE(testing::Message() << std::hex << number);
    // Strictly ascending numbers also rule out duplicates.
    EXPECT_LT(previous, number);
    previous = number;
    const std::string text(entry.text);
    EXPECT_TRUE(std::ranges::all_of(text, [](char c) { return c >= ' ' && c <= '~'; }));
    // Markers become a dollar sign first, then each bracket pair holding one is removed: "x[ to
    // {T1}]." turns into "x[ to $]." and then "x.". Any brace or bracket left over is a misspelt
    // marker, a nested pair or a bracket without a marker.
    const std::string plain =
        std::regex_replace(std::regex_replace(text, marker, "$$"), bracketWithMarker, "");
    EXPECT_EQ(std::string::npos, plain.find_first_of("{}[]")) << plain;
    if (limits.contains(number)) {
      EXPECT_LE(text.size(), limits.at(number));
    }
  }
}

TEST(MessageCatalogue, OnlyTheNumberIsLookedUp) {
  // Option 2 gives number and line end, 3 drops the number, and 7 drops both. The upper half of
  // the code differs between the calls and has no influence on the text found.
  EXPECT_EQ("ZVT8418: Commands completed successfully: 7.\r\n", message(0x8418, 2, inserts(7, 0)));
  EXPECT_EQ("Commands completed successfully: 7.\r\n", message(0x40008418, 3, inserts(7, 0)));
  EXPECT_EQ("Commands completed successfully: 7.", message(0x10008418, 7, inserts(7, 0)));
  for (const std::uint32_t none : {0x1, 0x9, 0x9700, 0x9901, 0xFFFF}) {
    char buffer[4] = "old";
    EXPECT_EQ(kx::rcNoSuchValue, kx::xcsGetMessage(none, 2, {}, buffer, sizeof buffer)) << std::hex << none;
    // The old content must not remain, or a caller that ignores the code would print it.
    EXPECT_STREQ("", buffer);
  }
}

TEST(MessageCatalogue, ATextThatDoesNotFitIsCut) {
  // Room for eight characters and a terminator: "ZVT8418:" is where the cut falls, and "12345678"
  // just fits.
  char buffer[9];
  EXPECT_EQ(kx::rcMessageCut, kx::xcsGetMessage(0x8418, 2, {}, buffer, sizeof buffer));
  EXPECT_STREQ("ZVT8418:", buffer);
  EXPECT_EQ(kx::rcOk, kx::xcsReplaceInserts("12345678", {}, buffer, sizeof buffer));
  EXPECT_STREQ("12345678", buffer);
}

TEST(MessageCatalogue, MarkersAndBracketsFollowTheInserts) {
  const struct {
    const char* text;
    MessageInserts given;
    const char* expected;
  } cases[] = {
      {"{N1} {N2:x} {T1}{T2}{T3}", inserts(-5, -1, "a", "b", "c"), "-5 0xFFFFFFFF abc"},
      {"{N1} {N2:x} {T1}", {}, "0 0x0 ????"},
      {"({T1})", inserts(0, 0, {" (connect) \0\0", 13}), "((connect))"},
      {"x[ to {T1}][, code {N1}].", {}, "x."},
      {"x[ to {T1}][, code {N1}].", inserts(0, 0, " ????"), "x."},
      {"x[ to {T1}][, code {N1}].", inserts(3, 0, "host"), "x to host, code 3."},
      {"[{T1} {N1}]", inserts(0, 0, "one is enough"), "one is enough 0"},
      {"{T4} {n1} [plain] [[{T1}]] [", {}, "{T4} {n1} [plain] [] ["},
      {"{T1} {T2}", inserts(0, 0, "[{T2}]", "{N1}"), "[{T2}] {N1}"},
      {"{T1}", inserts(0, 0, "line\r\nforged\x7F\xFFrecord\n"), "line  forged  record"},
  };
  for (const auto& row : cases) EXPECT_EQ(row.expected, filled(row.text, row.given)) << row.text;
}

TEST(MessageCatalogue, GarbageIsFilledIn) {
  // Whole markers and single braces are mixed, so that random texts reach the replacement and do
  // not merely fail to match.
  constexpr std::string_view pieces[] = {"{",    "}",    "[",  "]", "{N1}", "{N2:x}",
                                         "{T1}", "{T3}", "\n", "x", " "};
  std::mt19937 random(1);
  const auto garbage = [&] {
    std::string text;
    for (auto count = random() % 30; count > 0; --count) text += pieces[random() % std::size(pieces)];
    return text;
  };
  for (int round = 0; round < 3000; ++round) {
    const std::string text = garbage();
    const std::string insert = garbage();
    std::vector<char> buffer(1 + random() % 200);  // of the exact size, so that a write past it shows
    const kx::ResultCode code =
        kx::xcsReplaceInserts(text.c_str(), inserts(0, 1, insert), buffer.data(), buffer.size());
    ASSERT_TRUE(code == kx::rcOk || code == kx::rcMessageCut);
    // However short the buffer is, even one byte, the terminator has to be inside it.
    ASSERT_NE(buffer.end(), std::ranges::find(buffer, '\0'));
  }
}

class ErrorLog : public testing::Test {
 protected:
  // The directory member already exists when this body runs, so the log goes there from the first
  // message on.
  ErrorLog() { setenv("ZVT_DATA_DIRECTORY", directory_.path().c_str(), 1); }
  std::string log() const { return directory_.read("errors/error.log"); }

  TemporaryDirectory directory_;
};

TEST_F(ErrorLog, EachMessageIsOneLine) {
  // The line end inside the insert must not split the record. The letter after the number follows
  // the code: E for the one beginning with 2, W for the one beginning with 1.
  kx::writeErrorLog(kx::resultCode(0x20009519), inserts(1000, 0, "TO.QM1\n", "table"), {"zvtchtva", 42});
  kx::xcsDisplayMessageForSubpoolError(kx::xcsIC_NULL_SUBPOOL, kx::resultCode(0x10009796),
                                       inserts(9, 0, "ftp://host"), 0xF0000002);
  EXPECT_TRUE(std::regex_match(
      log(),
      std::regex("[-0-9]{10} [:0-9]{8}[.][0-9]+ [0-9]+[.][0-9]+ test_platform_common ZVT9519 E There is no "
                 "definition of channel TO[.]QM1 in table[.] \\(zvtchtva:42\\)\n"
                 ".* ZVT9796 W Fetching the channel table from ftp://host took 9 seconds[.]\n")))
      << log();
}

TEST_F(ErrorLog, ACodeWithoutTextKeepsItsInserts) {
  // No text has the number 9700, so a general message takes its place, with the code in decimal
  // and hexadecimal and the insert at its end.
  kx::writeErrorLog(kx::resultCode(0x20809700), inserts(12, 0, "Invalid Handle"), {});
  EXPECT_NE(std::string::npos,
            log().find("ZVT8101 E There is no further description of this result; its code is "
                       "545298176 (0x20809700): Invalid Handle."))
      << log();
}

TEST_F(ErrorLog, AFullLogIsPutAsideWithoutLosingARecord) {
  ASSERT_EQ(0, mkdir(directory_.file("errors").c_str(), 0700));
  // Starts 2000 bytes below 4 MiB, so the limit is crossed while the four threads are writing.
  // Each line end counts as a record.
  const std::string before(4 * 1024 * 1024 - 2000, '\n');
  directory_.write("errors/error.log", before);
  constexpr int threadCount = 4;
  constexpr int recordCount = 100;
  std::vector<std::thread> threads;
  for (int thread = 0; thread < threadCount; ++thread) {
    threads.emplace_back([] {
      for (int i = 0; i < recordCount; ++i) kx::writeErrorLog(kx::resultCode(0x20009211), {}, {});
    });
  }
  for (std::thread& thread : threads) thread.join();
  const std::string old = directory_.read("errors/error.old.log");
  EXPECT_GE(old.size(), 4U * 1024 * 1024);
  EXPECT_LT(log().size(), 1024U * 1024);
  // The 4192304 old line ends and 400 new ones must all be found in the two files together, so no
  // record is lost or doubled when the log is put aside.
  EXPECT_EQ(before.size() + threadCount * recordCount, std::ranges::count(old + log(), '\n'));
}

TEST_F(ErrorLog, ALinkInItsPlaceIsNotFollowed) {
  ASSERT_EQ(0, mkdir(directory_.file("errors").c_str(), 0700));
  directory_.write("precious", "");
  // Put in place before the first message, so the log's name already leads to another file.
  ASSERT_EQ(0, symlink(directory_.file("precious").c_str(), directory_.file("errors/error.log").c_str()));
  kx::writeErrorLog(kx::resultCode(0x20009211), {}, {});
  EXPECT_EQ("", directory_.read("precious"));
}

}  // namespace
