// Integers and their lists.
#include <cstdio>

#include "lib/kxsc/responses/attribute_texts.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

void addItem(std::string* list, std::string_view item) {
  if (!list->empty()) *list += ',';
  *list += item;
}

// A name is listed if it shares any bit with the value: 5 gives the names of 1 and 4. The
// comparison is for a name of 0, which shares no bit with anything. If no name fits, the number is
// shown.
std::string optionNames(ValueWords names, std::int32_t value) {
  std::string list;
  for (const auto& name : names)
    if ((value & name.value) != 0 || value == name.value) addItem(&list, spellingOf(name.word));
  return list.empty() ? unsignedText(value) : list;
}

// A word from the table goes before every form of number, except for options, which are combined.
// Without a word, -1 is shown as -1 for signed numbers and as 4294967295 otherwise.
std::string valueText(const Attribute& attribute, std::int32_t value) {
  if (attribute.shown == Shown::options) return optionNames(attribute.values, value);
  if (const auto* named = findShownValue(attribute.values, value))
    return std::string(spellingOf(named->word));
  if (attribute.shown == Shown::signedNumber) return std::to_string(value);
  if (attribute.shown != Shown::hexadecimal) return unsignedText(value);
  char text[16];
  // At least four digits, so 10 gives 0x000a. The longest text has ten characters and fits.
  std::snprintf(text, sizeof text, "0x%04x", static_cast<unsigned>(value));
  return text;
}

void showFlag(const Attribute& attribute, std::int32_t value, ResponseText* text) {
  // For this attribute any value but 1 is shown as 0 would be.
  if (attribute.id == idTolerateUnprotected && value != 1) value = 0;
  // A flag is its word alone, without parentheses, and a value without a word shows nothing.
  if (const auto* named = findShownValue(attribute.values, value))
    text->place({attributePrefix, spellingOf(named->word)});
}

// The few whose form depends on the command that is answered. False for all others.
bool showForCommand(const Attribute& attribute, std::int32_t value, ResponseText* text) {
  const auto command = text->command;
  // True without having placed anything: for these two commands the attribute is left out on
  // purpose.
  if (attribute.id == idAuthorityOptions)
    return command == commandInquireAuthorityRecords || command == commandInquireEntityAuthority;
  if (attribute.id == idSubscriptionCount && value == -1 && command == commandInquirePubSubStatus)
    text->place(spellingOf(attribute.keyword), spellingOf(kwNONE));
  else if (attribute.id == idAction && command == commandInquireChannelAuth)
    text->place(spellingOf(kwACTION), valueText(attribute, value));
  else
    return false;
  return true;
}

void showPair(const Attribute& attribute, const PcfParameter& parameter, ResponseText* text) {
  if (parameter.Count < 2) return;
  const bool isSpaced = attribute.shown == Shown::blankBehind;
  const auto second = parameter.integerAt(1);
  // The second number comes first: 3 and 10 give "10,3", or "10, 3" in the spaced form. There, a
  // second number of -1 leaves both places blank.
  const auto figures =
      std::to_string(second) + (isSpaced ? ", " : ",") + std::to_string(parameter.integerAt(0));
  text->place(spellingOf(attribute.keyword), isSpaced && second == -1 ? " , " : std::string_view(figures));
}

// What fills up a list of fixed length.
bool isEmptyEntry(std::int32_t id, std::int32_t value) {
  // What is empty depends on the list: 0 for one, -1 for the two compressions. In other lists both
  // are real values and are shown.
  if (id == idSuiteB) return value == 0;
  return value == -1 && (id == idHeaderCompression || id == idMessageCompression);
}

}  // namespace

void showInteger(const PcfParameter& parameter, ResponseText* text) {
  const auto value = parameter.Value;
  const auto* attribute = shownAttribute(parameter.Parameter);
  // A parameter that is unknown, or known as something other than an integer, is still shown, with
  // its identifier as the keyword.
  if (attribute == nullptr || !isInteger(attribute->kind))
    return text->place(unsignedText(parameter.Parameter), unsignedText(value));
  // Noted before any return below, since showBytes needs the class even where the attribute itself
  // is not shown.
  if (attribute->id == idDestinationClass) text->destinationClass = value;
  if (attribute->id == idPolicyVersion) xtr_parms("SUPRESSING: POLICY VERSION");
  if (attribute->shown == Shown::never || showForCommand(*attribute, value, text)) return;
  if (attribute->kind == Kind::flag) return showFlag(*attribute, value, text);

  const auto keyword = spellingOf(attribute->keyword);
  const auto shown = valueText(*attribute, value);
  if (attribute->shown == Shown::ownLine) return text->placeOnOwnLine(keyword, shown);
  // The blank behind the parenthesis is for numbers; a value that has a word goes on to the usual
  // form.
  if (attribute->shown == Shown::blankBehind && findShownValue(attribute->values, value) == nullptr)
    return text->place({attributePrefix, keyword, "(", shown, ") "});
  text->place(keyword, shown, attribute->shown == Shown::comment ? commentPrefix : attributePrefix);
}

void showIntegerList(const PcfParameter& parameter, ResponseText* text) {
  const auto* attribute = shownAttribute(parameter.Parameter);
  if (attribute != nullptr && attribute->kind == Kind::pair) return showPair(*attribute, parameter, text);
  // Unlike a single integer, a list without a known attribute is left out.
  if (attribute == nullptr || attribute->kind != Kind::wordList) return;
  std::string list;
  for (std::int32_t i = 0; i < parameter.Count; ++i)
    if (const auto value = parameter.integerAt(i); !isEmptyEntry(attribute->id, value))
      addItem(&list, valueText(*attribute, value));
  // If all entries were empty, shownText makes one blank of the empty list, so the keyword is
  // still shown.
  text->place(spellingOf(attribute->keyword), shownText(list));
}

}  // namespace kx
