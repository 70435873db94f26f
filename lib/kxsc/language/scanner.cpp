/*
 * Cuts the command text into tokens, taking at each call the longest that the current condition
 * knows. yylex skips what the condition skips, matchLongest lets keyword, punctuation, number and
 * text matches compete, and nextCondition chooses the condition for the token after this one. What
 * was met earlier, such as a topic or a queue type, stays in ScannerState, because it changes
 * where later keywords lead. Tokens therefore have to be read in order.
 */
#include "lib/kxsc/language/scanner.h"

#include <algorithm>
#include <charconv>
#include <limits>

namespace kx {
namespace {

constexpr std::string_view blanks = " \t";
constexpr std::string_view separators = " \t,\r\n";
constexpr std::string_view digits = "0123456789";
constexpr std::string_view hexadecimalDigits = "0123456789abcdefABCDEF";
constexpr std::string_view nameCharacters =
    "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_.%+/*";

// What a condition knows besides its keywords and the closing parenthesis.
constexpr unsigned knowsSeparators = 0x01;
constexpr unsigned skipsSeparators = 0x02;
constexpr unsigned knowsLists = 0x04;  // commas count, blanks are skipped
constexpr unsigned knowsOpening = 0x08;
constexpr unsigned knowsIntegers = 0x10;
constexpr unsigned knowsAsterisk = 0x20;
constexpr unsigned knowsTexts = 0x40;
constexpr unsigned knowsDottedNumbers = 0x80;

// In the order of Condition.
constexpr struct {
  WordPlaces words;
  unsigned tokens;
} conditions[] = {
    {inCommand, knowsSeparators | knowsOpening},
    {inValue, skipsSeparators | knowsOpening | knowsIntegers | knowsAsterisk},
    {nowhere, skipsSeparators | knowsTexts},
    {nowhere, skipsSeparators | knowsOpening | knowsIntegers},
    {inDisplay, knowsSeparators | knowsOpening},
    {inWhere, knowsSeparators | knowsOpening | knowsIntegers | knowsTexts},
    {inWhereValue, knowsSeparators | knowsTexts},
    {inWhereValue, knowsSeparators | knowsDottedNumbers},
    {inCompression, knowsLists},
    {inAuthority, knowsLists},
    {inSuiteB, knowsLists},
};

// Keywords that make one token with their opening parenthesis.
struct OpeningKeyword {
  Word word;
  WordPlaces places;
  Condition next;
  // The word the token carries instead: in a DISPLAY, CHLTYPE( and AUTHTYPE( come out as TYPE.
  // nextCondition looks up that word again without a test for null, so it needs a row of its own
  // with the same place.
  Word standsFor = word;
};
constexpr OpeningKeyword openingKeywords[] = {
    {kwAUTHADD, inCommand, SC_AUTHORITY_LIST},
    {kwAUTHRMV, inCommand, SC_AUTHORITY_LIST},
    {kwCOMPHDR, inCommand, SC_COMPRESSION_LIST},
    {kwCOMPMSG, inCommand, SC_COMPRESSION_LIST},
    {kwSUITEB, inCommand, SC_SUITEB_LIST},
    {kwOBJTYPE, inCommand | inDisplay, SC_VALUE_WORD},
    {kwOPENTYPE, inCommand | inDisplay, SC_VALUE_WORD},
    {kwTRPTYPE, inCommand | inDisplay, SC_VALUE_WORD},
    {kwDEPTH, inCommand | inDisplay, SC_VALUE_WORD},
    {kwREPLACE, inCommand, SC_VALUE_WORD},
    {kwSHARE, inCommand, SC_VALUE_WORD},
    {kwTYPE, inDisplay, SC_VALUE_WORD},
    {kwAUTHTYPE, inDisplay, SC_VALUE_WORD, kwTYPE},
    {kwCHLTYPE, inDisplay, SC_VALUE_WORD, kwTYPE},
    {kwTARGTYPE, inDisplay, SC_VALUE_WORD},
    {kwDISTYPE, inDisplay, SC_VALUE_WORD},
    {kwDURABLE, inDisplay, SC_VALUE_WORD},
    {kwMATCH, inDisplay, SC_VALUE_WORD},
    {kwSUBTYPE, inDisplay, SC_VALUE_WORD},
    {kwCHANNEL, inDisplay, SC_VALUE_NAME},
    {kwCLUSNL, inDisplay, SC_VALUE_NAME},
    {kwCLUSTER, inDisplay, SC_VALUE_NAME},
    {kwADDRESS, inDisplay, SC_VALUE_NAME},
    {kwCLIENTID, inDisplay, SC_VALUE_NAME},
    {kwCLNTUSER, inDisplay, SC_VALUE_NAME},
    {kwQMNAME, inDisplay, SC_VALUE_NAME},
    {kwSSLCERTI, inDisplay, SC_VALUE_NAME},
    {kwSSLPEER, inDisplay, SC_VALUE_NAME},
    {kwWHERE, inDisplay, SC_WHERE},
};

// Looks at the first row of a word and no further. A word with two places needs them joined in one
// row.
const OpeningKeyword* findOpening(Word word, WordPlaces place) {
  const auto* found = std::ranges::find(openingKeywords, word, &OpeningKeyword::word);
  return found != std::end(openingKeywords) && (found->places & place) != 0 ? found : nullptr;
}

// ---- Matching. Each gives a token without text where nothing matches ----

// Where the run of these characters ends that begins at `from`.
std::size_t endOfRun(std::string_view rest, std::string_view characters, std::size_t from = 0) {
  // A run that reaches the end gives npos, which becomes the length.
  return std::min(rest.find_first_not_of(characters, from), rest.size());
}

// Blanks and an opening parenthesis from there on: where they end, or 0.
std::size_t endOfOpening(std::string_view rest, std::size_t from) {
  // The result counts the parenthesis, so 0 is free to mean none. In "TYPE  (" from 4, the blanks
  // end at 6 and the result is 7.
  const auto end = endOfRun(rest, blanks, from);
  return rest.substr(end).starts_with('(') ? end + 1 : 0;
}

// Goes on while the walk accepts the next character and remembers the last complete keyword, so a
// longer word that breaks off falls back to the shorter one.
CommandToken matchKeyword(std::string_view rest, WordPlaces place) {
  CommandToken longest;
  WordWalk walk;
  for (std::size_t length = 1; length <= rest.size() && walk.step(rest[length - 1]); ++length) {
    if (const auto word = walk.wordIn(place); word != noWord)
      longest = {TK_KEYWORD, rest.substr(0, length), word};
    const auto end = endOfOpening(rest, length);
    // Ends the search at once, blanks and parenthesis included: "CHLTYPE (" in a DISPLAY is one
    // token of nine characters.
    if (const auto* opening = end == 0 ? nullptr : findOpening(walk.spelledIn(place), place))
      return {TK_OPENING_KEYWORD, rest.substr(0, end), opening->standsFor};
  }
  return longest;
}

// Matches no sign, so a value is never negative. Without a digit the text is empty and loses in
// matchLongest.
CommandToken matchInteger(std::string_view rest) {
  // Needs a digit behind the prefix. Otherwise 0x is read as the decimal 0, and the x is left for
  // the next token.
  const bool isHexadecimal =
      (rest.starts_with("0x") || rest.starts_with("0X")) && endOfRun(rest, hexadecimalDigits, 2) > 2;
  const std::size_t start = isHexadecimal ? 2 : 0;
  CommandToken token{TK_INTEGER,
                     rest.substr(0, endOfRun(rest, isHexadecimal ? hexadecimalDigits : digits, start))};
  // from_chars leaves the value alone on overflow. Hexadecimal is signed as well: 0xFFFFFFFF gives
  // 2147483647, not -1.
  token.value = std::numeric_limits<std::int32_t>::max();  // stays where the number is larger
  std::from_chars(token.text.begin() + start, token.text.end(), token.value, isHexadecimal ? 16 : 10);
  return token;
}

// Wants digits on both sides of the dot: 12. and .5 give nothing, and of 1.2.3 it takes 1.2.
CommandToken matchDottedNumber(std::string_view rest) {
  const auto dot = endOfRun(rest, digits);
  if (dot == 0 || !rest.substr(dot).starts_with('.')) return {};
  const auto end = endOfRun(rest, digits, dot + 1);
  return end == dot + 1 ? CommandToken{} : CommandToken{TK_URID, rest.substr(0, end)};
}

// Up to the last quote that can close it: in 'a''b without an end, that is the first of the pair.
CommandToken matchQuoted(std::string_view rest) {
  std::size_t end = 0;
  // A doubled quote is stepped over by searching from end + 1. In 'a''b' the quote at 2 has
  // another behind it, so the search resumes at 4 and finds the one at 5; end becomes 6. If no
  // quote closes the text, end stays 0 and the match is empty.
  for (auto quote = rest.find('\'', 1); quote != std::string_view::npos; quote = rest.find('\'', end + 1)) {
    end = quote + 1;
    if (!rest.substr(end).starts_with('\'')) break;
  }
  const auto text = rest.substr(0, end);
  return {text.find('*') == std::string_view::npos ? TK_QUOTED : TK_QUOTED_GENERIC, text};
}

CommandToken matchText(std::string_view rest) {
  if (rest.starts_with('\'')) return matchQuoted(rest);
  const auto text = rest.substr(0, endOfRun(rest, nameCharacters));
  if (text == "*") return {TK_ASTERISK, text};
  return {text.find('*') == std::string_view::npos ? TK_NAME : TK_GENERIC, text};
}

CommandToken matchPunctuation(std::string_view rest, Condition condition) {
  const auto known = conditions[condition].tokens;
  const auto first = rest.substr(0, 1);
  if (first == ")") return {TK_RPAREN, first};
  // In SC_DISPLAY blanks in front of a parenthesis belong to it. Elsewhere they come as a
  // separator of their own, which takeOpening steps over.
  if (const auto end = endOfOpening(rest, 0); condition == SC_DISPLAY && end != 0)
    return {TK_LPAREN, rest.substr(0, end)};
  if (first == "(" && (known & knowsOpening) != 0) return {TK_LPAREN, first};
  if (first == "*" && (known & knowsAsterisk) != 0) return {TK_ASTERISK, first};
  if (first == "," && (known & knowsLists) != 0) return {TK_COMMA, first};
  // Without a separator the run is empty, which matchLongest passes over.
  if ((known & knowsSeparators) != 0) return {TK_SEPARATOR, rest.substr(0, endOfRun(rest, separators))};
  return {};
}

CommandToken matchLongest(std::string_view rest, Condition condition) {
  const auto [words, known] = conditions[condition];
  CommandToken longest = matchKeyword(rest, words);
  const auto consider = [&longest](const CommandToken& token) {
    // Strictly longer, so on a tie the earlier candidate stays and the order of the calls below
    // matters. In SC_WHERE, 12 is as long as a name and stays an integer, while 12AB becomes a
    // name.
    if (token.text.size() > longest.text.size()) longest = token;
  };
  consider(matchPunctuation(rest, condition));
  if ((known & knowsIntegers) != 0) consider(matchInteger(rest));
  if ((known & knowsTexts) != 0) consider(matchText(rest));
  if ((known & knowsDottedNumbers) != 0) consider(matchDottedNumber(rest));
  // Wins only where nothing else has matched. It makes sure that a rest that is not empty yields
  // at least one character, so the scanner moves on.
  consider({TK_UNEXPECTED, rest.substr(0, 1)});
  // Refused as a value word although the keyword matched. The token keeps the whole word, so the
  // position ends behind it.
  if (condition == SC_VALUE_WORD && longest.word == kwUDP) return {TK_UNEXPECTED, longest.text};
  return longest;
}

// ---- The next condition ----

Condition afterCommandKeyword(ScannerState* scanner, Word word) {
  switch (word) {
    case kwDISPLAY: return scanner->returnCondition = SC_DISPLAY;
    // The same word can be an object or an attribute with a value. Behind a topic or a queue type
    // it leads to a value word; otherwise the command goes on. CHLAUTH and SUB work alike with
    // their own flags.
    case kwAUTHREC: return scanner->topicSeen || scanner->queueTypeSeen ? SC_VALUE_WORD : SC_COMMAND;
    case kwCHLAUTH: return scanner->qmgrSeen ? SC_VALUE_WORD : SC_COMMAND;
    case kwSUB: return scanner->topicSeen ? SC_VALUE_WORD : SC_COMMAND;
    case kwQALIAS:
    case kwQLOCAL:
    case kwQMODEL:
    case kwQREMOTE:
    case kwQCLUSTER: scanner->queueTypeSeen = true; break;
    case kwTOPIC: scanner->topicSeen = true; break;
    case kwQMGR: scanner->qmgrSeen = true; break;
    default: break;
  }
  const auto leadsTo = keywordOf(word).leadsTo;
  if ((leadsTo & toValueWord) != 0) return SC_VALUE_WORD;
  return (leadsTo & toValueInteger) != 0 ? SC_VALUE_INT : SC_COMMAND;
}

Condition afterWhereToken(const ScannerState& scanner, const CommandToken& token) {
  if (token.word == kwQMURID) return SC_WHERE_URID;
  if ((keywordOf(token.word).leadsTo & toWhereString) != 0) return SC_WHERE_STRING;
  // While inWhere is set, a closing parenthesis does not lead out of the clause. Once it is
  // cleared, the next separator or parenthesis goes back to SC_DISPLAY.
  return !scanner.inWhere && (token.kind == TK_SEPARATOR || token.kind == TK_RPAREN) ? SC_DISPLAY : SC_WHERE;
}

Condition nextCondition(ScannerState* scanner, const CommandToken& token) {
  const auto now = scanner->condition;
  if (token.kind == TK_OPENING_KEYWORD) {
    if (token.word == kwWHERE) scanner->inWhere = true;
    return findOpening(token.word, conditions[now].words)->next;
  }
  switch (now) {
    case SC_COMMAND:
      return token.kind == TK_LPAREN ? SC_VALUE_NAME : afterCommandKeyword(scanner, token.word);
    case SC_DISPLAY:
      if (token.word == kwCHLTABLE) return SC_VALUE_WORD;
      return token.kind == TK_LPAREN ? SC_VALUE_NAME : SC_DISPLAY;
    case SC_WHERE: return afterWhereToken(*scanner, token);
    // Conditions for values and lists last until the closing parenthesis. returnCondition is
    // SC_COMMAND until DISPLAY has been read, then SC_DISPLAY.
    default: return token.kind == TK_RPAREN ? scanner->returnCondition : now;
  }
}

}  // namespace

CommandToken yylex(ScannerState* scanner) {
  const auto known = conditions[scanner->condition].tokens;
  auto start = std::size_t{scanner->charPosition};
  if ((known & skipsSeparators) != 0) start = endOfRun(scanner->text, separators, start);
  if ((known & knowsLists) != 0) start = endOfRun(scanner->text, blanks, start);

  const auto rest = scanner->text.substr(start);
  // At the end of the text the token has no length, so further calls give TK_END again.
  const auto token = rest.empty() ? CommandToken{} : matchLongest(rest, scanner->condition);
  scanner->charPosition = static_cast<std::uint32_t>(start + token.text.size());
  // Settled before the parser sees the token. A flag that the parser changes afterwards takes
  // effect one token later.
  scanner->condition = nextCondition(scanner, token);
  return token;
}

}  // namespace kx
