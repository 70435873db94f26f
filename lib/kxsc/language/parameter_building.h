// Adds parameters to the message of a parse. Each refuses what is given twice, out of range or without room.
#pragma once

#include <span>

#include "lib/kxsc/language/parse_state.h"
#include "lib/kxsc/vocabulary/attributes.h"

namespace kx {

constexpr std::size_t workAreaSize = 13312;

constexpr Limits anyInteger{INT32_MIN, INT32_MAX};

struct TextPlace {
  std::int32_t id = 0;
  std::int32_t longest = 48;
  int slot = 0;
  bool isTopicText = false;  // in the character set of the process, and may be empty
  bool mayRepeat = false;
};

bool upyAddInt(UpyParseState* parse, std::int32_t id, std::int32_t value, Limits range = anyInteger,
               int slot = workArea);
bool upyAddString(UpyParseState* parse, const TextPlace& place, const TextValue& value);
bool upyAddByteString(UpyParseState* parse, std::int32_t id, std::string_view hexadecimal,
                      std::size_t length);
bool upyAddYesNo(UpyParseState* parse, std::int32_t id, std::string_view text);
// Without texts it stands for all connections.
bool upyAddConnId(UpyParseState* parse, std::int32_t id, std::string_view connection,
                  std::string_view extension);

bool upyAddStringList(UpyParseState* parse, std::int32_t id, std::span<const std::string_view> items,
                      std::int32_t longestItem, std::size_t mostItems);
bool upyAddListInt(UpyParseState* parse, std::vector<std::int32_t>* list, std::int32_t value);
bool upyAddIntList(UpyParseState* parse, std::int32_t id, std::span<const std::int32_t> list);

bool upyStringAbsent(const UpyParseState& parse, std::int32_t id);
// The value, if the integer was given.
std::optional<std::int32_t> givenInteger(const UpyParseState& parse, std::int32_t id);

// ---- DISPLAY ----

// A selector that the user has named.
bool upyAddAttr(UpyParseState* parse, std::int32_t id);
// One that the command implies; the user may have named it, too.
bool implySelector(UpyParseState* parse, std::int32_t id);
bool selectAll(UpyParseState* parse);
bool upyAddAttrList(UpyParseState* parse, std::int32_t listId);
// Whether all that was named only restricts which objects are shown.
bool upySelectorsAllGiven(const UpyParseState& parse);

// The filter on FilterAttribute.
bool upyAddIntegerFilter(UpyParseState* parse, std::int32_t comparison, std::int32_t value);
bool upyAddStringFilter(UpyParseState* parse, std::int32_t comparison, const TextValue& value);
bool upyAddHexadecimalFilter(UpyParseState* parse, std::int32_t comparison, std::string_view hexadecimal);
bool upyAddDottedFilter(UpyParseState* parse, std::int32_t comparison, std::string_view dotted);

}  // namespace kx
