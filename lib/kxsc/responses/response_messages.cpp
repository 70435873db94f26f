/*
 * Chooses the catalogue message for a response and builds the full text of a failed one.
 * uscMapMessage picks a number from the completion code, command and reason; uscFormatMessage may
 * replace it with the code in the context's inserts, then fetches the text. If the message says
 * little, the response's own parameters are added as detail lines, read on from where the header
 * ended.
 */
#include "lib/kxsc/responses/response_messages.h"

#include <algorithm>
#include <span>

#include "lib/kxsc/pcf/command_output.h"
#include "lib/kxsc/pcf/identifiers.h"
#include "lib/kxsc/pcf/pcf_reader.h"
#include "lib/kxsc/pcf/secret_parameters.h"
#include "lib/kxsc/responses/attribute_texts.h"
#include "lib/kxsc/responses/message_rows.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::uint32_t messageObjectDamaged = 0x20008149;
constexpr std::uint32_t messageNumberBits = 0xF000;  // a code with none of them is no message
constexpr std::int32_t reasonAttributeValue = 4005;
constexpr std::size_t longestDetailLine = 399;

constexpr std::int32_t reasonsWithOwnMessage[] = {2152, 3203, 3228};
constexpr std::int32_t reasonsThatAreMessages[] = {0x8434, 0x20006026, 0x20009513};

// Failures that some commands tell in their own way.
constexpr struct {
  std::initializer_list<std::int32_t> reasons;
  std::initializer_list<std::int32_t> commands;
  std::uint32_t message;
} failuresOfCommands[] = {
    {{2298}, {commandSetPolicy, commandDeletePolicy, commandChangePolicy}, 0x20007155},
    {{3200, 29254}, {commandInquireConnection, commandStopConnection}, 0x00008461},
    {{3213}, {commandCreateSubscription, commandChangeSubscription}, 0x20008465},
    {{3234, 3253, 29251}, {commandStopListener}, 0x10008731},
    {{3249, 3251, 29250}, {commandStartListener}, 0x10008730},
};
constexpr std::uint32_t messageLoggerEventsRefused = 0x20008518;

bool isAmong(std::int32_t value, std::span<const std::int32_t> values) {
  return std::ranges::find(values, value) != values.end();
}

// The order decides: the caller's own message comes first, then reasons that are message numbers
// themselves, then the command-specific rows, then the general table. Reason 3200 gives 0x00008461
// for commandInquireConnection, but for commandSetPolicy it falls through to failureMessages.
std::uint32_t messageOfFailure(std::int32_t command, std::uint32_t ownMessage, std::int32_t reason,
                               const RERR* details) {
  if (isAmong(reason, reasonsWithOwnMessage)) return ownMessage;
  if (isAmong(reason, reasonsThatAreMessages)) return static_cast<std::uint32_t>(reason);
  for (const auto& failure : failuresOfCommands)
    if (isAmong(reason, failure.reasons) && isAmong(command, failure.commands)) return failure.message;
  if (reason == reasonAttributeValue && command == commandChangeQueueManager && details != nullptr &&
      details->Texts[0] == spellingOf(kwLOGGEREV))
    return messageLoggerEventsRefused;
  return messageIn(failureMessages, reason, messageUnknownResult);
}

// The value is cut so that the line, with its prefix and closing bracket, stays within 399
// characters.
std::string detailLine(std::int32_t id, std::string_view value) {
  auto line = std::string(attributePrefix) + '[' + std::to_string(id) + ", ";
  return line.append(value.substr(0, longestDetailLine - line.size() - 1)) + ']';
}

// Where the message says little, the parameters may say more.
void addDetails(const CommandServerContext& context, PcfReader& reader, const MessageInserts& inserts,
                std::string* text) {
  while (const auto parameter = reader.next()) {
    const auto id = parameter->Parameter;
    if (parameter->Type == KXCFT_INTEGER && id == idErrorIdentifier) {
      // An error identifier replaces the whole text, along with detail lines added before it;
      // parameters after it are appended to the new text.
      const auto message = static_cast<std::uint32_t>(parameter->Value);
      const bool hasDetails = message != messageUnknownResult && context.Inserts != nullptr;
      *text = catalogueText(message, messageOptionOf(context),
                            hasDetails ? errorInserts(*context.Inserts) : inserts);
    } else if (parameter->Type == KXCFT_INTEGER) {
      *text += detailLine(id, std::to_string(parameter->Value));
    } else if (parameter->Type == KXCFT_STRING) {
      *text += detailLine(id, isSecretParameter(id) ? secretMask : shownText(parameter->Data));
    }
  }
}

}  // namespace

// A linear search, so the rows need no order; of two rows with the same key the first wins.
std::uint32_t messageIn(std::span<const MessageRow> rows, std::int32_t key, std::uint32_t otherwise) {
  const auto found = std::ranges::find(rows, key, &MessageRow::key);
  return found == rows.end() ? otherwise : found->message;
}

bool endsConnection(std::int32_t reason) {
  return reason == KXRC_CONNECTION_BROKEN || reason == KXRC_QUEUE_MANAGER_UNAVAILABLE ||
         reason == KXRC_QUEUE_MANAGER_QUIESCING || reason == KXRC_QUEUE_MANAGER_STOPPING;
}

std::uint32_t uscMapMessage(std::int32_t command, std::uint32_t ownMessage, std::int32_t compCode,
                            std::int32_t reason, const RERR* details) {
  xtr_parms("uscMapMessage Command(%d) Reason(%d) RetCode(0x%X)", command, reason,
            details == nullptr ? 0U : static_cast<unsigned>(details->Code));
  if (compCode != KXCC_OK) return messageOfFailure(command, ownMessage, reason, details);
  // These two commands use the caller's message on success, and 0 means that none was given.
  const bool takesOwn = command == commandSetChannelAuth || command == commandInquireChannelAuth;
  return takesOwn && ownMessage != 0 ? ownMessage : messageIn(successMessages, command, messageUnknownResult);
}

std::string uscFormatMessage(CommandServerContext* context, std::string_view response) {
  FunctionTrace trace(componentCommands, responsesFormatMessage);
  PcfReader reader(response);
  const KXPCF& header = reader.header();
  const RERR* details = context->Inserts;
  auto message =
      uscMapMessage(header.Command, context->MessageOverride, header.CompCode, header.Reason, details);
  // Clearing Continue ends the run, which only a printing context with Parms may do.
  if (endsConnection(header.Reason) && (context->Flags & contextPrints) != 0 && context->Parms != nullptr)
    context->Parms->Continue = 0;

  MessageInserts inserts{.number = {header.Reason}, .text = {}};
  // With an unknown result the inserts keep just the reason, and the details' code is not used.
  if (message != messageUnknownResult && details != nullptr) {
    inserts = errorInserts(*details);
    const auto code = static_cast<std::uint32_t>(details->Code);
    // A code replaces the mapped message only if it has a message number: 0x20008149 & 0xF000 is
    // 0x8000, so it does, while 0x20000149 gives 0 and leaves the message as it was.
    if ((code & messageNumberBits) != 0) message = code;
  }
  auto text = catalogueText(message, messageOptionOf(*context), inserts);
  // Must follow catalogueText, since the detail lines are appended to its text.
  if (message == messageUnknownResult || message == messageObjectDamaged)
    addDetails(*context, reader, inserts, &text);
  return text;
}

}  // namespace kx
