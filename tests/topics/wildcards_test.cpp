/*
 * Checks how topic names are matched against filters, by levels, where + and # stand for whole
 * levels, and by characters, where * and ? stand for characters and % escapes. Tables run through
 * expectAll() cover the edge cases of both ways, and one test fixes the compiled form. The last
 * test compares filters without wildcards to plain equality, on random text.
 */
#include "base/src/topics/wildcards.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

namespace kx {
namespace {

constexpr std::int32_t byLevels = 0, byCharacters = selectorOfCharacterWildcards;

struct Filter {
  std::string_view text;
  std::vector<std::string_view> matches;
  std::vector<std::string_view> misses;
};

void expectAll(std::int32_t selector, const std::vector<Filter>& filters) {
  for (const Filter& filter : filters) {
    for (const auto name : filter.matches)
      EXPECT_TRUE(ktpMatchFilter(name, filter.text, selector)) << filter.text << " and " << name;
    for (const auto name : filter.misses)
      EXPECT_FALSE(ktpMatchFilter(name, filter.text, selector)) << filter.text << " and " << name;
  }
}

// # also stands for no level at all, so "sport/#" takes "sport" and "a/#/c" takes "a/c". An empty
// level is a level: + matches "", and "a/+" matches "a/" but not "a".
TEST(Wildcards, MatchLevelsOfATopic) {
  expectAll(byLevels, {{"sport/#", {"sport", "sport/", "sport/tennis/player1"}, {"sports", "spor", ""}},
                       {"sport/+/player1",
                        {"sport/tennis/player1", "sport//player1"},
                        {"sport/tennis/x/player1", "sport/tennis"}},
                       {"+", {"a", ""}, {"a/b", "/"}},
                       {"#", {"", "a", "/a/b"}, {}},
                       {"a/#/c", {"a/c", "a/x/c", "a/x/y/c"}, {"a/xc", "ab/c", "a/c/d"}},
                       {"+/#", {"a", "a/b/c"}, {}},
                       {"#/c", {"/c", "x/c", "x/y/c"}, {"c"}},
                       {"a/+", {"a/", "a/b"}, {"a", "a/b/c"}},
                       {"a/#/#", {"a", "a/b/c"}, {"ab"}},
                       {"a+#/+", {"a+#/b"}, {"ab/c", "a+/b"}},
                       {"a*/%?", {"a*/%?"}, {"ab/?"}},
                       {"", {""}, {"a"}}});
}

// ? takes one whole UTF-8 character, such as the three bytes of "€", but neither a stray byte nor
// a cut character. % makes the next character literal, so "a%b" matches "ab"; at the end it has
// nothing to escape, and the filter matches nothing.
TEST(Wildcards, MatchCharacters) {
  expectAll(byCharacters, {{"a*b?c", {"abQc", "aXYZbQc", "ab/c", "ab€c"}, {"abc", "aXbQQc"}},
                           {"?", {"a", "é", "€", "😀"}, {"", "ab", "\x80", "\xE2\x82"}},
                           {"100%%", {"100%"}, {"100", "100%%"}},
                           {"a%*", {"a*"}, {"a", "ab", "a%*"}},
                           {"a%%*", {"a%", "a%b"}, {"a*"}},
                           {"a%b", {"ab"}, {"a%b"}},
                           {"a%", {}, {"a", "a%", std::string_view("a\0", 2)}},
                           {"*", {"", "a/b"}, {}},
                           {"+/#", {"+/#"}, {"a/b"}},
                           {"", {""}, {"a"}}});
}

TEST(Wildcards, CountOnlyWhereTheyFillALevelOrAreNotEscaped) {
  for (const auto plain : {"a/b+", "a/+b", "a#", "a+#", "#+", "##", "a*", ""})
    EXPECT_FALSE(ktpHasWildcard(plain, byLevels)) << plain;
  for (const auto filter : {"+", "a/#", "a+/+", "#/a"}) EXPECT_TRUE(ktpHasWildcard(filter, 7)) << filter;
  for (const auto plain : {"a%*", "%%%?", "a/#"}) EXPECT_FALSE(ktpHasWildcard(plain, byCharacters)) << plain;
  for (const auto filter : {"a%%*", "%*?"}) EXPECT_TRUE(ktpHasWildcard(filter, byCharacters)) << filter;
}

// A piece is a start, a length and a mark. In "sport/#" the slash at 5 belongs to no piece, which
// lets "sport" match alone, and # does not add to the level count.
TEST(Wildcards, CompileToPiecesAndALevelCount) {
  const KTWC oneLevel = ktpCompileWildcard("sport/+/player1", wildcardLevels);
  EXPECT_EQ(oneLevel.Pieces, (std::vector<FilterPiece>{{0, 6, 0}, {6, 1, 0}, {7, 8, 0}}));
  EXPECT_EQ(oneLevel.Levels, 3u);
  const KTWC anyLevels = ktpCompileWildcard("sport/#", wildcardLevels);
  EXPECT_EQ(anyLevels.Pieces, (std::vector<FilterPiece>{{0, 5, pieceBeforeAnyLevels}, {6, 1, 0}}));
  EXPECT_EQ(anyLevels.Levels, 1u);
  EXPECT_EQ(ktpMatchString("sport/#", anyLevels, wildcardLevels | wildcardCharacters, "sport") & 0xFFFF,
            2195);
}

TEST(Wildcards, AFilterWithoutAnyMatchesItselfAlone) {
  std::mt19937 random(1);
  // Up to six characters, with slashes twice as likely as the others. \xE2 starts a UTF-8
  // character that is never completed here.
  const auto text = [&] {
    constexpr std::string_view alphabet = "a//+#*?%\xE2";
    std::string made(random() % 7, ' ');
    for (char& character : made) character = alphabet[random() % alphabet.size()];
    return made;
  };
  for (int round = 0; round < 20000; ++round) {
    // Every other name is the filter itself, since random texts would seldom be equal.
    const std::string filter = text(), name = round % 2 == 0 ? filter : text();
    for (const std::int32_t selector : {byLevels, byCharacters}) {
      // Matched before the skip below, so that filters with wildcards or escapes are exercised
      // too, though their result is not judged.
      const bool matches = ktpMatchFilter(name, filter, selector);
      const bool hasEscape = selector == byCharacters && filter.find('%') != std::string::npos;
      if (ktpHasWildcard(filter, selector) || hasEscape) continue;
      ASSERT_EQ(matches, name == filter) << filter << " and " << name;
    }
  }
}

}  // namespace
}  // namespace kx
