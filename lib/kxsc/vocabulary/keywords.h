// The words of the command language. keyword_rows.h spells them; everything else names them by enumerator.
#pragma once

#include <cstdint>
#include <string_view>

namespace kx {

enum Word : std::uint16_t {
  noWord,
#define KX_WORD(spelling, conditions, leadsTo) kw##spelling,
#define KX_SHORT(spelling, word, conditions)
#define KX_TEXT(name, text) kw##name,
#include "lib/kxsc/vocabulary/keyword_rows.h"
#undef KX_WORD
#undef KX_SHORT
#undef KX_TEXT
  wordCount
};

// The conditions of the scanner that know a word.
using WordPlaces = std::uint8_t;
constexpr WordPlaces nowhere = 0;  // only shown, or known only with a parenthesis
constexpr WordPlaces inCommand = 0x01;
constexpr WordPlaces inDisplay = 0x02;
constexpr WordPlaces inValue = 0x04;
constexpr WordPlaces inWhere = 0x08;
constexpr WordPlaces inWhereValue = 0x10;  // behind an attribute whose value is no word
constexpr WordPlaces inCompression = 0x20;
constexpr WordPlaces inAuthority = 0x40;
constexpr WordPlaces inSuiteB = 0x80;

// The condition that a word leads to: the first two from a command, the last inside WHERE.
constexpr std::uint8_t stays = 0;
constexpr std::uint8_t toValueWord = 0x1;
constexpr std::uint8_t toValueInteger = 0x2;
constexpr std::uint8_t toWhereString = 0x4;

struct Keyword {
  std::string_view spelling;
  WordPlaces places;
  std::uint8_t leadsTo;
};

const Keyword& keywordOf(Word word);

inline std::string_view spellingOf(Word word) {
  return keywordOf(word).spelling;
}

// Goes through the spellings a character at a time, in either case.
class WordWalk {
 public:
  // False when no spelling goes on like this.
  bool step(char next);

  // What the characters so far spell there, in a long or a short form; noWord when nothing.
  Word wordIn(WordPlaces place) const;
  // The same, also where that word is not known by itself.
  Word spelledIn(WordPlaces place) const;

 private:
  std::uint16_t node_ = 0;
};

}  // namespace kx
