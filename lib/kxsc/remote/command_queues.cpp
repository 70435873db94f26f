/*
 * Opens the queues of a command run, puts commands on one of them, and closes both. Opening stores
 * the handles in the run's parameters and the reply queue's name in the shared RequestDescriptor,
 * so it must come before any put. Each put sends a copy of that descriptor and writes back the new
 * message identifier, by which the replies are found later. Failures of puts and gets pass through
 * noteFailedVerb, which decides whether the run goes on.
 */
#include "lib/kxsc/remote/command_queues.h"

#include <algorithm>
#include <optional>

#include "lib/kxi/exported_verbs.h"
#include "lib/kxsc/pcf/command_output.h"
#include "lib/kxsc/pcf/identifiers.h"
#include "lib/kxsc/pcf/secret_masking.h"
#include "lib/kxsc/responses/response_messages.h"
#include "platform/channel/secret_traffic.h"
#include "platform/common/text.h"

namespace kx {
namespace {

constexpr std::uint32_t messageNotOpened = 0x20009509;

// These rows differ from those for the connect: 2059 gives 0x20008145 here, but 0x20008146 there.
constexpr MessageRow openFailures[] = {
    {2009, 0x20008145}, {2035, 0x20008135}, {2042, 0x20008148}, {2059, 0x20008145}, {2063, 0x20008157},
    {2071, 0x20008103}, {2082, 0x20008147}, {2085, 0x20008147}, {2086, 0x20008147}, {2087, 0x00008430},
    {2101, 0x20008149}, {2161, 0x20008156}, {2162, 0x20008156}, {2196, 0x00008431},
};

// ---- Opening ----

KXOD queueCalled(std::string_view name) {
  KXOD queue = KXOD_DEFAULT;
  queue.Version = 4;
  setField(queue.ObjectName, name);
  return queue;
}

// 0 also for an open with a warning.
std::int32_t open(const CommandServerContext& context, KXOD* queue, std::int32_t options, KXHOBJ* handle) {
  LPOO wishes{.Options = options | KXOO_FAIL_IF_QUIESCING};
  std::int32_t compCode, reason;
  reqKXOPEN(context.ConnectionHandle, queue, &wishes, handle, &compCode, &reason);
  // On a failure the handle is cleared instead, so that a later close passes over it.
  if (compCode != KXCC_FAILED) return KXRC_NONE;
  *handle = KXHOBJ_NONE;
  return reason;
}

std::int32_t openReplyQueue(const CommandServerContext& context, KXOD* queue) {
  // Input is needed to get the replies, and browsing by uscDrainReplies, which looks at a reply
  // before it gets its group.
  constexpr std::int32_t options = KXOO_INPUT_AS_Q_DEF | KXOO_BROWSE | KXOO_INQUIRE;
  *queue = queueCalled("SYSTEM.KXSC.REPLY.QUEUE");
  const auto reason = open(context, queue, options, &context.Parms->ReplyQueueHandle);
  // Only an unknown name leads on to the model queue. Any other failure is returned, with the
  // descriptor still naming the queue that failed.
  if (reason != KXRC_OBJECT_NAME_UNKNOWN) return reason;
  *queue = queueCalled("SYSTEM.DEFAULT.MODEL.QUEUE");
  setField(queue->DynamicQName, "SYSTEM.KXSC.REPLY.*");
  return open(context, queue, options, &context.Parms->ReplyQueueHandle);
}

// A handle that is not open gives KXRC_NONE. It is cleared even when the close fails, so a second
// call does nothing.
std::int32_t close(const CommandServerContext& context, KXHOBJ* handle, std::int32_t options) {
  std::int32_t compCode, reason = KXRC_NONE;
  if (*handle != KXHOBJ_NONE) reqKXCLOSE(context.ConnectionHandle, handle, options, &compCode, &reason);
  *handle = KXHOBJ_NONE;
  return reason;
}

// ---- Putting ----

// Of what the queue manager fills in, only the identifier is kept: the replies carry it.
std::int32_t putCommand(CommandServerContext* context, std::string_view text, std::string_view format,
                        std::string_view message) {
  std::optional<SecretTraffic> secret;
  // Where it is made, the guard lasts until the return and so spans the put. The plain text is
  // tested, since the message may be the same text packed into an escape command.
  if (holdsSecret(text)) secret.emplace();
  // A copy, so that format, report and type of this put do not stay in the shared descriptor.
  // ReplyToQ comes along from uscOpenCommandQueues.
  KXMD descriptor = *context->RequestDescriptor;
  descriptor.Report = KXRO_EXCEPTION;
  descriptor.MsgType = KXMT_REQUEST;
  descriptor.Persistence = KXPER_NOT_PERSISTENT;
  setField(descriptor.Format, format);
  // The shared descriptor still holds the identifier of the command before. Without this, two
  // commands would go out under one identifier and their replies could not be told apart.
  std::ranges::fill(descriptor.MsgId, 0);
  KXPMO options = KXPMO_DEFAULT;
  options.Version = KXPMO_LAST_VERSION;
  options.Options = KXPMO_NO_SYNCPOINT;

  std::int32_t compCode, reason;
  reqKXPUT(context->ConnectionHandle, context->Parms->CommandQueueHandle, &descriptor, &options,
           static_cast<std::int32_t>(message.size()), message.data(), nullptr, &compCode, &reason);
  std::ranges::copy(descriptor.MsgId, context->RequestDescriptor->MsgId);
  // A put with a warning counts as done.
  if (compCode != KXCC_FAILED) return KXRC_NONE;
  noteFailedVerb(context, reason, KXCMD_COMMAND_FAILED);
  return reason;
}

}  // namespace

std::int32_t uscOpenCommandQueues(CommandServerContext* context) {
  CommandToolParms* parms = context->Parms;
  // Cleared first, so that closing after a failed open of the command queue does not use an old
  // handle.
  parms->ReplyQueueHandle = KXHOBJ_NONE;
  // Of the queue manager that the connection leads to, which QMgrName need not spell.
  KXOD queue =
      queueCalled(takesTextCommands(*context) ? "SYSTEM.COMMAND.INPUT" : "SYSTEM.ADMIN.COMMAND.QUEUE");
  auto reason = open(*context, &queue, KXOO_OUTPUT, &parms->CommandQueueHandle);
  // The descriptor is used again, so after a failure it names the queue that was tried last, which
  // is the one that the message below must name. A command queue that is open by then stays open
  // until uscCloseCommandQueues.
  if (reason == KXRC_NONE) reason = openReplyQueue(*context, &queue);
  if (reason == KXRC_NONE) {
    // Taken from the descriptor after the open, not from a constant, since the reply queue may
    // have been made from the model queue.
    std::ranges::copy(queue.ObjectName, context->RequestDescriptor->ReplyToQ);
    return 0;
  }

  const auto message = messageIn(openFailures, reason, messageNotOpened);
  // The first text insert stays empty: the queue's name is the second and the queue manager's the
  // third.
  const MessageInserts inserts{.number = {reason},
                               .text = {{}, fieldText(queue.ObjectName), fieldText(parms->QMgrName)}};
  uscEchoCommand(parms->OutStream, catalogueText(message, optionWithNumber, inserts));
  raiseReturnCode(parms, KXCMD_CONNECTION_FAILED);
  return resultCode(message);
}

// The second close is tried even if the first has failed, and the first failure is the one
// returned.
std::int32_t uscCloseCommandQueues(CommandServerContext* context) {
  const auto first = close(*context, &context->Parms->CommandQueueHandle, KXCO_NONE);
  const auto second = close(*context, &context->Parms->ReplyQueueHandle, KXCO_DELETE);
  return first != KXRC_NONE ? first : second;
}

std::int32_t uscPutEscapeCommand(CommandServerContext* context, std::string_view text) {
  KXPCF header = commandHeader(commandEscape);
  header.Version = 1;
  PcfWriter command(header);
  // The text is packed for the message, but also handed on as it is, for the test for secrets.
  writeEscapeText(&command, text);
  return putCommand(context, text, KXFMT_ADMIN, command.message());
}

std::int32_t uscPutStringCommand(CommandServerContext* context, std::string_view text) {
  return putCommand(context, text, KXFMT_STRING, text);
}

// The end of the connection outweighs the given code. A failed put asks for KXCMD_COMMAND_FAILED,
// but if the reason ends the connection, KXCMD_CONNECTION_FAILED is raised and Continue is
// cleared.
void noteFailedVerb(CommandServerContext* context, std::int32_t reason, std::int32_t returnCode) {
  if (endsConnection(reason)) context->Parms->Continue = 0;
  raiseReturnCode(context->Parms, endsConnection(reason) ? KXCMD_CONNECTION_FAILED : returnCode);
}

}  // namespace kx
