/*
 * Hands the parser its tokens one by one and turns those that are text into values. A token is
 * scanned when peekToken first asks for it and then waits in Ahead. A separator taken while
 * looking for something behind it can come back: SeparatorWaits makes it the next token again, in
 * front of Ahead. Copied texts lie in the parse's Storage, so their views hold until its blocks
 * are freed.
 */
#include "lib/kxsc/language/parse_state.h"

#include "platform/channel/channel_environment.h"

namespace kx {
namespace {

constexpr CommandToken separator{TK_SEPARATOR};

std::string_view upyUpper(UpyParseState* parse, std::string_view typed) {
  const auto room = parse->Storage.upyAlloc(typed.size());
  typed.copy(room.data(), room.size());
  cccUpper(room.data(), room.size());
  return {room.data(), room.size()};
}

std::string_view upyUnquote(UpyParseState* parse, std::string_view quoted) {
  const auto inner = quoted.substr(1, quoted.size() - 2);
  // A literal, not a block. Afterwards '' and ' ' look the same, so textOf notes the difference in
  // wasEmpty.
  if (inner.empty()) return " ";
  const auto room = parse->Storage.upyAlloc(inner.size());
  std::size_t length = 0;
  // Steps over the second quote of a pair: it''s has five characters inside and comes out as the
  // four of it's. The result is never longer than the room.
  for (std::size_t at = 0; at < inner.size(); at += inner[at] == '\'' ? 2 : 1) room[length++] = inner[at];
  return {room.data(), length};
}

// Takes a separator and the token behind it if that is wanted, else neither.
template <typename Wanted>
bool takeBehindSeparator(UpyParseState* parse, const Wanted& isWanted, CommandToken* taken) {
  if (!takeToken(parse, TK_SEPARATOR)) return false;
  // The separator is already gone here. An unwanted token stays in Ahead, and the flag puts the
  // separator back in front of it for the next attempt.
  parse->SeparatorWaits = !isWanted(peekToken(parse));
  if (parse->SeparatorWaits) return false;
  *taken = nextToken(parse);
  return true;
}

}  // namespace

const CommandToken& peekToken(UpyParseState* parse) {
  if (parse->SeparatorWaits) return separator;
  if (!parse->Ahead) parse->Ahead = yylex(&parse->Scanner);
  return *parse->Ahead;
}

CommandToken nextToken(UpyParseState* parse) {
  // A copy, because the reset below destroys what the reference points to.
  const CommandToken token = peekToken(parse);
  if (parse->SeparatorWaits)
    parse->SeparatorWaits = false;
  else
    parse->Ahead.reset();
  return token;
}

bool takeToken(UpyParseState* parse, TokenKind kind) {
  if (peekToken(parse).kind != kind) return false;
  nextToken(parse);
  return true;
}

bool takeSeparatedKeyword(UpyParseState* parse, Word word, CommandToken* keyword) {
  return takeBehindSeparator(
      parse, [word](const CommandToken& token) { return token.word == word; }, keyword);
}

bool takeOpening(UpyParseState* parse, const CommandToken& keyword) {
  CommandToken opening;
  return keyword.kind == TK_OPENING_KEYWORD || takeToken(parse, TK_LPAREN) ||
         takeBehindSeparator(
             parse, [](const CommandToken& token) { return token.kind == TK_LPAREN; }, &opening);
}

std::optional<TextValue> textOf(UpyParseState* parse, const CommandToken& token) {
  switch (token.kind) {
    case TK_NAME:
    case TK_GENERIC:
    case TK_ASTERISK:
      return TextValue{.text = upyUpper(parse, token.text),
                       .isGeneric = token.kind != TK_NAME,
                       .isLoneAsterisk = token.kind == TK_ASTERISK};
    case TK_QUOTED:
    case TK_QUOTED_GENERIC:
      return TextValue{.text = upyUnquote(parse, token.text),
                       .wasEmpty = token.text == "''",
                       .isGeneric = token.kind == TK_QUOTED_GENERIC};
    default: return std::nullopt;
  }
}

bool readText(UpyParseState* parse, std::optional<TextValue>* value) {
  *value = textOf(parse, nextToken(parse));
  return value->has_value() && takeToken(parse, TK_RPAREN);
}

}  // namespace kx
