/*
 * Turns a command's response into text for output. A successful one goes through responseText,
 * which puts the catalogue message first and then hands each whole parameter to the show function
 * for its type; a failed one goes to uscFormatMessage. The show functions write into one
 * ResponseText, whose leftWaits flag carries the column state from one attribute to the next.
 */
#include "lib/kxsc/responses/response_formatter.h"

#include "lib/kxsc/pcf/command_output.h"
#include "lib/kxsc/responses/attribute_texts.h"
#include "lib/kxsc/responses/response_messages.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::size_t columnWidth = 41;  // with the line break in front

void showParameter(const PcfParameter& parameter, ResponseText* text) {
  switch (parameter.Type) {
    case KXCFT_INTEGER: return showInteger(parameter, text);
    case KXCFT_STRING: return showString(parameter, text);
    case KXCFT_INTEGER_LIST: return showIntegerList(parameter, text);
    case KXCFT_STRING_LIST: return showStringList(parameter, text);
    case KXCFT_BYTE_STRING: return showBytes(parameter, text);
  }
}

}  // namespace

// The pieces must begin with a line break, because a right-hand entry drops its first character to
// join the waiting line. An entry of 20 characters is padded to 41 and waits; one of 25 then adds
// 24 beside it. One of 41 or more keeps its break and starts a new line.
void ResponseText::place(std::initializer_list<std::string_view> pieces) {
  const auto start = text.size();
  for (const auto piece : pieces) text += piece;
  const auto length = text.size() - start;
  if (leftWaits && length < columnWidth) text.erase(start, 1);
  leftWaits = !leftWaits && length <= columnWidth;
  if (leftWaits) text.resize(start + columnWidth, ' ');
}

void ResponseText::place(std::string_view keyword, std::string_view value, std::string_view prefix) {
  place({prefix, keyword, "(", value, ")"});
}

void ResponseText::placeOnOwnLine(std::string_view keyword, std::string_view value) {
  const auto start = text.size();
  text.append(attributePrefix).append(keyword).append("(").append(value).append(")");
  // Padding to at least 42, one past the column, and clearing leftWaits keep the next entry off
  // this line.
  text.resize(std::max(text.size(), start + columnWidth + 1), ' ');
  leftWaits = false;
}

std::string responseText(const CommandServerContext& context, std::string_view response) {
  PcfReader reader(response);
  const KXPCF& header = reader.header();
  ResponseText text{.context = context, .command = header.Command};
  const auto message =
      uscMapMessage(header.Command, context.MessageOverride, header.CompCode, header.Reason, context.Inserts);
  if (context.NoHeading != 1) text.text = withoutLineEnd(catalogueText(message, messageOptionOf(context)));
  while (const auto parameter = reader.next())
    if (parameter->IsWhole) showParameter(*parameter, &text);
  return std::move(text.text);
}

void uscFormatResponse(CommandServerContext* context, std::int32_t* compCode, std::int32_t* reason) {
  FunctionTrace trace(componentCommands, responsesFormatResponse);
  if (context->Response.header().CompCode == KXCC_OK) {
    context->OutputLine = responseText(*context, context->Response.message());
  } else {
    raiseReturnCode(context->Parms, KXCMD_COMMAND_FAILED);
    context->OutputLine = uscFormatMessage(context, context->Response.message());
  }
  *reason = uscOutputLine(context);
  *compCode = *reason == KXRC_NONE ? KXCC_OK : KXCC_FAILED;
}

}  // namespace kx
