/*
 * Checks the values of a command, encodes each as a parameter and keeps it until the message is
 * assembled. The parse has one writer: newParameter starts it over and store copies its content
 * into the work area or a slot, so one parameter must be stored before the next is begun. The
 * registers remember which ids were given, both to refuse repeats and to answer later questions
 * about them. Selectors are merely gathered at first, and upyAddAttrList turns them into one
 * integer list at the end.
 */
#include "lib/kxsc/language/parameter_building.h"

#include <algorithm>
#include <charconv>
#include <string>

#include "platform/common/code_pages.h"
#include "platform/common/text.h"
#include "platform/common/thread_context.h"

namespace kx {
namespace {

// The limit holds for the integer register and the string register separately.
constexpr std::size_t registerSize = 100;
constexpr std::size_t mostListValues = 100;
constexpr std::size_t mostSelectors = 200;
// This is compared with the text as typed, so a hexadecimal filter of 10240 digits yields at most
// 5120 bytes.
constexpr std::size_t longestFilterValue = 10240;
constexpr std::size_t spareBehindStringList = 4;

bool contains(const std::vector<std::int32_t>& ids, std::int32_t id) {
  return std::ranges::find(ids, id) != ids.end();
}

PcfWriter& newParameter(UpyParseState* parse) {
  parse->Parameter.begin({});
  return parse->Parameter;
}

// Takes the parameter that was built last into the message.
bool store(UpyParseState* parse, int slot = workArea) {
  const auto parameter = parse->Parameter.parameters();
  if (slot == workArea) {
    // Used space never exceeds the size, so the subtraction cannot wrap. With 13300 of 13312 bytes
    // used, 12 are left and a parameter of 16 is refused.
    if (parameter.size() > parse->WorkArea.size() - parse->WorkAreaUsed) return fail(parse, parseTooMuch);
    parse->WorkAreaUsed += parameter.copy(parse->WorkArea.data() + parse->WorkAreaUsed, parameter.size());
  } else {
    // A slot gets a block of its own, so its parameter can go in front of the work area whenever
    // it was read. The block belongs to the parse's storage, and the view must not outlive it.
    const auto block = parse->Storage.upyAlloc(parameter.size());
    parse->Slots[slot] = {block.data(), parameter.copy(block.data(), block.size())};
  }
  // Both places count, because the message header must state the total. Filling a slot twice would
  // replace its parameter but count two.
  ++parse->ParameterCount;
  return true;
}

bool checkNewString(UpyParseState* parse, std::int32_t id) {
  return upyStringAbsent(*parse, id) || fail(parse, parseGivenTwice);
}

bool registerString(UpyParseState* parse, std::int32_t id) {
  if (parse->StringRegister.size() == registerSize) return fail(parse, parseTooMuch);
  parse->StringRegister.push_back(id);
  return true;
}

// Only capital letters are digits here; a small one gives -1, and bytesOf then returns nothing.
int upyHexDigit(char digit) {
  const auto value = std::string_view("0123456789ABCDEF").find(digit);
  return value == std::string_view::npos ? -1 : static_cast<int>(value);
}

// An odd number of digits has a 0 in front.
std::optional<std::string> bytesOf(std::string_view hexadecimal) {
  std::string bytes((hexadecimal.size() + 1) / 2, '\0');
  // Even places fill the high half of a byte and odd ones the low half. "ABC" starts at place 1,
  // so A becomes 0x0A in the first byte, and B and C make 0xBC in the second.
  auto place = hexadecimal.size() % 2;
  for (const char digit : hexadecimal) {
    const int value = upyHexDigit(digit);
    if (value < 0) return std::nullopt;
    bytes[place / 2] |= static_cast<char>(place % 2 == 0 ? value << 4 : value);
    ++place;
  }
  return bytes;
}

// What stands in front of a connection's identifier unless the command says otherwise.
std::string ownExtension() {
  char name[12];
  const auto* thread = xihQueryThreadEntry2();
  setField(name, thread == nullptr ? "" : fieldText(thread->queueManagerName));
  // The name has no terminator, so its size is passed along. Four and twelve characters make 16
  // bytes, as many as the 32 digits of an extension that is given.
  return std::string("ZVTC").append(name, sizeof name);
}

bool storeFilter(UpyParseState* parse) {
  // readWhere looks at this to refuse a second filter.
  parse->FilterComplete = true;
  return store(parse);
}

bool checkFilterLength(UpyParseState* parse, std::string_view value) {
  return value.size() <= longestFilterValue || fail(parse, parseWrongLength);
}

}  // namespace

// Byte strings and string lists register their ids here as well, so they count as strings.
bool upyStringAbsent(const UpyParseState& parse, std::int32_t id) {
  return !contains(parse.StringRegister, id);
}

// The optional tells presence apart from value: an integer given as 0 still counts as given when a
// caller tests the result.
std::optional<std::int32_t> givenInteger(const UpyParseState& parse, std::int32_t id) {
  const auto found = std::ranges::find(parse.IntegerRegister, id, &GivenInteger::id);
  return found == parse.IntegerRegister.end() ? std::nullopt : std::optional(found->value);
}

bool upyAddInt(UpyParseState* parse, std::int32_t id, std::int32_t value, Limits range, int slot) {
  // A type in a slot gets a message of its own when repeated; the same id in the work area is
  // reported like any other integer.
  const bool isObjectType =
      slot != workArea && (id == idQueueType || id == idTopicType || id == idCommInfoType);
  // The repeat is tested before the range, so a second value that is also out of range is reported
  // as given twice.
  if (givenInteger(*parse, id)) return fail(parse, isObjectType ? parseTypeGivenTwice : parseGivenTwice);
  if (value < range.least || value > range.most) return fail(parse, parseOutOfRange);
  if (parse->IntegerRegister.size() == registerSize) return fail(parse, parseTooMuch);
  parse->IntegerRegister.push_back({id, value});
  newParameter(parse).integer(id, value);
  return store(parse, slot);
}

bool upyAddString(UpyParseState* parse, const TextPlace& place, const TextValue& value) {
  // An id that may repeat is still registered each time, and so uses up room in the register.
  if (!place.mayRepeat && !checkNewString(parse, place.id)) return false;
  // A slot holds one parameter, even if the second has another id.
  if (place.slot != workArea && !parse->Slots[place.slot].empty()) return fail(parse, parseSyntaxError);
  if (value.text.size() > static_cast<std::size_t>(place.longest)) return fail(parse, parseWrongLength);
  // Only a topic text goes out empty when it was given empty; for other texts value.text is used
  // as it stands.
  newParameter(parse).string(place.id, place.isTopicText && value.wasEmpty ? "" : value.text,
                             place.isTopicText ? processCcsid() : 0);
  return registerString(parse, place.id) && store(parse, place.slot);
}

bool upyAddByteString(UpyParseState* parse, std::int32_t id, std::string_view hexadecimal,
                      std::size_t length) {
  if (!checkNewString(parse, id) || !registerString(parse, id)) return false;
  auto bytes = bytesOf(hexadecimal);
  // Longer input is refused here, so the resize below only ever appends zero bytes. With a length
  // of 4, "ABC" becomes 0A BC 00 00.
  if (!bytes || bytes->size() > length) return fail(parse, parseWrongHexadecimal);
  bytes->resize(length);
  newParameter(parse).bytes(id, *bytes);
  return store(parse);
}

bool upyAddYesNo(UpyParseState* parse, std::int32_t id, std::string_view text) {
  const bool isYes = text == "YES" || text == "yes";
  if (!isYes && text != "NO" && text != "no") return fail(parse, parseGivenTwice);
  return upyAddInt(parse, id, isYes ? 1 : 0);
}

bool upyAddConnId(UpyParseState* parse, std::int32_t id, std::string_view connection,
                  std::string_view extension) {
  constexpr std::size_t connectionDigits = 16;
  constexpr std::size_t extensionDigits = 32;
  // 16 and 32 digits make 24 bytes. They stay zero when neither text is given.
  std::string identifier((connectionDigits + extensionDigits) / 2, '\0');
  if (!connection.empty() || !extension.empty()) {
    // A connection alone is completed with this queue manager's extension. An extension alone
    // fails below, because the empty connection does not have 16 digits.
    const auto front = extension.empty() ? ownExtension() : bytesOf(extension);
    const auto back = bytesOf(connection);
    if (!front || !back || connection.size() != connectionDigits ||
        (!extension.empty() && extension.size() != extensionDigits))
      return fail(parse, parseWrongConnectionId);
    // The extension goes in front, although it is the later argument.
    identifier = *front + *back;
  }
  newParameter(parse).bytes(id, identifier);
  return checkNewString(parse, id) && registerString(parse, id) && store(parse, 0);
}

bool upyAddStringList(UpyParseState* parse, std::int32_t id, std::span<const std::string_view> items,
                      std::int32_t longestItem, std::size_t mostItems) {
  std::size_t length = 0;
  // The longest item given, not the longest allowed, sets the common length: items of 3 and 7
  // characters are both written with 7.
  for (const auto item : items) length = std::max(length, item.size());
  if (items.size() > mostItems) return fail(parse, parseTooManyItems);
  if (length > static_cast<std::size_t>(longestItem)) return fail(parse, parseItemTooLong);
  if (!checkNewString(parse, id) || !registerString(parse, id)) return false;
  // This stops an oversized list before it is encoded; store still checks the room that is really
  // left.
  if (items.size() * length > workAreaSize) return fail(parse, parseTooMuch);
  newParameter(parse).stringList(id, items, length, spareBehindStringList);
  return store(parse);
}

// Only gathers a value in the caller's list, refusing repeats; nothing reaches the message until
// upyAddIntList is called with the list.
bool upyAddListInt(UpyParseState* parse, std::vector<std::int32_t>* list, std::int32_t value) {
  if (contains(*list, value)) return fail(parse, parseGivenTwice);
  if (list->size() == mostListValues) return fail(parse, parseTooMuch);
  list->push_back(value);
  return true;
}

// The id is not entered in a register, so givenInteger does not find it afterwards.
bool upyAddIntList(UpyParseState* parse, std::int32_t id, std::span<const std::int32_t> list) {
  newParameter(parse).integerList(id, list);
  return store(parse);
}

bool upyAddAttr(UpyParseState* parse, std::int32_t id) {
  // WHERE has already selected its attribute, so the user may still name that one; it remains in
  // the list once.
  if (contains(parse->Selectors, id) && id != parse->FilterAttribute) return fail(parse, parseGivenTwice);
  return implySelector(parse, id);
}

bool implySelector(UpyParseState* parse, std::int32_t id) {
  if (contains(parse->Selectors, id)) return true;
  if (parse->Selectors.size() == mostSelectors) return fail(parse, parseTooMuch);
  parse->Selectors.push_back(id);
  return true;
}

bool selectAll(UpyParseState* parse) {
  parse->SelectsAll = true;
  return implySelector(parse, idAll);
}

bool upyAddAttrList(UpyParseState* parse, std::int32_t listId) {
  // The others are dropped only now, because showsAll has to examine them first. Without any
  // selector no list is stored, and that is a success.
  if (parse->SelectsAll) parse->Selectors = {idAll};
  return parse->Selectors.empty() || upyAddIntList(parse, listId, parse->Selectors);
}

bool upySelectorsAllGiven(const UpyParseState& parse) {
  // A selector counts as given if its id is in either register. One that only a WHERE brought in
  // is in neither, so the answer is then false.
  return parse.IsRestricted && std::ranges::all_of(parse.Selectors, [&parse](std::int32_t id) {
           return !upyStringAbsent(parse, id) || givenInteger(parse, id);
         });
}

// EQ 1 is sent as "not less than 1", which a count of 5 also meets; EQ 0 and EQ 2 are sent
// unchanged.
bool upyAddIntegerFilter(UpyParseState* parse, std::int32_t comparison, std::int32_t value) {
  // It once was a yes or no, and is a count now.
  if (parse->FilterAttribute == idUncommittedMessages && comparison == KXCFOP_EQUAL && value == 1)
    comparison = KXCFOP_NOT_LESS;
  newParameter(parse).integerFilter(parse->FilterAttribute, comparison, value);
  return storeFilter(parse);
}

bool upyAddStringFilter(UpyParseState* parse, std::int32_t comparison, const TextValue& value) {
  if (!checkFilterLength(parse, value.text)) return false;
  // FilterAttribute must be the id of a row in the attribute table, as the result is dereferenced
  // untested; readWhere takes it from such a row.
  const bool staysEmpty = value.wasEmpty && findAttribute(parse->FilterAttribute)->input == Input::staysEmpty;
  newParameter(parse).stringFilter(parse->FilterAttribute, comparison, staysEmpty ? "" : value.text);
  return storeFilter(parse);
}

bool upyAddHexadecimalFilter(UpyParseState* parse, std::int32_t comparison, std::string_view hexadecimal) {
  if (!checkFilterLength(parse, hexadecimal)) return false;
  // An odd number of digits is accepted, and unlike in upyAddByteString the bytes are not filled
  // up to a fixed length.
  const auto bytes = bytesOf(hexadecimal);
  if (!bytes) return fail(parse, parseWrongHexadecimal);
  newParameter(parse).bytesFilter(parse->FilterAttribute, comparison, *bytes);
  return storeFilter(parse);
}

bool upyAddDottedFilter(UpyParseState* parse, std::int32_t comparison, std::string_view dotted) {
  if (!checkFilterLength(parse, dotted)) return false;
  constexpr std::size_t mostDigits = 10;
  const auto takeNumber = [](std::string_view digits, std::uint32_t* number) {
    // Ten digits are enough for the largest 32-bit number, 4294967295. Anything above it, such as
    // 9999999999, makes from_chars fail, and so does an empty half.
    return digits.size() <= mostDigits &&
           std::from_chars(digits.begin(), digits.end(), *number).ec == std::errc();
  };
  // The filter value is always all 64 words, 256 bytes. "12.345" puts 12 in the first and 345 in
  // the second, in the machine's byte order, and the rest stay zero.
  std::uint32_t words[64]{};
  const auto dot = dotted.find('.');
  if (!takeNumber(dotted.substr(0, dot), &words[0]) || !takeNumber(dotted.substr(dot + 1), &words[1]))
    return fail(parse, parseOutOfRange);
  newParameter(parse).bytesFilter(parse->FilterAttribute, comparison,
                                  {reinterpret_cast<const char*>(words), sizeof words});
  return storeFilter(parse);
}

}  // namespace kx
