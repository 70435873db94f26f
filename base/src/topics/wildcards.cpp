/*
 * Compiles a topic filter into pieces and matches names against them. A piece holds only an offset
 * and a length, so the filter's text has to come along to every match. ktpFindWildcard finds the
 * next wildcard of the chosen scheme, ktpSubstringLength cuts one piece there, and
 * ktpCompileWildcard collects the pieces. The two matchers then walk the pieces and take what each
 * one matches off the front of the name. Behind a '#' or '*' they call themselves, through
 * matchesAnyEnd, for the remaining pieces.
 */
#include "base/src/topics/wildcards.h"

#include <algorithm>
#include <bit>
#include <new>

#include "platform/common/failure_records.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::size_t none = std::string_view::npos;
constexpr char escape = '%';
constexpr std::size_t escapeLength = 2;

constexpr int wildcardFunction = 0;  // in traces and failure records, within componentClient

// With both bits set, or neither, the outcome is no scheme at all: ktpFindWildcard then finds
// nothing and ktpMatchString returns rcNoWildcardScheme.
std::uint32_t schemeOf(std::uint32_t options) {
  return options & (wildcardCharacters | wildcardLevels);
}

std::uint32_t optionsOf(std::int32_t selector) {
  return selector == selectorOfCharacterWildcards ? wildcardCharacters : wildcardLevels;
}

// Only an escape at the filter's end is shorter than its piece.
std::string_view textOf(const FilterPiece& piece, std::string_view filter) {
  return filter.substr(piece.Offset, piece.Length);
}

// In "a/+/b" the '+' fills its level, in "a+/b" it is plain text. The tests for the two ends come
// first and keep the index inside the filter.
bool fillsLevel(std::string_view filter, std::size_t place) {
  return (place == 0 || filter[place - 1] == '/') && (place + 1 == filter.size() || filter[place + 1] == '/');
}

// Escapes pair up from the left, so only an odd run in front escapes this place: the '*' is plain
// in "%*" but a wildcard in "%%*".
bool isEscaped(std::string_view filter, std::size_t place) {
  std::size_t escapes = 0;
  while (escapes < place && filter[place - escapes - 1] == escape) ++escapes;
  return escapes % 2 == 1;
}

// ---- Steps of a match: each takes what it matches off the name ----

bool takeText(std::string_view text, std::string_view* name) {
  if (!name->starts_with(text)) return false;
  name->remove_prefix(text.size());
  return true;
}

bool takeCharacter(std::string_view* name) {
  if (name->empty()) return false;
  // The first byte of a UTF-8 character tells its length by its leading one bits: 0xC3 is
  // 11000011, so two bytes. ASCII has none, which the clamp below turns into one byte.
  const int leadingOnes = std::countl_one(static_cast<unsigned char>(name->front()));
  if (leadingOnes == 1) return false;  // the middle of a character
  const auto length = static_cast<std::size_t>(std::clamp(leadingOnes, 1, 4));
  if (length > 1) xtr_parms("Multi-byte UTF-8 character found, length %u", static_cast<unsigned>(length - 1));
  if (length > name->size()) return false;
  name->remove_prefix(length);
  return true;
}

using Matcher = bool (*)(std::span<const FilterPiece>, std::string_view, std::string_view);

// Whether the pieces behind a '#' or '*' match an end of the name, be it the empty one.
bool matchesAnyEnd(Matcher match, std::span<const FilterPiece> pieces, std::string_view filter,
                   std::string_view name) {
  if (pieces.empty()) return true;
  // The last round tries the empty end, which pieces that need no text can still match.
  for (std::size_t start = 0; start <= name.size(); ++start)
    if (match(pieces, filter, name.substr(start))) return true;
  return false;
}

// Refuses most names before a search: a filter that ends with plain text needs a name that does.
bool hasWrongEnd(std::span<const FilterPiece> pieces, std::string_view filter, std::string_view special,
                 std::string_view name) {
  // A lone piece is left to the matcher, which compares it anyway. The last piece is never empty,
  // since only a piece with a '#' behind it gets shortened, so front() is allowed below.
  if (pieces.size() < 2) return false;
  const std::string_view last = textOf(pieces.back(), filter);
  return special.find(last.front()) == none && !name.ends_with(last);
}

}  // namespace

// ---- Compiling ----

std::size_t ktpFindWildcard(std::string_view filter, std::size_t position, std::uint32_t options) {
  const bool byLevels = schemeOf(options) == wildcardLevels;
  if (!byLevels && schemeOf(options) != wildcardCharacters) return none;
  for (;; ++position) {
    // A wildcard character that does not count in its place is passed over and the search goes on
    // behind it.
    position = filter.find_first_of(byLevels ? "#+" : "*?", position);
    if (position == none || (byLevels ? fillsLevel(filter, position) : !isEscaped(filter, position)))
      return position;
  }
}

std::size_t ktpSubstringLength(std::string_view filter, std::size_t position, std::uint32_t options) {
  // Without a wildcard ahead, npos becomes the filter's size. If the end is then the position
  // itself, there is either a wildcard here, of length 1, or nothing left.
  std::size_t end = std::min(ktpFindWildcard(filter, position, options), filter.size());
  if (end == position) return position < filter.size() ? 1 : 0;
  if (schemeOf(options) == wildcardCharacters) {
    if (filter[position] == escape) return escapeLength;
    // Text also stops before an escape. "ab%*c*" is cut into "ab", "%*", "c" and "*".
    end = std::min(end, filter.find(escape, position));
  }
  return end - position;
}

