/*
 * Runs one command text in local mode. parseIntoContext turns the text into a message in the
 * context's CommandMessage, the command code in that message's header picks a handler from a
 * table, and the handler then works on the same message. A text that does not parse and a command
 * that the table does not have both end in refuse, which shows the syntax message, the text with
 * its secrets masked, and the help.
 */
#include "lib/kxsc/local_commands.h"

#include <algorithm>

#include "lib/kxsc/definitions/handlers.h"
#include "lib/kxsc/language/syntax_help.h"
#include "lib/kxsc/pcf/command_output.h"
#include "lib/kxsc/pcf/identifiers.h"
#include "lib/kxsc/pcf/pcf_reader.h"
#include "lib/kxsc/pcf/secret_masking.h"
#include "lib/kxsc/responses/response_formatter.h"

namespace kx {
namespace {

constexpr struct Handler {
  std::int32_t command;
  bool (*run)(CommandServerContext* context, std::string_view message);
  // True where the handler's own output is the answer; otherwise runHandler adds a closing
  // response once the handler has succeeded.
  bool tellsSuccess = false;
} handlers[] = {
    {commandCreateChannel, pcfCreateChannel},   {commandChangeChannel, pcfChangeChannel},
    {commandDeleteChannel, pcfDeleteChannel},   {commandInquireChannel, pcfInquireChannel, true},
    {commandCreateAuthInfo, pcfCreateAuthInfo}, {commandChangeAuthInfo, pcfChangeAuthInfo},
    {commandDeleteAuthInfo, pcfDeleteAuthInfo}, {commandInquireAuthInfo, pcfInquireAuthInfo, true},
};

LocalOutcome refuse(CommandServerContext* context, std::string first, std::string second,
                    const UpyErrorRecord& record) {
  outputText(context, catalogueText(parseSyntaxError, optionWithNumber) + first);
  outputText(context, second + catalogueText(messageValidCommands, optionWithNumber));
  // uscPrintSyntaxHelp adds to OutputLine, which still holds the heading just shown; without the
  // clearing that heading would appear twice.
  context->OutputLine.clear();
  uscPrintSyntaxHelp(context, record);
  uscOutputLine(context);
  return LocalOutcome::notUnderstood;
}

LocalOutcome runHandler(CommandServerContext* context, const Handler& handler) {
  // Declared first, so that on both returns the output of the handler, and of the closing
  // response, is printed only after they have finished.
  const OutputHold hold(context);
  context->Command = handler.command;
  if (!handler.run(context, viewOf(context->CommandMessage))) return LocalOutcome::failed;
  if (!handler.tellsSuccess) {
    std::int32_t compCode, reason;
    context->Response.begin(responseHeader(handler.command));
    uscFormatResponse(context, &compCode, &reason);
  }
  return LocalOutcome::done;
}

}  // namespace

LocalOutcome runLocalCommand(CommandServerContext* context, std::string_view text) {
  text = fieldText(text.data(), text.size());
  UpyErrorRecord record;
  // The text is shown only up to where the parse stopped, on a line of its own above the heading
  // of the help.
  if (parseIntoContext(context, text, &record) != 0)
    return refuse(context, "", withoutSecrets(text.substr(0, record.Position)) + '\n', record);

  const auto command = PcfReader(viewOf(context->CommandMessage)).header().Command;
  const auto handler = std::ranges::find(handlers, command, &Handler::command);
  if (handler == std::end(handlers)) return refuse(context, withoutSecrets(text), "", record);
  return runHandler(context, *handler);
}

}  // namespace kx
