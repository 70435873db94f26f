// A connection of the calling thread becomes a resource manager, and ceases to be one.
//
// The application may use it, too, by connecting to the same queue manager on the same thread, before or
// after. Whoever lets go last ends it.
#include <utility>

#include "lib/client/connection/connect_worker.h"
#include "lib/client/connection/connection_sessions.h"
#include "lib/client/connection/connections.h"
#include "lib/client/connection/transaction_model.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/verbs/verb_trace.h"
#include "lib/xa/xa_call.h"
#include "lib/xa/xa_info.h"
#include "lib/xa/xa_verbs.h"
#include "lib/zst/installation_anchor.h"
#include "platform/common/text.h"

namespace kx {
namespace {

// Both verbs keep the XaVerb defaults: no flag is accepted, so TMASYNC ends in XAER_ASYNC and any
// other flag in XAER_INVAL, and an exchange without an answer ends in XAER_RMERR.
constexpr XaVerb openVerb{{xaOpenFunction}, "xa_open", requestXaOpen};
constexpr XaVerb closeVerb{{.function = xaCloseFunction, .endsThreadWork = true}, "xa_close", requestXaClose};

constexpr std::string_view noXaInfo = "Null pointer for xa_info string !";

// The frame's connection and token are cleared as they are handed over, so later steps that test
// frame.connection for null, such as exitsAfter, leave the deleted connection alone.
void deleteConnection(VerbFrame& frame) {
  rccDeleteConnection(frame.work, frame.connection);
  rccReleaseConnection(frame.work, std::exchange(frame.connection, nullptr),
                       std::exchange(frame.token, nullptr));
}

void traceStart(const XaCall& call, const XaText& xaInfo) {
  traceStart(call.frame, call.verb.name);
  traceText(call.frame, "Xa_info:");
  traceText(call.frame, masked(xaInfo).view());
  traceCommonArguments(call);
}

void traceEnd(const XaCall& call) {
  traceEnd(call.frame, call.verb.name);
  traceText(call.frame, "Xa_info       : Input  Parm");
  traceResult(call);
}

// ---- Open ----

constexpr std::int32_t connectOptions = KXCNO_HANDLE_SHARE_NONE | KXCNO_RECONNECT_DISABLED;

// These values count when the string names a channel: readChannel replaces the transport only
// where "trptype" is given.
KXCD defaultDefinition() {
  KXCD definition = KXCD_DEFAULT;
  definition.ChannelType = KXCHT_CLIENT_CONNECTION;
  definition.TransportType = KXTRANSPORT_TCP;
  definition.HeartbeatInterval = 1;
  return definition;
}

// Carries one open from the parse to the clean-up. isNew and isOpen together tell zstcXAOpen
// whether the connection has to go again.
struct Opening {
  XaCall& call;
  std::uint32_t form;

  // Owns the loaded library until becomeResourceManager takes it; an open that fails earlier
  // unloads it through the destructor of info.
  rcxaXaInfo info{};
  KXCD definition = defaultDefinition();
  bool namesChannel = false;
  XaText request{};     // what the queue manager is told
  bool isNew = false;   // this call made the connection
  bool isOpen = false;  // this call made it a resource manager

