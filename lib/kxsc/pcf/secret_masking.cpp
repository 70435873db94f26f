/*
 * Masks the values of secret keywords in command text that may come in several pieces. shown goes
 * through a piece character by character: every value open at that point decides whether it hides
 * the character, then lookForKeyword checks whether the character opens a new value. The object
 * keeps the open values and the latest characters between calls, so a keyword or a value may begin
 * in one piece and go on in the next. The pieces must therefore be given in their order.
 */
#include "lib/kxsc/pcf/secret_masking.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "lib/kxsc/pcf/secret_parameters.h"

namespace kx {
namespace {

constexpr std::string_view secretKeywords[] = {"PASSWORD", "LDAPPWD", "SSLCRYP"};
constexpr std::string_view operators[] = {"LT", "EQ", "LE", "GT", "NE",  "GE",
                                          "CT", "EX", "LK", "NL", "CTG", "EXG"};

bool isSeparator(char next) {
  return next == ' ' || next == ',' || next == '\t' || next == '\r' || next == '\n';
}

char capital(char next) {
  return next >= 'a' && next <= 'z' ? static_cast<char>(next - 'a' + 'A') : next;
}

bool isLetter(char next) {
  return capital(next) >= 'A' && capital(next) <= 'Z';
}

bool beginsWithOperator(std::string_view text) {
  // The whole run of letters must match, in either case: "ctg" is an operator, "EQX" is not.
  const std::string_view word(text.begin(), std::ranges::find_if_not(text, isLetter));
  return std::ranges::any_of(
      operators, [&](std::string_view known) { return std::ranges::equal(known, word, {}, {}, capital); });
}

}  // namespace

SecretMasking::~SecretMasking() {
  // Hidden characters pass through recent_ as well, so it may hold part of a secret.
  // explicit_bzero is not optimised away as a plain clearing before the end could be.
  explicit_bzero(recent_.data(), recent_.size());
}

bool SecretMasking::Value::hides(std::string_view rest) {
  const char next = rest.front();
  // Behind a keyword in WHERE an operator stays readable. Any other word there is hidden at once
  // as the value.
  if (place == Place::beforeOperator && !isSeparator(next))
    place = beginsWithOperator(rest) ? Place::inOperator : Place::inValue;
  if (place == Place::inOperator && !isLetter(next)) place = Place::beforeValue;
  if (place == Place::beforeValue && next != ' ') place = Place::inValue;
  if (place != Place::inValue && place != Place::inQuotes) return false;

  // A doubled quote leaves the quotes and enters them again, so it does not end the value.
  // Parentheses within quotes are not counted.
  if (next == '\'') place = place == Place::inQuotes ? Place::inValue : Place::inQuotes;
  // At 255 the depth stays as it is and all that follows is hidden; one more would wrap to 0 and
  // end the value.
  if (place == Place::inQuotes || depth == std::numeric_limits<std::uint8_t>::max()) return true;
  if (next == '(') ++depth;
  if (next == ')') --depth;
  return depth != 0;
}

void SecretMasking::lookForKeyword(char next) {
  // Separators are left out of recent_, so "PASSWORD (" is found like "PASSWORD(".
  if (isSeparator(next)) return;
  std::shift_left(recent_.begin(), recent_.end(), 1);
  recent_.back() = capital(next);
  const std::string_view recent(recent_.data(), recent_.size());
  for (const auto keyword : secretKeywords) {
    Value value{Place::beforeValue};
    if (recent.ends_with(keyword) && recent.substr(0, recent.size() - keyword.size()).ends_with("WHERE("))
      value.place = Place::beforeOperator;
    else if (next != '(' || !recent.substr(0, recent.size() - 1).ends_with(keyword))
      continue;
    // An equal value would take the same steps from here on, so one entry is enough.
    if (std::ranges::find(values_, value) == values_.end()) values_.push_back(value);
  }
}

std::string SecretMasking::shown(std::string_view piece) {
  std::string text;
  for (bool wasHidden = false; !piece.empty(); piece.remove_prefix(1)) {
    bool isHidden = false;
    // Every value must see every character to keep its place and depth, even if another one hides
    // it already.
    for (auto& value : values_) isHidden |= value.hides(piece);
    std::erase_if(values_, [](const Value& value) { return value.depth == 0; });
    // Comes after the check for hiding, so the parenthesis that opens a value is shown.
    // PASSWORD(ab) gives "PASSWORD(", a single secretMask and ")".
    lookForKeyword(piece.front());
    if (!isHidden)
      text += piece.front();
    else if (!wasHidden)
      text += secretMask;
    foundSecret_ |= wasHidden = isHidden;
  }
  // The end of a piece ends an operator too; letters that open the next piece are then hidden as
  // the value.
  for (auto& value : values_)
    if (value.place == Place::inOperator) value.place = Place::beforeValue;
  return text;
}

bool holdsSecret(std::string_view text) {
  SecretMasking masking;
  masking.shown(text);
  return masking.foundSecret();
}

}  // namespace kx
