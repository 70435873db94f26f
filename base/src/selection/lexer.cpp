/*
 * Keeps the place, line and column in the selection, so that a call goes on where the one before
 * it stopped. ksiLex clears the leaf and calls nextToken, which picks the engine by the encoding;
 * scanWith then looks up the classes of name characters and runs a fresh Scanner. That skips white
 * space, tries the operators, and tells strings, byte strings, numbers and words apart by their
 * first character. Syntax is compared by the ASCII meaning of a unit, so one set of rules serves
 * ASCII, EBCDIC and UTF-16.
 */
#include "base/src/selection/lexer.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <optional>

#include "base/src/selection/character_classes.h"
#include "base/src/selection/leaves.h"
#include "base/src/selection/lexer_engines.h"
#include "base/src/selection/tracing.h"

namespace kx {
namespace {

struct Spelling {
  std::string_view text;
  Token token;
};

// These must be in upper case, since spells raises only the letters of the scanned text.
constexpr Spelling keywords[] = {{"OR", TOK_OR},         {"IN", TOK_IN},          {"IS", TOK_IS},
                                 {"AND", TOK_AND},       {"NOT", TOK_NOT},        {"LIKE", TOK_LIKE},
                                 {"NULL", TOK_NULL},     {"TRUE", TOK_TRUE},      {"FALSE", TOK_FALSE},
                                 {"ESCAPE", TOK_ESCAPE}, {"BETWEEN", TOK_BETWEEN}};

// The longer ones first.
constexpr Spelling operators[] = {{"<=", TOK_LE},   {"<>", TOK_NE},  {">=", TOK_GE},    {"<", TOK_LT},
                                  {">", TOK_GT},    {"=", TOK_EQ},   {"(", TOK_LPAREN}, {")", TOK_RPAREN},
                                  {",", TOK_COMMA}, {"+", TOK_PLUS}, {"-", TOK_MINUS},  {"*", TOK_TIMES},
                                  {"/", TOK_DIV}};

// The names stand in the order of the enumerators, because the distance from TOK_ERROR is the
// index: TOK_IN is 263, so it is names[5].
const char* nameOf(Token token) {
  constexpr const char* names[] = {"TOK_ERROR",
                                   "TOK_AND",
                                   "TOK_BETWEEN",
                                   "TOK_NOT_BETWEEN",
                                   "TOK_ESCAPE",
                                   "TOK_IN",
                                   "TOK_IS",
                                   "TOK_LIKE",
                                   "TOK_NOT",
                                   "TOK_OR",
                                   "TOK_FALSE",
                                   "TOK_NULL",
                                   "TOK_TRUE",
                                   "TOK_COMMA",
                                   "TOK_LPAREN",
                                   "TOK_RPAREN",
                                   "TOK_LT",
                                   "TOK_GT",
                                   "TOK_LE",
                                   "TOK_GE",
                                   "TOK_NE",
                                   "TOK_EQ",
                                   "TOK_PLUS",
                                   "TOK_MINUS",
                                   "TOK_TIMES",
                                   "TOK_DIV",
                                   "TOK_IDENTIFIER",
                                   "TOK_QUOTED_IDENTIFIER",
                                   "TOK_INTEGER_LITERAL",
                                   "TOK_FLOATING_POINT_LITERAL",
                                   "TOK_STRING_LITERAL"};
  // Catches a missing or surplus name, but not two that have changed places.
  static_assert(std::size(names) == TOK_STRING_LITERAL - TOK_ERROR + 1);
  if (token == tokenEnd) return "Nothing parsed";
  // tokenInternalFailure lies below TOK_ERROR and comes out as "Unknown".
  return token >= TOK_ERROR ? names[token - TOK_ERROR] : "Unknown";
}

constexpr char upper(char character) {
  return character >= 'a' && character <= 'z' ? static_cast<char>(character - 'a' + 'A') : character;
}

constexpr bool isDigit(char character) {
  return character >= '0' && character <= '9';
}

// -1 for what is no digit.
constexpr int hexValue(char character) {
  if (isDigit(character)) return character - '0';
  return upper(character) >= 'A' && upper(character) <= 'F' ? upper(character) - 'A' + 10 : -1;
}

// A character of a name, and the units that it takes.
struct Character {
  char16_t point;
  std::size_t units;
};

std::optional<Character> refuseUtf8(const char* why) {
  xtr_parms("%s", why);
  return std::nullopt;
}

// Names end below U+FFFE.
std::optional<Character> decodeUtf8(std::string_view text) {
  // The text must not be empty, and characterAt has already dealt with bytes below 0x80.
  const auto lead = static_cast<unsigned char>(text[0]);
  // 0x80 to 0xBF are continuation bytes, and 0xC0 and 0xC1 could begin only overlong forms.
  if (lead < 0xC2) return refuseUtf8("Invalid UTF-8 data detected");
  // Four-byte characters lie above U+FFFF and would not fit into the one char16_t of a Character.
  if (lead >= 0xF0) return refuseUtf8("Surrogates detected! These are invalid");
  const std::size_t length = lead < 0xE0 ? 2 : 3;
  if (text.size() < length) return refuseUtf8("EOF hit in input");

  // The lead byte gives the top five or four bits, and each byte behind it six more. E2 82 AC
  // gives 0x02, then 0x82, then 0x20AC.
  unsigned point = lead & (length == 2 ? 0x1F : 0x0F);
  for (const char byte : text.substr(1, length - 1)) {
    if ((byte & 0xC0) != 0x80) return refuseUtf8("Error in supplementary character");
    point = point << 6 | (byte & 0x3F);
  }
  // Two bytes cannot be overlong here, since a lead of at least 0xC2 gives at least 0x80.
  const bool isOverlong = length == 3 && point < 0x800;
  if (isOverlong || (point >= 0xD800 && point <= 0xDFFF)) return refuseUtf8("Invalid second UTF-8 byte");
  if (point >= 0xFFFE) return refuseUtf8("Invalid scalar value detected");
  return Character{static_cast<char16_t>(point), length};
}

// Scans one token.
template <typename Engine>
class Scanner {
 public:
  Scanner(ksiSelection& selection, const IdentifierClasses& classes, ksiSelector** value)
      : selection_(selection), classes_(classes), value_(value) {}

