// The log, the small text functions and the configuration reader.
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <algorithm>
#include <cmath>

#include "lib/twb/src/foundation/config_reader.h"
#include "lib/twb/src/foundation/date_time.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/foundation/text.h"
#include "tests/twb/captured_log.h"
#include "tests/twb/harness/samples.h"

// Only the sanitizers have it.
extern "C" [[gnu::weak]] int __sanitizer_install_malloc_and_free_hooks(void (*)(const volatile void*,
                                                                                std::size_t),
                                                                       void (*)(const volatile void*));

namespace kx::twb {
namespace {

// Gives the template a buffer of the stated size and cuts the result to the length that the
// expansion reports, so any leftover question mark in a result is an error of length.
std::string expanded(std::string_view text, std::initializer_list<LogArgument> arguments,
                     std::size_t room = logTextSize) {
  std::string output(room, '?');
  output.resize(expandLogTemplate(output, text, arguments));
  return output;
}

TEST(Log, FillsPlaceholdersAndKeepsQuotedOnes) {
  // Numbers without an argument, negative ones included, become *UNKNOWN*. A doubled apostrophe
  // gives one, and a single pair protects what is between. Braces inside a placeholder are matched
  // before it ends, a placeholder that never ends swallows the rest, and a lone closing brace is
  // ordinary text.
  const std::pair<const char*, const char*> cases[] = {{"{1} has {0}", "text has 5"},
                                                       {"{2} {-1}", "*UNKNOWN* *UNKNOWN*"},
                                                       {"it''s '{0}' {0}", "it's {0} 5"},
                                                       {"{0,number,{#}}!", "5!"},
                                                       {"cut {0", "cut "},
                                                       {"{1}) }", "text) }"}};
  for (const auto& [text, expected] : cases) EXPECT_EQ(expanded(text, {5, "text"}), expected);

  EXPECT_EQ(expanded("{0}", {"{0} '%s'"}), "{0} '%s'") << "an argument is never a template";
  // Ten characters of room hold nine and the end. The first argument does not fit in what is left,
  // so it is dropped whole, and the text goes on behind it.
  EXPECT_EQ(expanded("a {0} b {1} and more", {"too long to fit", 7}, 10), "a  b 7 an");
  EXPECT_EQ(expanded("{0}", {std::string(600, 'x')}).size(), 511);
}

TEST(Log, WritesEachTypeItsOwnWay) {
  // A floating-point number always looks like one: 3.0 keeps its fraction, and very small or large
  // values get an exponent. Hex shows a negative number as its 32 bits, and a sequence number is
  // unsigned.
  const std::pair<LogArgument, const char*> cases[] = {{'c', "c"},
                                                       {INT64_MIN, "-9223372036854775808"},
                                                       {UINT64_MAX, "18446744073709551615"},
                                                       {Hex{-2}, "0xFFFFFFFE"},
                                                       {SequenceNumber{0xFFFFFFFF}, "4294967295"},
                                                       {static_cast<const char*>(nullptr), "(null)"},
                                                       {2.5, "2.5"},
                                                       {3.0, "3.0"},
                                                       {0.0, "0.0"},
                                                       {-1234.56789, "-1234.56789"},
                                                       {123456789.1, "123456789.1"},
                                                       {1e-6, "1e-06"},
                                                       {1.5e10, "1.5e+10"},
                                                       {-HUGE_VAL, "-Infinity"},
                                                       {std::nan(""), "NaN"}};
  for (const auto& [argument, expected] : cases) EXPECT_EQ(expanded("{0}", {argument}), expected);
}

TEST(Log, WithoutTraceACallReadsNoTextAndAllocatesNothing) {
  // Static so that the hook, a function without captures, can reach it, and one for each thread so
  // that allocations elsewhere do not count.
  static thread_local int allocations = 0;
  // Without a sanitizer the symbol is null and the count stays at zero. The unreadable page then
  // does the testing alone.
  if (__sanitizer_install_malloc_and_free_hooks != nullptr)
    __sanitizer_install_malloc_and_free_hooks([](const volatile void*, std::size_t) { ++allocations; },
                                              [](const volatile void*) {});
  // Any attempt to read a text from this page ends the program, so the call must decide that it
  // has nothing to log before it touches its arguments.
  void* page = mmap(nullptr, 4096, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  const auto* unreadable = static_cast<const char*>(page);

  const int before = allocations;
  vyr_log(nullptr, {11111, Level::error, unreadable}, unreadable, 1.5);
  EXPECT_EQ(allocations, before);
  munmap(page, 4096);
}

TEST(Log, AnOperationLogsEntryExitAndALackOfMemory) {
  CapturedLog log;
  int error = 0;
  // The exception leaves the scope of the trace and is then turned into a return value and an
  // error code, so the caller sees no exception. The exit line must be there even on this way out.
  const int result = runOperation("vyrSome", &error, []() -> int {
    const OperationTrace trace(1, "vyrSome");
    throw std::bad_alloc();
  });
  EXPECT_EQ(result, VYR_FAILURE);
  EXPECT_EQ(error, VYR_ERR_MEMORY);
  for (const char* line : {"Vyr.19001 vyrSome(): Entry", "Vyr.19002 vyrSome(): Exit:",
                           "Vyr.13008 The allocation of memory in the vyrSome("})
    EXPECT_EQ(log.count(line), 1) << log.text();
}

TEST(Log, TheFilterFollowsTheConfigurationsOfAnInstanceOrElseTheDefaultOnes) {
  Logger logger = nullptr;
  ASSERT_EQ(vyr_log_component_create("one", 200, "VYRT", logger), LogResult::ok);
  // The empty instance name stands for the default configuration, here at the highest level. Even
  // so nothing is enabled until the captured log switches the trace on.
  ASSERT_EQ(vyr_logger_create("", 1, 9, nullptr, nullptr, false, nullptr), 0);
  EXPECT_FALSE(VyrLogRecord(logger, Level::error, 1)) << "the trace is off";

  CapturedLog log;
  EXPECT_TRUE(vyr_log_is_enabled(logger, Level::trace, 1));
  // Level 4 lets warnings through and holds back information. Message 7 passes although it is at
  // trace level, and message 8 is held back although it is an error. The last call below does not
  // go through a record and so is not filtered.
  VyrLogConfig config{.instanceName = "one", .id = 5, .level = 4, .enabled = {7}, .suppressed = {8}};
  ASSERT_EQ(vyr_log_config_set(config, false), LogResult::ok);
  vyr_log_text(VyrLogRecord(logger, Level::warning, 1), "{0}", "low enough");
  vyr_log_text(VyrLogRecord(logger, Level::information, 1), "too high");
  vyr_log_text(VyrLogRecord(logger, Level::trace, 7), "enabled");
  vyr_log_text(VyrLogRecord(logger, Level::error, 8), "suppressed");
  vyr_log(logger, {8, Level::trace, "whatever the filter says"});
  EXPECT_EQ(log.text(), "Vyr. low enough\nVyr. enabled\nVyr.8 whatever the filter says\n");

  // The level of component 200 now overrides the general one: at 1 not even an error passes. The
  // entry for component 100 has no bearing on this logger.
  config.componentLevels = {{100, 9}, {200, 1}};
  ASSERT_EQ(vyr_log_config_set(config, true), LogResult::ok);
  EXPECT_FALSE(vyr_log_is_enabled(logger, Level::error, 1));
  // Once its own configuration is gone, the logger follows the default one, and when that goes
  // too, nothing is enabled.
  ASSERT_EQ(vyr_log_config_remove("one", 5), LogResult::ok);
  EXPECT_TRUE(vyr_log_is_enabled(logger, Level::trace, 1));
  ASSERT_EQ(vyr_log_config_remove("", 1), LogResult::ok);
  EXPECT_FALSE(vyr_log_is_enabled(logger, Level::error, 1));
  vyr_logger_release(logger);
}

TEST(Log, RefusesWhatDoesNotFitItsRecords) {
  const auto errorOf = [](std::uint32_t id, bool replace) {
    int error = 0;
    vyr_logger_create("full", id, 5, nullptr, nullptr, replace, &error);
    return error;
  };
  // Replacing needs something to replace, so it fails before the first configuration exists.
  EXPECT_EQ(errorOf(0, true), VYR_ERR_LOG_NOT_CONFIGURED);
  // There are 64 places, numbers 0 to 63. An existing number is reported as a duplicate even when
  // all places are taken, and a new one as too many.
  for (std::uint32_t id = 0; id < 64; ++id) ASSERT_EQ(errorOf(id, false), 0);
  EXPECT_EQ(errorOf(0, false), VYR_ERR_LOG_ALREADY_CONFIGURED);
  EXPECT_EQ(errorOf(64, false), VYR_ERR_LOG_TOO_MANY_FILTERS);
  // The places are shared by the whole program, so they have to be given back for the other tests.
  for (std::uint32_t id = 0; id < 64; ++id) vyr_log_config_remove("full", id);

  Logger first = nullptr, second = nullptr;
  vyr_log_component_create("twice", 100, "", first);
  // The second creation returns the same component and counts as another use. Two releases are
  // therefore fine, and the third is refused.
  vyr_log_component_create("twice", 100, "", second);
  EXPECT_EQ(first, second);
  for (const LogResult expected : {LogResult::ok, LogResult::ok, LogResult::componentReleased})
    EXPECT_EQ(vyr_log_component_release(first), expected);
}

TEST(Log, AFileLineHasTimeTagComponentAndNumber) {
  const char* const more[] = {"more"};
  char text[200]{};
  // The text is read while the file is still open, so each line must have been flushed by the time
  // its call returns.
  const File file(fmemopen(text, sizeof text, "w"));
  const vyrLogEvent events[] = {{11102, "VYRT", "started", 0, nullptr}, {51000, "VYRR", "head", 1, more}};
  for (const vyrLogEvent& event : events) print_log_to_file(&event, file.get());

  const std::string_view lines = text;
  // The time is only skipped by its length. The minus one takes off the terminating zero that
  // sizeof includes.
  constexpr std::size_t timeLength = sizeof "Mon Feb  3 04:05:06.789" - 1;
  // The tag depends on the message number: 11102 gets VYR and 51000 gets ZOK. Additional texts
  // follow the main one after a colon.
  EXPECT_TRUE(lines.substr(timeLength).starts_with("| VYR.VYRT 11102 started\n")) << lines;
  EXPECT_TRUE(lines.ends_with("| ZOK.VYRR 51000 head: more\n")) << lines;
}

TEST(ErrorText, IsCutToTheBufferAndTellsUnknownCodes) {
  char text[100] = "untouched";
  // A buffer of size zero is an error and must not even get a terminator.
  EXPECT_EQ(vyr_error_text(VYR_ERR_FATAL, text, 0), -1);
  EXPECT_STREQ(text, "untouched");
  EXPECT_EQ(vyr_error_text(VYR_ERR_API_VERSION, text, sizeof text), 0);
  EXPECT_STREQ(text, " error_code=158 : Bad value of API version");
  EXPECT_EQ(vyr_error_text(134, text, sizeof text), -1);
  // An unknown code returns -1 too, but here the text is written, so the result alone does not
  // tell whether the buffer was filled.
  EXPECT_STREQ(text, " error_code=134 : Unrecognized error_code");
  // Ten bytes take nine characters and the terminator, and being cut is not an error.
  EXPECT_EQ(vyr_error_text(VYR_ERR_FATAL, text, 10), 0);
  EXPECT_STREQ(text, " error_co");
}

TEST(Text, ChecksumAndHashHaveTheirPublishedValues) {
  const std::uint16_t sum = inet_checksum("\x00\x01\xF2\x03\xF4\xF5\xF6\xF7", 8);  // the example of RFC 1071
  // The sum is printed byte by byte as it lies in memory, which is the order in which it is sent
  // on any machine.
  EXPECT_EQ(to_hex_string(&sum, 2), "220d");
  EXPECT_EQ(fnv1a_hash("foobar", 6), 0xBF9CF968);

  harness::Garbage garbage(1);
  for (std::size_t length = 0; length < 40; ++length) {
    std::string bytes = garbage.bytes(length);
    const std::uint16_t own = inet_checksum(bytes.data(), length);
    // Data followed by its own checksum must sum to zero. An odd length gets a zero byte first, so
    // that the checksum starts on a 16-bit boundary.
    bytes.append(length % 2, '\0').append(reinterpret_cast<const char*>(&own), 2);
    EXPECT_EQ(inet_checksum(bytes.data(), bytes.size()), 0) << length;
  }
}

TEST(Text, HexadecimalForms) {
  EXPECT_EQ(u64_to_hex(255), "00000000000000ff");
  EXPECT_EQ(hex_to_u64("f0000000000000FF"), 0xF0000000000000FF);
  // Exactly sixteen hexadecimal digits are needed: one too few, a wrong letter or a sign all give
  // 0, which a caller cannot tell from a real zero.
  for (const char* bad : {"00000000000000f", "0000000000000ffg", "-00000000000000f"})
    EXPECT_EQ(hex_to_u64(bad), 0);
  EXPECT_EQ(dump_buffer("t", "\x01\xAB", 2, 200),
            "\n_______ t: Start Buffer Dump ______\n01 ab \n_______ t: End   Buffer Dump ______\n");
  EXPECT_EQ(dump_buffer("t", std::string(999, 'x').data(), 999, 50).size(), 50);
}

TEST(Text, XmlEscapeNeverReadsPastItsText) {
  // The bytes C3 A9 combine to E9. An overlong form, a stray continuation byte, a character cut
  // short at the end and one beyond 10FFFF each become a single FFFD. The z behind the last one
  // survives, so recovery does not swallow valid text.
  const std::pair<const char*, const char*> decoded[] = {{"a<b>&\"'\t", "a&lt;b&gt;&amp;&quot;&apos;&#x9;"},
                                                         {"\xC3\xA9", "&#xE9;"},
                                                         {"\xF0\x9F\x98\x80", "&#x1F600;"},
                                                         {"\xC0\x80", "&#xFFFD;"},
                                                         {"\x80", "&#xFFFD;"},
                                                         {"a\xE2", "a&#xFFFD;"},
                                                         {"\xF4\x90z", "&#xFFFD;z"}};
  for (const auto& [text, expected] : decoded) EXPECT_EQ(xml_escape(text, true), expected);
  // Without decoding, every byte above ASCII is escaped by itself.
  EXPECT_EQ(xml_escape("\xC3\xA9", false), "&#xC3;&#xA9;");
}

TEST(DateTime, IsWrittenAsFarAsThePrecisionGoes) {
  VyrDateTime time{.zoneMinutes = 60, .hasZone = true};
  // The value is in nanoseconds since 1970 in UTC, here 03:05:06. The zone's 60 minutes are added
  // only on writing, which gives 04:05:06.
  datetime_set_time(time, 1580699106'789000000);
  EXPECT_EQ(datetime_format(time, 7, ZoneStyle::withColon, false), "2020-02-03 04:05:06.789+01:00");
  // The precision selects which fields are written, down to nanoseconds with 207. The last
  // argument puts a T before the time, which stands there even when the date is left out.
  EXPECT_EQ(datetime_format(time, 207, ZoneStyle::digits, true), "2020-02-03T04:05:06.789000000+0100");
  EXPECT_EQ(datetime_format(time, 3, ZoneStyle::none, false), "2020-02-03");
  EXPECT_EQ(datetime_format(time, 9, ZoneStyle::none, true), "T04:05");

  time = {};
  // One microsecond before 1970 must borrow from the seconds and the date, not give a negative
  // fraction.
  datetime_set_time(time, -1000);
  EXPECT_EQ(datetime_format(time, 100, ZoneStyle::withColonIfKnown, false), "1969-12-31 23:59:59.999999");
  // With no zone known, this style writes Z, while the one above that asks for a known zone writes
  // nothing.
  EXPECT_EQ(datetime_format(time, 1, ZoneStyle::withColon, false), "1969Z");
}

TEST(ConfigReader, NumbersAreDecimalOrElseHexadecimal) {
  // Decimal is tried first, so 10abc is 10 and the rest is ignored. Only a text without a decimal
  // start is read as hexadecimal, and abc gives 2748. A leading zero does not mean octal, and
  // values out of range stop at the nearest limit instead of wrapping round.
  const std::pair<const char*, std::int32_t> cases[] = {{"0x10", 16},
                                                        {"ff", 255},
                                                        {"10abc", 10},
                                                        {"abc", 2748},
                                                        {"zzz", 0},
                                                        {"-5", -5},
                                                        {"010", 10},
                                                        {"4294967296", INT32_MAX},
                                                        {"-99999999999999999999", INT32_MIN}};
  for (const auto& [text, expected] : cases) EXPECT_EQ(cfg_int_value(text), expected) << text;
  EXPECT_EQ(cfg_mask_value("0x8000000000000001"), 0x8000000000000001);
  EXPECT_EQ(cfg_log_level("basic"), 6);
}

TEST(ConfigReader, SplitsALineAtItsFirstEqualsSign) {
  using enum ConfigLine::Kind;
  // Keys are put in capitals, while values keep their case and inner blanks. Only a # in the very
  // first column starts a comment. A line with just a blank is not empty but lacks its equals
  // sign, and an equals sign behind a carriage return does not count.
  const std::pair<const char*, ConfigLine> cases[] = {
      {" LogFile\t= a=B c \r\n", {setting, "LOGFILE", "a=B c"}},
      {"#a=b", {comment, "", ""}},
      {" #a=b", {setting, "#A", "b"}},
      {"\r\n", {empty, "", ""}},
      {" \n", {noEquals, " \n", ""}},
      {"word\ra=b", {noEquals, "word\ra=b", ""}},
      {"=", {setting, "", ""}}};
  for (const auto& [text, expected] : cases) {
    const ConfigLine line = splitConfigLine(text);
    EXPECT_EQ(std::tie(line.kind, line.key, line.value),
              std::tie(expected.kind, expected.key, expected.value))
        << text;
  }
}

// Takes a copy because fmemopen wants memory that is not constant.
std::vector<ConfigLine> linesOf(std::string content) {
  std::vector<ConfigLine> lines;
  const File file(fmemopen(content.data(), content.size(), "r"));
  forEachConfigLine(*file, [&](std::string_view line) { lines.push_back(splitConfigLine(line)); });
  return lines;
}

TEST(ConfigReader, TakesLongLinesWholeAndSurvivesGarbage) {
  const std::string path(100000, 'p');
  // The comment is longer than 255 characters before LogFile begins. A reader that took lines in
  // pieces of that size could mistake the tail for a setting. The second line also shows that a
  // missing newline at the end loses nothing.
  const auto lines = linesOf("#" + std::string(254, ' ') + "LogFile=tail\nLogFile=" + path);
  ASSERT_EQ(lines.size(), 2);
  EXPECT_EQ(lines[0].kind, ConfigLine::Kind::comment);
  EXPECT_EQ(lines[1].value, path);

  // The newline added at the end makes the number of lines equal to the number of newlines,
  // whatever the random bytes contain.
  const std::string garbage = harness::Garbage(7).bytes(100000) + "\n";
  const auto pieces = linesOf(garbage);
  EXPECT_EQ(std::ssize(pieces), std::ranges::count(garbage, '\n'));
  for (const ConfigLine& piece : pieces) EXPECT_EQ(piece.value.find('\0'), std::string::npos);
}

TEST(ConfigReader, AncillaryParametersMayLackTheirArrayOrAnEntry) {
  std::string seen;
  const auto note = [&](std::string_view entry) { seen.append(entry) += ';'; };
  const char* const entries[] = {"a=1", nullptr, "b=2"};
  // Neither a missing array nor a negative count leads to a call. A null entry inside the array is
  // passed on as an empty text, which is the lone semicolon in the result.
  forEachAncillaryParameter(nullptr, 3, note);
  forEachAncillaryParameter(entries, -1, note);
  forEachAncillaryParameter(entries, 3, note);
  EXPECT_EQ(seen, "a=1;;b=2;");
}

}  // namespace
}  // namespace kx::twb
