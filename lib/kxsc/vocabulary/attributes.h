// One row for each parameter identifier: how its value is typed, and how it is shown.
#pragma once

#include <cstdint>
#include <span>

#include "lib/kxsc/pcf/identifiers.h"
#include "lib/kxsc/vocabulary/keywords.h"

namespace kx {

enum class Kind : std::uint8_t {
  // Integers
  number,   // or one of its value words
  word,     // one of its value words
  anyWord,  // a number or any value word; its values mean nothing
  flag,     // a value word stands alone, in the place of the keyword
  yesOrNo,  // typed as a text
  // Integer lists
  wordList,
  pair,  // two figures of a status
  // The rest
  string,
  stringList,
  bytes,  // typed in hexadecimal
};

constexpr bool isInteger(Kind kind) {
  return kind <= Kind::yesOrNo;
}
constexpr bool isText(Kind kind) {
  return kind == Kind::string || kind == Kind::stringList;
}

enum class Use : std::uint8_t {
  everywhere,
  typed,        // a response shows the number
  shown,        // no command sets it
  restricting,  // only where a DISPLAY is restricted to some objects
};

struct ValueWord {
  Word word;
  std::int32_t value;
  Use use = Use::everywhere;
};
using ValueWords = std::span<const ValueWord>;

// Of a number, or of the length of a text or of each text of a list.
struct Limits {
  std::int32_t least;
  std::int32_t most;
};
constexpr Limits usualRange{0, 999'999'999};

// What the parser asks besides the kind.
enum class Input : std::uint8_t {
  plainly,
  wordsAlone,  // a number: typed by its value words only
  byClause,    // a text: its keyword sets it only where a clause of the command names it
  staysEmpty,  // a text: an empty one in a filter does not become a blank
};

// What the responses ask.
enum class Shown : std::uint8_t {
  plainly,
  never,
  generic,  // by its identifier, as if it had no row
  signedNumber,
  hexadecimal,
  options,      // each value word names a bit
  comment,      // on a comment line
  blankBehind,  // a number: behind the parenthesis; a pair: behind the comma
  ownLine,
  converted,  // to the character set of the process, and not trimmed
};

struct Attribute {
  std::int32_t id;
  Word keyword;
  Kind kind;
  ValueWords values{};
  Limits limits = usualRange;
  Shown shown = Shown::plainly;
  Input input = Input::plainly;
};

// In the order of their identifiers.
std::span<const Attribute> allAttributes();

// Each gives none when there is no such row.
const Attribute* findAttribute(std::int32_t id);
const ValueWord* findWord(ValueWords values, Word word);
const ValueWord* findShownValue(ValueWords values, std::int32_t value);

}  // namespace kx
