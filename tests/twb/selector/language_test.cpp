// Selector texts: what they select, and why they are refused.
#include <gtest/gtest.h>

#include <cstring>

#include "lib/twb/src/cluster/selector/selector.h"
#include "tests/twb/harness/samples.h"
#include "tests/twb/selector/properties.h"

namespace kx::twb::rx {
namespace {

using namespace selecting;

// The property's own number is the filter's answer, so a predicate picks its outcome by the
// property it names: 1 is yes, 0 is no, and -1 or 2 count as unknown. The user pointer leads to
// the counter of calls.
int answerAsTheProperty(const vyrMessageProperty* property, void* calls) {
  ++*static_cast<int*>(calls);
  return property->value.int32;
}

class Selector : public testing::Test {
 protected:
  // The text and the filters are gone when the selector is used.
  std::shared_ptr<SelectorInfoRec> compile(const std::string& text) {
    // Two filters have the id 7, and the first must win: the last has no function and would be
    // refused as id 8 is. Id 9 has to stay free for the refusal test.
    std::vector<vyrAppFilter> filters{
        {&calls, answerAsTheProperty, 7}, {nullptr, nullptr, 8}, {nullptr, nullptr, 7}};
    const std::string copy = text + std::string(20, '\0');
    const vyrMsgSelector given{{}, copy.c_str(), filters.data(), nullptr, nullptr, 3};
    return MsgSelCreate(&given, reason);
  }

