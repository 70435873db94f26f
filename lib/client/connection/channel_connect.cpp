#include "lib/client/connection/channel_connect.h"

#include <algorithm>
#include <new>
#include <string_view>
#include <vector>

#include "lib/client/connection/channel_candidates.h"
#include "lib/client/connection/connect_options.h"
#include "lib/client/connection/connect_reasons.h"
#include "lib/client/connection/connection_activity.h"
#include "lib/client/connection/connection_functions.h"
#include "lib/client/connection/connection_sessions.h"
#include "lib/client/connection/connection_sharing.h"
#include "lib/client/connection/conversation_classes.h"
#include "lib/client/connection/socket_sharing.h"
#include "lib/client/connection/transaction_monitor.h"
#include "lib/client/flows/exchange_engine.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/session_record.h"
#include "lib/client/session/connection_authentication.h"
#include "lib/client/session/session_start.h"
#include "lib/client/session/session_storage.h"
#include "platform/channel/channel_environment.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/text.h"

namespace kx {
namespace {

struct Attempt {
  Work* work;
  RKXC* connection;
  const ChannelDefinition& definition;
  const ChannelConnect& connect;
  std::int32_t* compCode;
  std::int32_t* reason;

  // Each step answers whether the connect goes on.
  bool refuse(std::int32_t why) {
    *compCode = KXCC_FAILED;
    *reason = why;
    return false;
  }
  bool succeeded(std::int32_t result) {
    const ResultCode pending = work->Error.Code;
    return result == 0 || refuse(connectReasonOf(isFailure(pending) ? pending : result));
  }
};

void rcafCreateSession(Work* work, RKXC* connection) {
  if (connection->pSess == nullptr) {
    RSES* session = newSession();
    if (session == nullptr) throw std::bad_alloc();
    session->TraceId = connection->TraceId;
    session->Connection = connection;
    bool locked = false;
    rccLockSessionMutex(connection, &locked);
    connection->pSess = session;
    rccUnlockSessionMutex(connection, &locked);
  }
  work->pSess = connection->pSess;
}

bool prepareSession(Attempt& attempt) {
  rcafCreateSession(attempt.work, attempt.connection);
  RSES* session = attempt.connection->pSess;
  const KXSCO* tls = attempt.connect.TlsOptions;
  session->TlsOptions = tls;
  session->SSLResetCount = tls != nullptr ? tls->KeyResetCount : attempt.work->Configuration.SSLKeyResetCount;
  constexpr std::int32_t largestCount = 999999999;
  if (session->SSLResetCount >= 0 && session->SSLResetCount <= largestCount) return true;
  xtr_parms("SSLResetCount %d", session->SSLResetCount);
  return attempt.refuse(KXRC_KEY_RESET_COUNT_INVALID);
}

// ---- The conversation ----

std::int32_t startSession(Attempt& attempt) {
  RSES* session = attempt.connection->pSess;
  session->Definition = new ChannelDefinition(attempt.definition);
  session->Flags |= sessionOwnsDefinition;
  return rmsStartSession(attempt.work, &session->Definition);
}

bool openSocket(Attempt& attempt) {
  // A connection that is re-established stays the application's meanwhile, and no other can join it.
  if (!attempt.connect.TransactionOpen && (attempt.work->Flags & workReconnecting) == 0)
    rccStartConnecting(attempt.connection);
  return attempt.succeeded(startSession(attempt));
}

bool mayShareSocket(const Attempt& attempt) {
  return (attempt.connection->ConnectOptions & KXCNO_ALL_CONVERSATIONS_SHARE) != 0 &&
         attempt.definition.Cd.SharingConversations > 1;
}

std::string_view addressOf(const ChannelDefinition& definition) {
  return fieldText(definition.Cd.ConnectionName);
}

// The classes in which the connection looks for a socket to join, by their addresses. It stays in the last
// one if it has to open a socket.
//
// A definition of the application's own may name several addresses. Then a connection that is being
// re-established joins nobody at another one than it tries. Any other looks for such connections first,
// wherever they are now.
std::vector<std::string_view> classesToJoin(const Attempt& attempt) {
  const auto& candidates = attempt.connect.Candidates.Entries;
  if (attempt.connect.Application == nullptr || candidates.size() == 1) return {anyAddress};
  if ((attempt.work->Flags & workReconnecting) != 0) return {addressOf(attempt.definition)};
  std::vector<std::string_view> addresses;
  for (const rcafCHANNELENTRY& candidate : candidates) addresses.push_back(addressOf(candidate.Definition));
  addresses.push_back(anyAddress);
  return addresses;
}

// Gives the connection a conversation on an open socket of this class, if one has room. Who waits for the
// turn in vain opens a socket, too: one too many is better than a wait for a partner that hangs.
bool joinClass(Attempt& attempt, std::string_view address, SocketTurn* turn) {
  RKXC* connection = attempt.connection;
  const ChannelDefinition* application = attempt.connect.Application;
  *turn = {};  // it belongs to the class that the connection leaves
  rcafGetConvClass(connection, application != nullptr ? *application : attempt.definition,
                   attempt.connect.TlsOptions, address);
  const SocketToJoin socket = findSocketToJoin(*connection);
  if (socket != nullptr) *turn = awaitSocketTurn(*connection, longestWaitForOthers());
  return !turn->owns_lock() ||
         attempt.succeeded(joinSocket(attempt.work, connection, attempt.definition, socket));
}

// On a socket that is open already, or on a new one.
bool openConversation(Attempt& attempt) {
  SocketTurn turn;
  if (mayShareSocket(attempt)) {
    for (const std::string_view address : classesToJoin(attempt)) {
      if (!joinClass(attempt, address, &turn)) return false;
      if (attempt.connection->pSess->Conversation != nullptr) return true;
    }
  }
  if (!openSocket(attempt)) return false;
  offerSocket(attempt.work, attempt.connection);
  return true;
}

// ---- The logon ----

bool authenticate(Attempt& attempt) {
  const RSES* session = attempt.connection->pSess;
  // No password for a partner that has closed the channel.
  if (session->Kind == sessionKindNone) return attempt.refuse(KXRC_QUEUE_MANAGER_UNAVAILABLE);
  return session->ProtocolLevel < levelOfAuthentication ||
         attempt.succeeded(rcafConnAuthFlow(attempt.work, attempt.connect.Options));
}

void takeQueueManager(RKXC* connection) {
  const RSES* session = connection->pSess;
  std::ranges::copy(session->PartnerQMgrName, connection->AcceptedQMgrName);
  if ((connection->Flags & connReconnecting) == 0) std::ranges::copy(session->QMgrId, connection->QMgrId);
}

std::uint32_t optionsToSend(const RSES& session, const ChannelConnect& connect) {
  constexpr std::uint32_t newerOption = 0x800;
  auto options = static_cast<std::uint32_t>(connect.Options->Options);
  if (connect.TransactionOpen && session.ProtocolLevel < levelOfReconnection)
    options &= ~KXCNO_RECONNECT_DISABLED;
  if (session.ProtocolLevel < levelOfNewerOption || isSyncpointDefault(session)) options &= ~newerOption;
  return options;
}

bool logOn(Attempt& attempt) {
  RKXC* connection = attempt.connection;
  takeQueueManager(connection);
  VerbRequest request{.Type = requestConnect,
                      .QMgrName = connection->QMgrName,
                      .Cno = attempt.connect.Options,
                      .ConnectOptions = optionsToSend(*connection->pSess, attempt.connect)};
  return attempt.succeeded(
             rcafCallQMgr(attempt.work, connection, nullptr, request, attempt.compCode, attempt.reason)) &&
         *attempt.compCode != KXCC_FAILED;
}

// ---- Whether the connection may be re-established once it breaks ----

// The definition can forbid it, and decides where the application leaves it open.
bool isReconnectionWanted(std::int32_t definition, std::uint32_t application) {
  if (definition == KXDEFRECONNECT_DISABLED) return false;
  if (application != 0) return (application & reconnects) != 0;
  return definition == KXDEFRECONNECT_YES || definition == KXDEFRECONNECT_QUEUE_MANAGER;
}

// The rest of the connect is the first verb that a reconnection has to wait for. The socket may be lost by
// now.
void makeReconnectable(Attempt& attempt, bool sameQueueManagerOnly) {
  RKXC* connection = attempt.connection;
  SessionLock lock(connection);
  connection->Reconnection.SameQueueManagerOnly = sameQueueManagerOnly;
  connection->ReconnectStatus |= reconnectPossible;
  beginVerbAtWork(attempt.work, connection);
  if ((connection->Flags & connBroken) != 0) rrcStartReconnect(attempt.work, connection, connBroken);
}

bool settleReconnection(Attempt& attempt) {
  RKXC* connection = attempt.connection;
  const RSES* session = attempt.work->pSess;
  const bool isPossible =
      hasOption(session->Conversation, convShared) && session->ProtocolLevel >= levelOfReconnection;
  // Its handles and consumers are of no use on a session of another kind.
  const bool isAgain = (attempt.work->Flags & workReconnecting) != 0;
  if (isAgain && isPossible) return true;

  const std::uint32_t application = attempt.connect.Options->Options & reconnectChoice;
  const std::int32_t definition = attempt.definition.Cd.DefReconnect;
  connection->ConnectOptions = (connection->ConnectOptions & ~reconnectChoice) | application;
  if (!isAgain && !isReconnectionWanted(definition, application)) return true;
  if (isPossible) {
    makeReconnectable(attempt, application == 0 && definition == KXDEFRECONNECT_QUEUE_MANAGER);
    return true;
  }
  if (!isAgain && (application & reconnects) == 0) return true;
  xtr_parms("Connection failed - reconnectable connection requires multiplexing and FAP 10");
  return attempt.refuse(KXRC_NOT_ALLOWED_HERE);
}

bool tellTransactionMonitor(Attempt& attempt) {
  if (!attempt.connect.TransactionOpen)
    rcafCallBantCallback(attempt.connection, attempt.compCode, attempt.reason);
  return *attempt.compCode != KXCC_FAILED;
}

}  // namespace

void rcafConnectChannel(Work* work, RKXC* connection, const ChannelDefinition& definition,
                        const ChannelConnect& connect, std::int32_t* compCode, std::int32_t* reason) {
  FunctionTrace trace(componentClient, connectChannel);
  work->Error = {};
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  Attempt attempt{work, connection, definition, connect, compCode, reason};
  if (prepareSession(attempt) && openConversation(attempt) && authenticate(attempt) && logOn(attempt) &&
      settleReconnection(attempt) && tellTransactionMonitor(attempt))
    return;
  if ((work->Flags & workReconnecting) == 0) rrcRemoveConn(work, connection);
  trace.result(*reason);
  if (cccIsEnvSet("ZVT_CONNECT_REPORT_ALL")) rrxReportError(&work->Error);
  rccReleaseSessionLocked(work, connection);
  rcafReleaseConvClass(connection);
}

}  // namespace kx
