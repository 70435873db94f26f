/*
 * Runs one command text on one of two paths, chosen by the wait interval in the parameter block.
 * With an interval, exchange() puts the text to the queue manager and collects the replies.
 * Without one, parseAndReject() parses it here, and then either refuseText() tells of the error or
 * uscRejectParsedCommand() answers with a failed response. Both paths work on the one context,
 * whose Response must be begun and whose Parms must be set before either starts. contextPrints
 * decides between printed text and response messages, and also changes the result codes.
 */
#include "lib/kxsc/execute_command.h"

#include <algorithm>

#include "lib/kxsc/definitions/reasons.h"
#include "lib/kxsc/language/syntax_help.h"
#include "lib/kxsc/pcf/command_output.h"
#include "lib/kxsc/pcf/pcf_reader.h"
#include "lib/kxsc/pcf/secret_masking.h"
#include "lib/kxsc/remote/command_connection.h"
#include "lib/kxsc/remote/command_queues.h"
#include "lib/kxsc/responses/response_formatter.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr int functionExecuteCommand = 2;

// A caller that prints gets 8 for a text that does not parse, and 4 for a command that parses and
// is then turned down.
constexpr std::int32_t commandFailed = 4;
constexpr std::int32_t commandRefused = 8;

constexpr std::uint32_t messageNotSent = 0x20009511;

// These are told with the place in the command, and with help.
constexpr std::uint32_t syntaxErrors[] = {parseSyntaxError,         parseGivenTwice,
                                          parseNoTransmissionQueue, parseTypeGivenTwice,
                                          parseWrongConnectionId,   parseWrongFilter};

bool prints(const CommandServerContext& context) {
  return (context.Flags & contextPrints) != 0;
}

void output(CommandServerContext* context, std::string text) {
  // A caller that does not print gets each text as one message of a set, so the header must say
  // that more follow and carry the next sequence number before the text goes out.
  if (!prints(*context)) {
    KXPCF header = context->Response.header();
    header.Control = KXCFC_NOT_LAST;
    header.MsgSeqNumber = context->ResponseSeqNumber++;
    context->Response.setHeader(header);
  }
  outputText(context, std::move(text));
}

void outputMessage(CommandServerContext* context, std::uint32_t message, std::int32_t number = 0) {
  output(context, catalogueText(message, messageOptionOf(*context), {.number = {number}, .text = {}}));
}

// ---- At the queue manager ----

std::int32_t exchange(CommandServerContext* context, std::string_view text) {
  const bool asText = takesTextCommands(*context);
  const auto reason = asText ? uscPutStringCommand(context, text) : uscPutEscapeCommand(context, text);
  if (reason != KXRC_NONE) {
    ++context->Parms->CommandsFailed;
    outputMessage(context, messageNotSent, reason);
    return 0;
  }
  // The first set comes in the form the command was sent in, but further sets are fetched as text,
  // whichever form that was.
  auto replies = asText ? uscGetStringReplies(context, false) : uscGetPCFReplies(context, false);
  while (replies.result == furtherSetFollows) replies = uscGetStringReplies(context, false);
  if (replies.result != 0) outputMessage(context, static_cast<std::uint32_t>(replies.result), replies.reason);
  return replies.result;
}

// ---- Here, for rmsDefineClusterSender alone ----

std::int32_t uscRejectParsedCommand(CommandServerContext* context, std::string_view text) {
  // Needs the command message that the parse has left in the context, so a successful parse must
  // come first.
  context->Command = PcfReader(viewOf(context->CommandMessage)).header().Command;
  CommandConnection connection(context);
  if (context->ConnectionHandle == KXHCONN_NONE) {
    const auto reason = connection.open();
    // Being connected already counts as success, although this object did not open the connection.
    if (!connection.isOpen() && reason != KXRC_ALREADY_CONNECTED) {
      reportFailedConnect(context, reason);
      return resultCode(messageNotConnected);
    }
    if (context->StayConnected != 0) connection.keep();
  }
  xtr_parms("KXSC CMD %s", withoutSecrets(text).c_str());
  if (!prints(*context)) return commandRefused;

  KXPCF header = responseHeader(context->Command);
  header.CompCode = KXCC_FAILED;
  header.Reason = commandRefused;
  context->Response.begin(header);
  std::int32_t compCode, reason;
  uscFormatResponse(context, &compCode, &reason);
  return reason;
}

std::int32_t refuseText(CommandServerContext* context, std::uint32_t why, std::string_view text,
                        const UpyErrorRecord& record) {
  raiseReturnCode(context->Parms, KXCMD_COMMAND_FAILED);
  const std::int32_t result = prints(*context) ? commandRefused : reasonCommandFailed;
  // Errors outside syntaxErrors bring their message alone. For "DEFINE ?" with Position 8 the text
  // read so far ends in the question mark: the message and the repeated text are then left out,
  // only the help appears, and a caller that prints gets 0.
  const bool hasHelp = std::ranges::count(syntaxErrors, why) != 0;
  const auto upToError = text.substr(0, record.Position);
  const bool asksForHelp = hasHelp && upToError.ends_with('?');
  if (!asksForHelp) outputMessage(context, why);
  if (!hasHelp) return result;

  if (!asksForHelp) output(context, withoutSecrets(upToError));
  const auto heading = record.Object == 0 ? messageValidCommands : messageFormOfCommand;
  context->OutputLine = '\n' + catalogueText(heading, messageOptionOf(*context));
  uscPrintSyntaxHelp(context, record);
  output(context, context->OutputLine);
  return asksForHelp && prints(*context) ? 0 : result;
}

std::int32_t parseAndReject(CommandServerContext* context, std::string_view text) {
  constexpr std::uint32_t parsesOnly = 0x2;  // bit of the block's flags
  text = fieldText(text.data(), text.size());
  xtr_parms("Command to be executed: %s", withoutSecrets(text).c_str());
  UpyErrorRecord record;
  if (const auto why = parseIntoContext(context, text, &record); why != 0)
    return refuseText(context, why, text, record);
  // END parses, but is taken only from a caller that prints. Others get a syntax error at position
  // 1, which repeats just the first character of the text.
  if (record.Verb == verbEnd && !prints(*context))
    return refuseText(context, parseSyntaxError, text, {.Position = 1});
  // Stops before any connection is opened.
  if ((context->Parms->Flags & parsesOnly) != 0) return 0;
  const auto result = uscRejectParsedCommand(context, text);
  return result != 0 && prints(*context) ? commandFailed : result;
}

// For the time of a command, where the context has no parameter block.
class BlankParms {
 public:
  // The block is all zero, so its wait interval of 0 leads to parseAndReject().
  explicit BlankParms(CommandServerContext* context) : context_(context) {
    if (context_->Parms == nullptr) context_->Parms = &parms_;
  }
  ~BlankParms() {
    // Only the block lent by this object is taken back, because it ends with the object; a
    // caller's own stays in place.
    if (context_->Parms == &parms_) context_->Parms = nullptr;
  }
  BlankParms(const BlankParms&) = delete;
  BlankParms& operator=(const BlankParms&) = delete;

 private:
  CommandServerContext* context_;
  CommandToolParms parms_{};
};

}  // namespace

std::int32_t uscExecuteCommand(CommandServerContext* context, std::string_view text) {
  FunctionTrace trace(componentCommands, functionExecuteCommand);
  const BlankParms parms(context);
  context->Response.begin(responseHeader(0));
  return trace.result(context->Parms->WaitInterval != 0 ? exchange(context, text)
                                                        : parseAndReject(context, text));
}

}  // namespace kx
