/*
 * Reads one attribute from its keyword to its last token and adds the value to the command being
 * built. readAttribute() looks the keyword up in the rows of the command, then in those of a
 * definition, and last among the shared attributes; the kind of the attribute then picks the
 * reader. The readers take their tokens from the one scanner in UpyParseState, so a value is only
 * peeked at where the choice of the attribute depends on it. False means that the text does not
 * fit or that the value was turned down when it was added.
 */
#include "lib/kxsc/language/attribute_parsing.h"

#include <algorithm>

namespace kx {
namespace {

constexpr std::int32_t longestSource = 10240;

// None for a token that is no word of the attribute, or not one that this clause takes.
const ValueWord* takenWord(const UpyParseState& parse, const Attribute& attribute, const Clause& clause,
                           const CommandToken& token) {
  const auto* found = token.kind == TK_KEYWORD ? findWord(attribute.values, token.word) : nullptr;
  // A clause can refuse a single word that the attribute knows, as a channel row does with ANY for
  // message compression.
  if (found == nullptr || found->word == clause.refusedValue || found->use == Use::shown) return nullptr;
  return found->use == Use::restricting && parse.Record.Verb != verbDisplay ? nullptr : found;
}

bool takesNumbers(const Attribute& attribute) {
  return (attribute.kind == Kind::number && attribute.input != Input::wordsAlone) ||
         attribute.kind == Kind::anyWord;
}

bool takesToken(const UpyParseState& parse, const Attribute& attribute, const Clause& clause,
                const CommandToken& token) {
  if (token.kind == TK_INTEGER) return takesNumbers(attribute);
  return (attribute.kind == Kind::anyWord && token.kind == TK_KEYWORD) ||
         takenWord(parse, attribute, clause, token) != nullptr;
}

// ---- Values, behind their opening parenthesis ----

bool readInteger(UpyParseState* parse, const Attribute& attribute, const Clause& clause) {
  const CommandToken token = nextToken(parse);
  if (!takesToken(*parse, attribute, clause, token) || !takeToken(parse, TK_RPAREN)) return false;
  if (token.kind == TK_INTEGER)
    return upyAddInt(parse, attribute.id, token.value, attribute.limits, clause.slot);
  // Only with Kind::anyWord can the word be missing here, and then the number of the keyword
  // itself is stored. Words skip the limits, which bound typed numbers alone.
  const auto* word = takenWord(*parse, attribute, clause, token);
  return upyAddInt(parse, attribute.id, word != nullptr ? word->value : std::int32_t{token.word}, anyInteger,
                   clause.slot);
}

// Words of compression may also be set apart by blanks alone.
bool readWordList(UpyParseState* parse, const Attribute& attribute, const Clause& clause) {
  // With blanks allowed, (RLE ZLIBFAST) gives a list of two; elsewhere the missing comma ends the
  // loop and the clause fails. An empty list fails too, and so does a comma before the closing
  // parenthesis, because a word must follow.
  const bool needsCommas = parse->Scanner.condition != SC_COMPRESSION_LIST;
  std::vector<std::int32_t> list;
  do {
    const auto* word = takenWord(*parse, attribute, clause, nextToken(parse));
    if (word == nullptr || !upyAddListInt(parse, &list, word->value)) return false;
    if (takeToken(parse, TK_RPAREN)) return upyAddIntList(parse, attribute.id, list);
  } while (takeToken(parse, TK_COMMA) || !needsCommas);
  return false;
}

bool readStringList(UpyParseState* parse, const Attribute& attribute, const Clause& clause) {
  std::vector<std::string_view> items;
  // The closing parenthesis is not looked for until there is an item, unless the clause may be
  // empty: only then does () give an empty list.
  while ((items.empty() && (clause.options & mayBeEmpty) == 0) || !takeToken(parse, TK_RPAREN)) {
    const auto item = textOf(parse, nextToken(parse));
    if (!item) return false;
    items.push_back(item->text);
  }
  return upyAddStringList(parse, attribute.id, items, attribute.limits.most, clause.mostItems);
}

bool readOneText(UpyParseState* parse, const Attribute& attribute, const Clause& clause) {
  std::optional<TextValue> value;
  if (!readText(parse, &value)) return false;
  if (attribute.kind == Kind::yesOrNo) return upyAddYesNo(parse, attribute.id, value->text);
  if (attribute.kind == Kind::bytes)
    return upyAddByteString(parse, attribute.id, value->text,
                            static_cast<std::size_t>(attribute.limits.most));
  return upyAddString(parse,
                      {.id = attribute.id,
                       .longest = attribute.limits.most,
                       .slot = clause.slot,
                       .isTopicText = attribute.id == idTopicString || attribute.id == idSubscriptionName,
                       .mayRepeat = (clause.options & mayRepeat) != 0},
                      *value);
}

// A few of them may also be followed by YES or NO.
bool readFlag(UpyParseState* parse, const Attribute& attribute, const CommandToken& keyword) {
  // This kind of token already includes the opening parenthesis, so the next token is the value.
  if (keyword.kind == TK_OPENING_KEYWORD) {
    const auto word = nextToken(parse).word;
    return (word == kwYES || word == kwNO) && takeToken(parse, TK_RPAREN) &&
           upyAddInt(parse, attribute.id, word == kwYES ? 1 : 0);
  }
  // A missing parenthesis is no error here: the bare word goes on to the last line and takes its
  // value from the table.
  if (attribute.id == idForce && takeOpening(parse, keyword)) {
    std::optional<TextValue> value;
    return readText(parse, &value) && upyAddYesNo(parse, attribute.id, value->text);
  }
  // The keyword must be one of the attribute's words, or there is no row to take the value from.
  // findClause() and readSharedClause() choose a flag by that same test.
  return upyAddInt(parse, attribute.id, findWord(attribute.values, keyword.word)->value);
}

bool readValue(UpyParseState* parse, const Attribute& attribute, const Clause& clause) {
  switch (attribute.kind) {
    case Kind::number:
    case Kind::word:
    case Kind::anyWord: return readInteger(parse, attribute, clause);
    case Kind::wordList: return readWordList(parse, attribute, clause);
    case Kind::stringList: return readStringList(parse, attribute, clause);
    default: return readOneText(parse, attribute, clause);
  }
}

// ---- The clauses that all commands without a list of their own share ----

template <typename Wanted>
const Attribute* firstAttribute(const Wanted& isWanted) {
  const auto all = allAttributes();
  // The order of the common table decides between several rows that fit.
  const auto found = std::ranges::find_if(all, isWanted);
  return found == all.end() ? nullptr : &*found;
}

// Several attributes have the same keyword. The value tells which one is meant.
bool readSharedInteger(UpyParseState* parse, const CommandToken& keyword) {
  if (!takeOpening(parse, keyword)) return false;
  const CommandToken& value = peekToken(parse);
  const auto* attribute = firstAttribute([&](const Attribute& row) {
    return row.keyword == keyword.word && isInteger(row.kind) && takesToken(*parse, row, {row.id}, value);
  });
  return attribute != nullptr && readInteger(parse, *attribute, {attribute->id});
}

bool readSharedClause(UpyParseState* parse, const CommandToken& keyword) {
  const auto* flag = firstAttribute([&keyword](const Attribute& row) {
    // idReplace is left to definitionClauses, so that taking the shared clauses does not by itself
    // let a command replace an object.
    return row.kind == Kind::flag && row.id != idReplace && findWord(row.values, keyword.word) != nullptr;
  });
  if (flag != nullptr) return readFlag(parse, *flag, keyword);
  if (keyword.kind == TK_OPENING_KEYWORD && keywordOf(keyword.word).leadsTo == stays) return false;
  // The condition that the keyword left the scanner in tells numbers and words from text.
  if (parse->Scanner.condition != SC_COMMAND) return readSharedInteger(parse, keyword);
  const auto* text = firstAttribute([&keyword](const Attribute& row) {
    return row.keyword == keyword.word && (isText(row.kind) || row.kind == Kind::bytes) &&
           row.input != Input::byClause;
  });
  return text != nullptr && readClause(parse, {text->id}, keyword);
}

}  // namespace

bool readClause(UpyParseState* parse, const Clause& clause, const CommandToken& keyword) {
  const auto attribute = attributeOf(clause);
  if (attribute.kind == Kind::flag) return readFlag(parse, attribute, keyword);
  return takeOpening(parse, keyword) && readValue(parse, attribute, clause);
}

bool readSource(UpyParseState* parse, const CommandToken& keyword) {
  std::optional<TextValue> source;
  if (!takeOpening(parse, keyword) || !readText(parse, &source)) return false;
  // The source follows the rules for the object's own name, copied here so that the table stays as
  // it is. Only the id differs, and the length is capped: 20000 would become 10240, while 48 would
  // stay.
  TextPlace place = parse->Row->name;
  place.id = parse->Row->copy.sourceId;
  place.longest = std::min(place.longest, longestSource);
  parse->IsCopy = true;
  return upyAddString(parse, place, *source);
}

bool readAttribute(UpyParseState* parse, const CommandToken& keyword) {
  const Command& command = *parse->Row;
  const Variant* type = parse->Type;
  // While no type is known, allTypes lets rows of any type fit.
  const Clause* clause = findClause(command.clauses, keyword.word, type == nullptr ? allTypes : type->type);
  // The command's own row wins over LIKE and over the rows of a definition.
  if (clause == nullptr && command.verb == verbDefine) {
    if (keyword.word == kwLIKE) return readSource(parse, keyword);
    clause = findClause(definitionClauses, keyword.word);
  }
  if (clause != nullptr) return readClause(parse, *clause, keyword);
  // Either the command or the chosen type can open the shared attributes, as IDPWOS does for
  // authentication information.
  return (command.takesSharedClauses || (type != nullptr && type->takesSharedClauses)) &&
         readSharedClause(parse, keyword);
}

}  // namespace kx