  MessageInserts queueManager() const { return {.text = {fieldText(info.QMgrName)}}; }
};

bool readXaInfo(Opening& opening, const XaText& xaInfo) {
  XaCall& call = opening.call;
  call.result =
      rcxaParseXaInfo(call.frame.work, xaInfo, &opening.info, &opening.namesChannel, &opening.definition);
  // The rebuild reads the parsed name, model and user, so it runs only after a parse that
  // succeeded. Channel and library keywords do not go into the request.
  if (call.result == XA_OK) call.result = rebuildXaInfo(xaInfo, opening.info, &opening.request);
  return call.result == XA_OK;
}

// The thread's connection to the queue manager, or a new one in the place of a broken one.
bool findConnection(Opening& opening) {
  XaCall& call = opening.call;
  VerbFrame& frame = call.frame;
  // A pass ends in one of three ways: a usable connection, a failure without a connection, which
  // refuses the open, or a failure that still yields one, which is deleted before the next pass
  // asks again.
  for (;;) {
    frame.connection = rccCreateConnection(frame.work, opening.info.QMgrName, connectOptions, true,
                                           &opening.isNew, &frame.token, frame.compCode, frame.reason);
    if (!frame.failed()) return true;
    if (frame.connection == nullptr) return call.refuse(XAER_INVAL, xaNoConnection, opening.queueManager());
    deleteConnection(frame);
  }
}

bool bindSwitch(const Opening& opening) {
  int code = XA_OK;
  // The switch is chosen by two facts: whether there is a relay, and whether the caller's form has
  // eight-byte fields. A code other than XA_OK becomes the result of the open.
  zswGetXASwitch(opening.call.rmid, opening.info.Relay != nullptr, (opening.form & xaEightByteFields) != 0,
                 &code);
  return code == XA_OK || opening.call.refuse(code);
}

// Whether the queue manager is to be asked: a second open of the same resource manager changes nothing.
bool adopt(XaCall& call) {
  const RKXC* connection = call.frame.connection;
  // Both outcomes are false, but the results differ. If the connection is open for 3, a second
  // open for 3 ends with XA_OK and sends nothing, while one for 4 is refused with XAER_INVAL.
  if ((connection->TransactionFlags & transactionXaOpenDone) != 0)
    return connection->Rmid != call.rmid &&
           call.refuse(XAER_INVAL, xaOpenForAnother, {.number = {call.rmid}});
  // The application connected first and its connection already has a transaction model, so it can
  // no longer be turned over to a transaction manager.
  if ((connection->TransactionFlags & (transactionModelSettled | transactionLocalModel)) != 0)
    return call.refuse(XAER_PROTO, xaLocalWorkOpen, {});
  return true;
}

bool connect(Opening& opening) {
  VerbFrame& frame = opening.call.frame;
  // Views into opening.info, whose addresses go into the security parameters. These and the
  // options are locals, so all of it has to last until rcafConnect returns.
  const std::string_view user = opening.info.UserId.view(), password = opening.info.Password.view();
  KXCSP security = KXCSP_DEFAULT;
  KXCNO options = KXCNO_DEFAULT;
  options.Version = 2;
  options.Options = connectOptions;
  if (opening.namesChannel) options.ClientConnPtr = &opening.definition;
  if (!user.empty()) {
    xtr_parms("xaInfo Setting CSP for user=%s", masked(opening.info.UserId).c_str());
    security.AuthenticationType = KXAUTH_USER_ID_AND_PASSWORD;
    security.UserIdPtr = user.data();
    security.UserIdLength = static_cast<std::int32_t>(user.size());
    security.PasswordPtr = password.data();
    security.PasswordLength = static_cast<std::int32_t>(password.size());
    // The version rises from 2 to 5 together with the pointer to the security parameters; without
    // a user it stays at 2.
    options.Version = 5;
    options.SecurityParmsPtr = &security;
  }

  // The options are passed only when they carry a channel or a user; otherwise the pointer is
  // null.
  const ConnectRequest request{.QMgrName = opening.info.QMgrName,
                               .Options = opening.namesChannel || !user.empty() ? &options : nullptr,
                               .Connection = frame.connection,
                               .Application = true,
                               .TransactionOpen = true};
  KXHCONN hconn = KXHCONN_NONE;
  frame.connection = rcafConnect(frame.work, request, &hconn, &frame.token, frame.compCode, frame.reason);
  if (!frame.failed()) return true;
  // The reason can hold an XA code here. XAER_INVAL is passed on as it is, and other failures
  // become XAER_RMERR with a message.
  if (*frame.reason == XAER_INVAL) return opening.call.refuse(XAER_INVAL);
  return opening.call.refuse(XAER_RMERR, xaCallFailed, opening.queueManager());
}

// Branches would not survive it, and only the transaction manager knows what became of them.
void ruleOutReconnection(VerbFrame& frame) {
  bool locked = false;
  // The status bit is cleared under the session mutex, which is released again before the
  // connection is taken off the reconnection list.
  rccLockSessionMutex(frame.connection, &locked);
  frame.connection->ReconnectStatus &= ~reconnectPossible;
  rccUnlockSessionMutex(frame.connection, &locked);
  rrcRemoveConn(frame.work, frame.connection);
  frame.work->pSess = frame.connection->pSess;
}

// Runs only after the queue manager has answered XA_OK, so a refused open leaves Rmid and the
// transaction flags of an adopted connection as they were.
void becomeResourceManager(Opening& opening) {
  RKXC* connection = opening.call.frame.connection;
  connection->Rmid = opening.call.rmid;
  connection->Relay = opening.info.Relay;
  // The empty handle left behind keeps the destructor of info from unloading the library whose
  // ax_reg and ax_unreg the connection now holds.
  connection->AxLibrary = std::exchange(opening.info.AxLibrary, {});
  connection->AxReg = opening.info.AxReg;
  connection->AxUnreg = opening.info.AxUnreg;
  connection->TransactionFlags |= transactionXaModel | transactionXaOpenDone;
  connection->Flags |= connTransactionOpen;
  opening.isOpen = true;
}

void open(Opening& opening, char*& xaInfo) {
  XaCall& call = opening.call;
  if (xaInfo == nullptr)
    return static_cast<void>(call.refuse(XAER_INVAL, xaCallFailed, {.text = {noXaInfo}}));
  // Copied before the exits receive the address of the pointer, so the parse and the request rest
  // on the string as the caller gave it.
  const XaText given(xaInfo);
  if (traceIsOn() && (opening.form & xaThroughSwitch) != 0) {
    traceStart(call, given);
    xtr_parms("Called in %sdynamic registration mode", opening.info.Relay != nullptr ? "" : "non-");
  }
  // The steps run from left to right and stop at the first that answers false, with the result
  // already set. The exits need the connection that findConnection puts into the frame, so they
  // come after it.
  if (!checkFlags(call) || !readXaInfo(opening, given) || !findConnection(opening) || !bindSwitch(opening) ||
      !exitsBefore(call, zutCallApiExitsBeforeXAOpen, &xaInfo))
    return;
  // A connection just made still has to be connected; one that was there is only checked. False
  // from adopt may also mean that the open is done, with XA_OK.
  if (!(opening.isNew ? connect(opening) : adopt(call))) return;
  ruleOutReconnection(call.frame);
  const VerbRequest request{.Type = requestXaOpen, .XaInfo = opening.request.c_str()};
  // exchange is also true when the queue manager answers with an error, so the result has to be
  // tested as well.
  if (exchange(call, request, opening.queueManager()) && call.result == XA_OK) becomeResourceManager(opening);
}

// ---- Close ----

// Whether the transaction manager has let go of the connection: by the flow, or since nothing can be sent any
// more. A close inside a branch changes nothing.
bool close(XaCall& call, char*& xaInfo) {
  if (xaInfo == nullptr)
    return call.refuse(
        XAER_INVAL, xaWrongKeyword,
        {.text = {noXaInfo,
                  "Whilst KX does not require any parameters in xa_info, a null pointer is invalid"}});
  const XaText given(xaInfo);
  if (traceIsOn()) traceStart(call, given);
  if (!checkFlags(call) || !holdConnectionToClose(call)) return false;

  // Asked afresh each time, since the connection can break while the exits run or during the flow.
  const auto isBroken = [&] { return (call.frame.connection->Flags & connBroken) != 0; };
  if (isBroken()) {
    call.refuse(XAER_RMFAIL, xaCallFailed, {.number = {call.rmid}});
    // Nothing is sent on a broken connection, but it counts as closed, so that the caller goes on
    // to let go of it.
    return true;
  }
  if (!exitsBefore(call, zutCallApiExitsBeforeXAClose, &xaInfo)) return isBroken();
  const bool isAnswered =
      exchange(call, {.Type = requestXaClose, .XaInfo = given.c_str()}, {.text = {masked(given).view()}});
  // XAER_PROTO leaves the resource manager open. Other answers, errors included, count as closed;
  // without an answer, only a broken connection does.
  return (isAnswered && call.result != XAER_PROTO) || isBroken();
}

}  // namespace
}  // namespace kx