  Token scan() {
    if (traceIsOn()) xtr_parms("Using %s parsing engine", Engine::name);
    skipSpace();
    // White space alone ends here with hasContent still unset, which tells an empty text from one
    // with tokens.
    if (!has(0)) return tokenEnd;
    selection_.hasContent = true;
    // Kept from behind the white space, before the scan moves on, so that they name the token's
    // first character.
    line_ = selection_.line;
    column_ = selection_.column;

    // take accepts a mere prefix, so with "<" tried before "<=" the text "<=" would become two
    // tokens. "+" and "-" are taken here too, hence no number begins with a sign.
    for (const auto& [text, token] : operators) {
      if (take(text)) return token;
    }
    if (at(0) == '\'') return scanString();
    if (at(0) == '"') return scanByteString();
    if (at(0) == '.' && !isDigit(at(1))) return discard("ERROR(): digit must follow leading dot");
    if (at(0) == '.' || isDigit(at(0))) return scanNumber();
    return scanWord();
  }

 private:
  using Unit = typename Engine::Unit;

  // ---- The text, counted from the scan's position ----

  bool has(std::size_t ahead) const { return selection_.scanPosition + ahead < selection_.textLength; }

  // Needs has(ahead). Positions count units while textCopy is indexed in bytes, and the copy by
  // memcpy works at any alignment.
  Unit unit(std::size_t ahead) const {
    Unit read;
    std::memcpy(&read, &selection_.textCopy[(selection_.scanPosition + ahead) * sizeof read], sizeof read);
    return read;
  }

  // The '\0' behind the end matches no operator, digit or letter, so callers may look ahead
  // without asking has first.
  char at(std::size_t ahead) const { return has(ahead) ? Engine::meaning(unit(ahead)) : '\0'; }

  // Letters in either case.
  bool spells(std::string_view text, std::size_t ahead = 0) const {
    return std::ranges::all_of(text, [&](char wanted) { return upper(at(ahead++)) == wanted; });
  }

  void advance(std::size_t units = 1) {
    selection_.scanPosition += units;
    selection_.column += static_cast<std::uint32_t>(units);
  }

  bool take(std::string_view text) {
    if (!spells(text)) return false;
    advance(text.size());
    return true;
  }

  void skipSpace() {
    while (has(0) && Engine::isSpace(unit(0))) {
      // Must be read before advance, which makes unit(0) the next one.
      const bool endsLine = unit(0) == Engine::lineBreak;
      advance();
      if (endsLine) {
        ++selection_.line;
        selection_.column = 1;
      }
    }
  }

  // ---- How a token ends ----

  Token withLeaf(Token token, ksiSelector* leaf) {
    // ksiSelector_new stamps a node with the scan's current position, which by now is behind the
    // token. The leaf must not be null.
    leaf->line = line_;
    leaf->column = column_;
    *value_ = leaf;
    return token;
  }

  // Gives text_ away, so a Scanner is good for one token.
  Token literal(Token token, ValueType type) {
    return withLeaf(token, makeLiteralLeaf(selection_, type, std::move(text_)));
  }

