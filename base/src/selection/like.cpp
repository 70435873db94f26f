/*
 * Decides whether a value fits a LIKE pattern, in units of one or two bytes. matches cuts the
 * pattern into segments with segmentFrom and carries the place reached in the value from one to
 * the next: matchAt tries the first at the start, find seeks those in the middle, and matchAtEnd
 * sets the last against the end. In UTF-8 the steps go by whole characters, and a character cut
 * off at the end of the value can end the match as a recorded failure.
 */
#include "base/src/selection/like.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "base/src/selection/tracing.h"

namespace kx {
namespace {

// Reads by memcpy, since the bytes may lie at any address. An odd byte at the end of two-byte text
// is not counted.
template <typename Unit>
struct Units {
  std::string_view bytes;

  std::size_t size() const { return bytes.size() / sizeof(Unit); }
  Unit operator[](std::size_t place) const {
    Unit unit;
    std::memcpy(&unit, bytes.data() + place * sizeof unit, sizeof unit);
    return unit;
  }
};

// A pattern is segments with "%" between them. The first belongs at the start of the value and the last at
// its end. Each of the others is taken where it fits first, which leaves the most for those behind it: so no
// choice is ever taken back.
template <typename Unit>
class Matcher {
 public:
  Matcher(std::string_view pattern, std::string_view value, std::string_view escape,
          const TextEncoding& encoding)
      : pattern_{pattern}, value_{value}, isUtf8_(encoding.isUtf8()) {
    // Without an escape the optional stays empty and equals no unit, so the comparisons need no
    // extra test.
    if (!escape.empty()) escape_ = Units<Unit>{escape}[0];
    if (encoding.lexerEngine == LexerEngine::ebcdic) {
      anyRun_ = ebcdicOf('%');
      anyOne_ = ebcdicOf('_');
    }
  }

  bool matches() {
    Segment segment = segmentFrom(0);
    std::optional<std::size_t> reached = matchAt(segment, 0);
    // Without "%" the first segment ends with the pattern and the loop is skipped.
    while (reached && segment.end < pattern_.size()) {
      segment = segmentFrom(segment.end + 1);
      reached = segment.end < pattern_.size() ? find(segment, *reached) : matchAtEnd(segment, *reached);
    }
    // Pattern "ab" on "abc" reaches 2 of 3 and fails; so does an empty optional.
    return reached == value_.size();
  }

 private:
  // begin and end are places in the pattern, with end at the "%" or the pattern's end. characters
  // counts "_" as one and leaves out escapes.
  struct Segment {
    std::size_t begin, end;
    std::size_t characters;
  };

  // The units of the character that begins with this one. A stray continuation byte is a character.
  std::size_t widthOf(Unit lead) const {
    if (!isUtf8_ || lead < 0xC0) return 1;
    return lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
  }

  Segment segmentFrom(std::size_t begin) const {
    Segment segment{begin, begin, 0};
    std::size_t nextCharacter = begin;
    for (; segment.end < pattern_.size() && pattern_[segment.end] != anyRun_; ++segment.end) {
      // Steps over the escape, so that an escaped "%" does not end the segment. With "!" as
      // escape, "a!%b%" gives one segment of 3 characters that ends at 4.
      if (pattern_[segment.end] == escape_ && segment.end + 1 < pattern_.size()) ++segment.end;
      // Still inside a character of several units, which has been counted.
      if (segment.end < nextCharacter) continue;
      nextCharacter = segment.end + widthOf(pattern_[segment.end]);
      ++segment.characters;
    }
    return segment;
  }

  // Each of the three gives the place in the value behind the match.

  std::optional<std::size_t> matchAt(const Segment& segment, std::size_t place) {
    for (std::size_t next = segment.begin; next < segment.end; ++next) {
      const bool isEscaped = pattern_[next] == escape_;
      // An escape with nothing behind it matches nothing.
      if (isEscaped && ++next == segment.end) return std::nullopt;
      if (place == value_.size()) return std::nullopt;
      if (!isEscaped && pattern_[next] == anyOne_) {
        const std::size_t width = widthOf(value_[place]);
        if (width > value_.size() - place) return refuseCutCharacter(width);
        place += width;
      } else if (pattern_[next] != value_[place++]) {
        return std::nullopt;
      }
    }
    return place;
  }

  std::optional<std::size_t> find(const Segment& segment, std::size_t from) {
    // Moves by whole characters, so that "_" never starts in the middle of one.
    for (std::size_t place = from;; place = behind(place)) {
      if (const std::optional<std::size_t> reached = matchAt(segment, place)) return reached;
      // The end is tested before behind reads a unit there. A malformed value stops the search,
      // else later places could record the failure again.
      if (place == value_.size() || isValueMalformed_) return std::nullopt;
    }
  }

  std::optional<std::size_t> matchAtEnd(const Segment& segment, std::size_t from) {
    // The pattern ends with "%", which takes whatever is left.
    if (segment.characters == 0) return value_.size();
    std::size_t left = 0;
    for (std::size_t place = from; place < value_.size(); place = behind(place)) ++left;
    if (left < segment.characters) return std::nullopt;
    // Each character of the pattern takes one of the value, so only one start can end at the end:
    // "%_b" on "xaab" skips 2 of 4 characters and matches "ab".
    for (; left > segment.characters; --left) from = behind(from);
    return matchAt(segment, from);
  }

  std::size_t behind(std::size_t place) const {
    // A cut character at the end would lead past the value without the limit.
    return std::min(place + widthOf(value_[place]), value_.size());
  }

  std::nullopt_t refuseCutCharacter(std::size_t width) {
    recordSelectionFailure({"like", __LINE__}, selectionFunctionLike, 1, rcNotConvertible,
                           "Invalid UTF-8 detected in property data", static_cast<std::int32_t>(width));
    isValueMalformed_ = true;
    return std::nullopt;
  }

  Units<Unit> pattern_, value_;
  bool isUtf8_;
  std::optional<Unit> escape_;
  Unit anyRun_ = '%', anyOne_ = '_';
  bool isValueMalformed_ = false;
};

}  // namespace

bool ksiLikeMatch(std::string_view pattern, std::string_view value, std::string_view escape,
                  const TextEncoding& encoding) {
  // Unsigned units, since widthOf compares lead bytes with 0xC0 and above.
  return Matcher<unsigned char>(pattern, value, escape, encoding).matches();
}

bool ksiLikeMatchWide(std::string_view pattern, std::string_view value, std::string_view escape,
                      const TextEncoding& encoding) {
  return Matcher<char16_t>(pattern, value, escape, encoding).matches();
}

}  // namespace kx
