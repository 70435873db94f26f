// What selections mean, in every encoding.
#include <algorithm>
#include <cmath>
#include <limits>

#include "base/src/selection/selection_record.h"
#include "tests/selection/texts.h"
#include "tests/temporary_directory.h"

namespace kx {
namespace {

// Pins down the selection language by pairing texts with the outcome each must have on a fixed
// message. Most tables go through expectInEveryEncoding, which converts the text to each common
// character set, compiles it and lets outcomeOf reduce handle, code and evaluation to one Outcome.
// Cases that depend on one character set, on two property blocks or on the compiled handle itself
// call Selector or the evaluator directly.
enum Outcome { match, noMatch, syntaxError, neverTrue, otherRefusal };

struct Case {
  std::string text;
  Outcome outcome;
};

// A handle means the text compiled, so the code is looked at only without one. Refusals other than
// a syntax error or a selection that is never true share otherRefusal, which no table expects, so
// they show up as failures.
Outcome outcomeOf(const Selector& selector, const Message& message) {
  if (selector.handle() != nullptr) return selector.matches(message) ? match : noMatch;
  if (selector.code() == rcSelectionSyntaxError) return syntaxError;
  return selector.code() == rcSelectionAlwaysFalse ? neverTrue : otherRefusal;
}

// Only the selection text is converted. The message stays as it was built, so names and strings
// beyond ASCII, such as größe, must be matched across character sets.
void expectInEveryEncoding(const Message& message, std::initializer_list<Case> cases) {
  for (const std::int32_t ccsid : commonCcsids) {
    for (const auto& [text, outcome] : cases) {
      EXPECT_EQ(outcomeOf(Selector(inCcsid(text, ccsid), ccsid), message), outcome)
          << text << " in " << ccsid;
    }
  }
}

// A leading 0 makes an integer octal and 0x makes it hexadecimal: 017 is 15 and 0x1F is 31, while
// 08 is refused for its digit. A decimal point lifts the octal rule, so 08.5 is 8.5, which equals
// half * 17. An integer too big for 64 bits is held at the largest one, 9223372036854775807. Names
// keep their case: A is not a, though keywords may be written in either.
TEST(Selection, ReadsWordsAndLiterals) {
  const Message message{{"a", 1},          {"größe", 15}, {"$x._y", 31},
                        {"ANDY", 2},       {"half", 0.5}, {"s", "it's"},
                        {"café", "crème"}, {"empty", ""}, {"raw", {KXTYPE_BYTE_STRING, "\x0A\xFF"}}};
  expectInEveryEncoding(
      message,
      {
          {"a=1\tAnD\nANDY<>1 and a<=1 AND a>=1", match},
          {"A = 1", noMatch},
          {"größe = 017 AND größe = 15L AND $x._y = 0x1F AND $x._y = 0X1fl", match},
          {"half = .5 AND half = 5e-1 AND half = 0.05E+1d AND a = 1. AND a = 1F AND half * 17 = 08.5", match},
          {"a = - - 1 AND -a = - + 1 AND - -a = 1 AND -(-1) = a", match},
          {"-9223372036854775808 < -9223372036854775807 AND 99999999999999999999 = 9223372036854775807",
           match},
          {"s = 'it''s' AND café = 'crème' AND 'crème' = café", match},
          {"café = 'creme'", noMatch},
          {"raw = \"0x0AFF\" AND \"0X0aff\" = raw AND raw <> \"0x0A\"", match},
          {"a not  between 2 and 3 AND a NOT BETWEEN(2) AND 3", match},
          {"a = 08", syntaxError},
          {"a = 1e", syntaxError},
          {"a = 1e+", syntaxError},
          {"a = .", syntaxError},
          {"a = 1.5L", syntaxError},
          {"a = 0x", syntaxError},
          {"a != 1", syntaxError},
          {"a < = 1", syntaxError},
          {"s = 'open", syntaxError},
          {"raw = \"0x0\"", syntaxError},
          {"raw = \"0x0AF\"", syntaxError},
          {"raw = \"0xZZ\"", syntaxError},
          {"raw = \"0x0A", syntaxError},
          {"a NOT BETWEENS 1 AND 2", syntaxError},
      });
}

// With a = 4 and b = 1 the values betray the grouping. The first text matches only if AND binds
// tighter than OR, and a - b - b is 2 from the left but 4 from the right. A constant divisor is
// worked out while parsing, so a / (1 - 1.0) is refused like a / 0. Constant conditions are
// settled there too: 1 = 2 is refused as never true, while 1 = 1 compiles.
TEST(Selection, KeepsToItsGrammar) {
  const Message message{{"a", 4}, {"b", 1}, {"name", "x"}};
  expectInEveryEncoding(
      message, {
                   {"a = 4 OR b = 2 AND b = 3", match},
                   {"a - b - b = 2 AND a / 2 / 2 = 1 AND a + b * 2 = 6", match},
                   {"(b + 1) * 2 > 3 AND a = 2 * (b + 1) AND a >= (b + 1) * 2 AND a = (b + 3)", match},
                   {"NOT (NOT a = 4)", match},
                   {"name IN ('w', 'x', 'y') AND name NOT IN ('y')", match},
                   {"NOT NOT a = 4", syntaxError},
                   {"a = (b + 1) * 2", syntaxError},
                   {"a = b = 1", syntaxError},
                   {"a =", syntaxError},
                   {"a = 1)", syntaxError},
                   {"name IN ()", syntaxError},
                   {"name IN (1, 2)", syntaxError},
                   {"(name) IN ('x')", syntaxError},
                   {"5 IS NULL", syntaxError},
                   {"name < 'y'", syntaxError},
                   {"name LIKE 'x' ESCAPE '!!'", syntaxError},
                   {"a / 0 = 1", syntaxError},
                   {"a / (1 - 1.0) = 1", syntaxError},
                   {"2 / 0 = 1", syntaxError},
                   {"1 = 1", match},
                   {"1 = 2", neverTrue},
                   {"1 = TRUE", neverTrue},
                   {"1 - 1", neverTrue},
               });
}

// A missing property makes its comparison unknown, and NOT leaves it unknown, so neither missing =
// 1 nor its negation matches. OR and AND can still decide from the other side. Dividing by a zero
// property is harsher: it spoils the whole selection, even after five = 5 has held. BETWEEN
// escapes that when the lower bound already decides, as 0 < 1 does. Integers wrap around: least -
// 1 is the largest integer. The boolean stored as 7 still equals TRUE.
TEST(Selection, HasThreeTruthValuesAndComparesOnlyLikeWithLike) {
  const Message message{{"zero", 0},
                        {"one", 1.0},
                        {"five", 5},
                        {"yes", Value::of(KXTYPE_BOOLEAN, 7)},
                        {"no", false},
                        {"text", "1"},
                        {"word", "z"},
                        {"empty", ""},
                        {"none", {KXTYPE_NULL, ""}},
                        {"nan", std::nan("")},
                        {"least", std::numeric_limits<std::int64_t>::min()},
                        {"minus", -1},
                        {"nothing", {KXTYPE_BYTE_STRING, ""}}};
  expectInEveryEncoding(
      message, {
                   {"missing = 1", noMatch},
                   {"NOT (missing = 1)", noMatch},
                   {"missing IS NULL AND none IS NULL AND zero IS NOT NULL AND no IS NOT NULL", match},
                   {"five > 1 OR missing = 2", match},
                   {"NOT (five < 1 AND missing = 2)", match},
                   {"yes", match},
                   {"yes = TRUE AND no <> yes AND NOT no", match},
                   {"zero", noMatch},
                   {"one", noMatch},
                   {"missing + 1", noMatch},
                   {"five OR yes", noMatch},
                   {"(five = 5 OR zero = 2) = FALSE", noMatch},
                   {"(five = 5 OR zero = 2) = TRUE", match},
                   {"one = 1 AND five / 2 = 2 AND five / 2.0 = 2.5 AND -five / 2 = -2", match},
                   {"text = 1 OR NOT text = 1", noMatch},
                   {"text < word OR text >= word", noMatch},
                   {"NOT five IN ('x', 'y')", noMatch},
                   {"NOT five LIKE '%'", noMatch},
                   {"empty = '' AND empty LIKE '%' AND empty IS NOT NULL AND nothing IS NOT NULL", match},
                   {"nan >= 1 AND nan <= 1 AND nan <> nan", match},
                   {"least - 1 > 0 AND -least = least AND least / minus = least AND least * 2 = 0", match},
                   {"five = 5 OR five / zero = 1", noMatch},
                   {"zero NOT BETWEEN 1 AND five / zero", match},
                   {"five NOT BETWEEN missing AND 1", noMatch},
               });
  // The parser lets it pass, and still no string is less than another.
  EXPECT_EQ(outcomeOf(Selector("word > 'a' OR word <= 'a'", 1208, true), message), noMatch);
}

// A pattern must cover the whole value, with case respected: '%a' fails on abab because it ends in
// b. In '%__b' ESCAPE '_' the first underscore makes the second a literal one, so the pattern fits
// a%_b.
TEST(Selection, MatchesPatterns) {
  const Message message{{"abab", "abab"}, {"marks", "a%_b"}, {"accent", "aaé"}, {"one", "é"}};
  expectInEveryEncoding(
      message,
      {
          {"abab LIKE 'a%b' AND abab LIKE '%%ba%%' AND abab LIKE '_b_b' AND abab LIKE 'abab%'", match},
          {"abab LIKE '' OR abab LIKE 'A%' OR abab LIKE '%a' OR abab LIKE 'aba%ab' OR abab LIKE '_____'",
           noMatch},
          {"marks LIKE 'a!%!_b' ESCAPE '!' AND marks LIKE '%!%__' ESCAPE '!' AND marks LIKE '%__b' ESCAPE "
           "'_'",
           match},
          {"abab LIKE 'a!_ab' ESCAPE '!' OR abab LIKE 'abab!' ESCAPE '!' OR abab LIKE '%b!' ESCAPE '!'",
           noMatch},
          {"abab LIKE 'a%' ESCAPE '%'", match},
          {"accent LIKE '%a_' AND accent LIKE '%é' AND one LIKE '_' AND one LIKE '%!é' ESCAPE '!'", match},
          {"one LIKE '%__' OR one LIKE '%__%'", noMatch},
      });
  // The euro sign is three bytes in UTF-8 but one character, so a pattern asking for at least two
  // characters must fail.
  EXPECT_FALSE(Selector("sign LIKE '%__'").matches({{"sign", "€"}}));
  EXPECT_TRUE(Selector("face LIKE '_'").matches({{"face", "😀"}}));
  // In 1200 this face is a pair of 16-bit units, and an underscore stands for one unit, so it
  // takes two here and one in UTF-8.
  EXPECT_TRUE(Selector(inCcsid("face LIKE '__'", 1200), 1200).matches({{"face", "😀"}}));
  EXPECT_EQ(Selector("one LIKE 'x' ESCAPE 'é'").code(), rcSelectionSyntaxError);
}

// The byte C3 opens a two-byte character that never ends. The evaluation reports it as a plain
// mismatch, so the failure file of this process is the only place where the cause can be seen.
TEST(Selection, RecordsACharacterThatIsCutShort) {
  const TemporaryDirectory& directory = dataDirectory();
  EXPECT_FALSE(Selector("s LIKE 'x_'").matches({{"s", "x\xC3"}}));
  EXPECT_NE(directory.read("errors/failures." + std::to_string(getpid()) + ".txt")
                .find("Invalid UTF-8 detected in property data"),
            std::string::npos);
}

// Strings are converted to the character set of the selection before they are compared. The
// property stored in 819 therefore equals crème in each set tried, and the one with λ, which 819
// cannot express, counts as missing for a selection in 819.
TEST(Selection, FetchesStringsInItsOwnCharacterSet) {
  Value latin(inCcsid("crème", 819));
  latin.ccsid = 819;
  const Message message{{"latin", latin}, {"greek", "λ"}};
  expectInEveryEncoding(message, {{"latin = 'crème'", match}});
  EXPECT_TRUE(Selector("greek IS NULL", 819).matches(message));
  EXPECT_TRUE(Selector("greek IS NOT NULL", 1208).matches(message));
}

TEST(Selection, LooksInTheApplicationBlockFirstAndNeedsNeither) {
  const Message application{{"a", 1}}, data{{"a", 2}, {"b", 3}};
  // Property a is 1 in the application block and 2 in the data block, so a = 1 holds only if the
  // application block wins. Property b is found only in the second block.
  const Selector both("a = 1 AND b = 3"), neither("a IS NULL AND JMSMessageID IS NULL");
  EXPECT_EQ(ksiEvaluateSelector(nullptr, application.block.data(), application.length(), data.block.data(),
                                data.length(), both.handle()),
            1);
  // Without a descriptor the identifiers are null just like properties that are absent, so the
  // result is 1, a match.
  EXPECT_EQ(ksiEvaluateSelector(nullptr, nullptr, 0, nullptr, 0, neither.handle()), 1);
}

// An identifier is compared as ID: followed by two hexadecimal digits for each of its 24 bytes, in
// either case. The short 'ID:12' therefore differs from a group identifier that starts with 12 and
// goes on with zeros. The byte string token, 24 times K or 0x4B, compares with such a text as
// well.
TEST(Selection, KnowsTheIdentifiersOfTheDescriptor) {
  Message message{{"token", {KXTYPE_BYTE_STRING, std::string(24, 'K')}}};
  std::ranges::fill(message.descriptor.MsgId, 0x4A);
  std::ranges::fill(message.descriptor.CorrelId, 0xC0);
  message.descriptor.GroupId[0] = 0x12;
  const std::string id = "'ID:" + repeated("4A", 24) + "'";
  expectInEveryEncoding(
      message,
      {
          {"JMSMessageID = " + id, match},
          {"JMSCorrelationID = " + id, noMatch},
          {"'ID:" + repeated("c0", 24) + "' = JMSCorrelationID AND JMSXGroupID LIKE 'ID:1200%'", match},
          {"token = 'ID:" + repeated("4b", 24) + "'", match},
          {"JMSMessageID <> " + id + " OR JMSMessageID LIKE 'ID:4a%'", match},
          {"JMSMessageID LIKE 'ID:4a%' AND JMSMessageID = " + id, match},
          {"JMSXGroupID = 'ID:12'", noMatch},
          {"JMSMessageID = " + id + " OR JMSXGroupID = 'ID:xy'", noMatch},
          {"(JMSMessageID = " + id + " OR FALSE) OR JMSXGroupID = 'ID:xy'", match},
      });
}

// One comparison for equality between an identifier and an ID: literal becomes a match option: 1
// for correlation, 2 for message and 4 for group identifier. Either order and outer parentheses
// will do. Other operators, another spelling of the name, an odd number of digits, more than 24
// bytes or a further condition leave option 0.
TEST(Selection, BecomesAMatchOptionWhenItOnlyAsksForAnIdentifier) {
  const struct {
    std::string text;
    std::int32_t option;
  } cases[] = {
      {"JMSCorrelationID = 'ID:12aB'", 1},
      {"'ID:12aB' = JMSMessageID", 2},
      {"(JMSXGroupID = 'ID:12ab')", 4},
      {"jmsmessageid = 'ID:12ab'", 0},
      {"JMSMessageID <> 'ID:12ab'", 0},
      {"JMSMessageID = '12ab'", 0},
      {"JMSMessageID = 12", 0},
      {"-JMSMessageID = 'ID:12ab'", 0},
      {"JMSMessageID = 'ID:12a'", 0},
      {"JMSMessageID = 'ID:" + repeated("12", 25) + "'", 0},
      {"JMSMessageID = 'ID:12ab' AND a = 1", 0},
  };
  for (const std::int32_t ccsid : commonCcsids) {
    for (const auto& [text, option] : cases) {
      SCOPED_TRACE(text + " in " + std::to_string(ccsid));
      const Selector selector(inCcsid(text, ccsid), ccsid);
      // Both codes come with a handle, so callers must not take a code other than rcOk for a
      // refusal.
      ASSERT_EQ(selector.code(), option != 0 ? KSI_RC_MATCH_OPTION : rcOk);
      EXPECT_EQ(selector.handle()->matchOption, option);
      // The digits 12aB and 12ab both give the bytes 0x12 and 0xAB. Without an option the value
      // stays at its default.
      EXPECT_EQ(selector.handle()->matchValue,
                (option != 0 ? MessageIdentifier{0x12, 0xAB} : MessageIdentifier{}));
    }
  }
}

}  // namespace
}  // namespace kx