using namespace kx;

int zstcXAOpen(char* xaInfo, int rmid, std::int32_t flags, std::int32_t, XaRelay* relay, std::uint32_t form) {
  XaCall call{openVerb, rmid, flags};
  if (!enterXaVerb(call)) return XAER_RMERR;
  Opening opening{call, form};
  // Must be set before the parse, which looks for the ax library only when there is a relay.
  opening.info.Relay = relay;
  carryOut(call, [&] { open(opening, xaInfo); });

  exitsAfter(call, zutCallApiExitsAfterXAOpen, &xaInfo);
  // Follows the exits, which still use the connection's handle and get the address of the result.
  // If an exit turns XA_OK into an error, a connection made by this call goes as well; an adopted
  // one stays.
  if (opening.isNew && call.frame.connection != nullptr && (!opening.isOpen || call.result != XA_OK))
    catchExceptions(call.frame, [&] { deleteConnection(call.frame); });
  if (traceIsOn() && (form & xaThroughSwitch) != 0) traceEnd(call);
  return call.result;
}

int zstcXAClose(char* xaInfo, int rmid, std::int32_t flags) {
  XaCall call{closeVerb, rmid, flags};
  if (!enterXaVerb(call)) return XAER_RMERR;
  // Stays false if close ends in an exception, so the connection is then neither forgotten nor
  // deleted.
  bool isClosed = false;
  carryOut(call, [&] { isClosed = close(call, xaInfo); });
  if (isClosed) forgetTransactionManager(call.frame.connection);

  exitsAfter(call, zutCallApiExitsAfterXAClose, &xaInfo);
  // isClosed implies that the frame holds a connection, so it is tested first. While
  // connEstablished is set, the connection outlives the close.
  if (isClosed && (call.frame.connection->Flags & connEstablished) == 0)
    catchExceptions(call.frame, [&] { deleteConnection(call.frame); });
  if (traceIsOn()) traceEnd(call);
  return call.result;
}
