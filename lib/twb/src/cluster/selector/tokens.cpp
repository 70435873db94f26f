// Cuts a selector text into words, strings, operators, parentheses and IN lists.
#include <string>

#include "lib/twb/src/cluster/selector/compilation.h"

namespace kx::twb::rx {
namespace {

// The check in append comes before the character is added, so a token of exactly 1024 characters
// passes and the 1025th is refused. Quotes, parentheses and commas kept in the token count too.
constexpr std::size_t longestToken = 1024;
constexpr std::size_t mostTokens = 1024;

// What the unfinished token is, which decides how the next character is read. A list has two
// states because white space and parentheses are plain text inside its quotes but not between
// them.
enum class Within { nothing, word, string, operation, list, stringOfList };

struct Scanner {
  Compilation& compilation;
  Within within = Within::nothing;
  std::string token{};
};

bool isSpace(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}

bool isOperatorCharacter(char c) {
  return c == '<' || c == '>' || c == '=';
}

// The tokens are views, so their text must live in the selector's arena: the scanner reuses its
// own string for the next token. The extra byte holds a terminating zero that the view leaves out.
std::string_view msgsel_copy_substring(SelectorInfoRec& selector, std::string_view text) {
  char* copy = msgsel_arena_alloc<char>(selector, text.size() + 1);
  copy[text.copy(copy, text.size())] = '\0';
  return {copy, text.size()};
}

bool append(Scanner& scanner, char c, Within next) {
  if (scanner.token.size() == longestToken)
    return scanner.compilation.refuse("%s:%d: token is longer than %zu characters : %s\n", longestToken,
                                      scanner.token.c_str());
  scanner.token += c;
  scanner.within = next;
  return true;
}

// Does nothing for an empty token, so a run of white space, or two parentheses side by side, adds
// no empty element.
bool endToken(Scanner& scanner) {
  Compilation& compilation = scanner.compilation;
  scanner.within = Within::nothing;
  if (scanner.token.empty()) return true;
  if (compilation.tokens.size() == mostTokens)
    return compilation.refuse("%s:%d: no more place for selector elements: %d\n",
                              static_cast<int>(compilation.tokens.size()));
  compilation.tokens.push_back(msgsel_copy_substring(compilation.selector, scanner.token));
  scanner.token.clear();
  return true;
}

// The last character belongs to the token: a string keeps its closing quote and a list its
// parenthesis.
bool endTokenWith(Scanner& scanner, char last) {
  return append(scanner, last, scanner.within) && endToken(scanner);
}

// Goes on with a token of that kind, or begins one.
bool continueWith(Scanner& scanner, char c, Within kind) {
  return (scanner.within == kind || endToken(scanner)) && append(scanner, c, kind);
}

bool refuseCharacter(const Scanner& scanner, char c) {
  return scanner.compilation.refuse("%s:%d: unexpected char: %2.2x (%c) within token : %s\n", c, c,
                                    scanner.token.c_str());
}

// Only white space between the word IN and the parenthesis makes a list.
bool listMayBegin(const Scanner& scanner) {
  const std::vector<std::string_view>& tokens = scanner.compilation.tokens;
  return scanner.within == Within::nothing && !tokens.empty() && isWord(tokens.back(), "IN");
}

// Drops the white space between elements but keeps everything in quotes: IN ('a', 'b c') gives the
// tokens IN and ('a','b c'). The whole list is one token, so a further opening parenthesis is
// refused.
bool takeInList(Scanner& scanner, char c) {
  if (isSpace(c)) return true;
  if (c == '(' || isOperatorCharacter(c)) return refuseCharacter(scanner, c);
  if (c == ')') return endTokenWith(scanner, c);
  return append(scanner, c, c == '\'' ? Within::stringOfList : Within::list);
}

bool takeOutsideQuotes(Scanner& scanner, char c) {
  if (isSpace(c)) return endToken(scanner);
  // A quote may follow an operator directly, as in a='x', but not a word: in ab'x' it is refused.
  if (c == '\'')
    return scanner.within == Within::word ? refuseCharacter(scanner, c)
                                          : continueWith(scanner, c, Within::string);
  if (c == '(' && listMayBegin(scanner)) return append(scanner, c, Within::list);
  // Ends what came before first, so that each parenthesis becomes a token of its own.
  if (c == '(' || c == ')') return endToken(scanner) && endTokenWith(scanner, c);
  // A change of kind ends a token even without white space: a>=5 gives a, >= and 5.
  return continueWith(scanner, c, isOperatorCharacter(c) ? Within::operation : Within::word);
}

bool take(Scanner& scanner, char c) {
  switch (scanner.within) {
    case Within::string: return c == '\'' ? endTokenWith(scanner, c) : append(scanner, c, Within::string);
    case Within::stringOfList: return append(scanner, c, c == '\'' ? Within::list : Within::stringOfList);
    case Within::list: return takeInList(scanner, c);
    default: return takeOutsideQuotes(scanner, c);
  }
}

}  // namespace

bool splitIntoTokens(Compilation& compilation) {
  Scanner scanner{compilation};
  for (const char c : std::string_view(compilation.given.selector))
    if (!take(scanner, c)) return false;
  // No character follows the last token to end it, so it is stored here.
  return endToken(scanner);
}

}  // namespace kx::twb::rx
