// Reads one predicate: its operands and its operator.
#include <charconv>
#include <cmath>
#include <optional>

#include "lib/twb/src/cluster/selector/compilation.h"

namespace kx::twb::rx {
namespace {

using Operator = SelectorOperator;
using Operand = SelectorOperand;
using Text = std::string_view;

constexpr char illegalForType[] = "%s:%d: operation is illegal for arg type : %s\n";
constexpr char notRecognized[] = "%s:%d: operation is not recognized : %s\n";

constexpr Text codePrefix = "TWB_CODE_";
// Names are compared with these exactly, so only the spelling in capitals is barred as a property
// name.
constexpr Text reservedWords[] = {"NULL",    "TRUE", "FALSE", "NOT", "AND",   "OR",
                                  "BETWEEN", "LIKE", "IN",    "IS",  "ESCAPE"};
constexpr std::size_t shortestQuoted = 3;  // one character between apostrophes, or parentheses

// The operators that take a right side. One that may follow NOT then has another meaning.
struct Spelling {
  Text word;
  Operator plain;
  // Left at none, it makes NOT before the operator an error, as in "a NOT = 5".
  Operator behindNot = Operator::none;
};
constexpr Spelling spellings[] = {
    {"=", Operator::equal},
    {"<>", Operator::notEqual},
    {"<", Operator::less},
    {"<=", Operator::lessOrEqual},
    {">", Operator::greater},
    {">=", Operator::greaterOrEqual},
    {"SELECT_BY_FILTER", Operator::byFilter},
    {"BETWEEN", Operator::between, Operator::notBetween},
    {"IN", Operator::in, Operator::notIn},
    {"LIKE", Operator::like, Operator::notLike},
};

template <typename... Kinds>
bool is(const Operand& operand) {
  return (std::holds_alternative<Kinds>(operand) || ...);
}

// ---- Tokens ----

// Gives the condition back. The complaint shows the selector's text.
bool require(const Compilation& compilation, bool condition, Complaint complaint) {
  return condition || compilation.refuse(complaint, compilation.given.selector);
}

bool takeToken(Compilation& compilation, Text& token) {
  if (!require(compilation, !compilation.atEnd(), unexpectedEnd)) return false;
  token = compilation.tokens[compilation.position++];
  return true;
}

bool skipWord(Compilation& compilation, Text word) {
  const bool found = !compilation.atEnd() && isWord(compilation.tokens[compilation.position], word);
  // Adds 1 or 0, so a word that does not match stays the current token.
  compilation.position += found;
  return found;
}

// ---- Operands ----

bool isLetter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

bool mayContinueName(char c) {
  return isLetter(c) || (c >= '0' && c <= '9') || c == '_';
}

bool namesCode(Text name) {
  return isWord(name.substr(0, codePrefix.size()), codePrefix);
}

PropertyReference msgsel_named_code(Text name) {
  std::int32_t code = 0;
  // "TWB_CODE_42" gives 42, and a name without the prefix gives 0, which means a search by name.
  // On overflow from_chars leaves the 0 in place, so a value has to be set, or the search would go
  // by name.
  if (namesCode(name) && std::from_chars(name.begin() + codePrefix.size(), name.end(), code).ec ==
                             std::errc::result_out_of_range)
    code = INT32_MAX;  // which no property has
  return {code, name};
}

bool msgsel_is_identifier(Text token) {
  // The token must not be empty. A name with the code prefix needs a code above 0, which rules out
  // "TWB_CODE_0".
  return isLetter(token.front()) && std::ranges::all_of(token, mayContinueName) &&
         (!namesCode(token) || msgsel_named_code(token).code > 0) &&
         std::ranges::find(reservedWords, token) == std::end(reservedWords);
}

bool isQuoted(Text token) {
  // A single apostrophe passes too, as both first and last character, so callers check the length
  // before they strip.
  return token.starts_with('\'') && token.ends_with('\'');
}

Text inside(Text token) {
  // Needs at least two characters, as a shorter token would make the length wrap around.
  return token.substr(1, token.size() - 2);
}

std::optional<double> decimalOf(Text token) {
  // from_chars takes no leading plus, so one is removed. "+-5" keeps its plus and is therefore
  // refused.
  if (token.starts_with('+') && !token.starts_with("+-")) token.remove_prefix(1);
  double number = 0;
  const auto [end, fault] = std::from_chars(token.begin(), token.end(), number);
  // The whole token must be used up, so "5x" is no number. "-inf" is something from_chars accepts,
  // hence the test for a finite value.
  if (fault != std::errc() || end != token.end() || !std::isfinite(number)) return std::nullopt;
  return number;
}

bool msgsel_parse_literal(Compilation& compilation, Operand& operand) {
  Text token;
  if (!takeToken(compilation, token)) return false;
  // Names are tried first; TRUE and FALSE get past this branch because they are reserved words.
  if (msgsel_is_identifier(token)) {
    operand = msgsel_named_code(token);
  } else if (isQuoted(token)) {
    // Refuses the empty literal '' as well as a lone apostrophe.
    if (token.size() < shortestQuoted)
      return compilation.refuse("%s:%d: string literal is too short : %d \n", static_cast<int>(token.size()));
    // A view into the token, whose text the arena keeps as long as the selector lives.
    operand = inside(token);
  } else if (token == "TRUE" || token == "FALSE") {
    operand = token == "TRUE";
  } else if (const std::optional<double> number = decimalOf(token)) {
    operand = *number;
  } else {
    return compilation.refuse(
        "%s:%d: failed to parse numeric literal (Arithmetic Expressions are not supported!): %s \n",
        token.data());
  }
  return true;
}

template <typename... Kinds>
bool parseOneOf(Compilation& compilation, Operand& operand) {
  return msgsel_parse_literal(compilation, operand) &&
         require(compilation, is<Kinds...>(operand), illegalForType);
}

bool parseRange(Compilation& compilation, Operand& range) {
  Operand low, high;
  Text word;
  if (!parseOneOf<double>(compilation, low) || !takeToken(compilation, word)) return false;
  // This AND is consumed here and doesn't become a connective. In "a BETWEEN 1 AND 5 AND b = 2"
  // only the second one joins two predicates.
  if (!isWord(word, "AND")) return compilation.refuse(notRecognized, word.data());
  if (!parseOneOf<double>(compilation, high)) return false;
  range = NumberRange{std::get<double>(low), std::get<double>(high)};
  return true;
}

// Every comma divides, also one between apostrophes.
bool msgsel_parse_in_list(Compilation& compilation, Operand& list) {
  Text token;
  // The whole list, parentheses included, is expected as a single token.
  if (!takeToken(compilation, token) ||
      !require(compilation, token.starts_with('(') && token.ends_with(')'), illegalForType) ||
      !require(compilation, token.size() >= shortestQuoted, "%s:%d: IN arg is too short : %s\n"))
    return false;

  const auto count = static_cast<std::size_t>(std::ranges::count(token, ',')) + 1;
  // The arena gives raw memory, so each entry is constructed in place below. It is released
  // together with the selector.
  const std::span entries(msgsel_arena_alloc<Text>(compilation.selector, count), count);
  Text rest = token.substr(1);
  for (Text& entry : entries) {
    // A piece ends at the next comma or, for the last one, before the closing parenthesis. From
    // "'A','B')" the first is 'A' with its apostrophes; dropping it and the comma leaves "'B')",
    // which has no comma, so the piece is its first three characters.
    const Text piece = rest.substr(0, std::min(rest.find(','), rest.size() - 1));
    if (piece.size() < shortestQuoted || !isQuoted(piece))
      return compilation.refuse("%s:%d: IN arg is illegal : %s\n", token.data());
    std::construct_at(&entry, inside(piece));
    rest.remove_prefix(piece.size() + 1);
  }
  list = TextList(entries);
  return true;
}

bool parseFilter(Compilation& compilation, Operand& operand) {
  if (!parseOneOf<double>(compilation, operand)) return false;
  const vyrMsgSelector& given = compilation.given;
  // A null array or a negative length counts as no filters, so the search below finds nothing and
  // the selector is refused.
  const std::span filters(
      given.app_filters,
      given.app_filters != nullptr ? static_cast<std::size_t>(std::max(given.app_filters_length, 0)) : 0);
  // The fraction is dropped, so 7.9 asks for filter 7. Among filters with the same identifier the
  // first is taken.
  const double id = std::trunc(std::get<double>(operand));
  // Only for the message: converting a double outside the range of int would be undefined. The
  // search uses the unclamped value.
  const auto shown = static_cast<int>(std::clamp<double>(id, INT32_MIN, INT32_MAX));
  const auto found = std::ranges::find(filters, id, &vyrAppFilter::filter_id);
  if (found == filters.end()) return compilation.refuse("%s:%d: filter not found for filter_id %d\n", shown);
  if (found->filter == nullptr) return compilation.refuse("%s:%d: filter is NULL for filter_id %d\n", shown);
  // Replaces the number with a copy of the filter's entry, so evaluation does not go back to the
  // given array.
  operand = *found;
  return true;
}

// ---- Operators ----

bool parseNullTest(Compilation& compilation, SelectorPredicate& predicate) {
  // Only a property can be tested for null. The word IS has already been consumed by the caller.
  if (!require(compilation, is<PropertyReference>(predicate.left), illegalForType)) return false;
  predicate.operation = skipWord(compilation, "NOT") ? Operator::isNotNull : Operator::isNull;
  Text word;
  return takeToken(compilation, word) &&
         (isWord(word, "NULL") || compilation.refuse("%s:%d: invalid IS operation \n"));
}

bool parseOperator(Compilation& compilation, Operator& operation) {
  const bool behindNot = skipWord(compilation, "NOT");
  Text token;
  if (!takeToken(compilation, token)) return false;
  // Nothing matches an unknown word, and a match with no meaning behind NOT stores none, so both
  // end in the refusal below.
  for (const Spelling& spelling : spellings)
    if (isWord(token, spelling.word)) operation = behindNot ? spelling.behindNot : spelling.plain;
  return operation != Operator::none ||
         compilation.refuse(notRecognized, behindNot ? compilation.given.selector : token.data());
}

bool parseRightSide(Compilation& compilation, SelectorPredicate& predicate) {
  const auto leftIs = [&](bool fitting) { return require(compilation, fitting, illegalForType); };
  const bool property = is<PropertyReference>(predicate.left),
             numeric = property || is<double>(predicate.left);
  Operand& right = predicate.right;
  switch (predicate.operation) {
    case Operator::equal:
    // No types are checked for equality: either side may be any literal or property, and a
    // mismatch shows up as unknown in the evaluation.
    case Operator::notEqual: return msgsel_parse_literal(compilation, right);
    case Operator::between:
    case Operator::notBetween: return leftIs(numeric) && parseRange(compilation, right);
    case Operator::in:
    case Operator::notIn: return leftIs(property) && msgsel_parse_in_list(compilation, right);
    case Operator::like:
    case Operator::notLike: return leftIs(property) && parseOneOf<Text>(compilation, right);
    case Operator::byFilter: return leftIs(property) && parseFilter(compilation, right);
    // The four ordering comparisons, which take a property or a number on each side. A text such
    // as 'A' is refused here.
    default: return leftIs(numeric) && parseOneOf<PropertyReference, double>(compilation, right);
  }
}

}  // namespace

bool msgsel_parse_predicate(Compilation& compilation, SelectorPredicate& predicate) {
  // This NOT negates the finished predicate, while one before the operator selects another
  // operator. "NOT a NOT LIKE 'x'" has both.
  predicate.negated = skipWord(compilation, "NOT");
  if (!msgsel_parse_literal(compilation, predicate.left)) return false;
  // A lone operand is accepted only where the text ends, and only as TRUE, FALSE or a property;
  // the operation then stays none. Anywhere else an operator must follow.
  if (compilation.atEnd())
    return require(compilation, is<bool, PropertyReference>(predicate.left), unexpectedEnd);
  if (skipWord(compilation, "IS")) return parseNullTest(compilation, predicate);
  return parseOperator(compilation, predicate.operation) && parseRightSide(compilation, predicate);
}

}  // namespace kx::twb::rx