std::size_t ktpCountSubstrings(std::string_view filter, std::uint32_t options) {
  std::size_t count = 0;
  // Inside the filter a piece has at least one byte, so the loop ends.
  for (std::size_t position = 0; position < filter.size(); ++count)
    position += ktpSubstringLength(filter, position, options);
  return count;
}

KTWC ktpCompileWildcard(std::string_view filter, std::uint32_t options) {
  KTWC compiled;
  std::vector<FilterPiece>& pieces = compiled.Pieces;
  pieces.reserve(ktpCountSubstrings(filter, options));
  for (std::uint32_t position = 0; position < filter.size(); position += pieces.back().Length) {
    // For "a/#" the first piece is {0, 2} until the '#' is reached, and then becomes "a" with the
    // flag. This has to wait for the next round, as the loop has by then used the full length to
    // step over the '/'.
    if (schemeOf(options) == wildcardLevels && filter[position] == '#' && !pieces.empty()) {
      pieces.back().Flags |= pieceBeforeAnyLevels;
      --pieces.back().Length;
    }
    pieces.push_back(
        {position, static_cast<std::uint32_t>(ktpSubstringLength(filter, position, options)), 0});
  }
  compiled.Levels = ktpCountLevels(filter, compiled, options);
  xtr_FNC_data(componentClient, wildcardFunction, "Wild card substrings", pieces.data(),
               std::span(pieces).size_bytes());
  return compiled;
}

std::uint32_t ktpCountLevels(std::string_view filter, const KTWC& compiled, std::uint32_t options) {
  if (compiled.Pieces.empty()) return 0;
  const std::string_view anything = schemeOf(options) == wildcardLevels ? "#" : "*";
  // A name's first level has no '/' before it and is added here, unless the filter starts with '/'
  // or with the wildcard for anything. So "a/b/#" counts 2 and "#/b" counts 1.
  std::uint32_t levels = filter.front() != '/' && textOf(compiled.Pieces.front(), filter) != anything ? 1 : 0;
  for (const FilterPiece& piece : compiled.Pieces)
    levels += static_cast<std::uint32_t>(std::ranges::count(textOf(piece, filter), '/'));
  return levels;
}

// ---- Matching ----

bool ktpMatchLevels(std::span<const FilterPiece> pieces, std::string_view filter, std::string_view name) {
  if (hasWrongEnd(pieces, filter, "#+", name)) return false;
  for (; !pieces.empty(); pieces = pieces.subspan(1)) {
    const std::string_view text = textOf(pieces.front(), filter);
    if (text == "#") return matchesAnyEnd(ktpMatchLevels, pieces.subspan(1), filter, name);
    if (text == "+") {
      // A level may be empty, so "a/+" matches "a/".
      name.remove_prefix(std::min(name.find('/'), name.size()));
      continue;
    }
    if (!takeText(text, &name)) return false;
    // "a/#" matches "a" and "a/b" but not "ab": after the shortened text the name must end or go
    // on with '/'.
    if ((pieces.front().Flags & pieceBeforeAnyLevels) != 0 && !name.empty() && name.front() != '/')
      return false;
  }
  return name.empty();
}

bool ktpMatchChars(std::span<const FilterPiece> pieces, std::string_view filter, std::string_view name) {
  if (hasWrongEnd(pieces, filter, "*?%", name)) return false;
  for (; !pieces.empty(); pieces = pieces.subspan(1)) {
    const std::string_view text = textOf(pieces.front(), filter);
    if (text == "*") return matchesAnyEnd(ktpMatchChars, pieces.subspan(1), filter, name);
    // An escape's piece keeps its '%', so "%?" is not mistaken for the wildcard, and only its
    // second byte is compared. A '%' that ends the filter has no second byte and matches nothing.
    const bool isTaken = text == "?" ? takeCharacter(&name)
                         : text.front() == escape
                             ? text.size() == escapeLength && takeText(text.substr(1), &name)
                             : takeText(text, &name);
    if (!isTaken) return false;
  }
  return name.empty();
}

std::int32_t ktpMatchString(std::string_view filter, const KTWC& compiled, std::uint32_t options,
                            std::string_view name) {
  if (!name.empty())
    xtr_FNC_data(componentClient, wildcardFunction, "Match string", name.data(), name.size());
  xtr_parms("Options %d", static_cast<int>(options));
  switch (schemeOf(options)) {
    case wildcardCharacters: return ktpMatchChars(compiled.Pieces, filter, name);
    case wildcardLevels: return ktpMatchLevels(compiled.Pieces, filter, name);
    default:
      xcsFFSTSFn({"wildcards", __LINE__}, componentClient, wildcardFunction, 1, rcNoWildcardScheme,
                 {.number = {static_cast<std::int32_t>(options)}});
      return rcNoWildcardScheme;
  }
}

// ---- For subscriptions ----

bool ktpHasWildcard(std::string_view topic, std::int32_t selector) {
  return ktpFindWildcard(topic, 0, optionsOf(selector)) != none;
}

bool ktpMatchFilter(std::string_view name, std::string_view filter, std::int32_t selector) {
  const std::uint32_t options = optionsOf(selector);
  try {
    // Comparing with 1 keeps a result code from passing as a match.
    return ktpMatchString(filter, ktpCompileWildcard(filter, options), options, name) == 1;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

}  // namespace kx
