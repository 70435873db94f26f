// The entry: one run from the first command of the input to the last.
#include <kxclient/kxi_commands.h>

#include <algorithm>
#include <mutex>

#include "lib/kxsc/command_reader.h"
#include "lib/kxsc/execute_command.h"
#include "lib/kxsc/local_commands.h"
#include "lib/kxsc/pcf/command_output.h"
#include "lib/kxsc/remote/command_connection.h"
#include "lib/kxsc/remote/command_queues.h"
#include "platform/common/failure_records.h"
#include "platform/common/host_services.h"
#include "platform/common/message_catalogue.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"
#include "platform/console/interrupt.h"

namespace kx {
namespace {

constexpr int functionRunCommands = 1;

constexpr std::uint32_t messageSyntaxErrors = 0x8402;
constexpr std::uint32_t messageCommandsSucceeded = 0x8418;
constexpr std::uint32_t messageNoSyntaxError = 0x8439;
constexpr std::uint32_t messageOneSyntaxError = 0x8440;
constexpr std::uint32_t messageTableInUse = 0x8497;

constexpr std::int32_t usualWaitInterval = 30'000;

// Held from the copying of the queue manager's name to the end of the run, so that runs on several
// threads of the process follow one another.
constinit std::mutex runMutex;

void flush(const CommandToolParms& parms) {
  if (parms.OutStream != nullptr) std::fflush(parms.OutStream);
}

// Until the input ends, or the run is told to. A command that cannot be run counts in *refusals.
template <typename Run>
void forEachCommand(CommandServerContext* context, std::int32_t* refusals, const Run& run) {
  CommandToolParms* parms = context->Parms;
  flush(*parms);
  // Continue is looked at before each read, so a command that clears it is the last one. The one
  // buffer serves all commands in turn.
  for (WipedBytes command; parms->Continue != 0;) {
    const auto input = uscGetCommand(parms, &command);
    if (input == CommandInput::ended) return;
    // A refused input does not reach run at all, but counts the same as a command for which run
    // gives false. The caller chooses the counter: syntax errors in a local run, failed commands
    // in a remote one.
    if (input == CommandInput::refused || !run(viewOf(command))) {
      ++*refusals;
      raiseReturnCode(parms, KXCMD_COMMAND_FAILED);
    }
    // The swap with an empty temporary gives the message's storage back at the end of this
    // statement. Nothing of it is left for the next command.
    WipedBytes().swap(context->CommandMessage);
    // Refused commands count here, too. Only the end of the input leaves the loop without being
    // counted.
    ++parms->CommandsRead;
    flush(*parms);
  }
}

void runLocally(CommandServerContext* context) {
  constexpr int bare = optionWithoutNumber | messageWithoutLineEnd;
  CommandToolParms* parms = context->Parms;
  const char* table = xcsGetEnv("KXCHLTAB");
  // A KXCHLTAB that is set but empty is treated as one that is not set. The name serves here only
  // for the message.
  if (table == nullptr || *table == '\0') table = "ZVTCLCHL.TAB";
  uscEchoCommand(parms->OutStream, catalogueText(messageTableInUse, bare, {.text = {withoutUser(table)}}));

  parms->Continue = 1;
  // A failed command counts in CommandsFailed. One that was not understood makes this give false,
  // so that forEachCommand counts it in SyntaxErrors instead. Both raise the return code.
  forEachCommand(context, &parms->SyntaxErrors, [&](std::string_view text) {
    const auto outcome = runLocalCommand(context, text);
    if (outcome == LocalOutcome::failed) ++parms->CommandsFailed;
    if (outcome != LocalOutcome::done) raiseReturnCode(parms, KXCMD_COMMAND_FAILED);
    return outcome != LocalOutcome::notUnderstood;
  });

  const auto errors = parms->SyntaxErrors;
  // Refused input is in this number as well. With 0 errors the first message is chosen, with 1 the
  // second, and with 5 the third, which is given the 5.
  const auto message = errors == 0   ? messageNoSyntaxError
                       : errors == 1 ? messageOneSyntaxError
                                     : messageSyntaxErrors;
  uscEchoCommand(parms->OutStream, catalogueText(message, bare, {.number = {errors}, .text = {}}));
}

void runAtQueueManager(CommandServerContext* context) {
  CommandToolParms* parms = context->Parms;
  CommandConnection connection(context);
  // Whether the connection is open decides, not the reason, so a connection that opens with a
  // reason is still used.
  if (const auto reason = connection.open(); !connection.isOpen())
    return reportFailedConnect(context, reason);
  parms->Continue = 1;
  if (uscOpenCommandQueues(context) != 0) return;
  // As this gives true for whatever becomes of the command, forEachCommand adds to CommandsFailed
  // only for refused input.
  forEachCommand(context, &parms->CommandsFailed, [&](std::string_view text) {
    uscExecuteCommand(context, text);  // which counts by the replies
    return true;
  });
  // Replies can still be outstanding when the input ends. They have to be taken before the queues
  // close, and before runRemotely shows the number of successes.
  uscDrainReplies(context);
  uscCloseCommandQueues(context);
}

void runRemotely(CommandServerContext* context) {
  CommandToolParms* parms = context->Parms;
  if (parms->WaitInterval == 0) parms->WaitInterval = usualWaitInterval;
  runAtQueueManager(context);
  // This is shown after a failed connect or open, too, since runAtQueueManager hands back no
  // result.
  uscEchoCommand(parms->OutStream, catalogueText(messageCommandsSucceeded, optionWithoutNumber,
                                                 {.number = {parms->CommandsSucceeded}, .text = {}}));
}

void run(CommandToolParms* parms) {
  // A thread that has its entry already is not initialised again. The entry is dereferenced
  // further down, so a failure has to leave here; reqClientKXSC catches the exception.
  if (xihQueryThreadEntry2() == nullptr && xcsInitialize(initialiseBlockOnly, 0, 0, nullptr, nullptr) != rcOk)
    throw std::bad_alloc();
  xtrEstablishTraceStatus();
  const FunctionTrace trace(componentCommands, functionRunCommands);
  const std::lock_guard lock(runMutex);
  std::ranges::copy(parms->QMgrName, xihQueryThreadEntry2()->queueManagerName);
  // Comes before the first read, as an interrupt ends the input and one left from before would end
  // this run at once.
  forgetInterrupt();

  KXMD request = KXMD_DEFAULT;
  KXMD reply = KXMD_DEFAULT;
  request.Version = reply.Version = 2;
  // The context points to the two descriptors and to the caller's parameters, so it must not
  // outlive this call.
  CommandServerContext context;
  context.RequestDescriptor = &request;
  context.ReplyDescriptor = &reply;
  context.Flags = contextPrints | contextFormatsResponses;
  context.Parms = parms;
  std::ranges::copy(parms->QMgrName, context.QMgrName);
  if ((parms->Flags & KXCMD_LOCAL) != 0)
    runLocally(&context);
  else
    runRemotely(&context);
}

// Takes no storage itself.
void reportNoStorage(const CommandToolParms& parms) {
  char text[200];
  if (xcsGetMessage(messageNoStorage, optionWithNumber, {}, text, sizeof text) == rcOk)
    uscEchoCommand(parms.OutStream, text);
}

}  // namespace
}  // namespace kx

std::int32_t reqClientKXSC(CommandToolParms* parms) {
  if (parms == nullptr) return KXCMD_CONNECTION_FAILED;
  // Begins as a failure, so that a missing input stream or a forked process gives
  // KXCMD_CONNECTION_FAILED without a run.
  std::int32_t compCode = KXCC_FAILED;
  std::int32_t reason = KXRC_NONE;
  if (parms->InStream != nullptr && !kx::inForkedProcess()) {
    compCode = KXCC_OK;
    // Exceptions end here and become codes, so that the caller of this interface meets none. The
    // message and the flush below therefore happen after a failed run, too.
    kx::catchExceptions(&compCode, &reason, [&] { kx::run(parms); });
    if (reason == KXRC_STORAGE_SHORTAGE) kx::reportNoStorage(*parms);
    kx::flush(*parms);
  }
  if (compCode != KXCC_OK) kx::raiseReturnCode(parms, KXCMD_CONNECTION_FAILED);
  return parms->ReturnCode;
}