  // Moving to the end keeps the parser from reading on in the middle of a broken token. Without a
  // reason the cause has been traced already.
  Token discard(const char* why = nullptr) {
    if (why != nullptr) xtr_parms("%s", why);
    selection_.scanPosition = selection_.textLength;
    return TOK_ERROR;
  }

  // ---- Strings ----

  Token scanString() {
    for (advance(); has(0); advance()) {
      // take steps over a quote. If another follows, the pair stands for one quote and the second
      // is appended below: 'it''s' gives it's. At the end of the text at(0) is '\0', so a closing
      // quote there counts as well.
      if (take("'") && at(0) != '\'') return literal(TOK_STRING_LITERAL, ValueType::string);
      // The unit is kept as it stands, in the selection's encoding, unlike the ASCII text of
      // numbers.
      text_.append(unit(0));
    }
    xtr_parms("ERROR(): opening ' (apostrophe) is at line %u column %u of selector-string.", line_, column_);
    return discard();
  }

  Token scanByteString() {
    // The shortest form has six units, so the unit at place 5 must exist.
    constexpr std::string_view shortest = "\"0x00\"";
    if (!has(shortest.size() - 1)) return discard("ERROR(): syntax error in byte string definition");
    if (!take("\"0X")) return discard("ERROR(): syntax error in byte string definition, 0x not found");
    do {
      // Two digits and at least one unit behind them, which is a closing quote or the next pair.
      if (!has(2)) return discard("ERROR(): syntax error in byte string definition, no closing quote");
      const int high = hexValue(at(0)), low = hexValue(at(1));
      if (high < 0 || low < 0)
        return discard("ERROR(): syntax error in byte string definition, invalid hex char");
      // Two digits make one byte: 1F gives 1 * 16 + 15 = 31.
      text_.append(static_cast<char16_t>(high * 16 + low));
      advance(2);
    } while (!take("\""));
    return literal(TOK_QUOTED_IDENTIFIER, ValueType::byteString);
  }

  // ---- Numbers: their text is kept in ASCII, without "x" and suffix ----

  void keepOne() {
    text_.append(at(0));
    advance();
  }

  void keepDigits() {
    while (isDigit(at(0))) keepOne();
  }

  Token scanNumber() {
    text_.append(' ');  // the place of a sign, which only the parser knows
    // Has to come before keepDigits, which would take the 0 and leave the x to begin a name.
    if (spells("0X")) return scanHexadecimal();
    keepDigits();
    const bool hasFraction = at(0) == '.';
    if (hasFraction) {
      keepOne();
      keepDigits();
    }
    // An exponent may follow the digits directly, so 1E3 is a real number without a point.
    const bool hasExponent = spells("E");
    if (hasExponent && !scanExponent()) return discard("ERROR(): Syntax error");
    const bool hasSuffix = take("D") || take("F");
    // Decided before classifyInteger, so that a leading 0 means octal only for whole numbers: 09.5
    // is a real number, while 09 is an error.
    if (hasFraction || hasExponent || hasSuffix)
      return literal(TOK_FLOATING_POINT_LITERAL, ValueType::realText);
    take("L");
    return classifyInteger();
  }

  // Without digits it is the number 0; an "x" that ends the text is then a name.
  Token scanHexadecimal() {
    // The 0 stays in the text and the x is dropped, so 0x1F is kept as " 01F".
    keepOne();
    if (has(1)) advance();
    if (hexValue(at(0)) < 0) return literal(TOK_INTEGER_LITERAL, ValueType::decimalText);
    while (hexValue(at(0)) >= 0) keepOne();
    // D and F are no suffixes here, since the loop has taken them as digits.
    take("L");
    return literal(TOK_INTEGER_LITERAL, ValueType::hexadecimalText);
  }

  bool scanExponent() {
    keepOne();
    if (at(0) == '+' || at(0) == '-') keepOne();
    // A bare 1E or 1E+ is refused, not split into a number and a name.
    if (!isDigit(at(0))) return false;
    keepDigits();
    return true;
  }

  Token classifyInteger() {
    // Drops the blank kept for the sign. At least one digit is left, because a number without a
    // point has begun with one.
    const std::string_view digits = std::string_view(text_.byteData).substr(1);
    // A single 0 is decimal, as is 120; 017 goes on and becomes octal.
    if (digits.size() == 1 || digits[0] != '0') return literal(TOK_INTEGER_LITERAL, ValueType::decimalText);
    if (digits.find_first_of("89") != digits.npos) return discard("ERROR(): Syntax error");
    return literal(TOK_INTEGER_LITERAL, ValueType::octalText);
  }

  // ---- Keywords and names ----

