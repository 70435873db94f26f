// Strings and their lists.
#include "lib/kxsc/pcf/secret_parameters.h"
#include "lib/kxsc/responses/attribute_texts.h"
#include "platform/common/code_pages.h"
#include "platform/common/text.h"
#include "platform/utilities/message_data_conversion.h"

namespace kx {
namespace {

// Where the answer to one command shows another keyword than the attribute's own, or nothing.
constexpr struct {
  std::int32_t id;
  std::int32_t command;
  Word keyword;
} keywordsOfCommands[] = {
    {idQueueManagerName, commandInquireAuthorityRecords, noWord},
    {idQueueManagerName, commandInquireEntityAuthority, noWord},
    {idRemoteQueueManagerName, commandInquireChannelAuth, kwQMNAME},
    {idAuthInfoConnectionName, commandInquireChannelAuth, kwADDRESS},
    {idConnectionName, commandInquireChannelAuth, kwADDRESS},
    {idChannelName, commandInquireChannelAuth, kwCHLAUTH},
    {idTopicName, commandInquireSubscription, kwTOPICOBJ},
    {idSubscriptionName, commandInquireConnection, kwSUBNAME},
};

// Both id and command must match a row: idChannelName shows as kwCHLAUTH in the answer to
// commandInquireChannelAuth and under its own keyword elsewhere. A result of noWord tells
// showString to show nothing.
Word keywordFor(const Attribute& attribute, std::int32_t command) {
  for (const auto& row : keywordsOfCommands)
    if (row.id == attribute.id && row.command == command) return row.keyword;
  return attribute.keyword;
}

// A text that cannot be converted is left out.
void showConverted(const PcfParameter& parameter, std::string_view keyword, ResponseText* text) {
  // Empty data would leave nothing to convert; a topic string then shows empty parentheses, other
  // texts a blank between them.
  if (parameter.Data.empty()) return text->place(keyword, parameter.Parameter == idTopicString ? "" : " ");
  std::string value(parameter.Data);
  const auto ccsid = parameter.CodedCharSetId;
  // A character set of 0, or the process's own, needs no conversion, and the copied bytes are used
  // as they are.
  if (ccsid != 0 && ccsid != processCcsid() &&
      !convertWholeText(ccsid, KXENC_NATIVE, parameter.Data, processCcsid(), KXENC_NATIVE, &value))
    return;
  // Going through c_str() ends the text at its first null character.
  text->place(keyword, value[0] == '\0' ? " " : value.c_str());
}

}  // namespace

// The blank stands for an empty field, and showString relies on it to tell an unset secret from a
// set one.
std::string_view shownText(std::string_view value) {
  const auto text = fieldText(value.data(), value.size());
  return text.empty() ? " " : text;
}

void showString(const PcfParameter& parameter, ResponseText* text) {
  const auto value = shownText(parameter.Data);
  const auto* attribute = shownAttribute(parameter.Parameter);
  // Without a text attribute for the identifier, its number serves as the keyword.
  if (attribute == nullptr || !isText(attribute->kind))
    return text->place(unsignedText(parameter.Parameter), value);
  const auto word = keywordFor(*attribute, text->command);
  if (word == noWord) return;
  if (attribute->shown == Shown::converted) return showConverted(parameter, spellingOf(word), text);
  // Makes the object name start a new line, even if a left column is waiting.
  if (attribute->id == idObjectName) text->leftWaits = false;
  // A blank secret stays blank, so the reader can see that it is not set.
  text->place(spellingOf(word), isSecretParameter(attribute->id) && value != " " ? secretMask : value);
}

// Each item has a line, with its comma under the parenthesis.
void showStringList(const PcfParameter& parameter, ResponseText* text) {
  const auto* attribute = shownAttribute(parameter.Parameter);
  if (attribute != nullptr && attribute->shown == Shown::never) return;
  const bool isKnown = attribute != nullptr && attribute->kind == Kind::stringList;
  const auto keyword =
      isKnown ? std::string(spellingOf(attribute->keyword)) : unsignedText(parameter.Parameter);
  // A known list without items still shows its keyword; an unknown one shows nothing.
  if (parameter.Count == 0 && isKnown) text->place(keyword, " ");

  // As wide as the keyword: after a keyword of five characters, five blanks put the comma right
  // under the parenthesis.
  const std::string indent(keyword.size(), ' ');
  for (std::int32_t i = 0; i < parameter.Count; ++i) {
    const auto item = parameter.stringAt(i);
    const bool continues = isKnown && i > 0;
    // Reset for each item, since place may have left the previous one waiting for a right-hand
    // neighbour.
    text->leftWaits = false;
    text->place({attributePrefix, continues ? indent : keyword, continues ? "," : "(",
                 isSecretParameter(parameter.Parameter) ? secretMask : fieldText(item.data(), item.size()),
                 i + 1 == parameter.Count ? ")" : ""});
  }
}

}  // namespace kx
