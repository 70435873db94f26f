// For the files of this folder: one parse, and the reading of its tokens.
//
// The parser fails at the first token with which no command can go on, and reads none before it needs it. So
// the scanner's position is where the user's mistake ends. Every step answers false when the parse has
// failed.
#pragma once

#include <optional>
#include <vector>

#include "lib/kxsc/language/parse_command.h"
#include "lib/kxsc/language/parse_storage.h"
#include "lib/kxsc/language/scanner.h"
#include "lib/kxsc/pcf/pcf_writer.h"

namespace kx {

struct Command;
struct Variant;

// Parameters in a slot lead the message, in the order of the slots. All others follow as they were typed.
constexpr int slotCount = 5;
constexpr int workArea = -1;

// What stood between parentheses: in upper case, or without its quotes. Empty quotes give one blank.
struct TextValue {
  std::string_view text{};
  bool wasEmpty = false;
  bool isGeneric = false;
  bool isLoneAsterisk = false;
};

struct GivenInteger {
  std::int32_t id;
  std::int32_t value;
};

struct UpyParseState {
  ScannerState Scanner;
  std::optional<CommandToken> Ahead{};
  bool SeparatorWaits = false;  // in front of Ahead

  std::uint32_t ErrorCode = parseSyntaxError;
  UpyErrorRecord Record{};

  // What has been read of the command.
  const Command* Row = nullptr;
  const Variant* Type = nullptr;
  std::int32_t NameId = 0;
  std::optional<TextValue> Name{};
  std::optional<TextValue> NameExtension{};  // of a connection
  bool IsCopy = false;
  bool HasAttributes = false;
  bool IsRestricted = false;

  // The message so far.
  UpyStorage Storage{};
  PcfWriter Parameter{};  // the one that is being built
  std::optional<std::int32_t> CommandCode{};
  std::string_view Slots[slotCount]{};
  std::span<char> WorkArea{};
  std::size_t WorkAreaUsed = 0;
  std::int32_t ParameterCount = 0;
  std::vector<GivenInteger> IntegerRegister{};
  std::vector<std::int32_t> StringRegister{};
  std::vector<std::int32_t> Selectors{};
  bool SelectsAll = false;
  std::int32_t FilterAttribute = 0;
  bool FilterComplete = false;
};

// False, for the caller to return.
inline bool fail(UpyParseState* parse, std::uint32_t code) {
  parse->ErrorCode = code;
  return false;
}

const CommandToken& peekToken(UpyParseState* parse);
CommandToken nextToken(UpyParseState* parse);

// These take the next token only if it is the one. For a keyword, a separator in front of it is taken along.
bool takeToken(UpyParseState* parse, TokenKind kind);
bool takeSeparatedKeyword(UpyParseState* parse, Word word, CommandToken* keyword);

// The opening parenthesis behind a keyword, unless the keyword has brought it along. Takes nothing where none
// follows.
bool takeOpening(UpyParseState* parse, const CommandToken& keyword);

// None for a token that is no text.
std::optional<TextValue> textOf(UpyParseState* parse, const CommandToken& token);
// A text and the closing parenthesis.
bool readText(UpyParseState* parse, std::optional<TextValue>* value);

}  // namespace kx
