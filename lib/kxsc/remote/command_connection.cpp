/*
 * Connects a command run to its queue manager, watches that connection, and ends it. uscConnect
 * makes the connection and registers an event handler which gets the CommandServerContext as its
 * callback area. When the connection ends by itself, the handler marks the context, prints a
 * message and wakes whoever waits on the reply event. uscDisconnect deregisters the handler if the
 * handle survives the disconnect. CommandConnection adds ownership, so that a connection which the
 * thread had before is left alone.
 */
#include "lib/kxsc/remote/command_connection.h"

#include <cstring>

#include "lib/kxi/exported_verbs.h"
#include "lib/kxsc/pcf/command_output.h"
#include "lib/kxsc/responses/response_messages.h"
#include "platform/common/trace.h"
#include "platform/utilities/message_data_conversion.h"

namespace kx {
namespace {

constexpr std::int32_t kindWithTextCommands = 1;

constexpr MessageRow connectFailures[] = {
    {2009, 0x20008145}, {2035, 0x20008135}, {2058, 0x20008118}, {2059, 0x20008146}, {2063, 0x20008157},
    {2161, 0x20008156}, {2162, 0x20008156}, {2543, 0x20008478}, {2583, 0x20006292},
};

// The message depends on what has ended: three reasons tell of the connection, two of the queue
// manager. Reasons outside the table are not taken for an end.
constexpr MessageRow connectionEnds[] = {
    {KXRC_CONNECTION_BROKEN, 0x20008045},      {KXRC_CONNECTION_QUIESCING, 0x20008045},
    {KXRC_CONNECTION_STOPPING, 0x20008045},    {KXRC_QUEUE_MANAGER_QUIESCING, 0x20008056},
    {KXRC_QUEUE_MANAGER_STOPPING, 0x20008056},
};

void print(const CommandServerContext& context, std::uint32_t message, std::int32_t reason) {
  std::FILE* stream = context.Parms == nullptr ? nullptr : context.Parms->OutStream;
  uscEchoCommand(stream, catalogueText(message, optionWithNumber, {.number = {reason}, .text = {}}));
  // Flushed at once, since the text may come from the handler while the run is waiting for a
  // reply.
  if (stream != nullptr) std::fflush(stream);
}

// Acts on events whose reason is in connectionEnds; 0 stands for no row. The flag is set before
// the reply event is posted, so that a waiter that wakes finds it.
void uscReplyCallback(KXHCONN connection, KXMD*, KXGMO*, void*, KXCBC* call) {
  const auto message = messageIn(connectionEnds, call->Reason, 0);
  if (call->CallType != KXCBCT_EVENT || message == 0) return;
  auto* context = static_cast<CommandServerContext*>(call->CallbackArea);
  context->ConnectionBroken = 1;
  print(*context, message, call->Reason);
  if (context->ReplyEvent != nullptr) xcsPostThreadEvent(context->ReplyEvent);

  KXCTLO options = KXCTLO_DEFAULT;
  std::int32_t compCode, reason;
  reqKXCTL(connection, KXOP_STOP, &options, &compCode, &reason);
}

void changeHandler(CommandServerContext* context, std::int32_t operation) {
  KXCBD handler = KXCBD_DEFAULT;
  handler.CallbackType = KXCBT_EVENT_HANDLER;
  handler.CallbackArea = context;
  handler.CallbackFunction = uscReplyCallback;
  std::int32_t compCode, reason;
  reqKXCB(context->ConnectionHandle, operation, &handler, nullptr, KXHOBJ_NONE, nullptr, nullptr, &compCode,
          &reason);
  // Traced and not returned: uscConnect still succeeds when there is no handler to tell of the
  // connection's end.
  if (compCode != KXCC_OK) xtr_parms("Ignoring KXCB CC %d RC %d", compCode, reason);
}

// The result points into parms, so its strings must last until the connect has returned. UserId
// must not be null; a null password leaves the default length.
KXCSP logonOf(const CommandToolParms& parms) {
  KXCSP security = KXCSP_DEFAULT;
  security.AuthenticationType = KXAUTH_USER_ID_AND_PASSWORD;
  security.UserIdPtr = parms.UserId;
  security.UserIdLength = static_cast<std::int32_t>(std::strlen(parms.UserId));
  security.PasswordPtr = parms.Password;
  if (parms.Password != nullptr)
    security.PasswordLength = static_cast<std::int32_t>(std::strlen(parms.Password));
  return security;
}

}  // namespace

std::int32_t uscConnect(CommandServerContext* context) {
  constexpr std::int32_t versionWithSecurity = 5;
  CommandToolParms* parms = context->Parms;
  KXCNO options = KXCNO_DEFAULT;
  // Declared outside the branch because options keeps its address until the connect below.
  KXCSP security;
  if (parms->UserId != nullptr) {
    security = logonOf(*parms);
    options.Version = versionWithSecurity;
    options.SecurityParmsPtr = &security;
  }
  std::int32_t compCode, reason, kind = 0;
  reqKXCONNX(parms->QMgrName, &options, &context->ConnectionHandle, &compCode, &reason, 0, 0, 0, &kind);
  parms->Flags &= ~std::uint32_t{KXCMD_TEXT_COMMAND_SERVER};  // it may be left from another queue manager
  if (kind == kindWithTextCommands) parms->Flags |= KXCMD_TEXT_COMMAND_SERVER;
  context->CCSID = ccsidOrProcess(KXCCSID_PROCESS);
  // open() takes this value for a failed connect. A warning keeps the handle, but gets no handler
  // in the next line.
  if (compCode == KXCC_FAILED) context->ConnectionHandle = KXHCONN_NONE;
  if (compCode == KXCC_OK) changeHandler(context, KXOP_REGISTER);
  return reason;
}

std::int32_t uscDisconnect(CommandServerContext* context) {
  std::int32_t compCode, reason;
  const KXHCONN connection = context->ConnectionHandle;
  // The verb gets the address of the handle. A handle that is unchanged afterwards means that the
  // connection still stands, so the handler is removed through it before the handle is cleared.
  reqKXDISC(&context->ConnectionHandle, nullptr, &compCode, &reason);
  // An exit can refuse the disconnect, and the handler must not outlive its context.
  if (context->ConnectionHandle == connection) changeHandler(context, KXOP_DEREGISTER);
  context->ConnectionHandle = KXHCONN_NONE;
  return reason;
}

void reportFailedConnect(CommandServerContext* context, std::int32_t reason) {
  // Reason 2059 gives 0x20008146, for example; one without a row gives messageNotConnected.
  print(*context, messageIn(connectFailures, reason, messageNotConnected), reason);
  raiseReturnCode(context->Parms, KXCMD_CONNECTION_FAILED);
}

std::int32_t CommandConnection::open() {
  const auto reason = uscConnect(context_);
  // For a connection that the thread had already, the handle is usable but isOpen_ stays false, so
  // the destructor does not disconnect it.
  isOpen_ = context_->ConnectionHandle != KXHCONN_NONE && reason != KXRC_ALREADY_CONNECTED;
  return reason;
}

}  // namespace kx