  char reason[512] = "";
  int calls = 0;
};

// A predicate is yes, no or unknown, but MsgSelEvaluate tells only whether it selects. So each one
// runs plain and negated: yes selects only plain, no only negated, and unknown neither way.
TEST_F(Selector, HasThreeValues) {
  // The later of the two values of twice counts. The name true is lower case and so not the
  // constant TRUE. The property without a name is found by its id as TWB_CODE_7, and 4294967303,
  // which is 2^32 + 7, must not wrap round to it. The value of large is 2^53 + 1 and equals 2^53
  // only when compared as a double.
  const std::vector<vyrMessageProperty> properties{
      number("twice", 1),       number("one", 1),  number("zero", 0),   number("minus", -1),
      number("two", 2),         real("half", 0.5), text("name", "abc"), wide("large", (1LL << 53) + 1),
      text("odd", "a b)<%_\\"), number("", 3, 7),  number("twice", 2),  text("true", "yes")};
  const struct {
    char truth;  // yes, no, unknown
    std::vector<std::string> predicates;
  } cases[] = {
      {'y',
       {"one = 1",
        "one=+1",
        "1=one",
        "one <> 2",
        "two>one",
        "one >= 1",
        "minus<-.5",
        "half <= 5e-1",
        "TRUE",
        "TRUE <> FALSE",
        "one between 1 and 1",
        "two NOT BETWEEN -1 AND 1.5",
        "2 BETWEEN 1 AND 3",
        "name='abc'",
        "'abc' = name",
        "name <> 'ABC'",
        "name in ( 'x' , 'abc' )",
        "name NOT IN ('ab','abcd')",
        "odd IN ('a b)<%_\\')",
        "name LIKE 'a%'",
        "name like 'abc_'",
        "name LIKE 'a%_bc'",
        "name NOT LIKE '_b'",
        "odd LIKE '%\\%\\_\\\\'",
        "none IS NULL",
        "one is not null",
        "One IS NULL",
        "TWB_CODE_7 = 3",
        "twb_code_07x = 3",
        "twice = 2",
        "TWB_CODE_4294967303 IS NULL",
        "true = 'yes'",
        "large = 9007199254740992",
        "one SELECT_BY_FILTER 7.9",
        "\tone\n=\r1 "}},
      {'n',
       {"one = 2", "one <> 1", "one > 1", "one >= two", "one < 1", "two <= 1", "FALSE", "one BETWEEN 2 AND 0",
        "one NOT BETWEEN 1 AND 2", "name = 'ab'", "name IN ('a')", "name NOT IN ('abc')", "name LIKE 'a\\_c'",
        "name NOT LIKE '%'", "one IS NULL", "none IS NOT NULL", "zero SELECT_BY_FILTER 7"}},
      {'u',
       {"one", "name", "none = 1", "one = none", "one <> none", "one = 'a'", "name <> 1", "name > one",
        "one < name", "one = TRUE", "TRUE = one", "one IN ('1')", "one NOT LIKE '1'", "name BETWEEN 1 AND 2",
        "none NOT IN ('a')", "none SELECT_BY_FILTER 7", "minus SELECT_BY_FILTER 7",
        "two SELECT_BY_FILTER 7"}},
  };
  for (const auto& [truth, predicates] : cases) {
    for (const std::string& predicate : predicates) {
      // NOT goes in front of a bare predicate, because the language refuses it in front of a
      // parenthesis.
      const auto plain = compile(predicate), negated = compile("not " + predicate);
      ASSERT_TRUE(plain && negated) << predicate << ": " << reason;
      EXPECT_EQ(MsgSelEvaluate(*plain, properties), truth == 'y') << predicate;
      EXPECT_EQ(MsgSelEvaluate(*negated, properties), truth == 'n') << predicate;
    }
  }
  // The filter is reached with one, zero, minus and two, each plain and negated, which makes 4 * 2
  // = 8 calls.
  EXPECT_EQ(calls, 8);  // not for the property that is absent
}

// AND and OR have the same rank. So y=1 OR n=1 AND n=1 is (yes OR no) AND no and does not select,
// while AND before OR would give yes. The property u is absent: yes OR unknown selects, yes AND
// unknown does not.
TEST_F(Selector, JoinsFromLeftToRight) {
  const vyrMessageProperty properties[] = {number("y", 1), number("n", 0)};
  // These 1020 parentheses stay just below the limit of 1024 elements, which the refusal test
  // exceeds with 1025.
  const std::string deep = std::string(510, '(') + "y=1" + std::string(510, ')');
  const std::pair<std::string, bool> cases[] = {
      {"", true},
      {" \t", true},
      {"y=1 OR n=1 AND n=1", false},
      {"y=1 OR (n=1 AND n=1)", true},
      {"n=1 and y=1 or y=1", true},
      {"u=1 OR y=1", true},
      {"y=1 OR u=1", true},
      {"u=1 AND y=1", false},
      {"y=1 AND u=1", false},
      {"n=1 OR u=1", false},
      {"((y=1)AND(n=1 OR(y=1)))AND NOT n=1", true},
      {"y=1 AND (n=1 OR n=1) OR FALSE", false},
      {deep, true},
  };
  for (const auto& [written, selects] : cases) {
    const auto selector = compile(written);
    ASSERT_TRUE(selector) << written << ": " << reason;
    EXPECT_EQ(MsgSelEvaluate(*selector, properties), selects) << written;
    EXPECT_EQ(MsgSelEvaluate(*selector, properties), selects) << "the second time: " << written;
  }
}

// The reason must start with MsgSel: and contain the expected part. The text x = 1) AND (y = 1 has
// equal numbers of parentheses and is still unbalanced, 1e999 does not fit a double, and %s%n has
// to come back literally instead of acting as a format.
TEST_F(Selector, IsRefusedWithItsReason) {
  const struct {
    const char* reason;
    std::vector<std::string> texts;
  } cases[] = {
      {"unexpected end of string : ",
       {"x = 1 AND", "(", "NOT", "1", "'a'", "x =", "x IS", "x IS NOT", "x NOT", "x BETWEEN 1"}},
      {"misplaced 'AND' operation: ", {"AND x = 1", "x = 1 OR AND y = 1"}},
      {"misplaced 'OR' operation: ", {"(or x = 1)"}},
      {"misplaced '(' : ", {"x = 1 (y = 1)"}},
      {"misplaced ')' : ", {"()", ")", "(x = 1 AND)"}},
      {"unbalanced parenthesis : ", {"(x = 1", "x = 1)", "x = 1) AND (y = 1"}},
      {"missing 'AND' or 'OR' operation : ", {"x = 1 y = 2", "(x = 1) y = 2"}},
      {"operation is illegal for arg type : ",
       {"x > 'a'", "'a' < x", "TRUE >= 1", "x IN('a')", "x IN ('a'", "1 IN ('a')", "x LIKE y", "'a' LIKE 'a'",
        "1 IS NULL", "x BETWEEN y AND 2", "'a' BETWEEN 1 AND 2", "x SELECT_BY_FILTER y",
        "1 SELECT_BY_FILTER 7"}},
      {"operation is not recognized : AND\n", {"TRUE AND x = 1"}},
      {"operation is not recognized : ==\n", {"x == 1"}},
      {"operation is not recognized : OR\n", {"x BETWEEN 1 OR 2"}},
      {"operation is not recognized : x NOT = 1\n", {"x NOT = 1"}},
      {"invalid IS operation \n", {"x IS 1"}},
      {"IN arg is too short : x IN ( )\n", {"x IN ( )"}},
      {"IN arg is illegal : (", {"x IN ('a,b')", "x IN (1)", "x IN ('a',)", "x IN ('')"}},
      {"string literal is too short : 2 \n", {"x = ''"}},
      {"failed to parse numeric literal (Arithmetic Expressions are not supported!): ",
       {"x = 10*2", "x = 1+2", "x = +-1", "x = 1,5", "x = 1e999", "x = -inf", "x = 'a", "TWB_CODE_0 = 3",
        "_x = 1", "NOT (x = 1)", "x = NULL", "\xE4 = 1"}},
      {"!): %s%n \n", {"x = %s%n"}},
      {"unexpected char: 27 (') within token : x\n", {"x'a'"}},
      {"unexpected char: 3d (=) within token : ('a'\n", {"x IN ('a' =)"}},
      {"filter not found for filter_id 9\n", {"x SELECT_BY_FILTER 9"}},
      {"filter is NULL for filter_id 8\n", {"x SELECT_BY_FILTER 8"}},
      {"no more place for selector elements: 1024\n", {std::string(1025, '(')}},
      {"token is longer than 1024 characters",
       {std::string(1025, 'x'), "x = '" + std::string(1023, 'a') + "'"}},
  };
  for (const auto& [expected, texts] : cases) {
    for (const std::string& written : texts) {
      EXPECT_FALSE(compile(written)) << written;
      EXPECT_TRUE(std::string_view(reason).starts_with("MsgSel:") && std::strstr(reason, expected))
          << written << " gave " << reason;
    }
  }
  // A token may have exactly 1024 characters. Quotes count too, so the 1023 letters in quotes
  // above make 1025.
  EXPECT_TRUE(compile(std::string(1024, 'x')));

  const vyrMsgSelector empty{};
  EXPECT_FALSE(MsgSelCreate(&empty, reason));
  EXPECT_STREQ(reason, "!ms || (!ms->selector && !ms->all_props_filter)");
  // Four characters hold !ms and its NUL. The text left by the call before has a blank in the
  // fourth place, so the NUL must really be written there.
  EXPECT_FALSE(MsgSelCreate(nullptr, std::span(reason, 4)));
  EXPECT_STREQ(reason, "!ms");
}

// A percent sign swallows the wildcards behind it, and an underscore that only wildcards follow may match
// nothing.
bool matches(std::string_view value, std::string_view pattern) {
  if (pattern.empty()) return value.empty();
  const std::string_view behindWildcards =
      pattern.substr(std::min(pattern.find_first_not_of("%_"), pattern.size()));
  // The percent sign either ends here, and the pattern goes on behind all the wildcards, or it
  // takes one more character and stays. So %_ matches an empty value.
  if (pattern[0] == '%')
    return matches(value, behindWildcards) || (!value.empty() && matches(value.substr(1), pattern));
  // For the value a and the pattern a_ the underscore meets an empty value and is dropped. In _b
  // it has to take a character, because a letter follows.
  if (behindWildcards.empty() && matches(value, pattern.substr(1))) return true;
  return !value.empty() && (pattern[0] == '_' || pattern[0] == value[0]) &&
         matches(value.substr(1), pattern.substr(1));
}

// Each word is an earlier one with a letter added, so the words come sorted by length and the
// first of full length ends the loop. The letters ab up to length 6 give 1 + 2 + 4 + ... + 64 =
// 127 words. The index survives the growth of the vector, which an iterator would not.
std::vector<std::string> allWords(std::string_view letters, std::size_t longest) {
  std::vector<std::string> words{""};
  for (std::size_t i = 0; words[i].size() < longest; ++i)
    for (const char letter : letters) words.push_back(words[i] + letter);
  return words;
}

TEST_F(Selector, LikeAgreesWithAPlainMatcher) {
  const std::vector<std::string> values = allWords("ab", 6);
  for (const std::string& pattern : allWords("ab%_", 5)) {
    if (pattern.empty()) continue;  // cannot be written
    const auto selector = compile("x LIKE '" + pattern + "'");
    for (const std::string& value : values) {
      const vyrMessageProperty properties[] = {text("x", value)};
      ASSERT_EQ(MsgSelEvaluate(*selector, properties), matches(value, pattern))
          << value << " LIKE " << pattern;
    }
  }
}

// The rounds take turns between random bytes, a mutated valid selector and one to eight words in a
// row. What is selected does not matter: a text has to be evaluated or be refused with a reason.
TEST_F(Selector, SurvivesGarbage) {
  const char* const words[] = {
      "x",   "s",    "TWB_CODE_7", "1",         "-2.5", "'a%'",    "TRUE",
      "NOT", "AND",  "OR",         "(",         ")",    "=",       "<",
      "IS",  "NULL", "IN",         "('a','b')", "LIKE", "BETWEEN", "SELECT_BY_FILTER 7",
      "'",   "x=1"};
  const std::string sample =
      "(x BETWEEN 1 AND 2e3 OR s NOT IN ('a','b c')) AND NOT s LIKE 'a\\%_' OR TWB_CODE_7 SELECT_BY_FILTER 7";
  // With an id beside its name, this one record answers to both x and TWB_CODE_7.
  const vyrMessageProperty properties[] = {number("x", 1, 7), text("s", "ab")};
  harness::Garbage garbage(1);
  int compiled = 0;
  for (int round = 0; round < 30000; ++round) {
    std::string written = round % 3 == 0   ? garbage.bytes(garbage.below(40))
                          : round % 3 == 1 ? garbage.mutated(sample)
                                           : "";
    for (auto left = round % 3 == 2 ? garbage.below(8) + 1 : 0; left > 0; --left)
      (written += words[garbage.below(std::size(words))]) += ' ';
    if (const auto selector = compile(written)) {
      MsgSelEvaluate(*selector, properties);
      ++compiled;
    } else {
      ASSERT_TRUE(std::string_view(reason).starts_with("MsgSel:")) << written;
    }
  }
  // Without a lower bound the test would also pass if no text compiled and nothing were evaluated.
  EXPECT_GT(compiled, 500);
}

}  // namespace
}  // namespace kx::twb::rx
