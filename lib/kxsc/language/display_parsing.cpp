/*
 * Turns each keyword of a DISPLAY into a selector, a restriction or a filter in the parse state.
 * readDisplayAttribute handles one keyword at a time and notes in HasAttributes and IsRestricted
 * what it has seen. completeSelectors must run after the last keyword, because these flags decide
 * which selectors are implied before the list is stored. A false result ends the parse.
 */
#include "lib/kxsc/language/display_parsing.h"

#include <algorithm>
#include <utility>

#include "lib/kxsc/language/attribute_parsing.h"
#include "lib/kxsc/language/channel_filter_words.h"

namespace kx {
namespace {

constexpr ValueWord comparisons[] = {
    {kwLT, KXCFOP_LESS},      {kwGT, KXCFOP_GREATER},        {kwEQ, KXCFOP_EQUAL},
    {kwNE, KXCFOP_NOT_EQUAL}, {kwGE, KXCFOP_NOT_LESS},       {kwLE, KXCFOP_NOT_GREATER},
    {kwCT, KXCFOP_CONTAINS},  {kwEX, KXCFOP_EXCLUDES},       {kwLK, KXCFOP_LIKE},
    {kwNL, KXCFOP_NOT_LIKE},  {kwCTG, KXCFOP_CONTAINS_LIKE}, {kwEXG, KXCFOP_EXCLUDES_LIKE},
};

// The attribute that a keyword selects; none when the command has no such one. Of several with this keyword,
// a text is meant where the scanner has turned to one.
const Attribute* selectedBy(const UpyParseState& parse, Word keyword) {
  // The command's own selectors come first, so they win over a shared attribute with the same
  // keyword.
  if (const auto* clause = findClause(parse.Row->display.selectors, keyword))
    return findAttribute(clause->id);
  if (!parse.Row->takesSharedClauses) return nullptr;
  const bool wantsText = parse.Scanner.condition == SC_WHERE_STRING;
  for (const auto& attribute : allAttributes()) {
    // A flag is also selected by any of its value words, since its row may be known by those
    // instead of by one keyword.
    const bool isNamed = attribute.keyword == keyword ||
                         (attribute.kind == Kind::flag && findWord(attribute.values, keyword) != nullptr);
    if (isNamed && !(wantsText && isInteger(attribute.kind))) return &attribute;
  }
  return nullptr;
}

// ---- WHERE ----

std::optional<std::int32_t> filterValueOf(const UpyParseState& parse, const Attribute& attribute, Word word) {
  if (parse.Row->code == commandInquireChannel) return channelFilterValue(attribute, word);
  for (const auto& row : allAttributes()) {
    // Where shared attributes are allowed, rows with the same keyword lend their words too, and
    // the first match in table order wins. A word that is only for restricting is passed over.
    const bool counts =
        &row == &attribute || (parse.Row->takesSharedClauses && row.keyword == attribute.keyword);
    const auto* value = counts ? findWord(row.values, word) : nullptr;
    if (value != nullptr && value->use != Use::restricting) return value->value;
  }
  return std::nullopt;
}

// The attribute's kind decides which token is accepted and which filter is built. The unit of work
// is tested first, because its value is a dotted number with a token kind of its own.
bool readFilterValue(UpyParseState* parse, const Attribute& attribute, std::int32_t comparison) {
  const CommandToken token = nextToken(parse);
  if (attribute.id == idQueueManagerUnitOfWork)
    return token.kind == TK_URID && upyAddDottedFilter(parse, comparison, token.text);
  if (isText(attribute.kind) || attribute.kind == Kind::bytes) {
    const auto value = textOf(parse, token);
    return value && (attribute.kind == Kind::bytes ? upyAddHexadecimalFilter(parse, comparison, value->text)
                                                   : upyAddStringFilter(parse, comparison, *value));
  }
  const auto value = token.kind == TK_INTEGER ? token.value : filterValueOf(*parse, attribute, token.word);
  return value && upyAddIntegerFilter(parse, comparison, *value);
}

// Blanks may stand inside its parentheses, as in the help.
bool readWhere(UpyParseState* parse) {
  // Until the closing parenthesis is read, a failure is reported against WHERE as a wrong filter.
  // Object and error code are put back on success only, so every early return keeps them for the
  // caller's record.
  const auto object = std::exchange(parse->Record.Object, objectWhereClause);
  parse->ErrorCode = parseWrongFilter;

  takeToken(parse, TK_SEPARATOR);
  const CommandToken keyword = nextToken(parse);
  const auto* attribute = keyword.kind == TK_KEYWORD ? selectedBy(*parse, keyword.word) : nullptr;
  if (attribute == nullptr) return false;
  parse->FilterAttribute = attribute->id;
  if (!implySelector(parse, attribute->id) || !takeToken(parse, TK_SEPARATOR)) return false;

  const auto* comparison = findWord(comparisons, nextToken(parse).word);
  if (comparison == nullptr) return false;
  // storeFilter sets FilterComplete, so a second WHERE gets this far and is then refused.
  if (parse->FilterComplete) return fail(parse, parseGivenTwice);
  if (!takeToken(parse, TK_SEPARATOR) || !readFilterValue(parse, *attribute, comparison->value)) return false;
  // The blank before the closing parenthesis may be missing, so the result is ignored; those
  // between keyword, comparison and value are required.
  takeToken(parse, TK_SEPARATOR);
  if (!takeToken(parse, TK_RPAREN)) return false;

  parse->Scanner.inWhere = false;
  parse->Record.Object = object;
  parse->ErrorCode = parseSyntaxError;
  return true;
}

// ---- The rest ----

bool readRestriction(UpyParseState* parse, const Clause& clause, const CommandToken& keyword) {
  if (!readClause(parse, clause, keyword)) return false;
  // A clause that only identifies the object leaves HasAttributes alone, so a DISPLAY with nothing
  // else still counts as bare.
  parse->HasAttributes |= (clause.options & identifies) == 0;
  parse->IsRestricted |= (clause.options & restricts) != 0;
  return clause.selector == 0 || implySelector(parse, clause.selector);
}

// A generic name never shows all. Otherwise a bare command goes by the row's rule alone, and one
// with attributes also needs every selector to have been given as a parameter.
bool showsAll(const UpyParseState& parse) {
  if (parse.Name && parse.Name->isGeneric) return false;
  const auto when = parse.Row->display.all;
  if (!parse.HasAttributes) return when == ShowsAll::whenBare || when == ShowsAll::whenBareOrRestricted;
  return (when == ShowsAll::whenRestricted || when == ShowsAll::whenBareOrRestricted) &&
         upySelectorsAllGiven(parse);
}

}  // namespace

bool readDisplayAttribute(UpyParseState* parse, const CommandToken& keyword) {
  const bool isOpening = keyword.kind == TK_OPENING_KEYWORD;
  const auto* clause = findClause(parse->Row->clauses, keyword.word);
  // Where a restriction's keyword does not bring its parenthesis along, only the next token tells it from a
  // selector.
  if (clause != nullptr &&
      (isOpening || (!isInteger(attributeOf(*clause).kind) && peekToken(parse).kind == TK_LPAREN)))
    return readRestriction(parse, *clause, keyword);

  parse->HasAttributes = true;
  if (isOpening) return keyword.word == kwWHERE && readWhere(parse);
  // The order matters: selectAll first would put idAll among the selectors, and upyAddAttr would
  // then refuse it as given twice.
  if (keyword.word == kwALL) return upyAddAttr(parse, idAll) && selectAll(parse);
  const auto* attribute = selectedBy(*parse, keyword.word);
  return attribute != nullptr && upyAddAttr(parse, attribute->id);
}

bool completeSelectors(UpyParseState* parse) {
  const DisplayRule& rule = parse->Row->display;
  const bool isBare = !parse->HasAttributes;
  const bool selectsName =
      rule.name == NameSelected::always || (rule.name == NameSelected::withoutAttributes && isBare);
  if (selectsName && !implySelector(parse, parse->NameId)) return false;
  // A zero in whenBare is an unused entry.
  if (isBare || rule.thoseAlways)
    for (const auto id : rule.whenBare)
      if (id != 0 && !implySelector(parse, id)) return false;
  // showsAll looks at the selectors, so the implied ones must be in place by now. A name that
  // placeName has stored counts as given and does not prevent showing all.
  return (!showsAll(*parse) || selectAll(parse)) && upyAddAttrList(parse, rule.listId);
}

}  // namespace kx
