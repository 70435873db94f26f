// Cuts the text of a command into tokens. The same characters scan differently by the scanner's condition,
// which the tokens before them have chosen.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/kxsc/vocabulary/keywords.h"

namespace kx {

enum TokenKind : std::uint8_t {
  TK_END,
  TK_KEYWORD,
  TK_OPENING_KEYWORD,  // with its opening parenthesis
  TK_LPAREN,
  TK_RPAREN,
  TK_SEPARATOR,
  TK_COMMA,
  TK_ASTERISK,
  TK_INTEGER,
  TK_NAME,
  TK_GENERIC,
  TK_QUOTED,
  TK_QUOTED_GENERIC,
  TK_URID,
  TK_UNEXPECTED,
};

struct CommandToken {
  TokenKind kind = TK_END;
  std::string_view text{};  // in the command, as typed
  Word word = noWord;       // of the two kinds of keywords
  std::int32_t value = 0;   // of an integer
};

enum Condition : std::uint8_t {
  SC_COMMAND,
  SC_VALUE_WORD,
  SC_VALUE_NAME,
  SC_VALUE_INT,
  SC_DISPLAY,
  SC_WHERE,
  SC_WHERE_STRING,
  SC_WHERE_URID,
  SC_COMPRESSION_LIST,
  SC_AUTHORITY_LIST,
  SC_SUITEB_LIST,
};

struct ScannerState {
  std::string_view text;
  std::uint32_t charPosition = 0;  // skipped separators count, too
  Condition condition = SC_COMMAND;
  Condition returnCondition = SC_COMMAND;  // behind a value's closing parenthesis
  bool queueTypeSeen = false;
  bool topicSeen = false;
  bool qmgrSeen = false;
  bool inWhere = false;  // until the parser has the whole clause
};

// The text ends at a NUL.
inline ScannerState upySetInput(std::string_view text) {
  return {text.substr(0, text.find('\0'))};
}

// The longest token that the condition knows; of two as long, the keyword.
CommandToken yylex(ScannerState* scanner);

}  // namespace kx
