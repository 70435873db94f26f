// For the files of this folder: how each type of parameter is shown.
#pragma once

#include <string>
#include <string_view>

#include "lib/kxsc/pcf/command_context.h"
#include "lib/kxsc/pcf/pcf_reader.h"
#include "lib/kxsc/vocabulary/attributes.h"

namespace kx {

// Function numbers within componentCommands.
enum ResponsesFunction : int { responsesFormatMessage = 62, responsesFormatResponse = 63 };

constexpr std::string_view attributePrefix = "\n   ";
constexpr std::string_view commentPrefix = "\n*  ";

// One response on its way into text.
struct ResponseText {
  const CommandServerContext& context;
  std::int32_t command;  // that is answered
  std::int32_t destinationClass = -1;
  std::string text{};
  bool leftWaits = false;  // the last attribute has room for another beside it

  // One attribute, which begins with a prefix.
  void place(std::initializer_list<std::string_view> pieces);
  void place(std::string_view keyword, std::string_view value, std::string_view prefix = attributePrefix);
  void placeOnOwnLine(std::string_view keyword, std::string_view value);
};

// The parameter is whole.
void showInteger(const PcfParameter& parameter, ResponseText* text);
void showIntegerList(const PcfParameter& parameter, ResponseText* text);
void showString(const PcfParameter& parameter, ResponseText* text);
void showStringList(const PcfParameter& parameter, ResponseText* text);
void showBytes(const PcfParameter& parameter, ResponseText* text);

// Up to a NUL and without trailing blanks; one blank where nothing is left.
std::string_view shownText(std::string_view value);

inline std::string unsignedText(std::int32_t value) {
  return std::to_string(static_cast<std::uint32_t>(value));
}

// None where the parameter is shown by its identifier.
inline const Attribute* shownAttribute(std::int32_t id) {
  const auto* attribute = findAttribute(id);
  return attribute == nullptr || attribute->shown == Shown::generic ? nullptr : attribute;
}

// Two upper-case digits for each byte.
std::string uscHexString(std::string_view bytes);

}  // namespace kx