  std::optional<Character> characterAt(std::size_t ahead) const {
    // Outside UTF-8 a unit is taken as a character. In UTF-8 units are bytes, so the scan's
    // position can index textCopy directly.
    if (!selection_.encoding.isUtf8() || unit(ahead) < 0x80) return Character{unit(ahead), 1};
    return decodeUtf8(std::string_view(selection_.textCopy).substr(selection_.scanPosition + ahead));
  }

  // In units; nothing when the text is malformed.
  std::optional<std::size_t> wordLength() const {
    // Only measures and leaves the scan's position alone, so that scanWord can still compare the
    // word with the keywords.
    std::size_t length = 0;
    while (has(length)) {
      const std::optional<Character> character = characterAt(length);
      if (!character) return std::nullopt;
      if (!(length == 0 ? classes_.first : classes_.following)[character->point]) break;
      length += character->units;
    }
    return length;
  }

  Token scanWord() {
    const std::optional<std::size_t> length = wordLength();
    // decodeUtf8 has traced the cause.
    if (!length) return discard();
    if (*length == 0) {
      return discard("ERROR(): Syntax error ! Any Keyword/TOK_IDENTIFIER _must_ start with a \"letter\"");
    }
    for (const auto& [text, token] : keywords) {
      // The lengths must agree, else ORDER would be read as OR. A keyword leaves *value null.
      if (text.size() == *length && take(text))
        return token == TOK_NOT && takeBetween() ? TOK_NOT_BETWEEN : token;
    }
    // No keyword was taken, so the position is still at the word's first unit.
    for (std::size_t place = 0; place < *length; ++place) text_.append(unit(place));
    advance(*length);
    ksiSelector* leaf = makeIdentifierLeaf(selection_, std::move(text_));
    return leaf != nullptr ? withLeaf(TOK_IDENTIFIER, leaf) : discard();
  }

  // NOT BETWEEN is one token, since the parser looks only one ahead.
  bool takeBetween() {
    // Called with NOT already taken. It looks ahead without moving, so that a NOT before anything
    // else stands alone and the scan goes on right behind it.
    constexpr std::string_view between = "BETWEEN";
    std::size_t spaces = 0;
    while (has(spaces) && Engine::isSpace(unit(spaces))) ++spaces;
    // For "NOT  BETWEEN 1" there are 2 spaces and behind is 9, the blank before the 1. The unit
    // there must exist and must not continue a name, as it would in BETWEENS.
    const std::size_t behind = spaces + between.size();
    if (spaces == 0 || !spells(between, spaces) || !has(behind) || classes_.following[unit(behind)])
      return false;
    // Not advance(spaces), which would miss the line breaks between the two words.
    skipSpace();
    return take(between);
  }

  ksiSelection& selection_;
  const IdentifierClasses& classes_;
  ksiSelector** value_;
  std::uint32_t line_ = 0, column_ = 0;  // of the token's first character
  // The text of a literal or name while it is gathered.
  ksiDynBuf text_;
};

template <typename Engine>
Token scanWith(ksiSelector** value, ksiSelection& selection) {
  const IdentifierClasses* classes = nullptr;
  // The scan has not moved when this fails, and no leaf is made.
  if (ksiCheckCCSID(selection.encoding.ccsid, &classes) != rcOk) return tokenInternalFailure;
  return Scanner<Engine>(selection, *classes, value).scan();
}

constexpr auto ksiLexAscii = scanWith<AsciiEngine>;
constexpr auto ksiLexEbcdic = scanWith<EbcdicEngine>;
constexpr auto ksiLexUnicode = scanWith<UnicodeEngine>;

Token nextToken(ksiSelector** value, ksiSelection& selection) {
  try {
    switch (selection.encoding.lexerEngine) {
      case LexerEngine::ascii: return ksiLexAscii(value, selection);
      case LexerEngine::ebcdic: return ksiLexEbcdic(value, selection);
      case LexerEngine::unicode: return ksiLexUnicode(value, selection);
      case LexerEngine::none: break;
    }
    return tokenInternalFailure;
  } catch (const std::bad_alloc&) {
    xtr_parms("ERROR(): Memory allocation error");
    selection.hasContent = true;  // else the text would pass for an empty one, which selects everything
    // The same state that discard leaves, since the exception has passed it by.
    selection.scanPosition = selection.textLength;
    return TOK_ERROR;
  }
}

}  // namespace

// The leaf is cleared before anything can fail, and withLeaf sets it only once the leaf exists, so
// a failed call leaves null.
Token ksiLex(ksiSelector** value, ksiSelection& selection) noexcept {
  const FunctionTrace trace(componentSelection, selectionFunctionLex);
  *value = nullptr;
  const Token token = nextToken(value, selection);
  if (traceIsOn()) xtr_parms("Token %s", nameOf(token));
  return token;
}

}  // namespace kx
