#include "lib/client/connection/channel_connect.h"

#include <algorithm>
#include <new>

#include "lib/client/connection/connect_options.h"
#include "lib/client/connection/connect_reasons.h"
#include "lib/client/connection/connection_functions.h"
#include "lib/client/connection/connection_sessions.h"
#include "lib/client/connection/connection_sharing.h"
#include "lib/client/connection/conversation_classes.h"
#include "lib/client/connection/socket_sharing.h"
#include "lib/client/connection/transaction_monitor.h"
#include "lib/client/flows/exchange_engine.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/session_record.h"
#include "lib/client/session/connection_authentication.h"
#include "lib/client/session/session_start.h"
#include "lib/client/session/session_storage.h"
#include "platform/channel/channel_environment.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

// From these protocol levels on the partner knows more.
constexpr std::uint8_t levelOfAuthentication = 8;
constexpr std::uint8_t levelOfReconnection = 10;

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

std::int32_t startSession(Attempt& attempt, std::int32_t sharingConversations) {
  RSES* session = attempt.connection->pSess;
  session->Definition = new ChannelDefinition(attempt.definition);
  session->Definition->Cd.SharingConversations = sharingConversations;
  session->Flags |= sessionOwnsDefinition;
  return rmsStartSession(attempt.work, &session->Definition);
}

// Gets on a shared socket go to the queue manager directly, which not every partner allows.
bool servesGets(const RSES& session) {
  return session.ConvPerSocket == 0 || (session.CapabilityFlags3 & capability3DirectGet) != 0;
}

// A partner whose shared sockets serve no gets is asked once more, for a socket that is not shared.
bool openSocket(Attempt& attempt) {
  if (!attempt.connect.TransactionOpen) rccStartConnecting(attempt.connection);
  if (!attempt.succeeded(startSession(attempt, attempt.definition.Cd.SharingConversations))) return false;
  if (servesGets(*attempt.connection->pSess)) return true;
  rccReleaseSessionLocked(attempt.work, attempt.connection);
  rccForgetLoss(attempt.connection);
  return prepareSession(attempt) && attempt.succeeded(startSession(attempt, 0));
}

// On a socket that is open already, or on a new one.
bool openConversation(Attempt& attempt) {
  RKXC* connection = attempt.connection;
  SharingTurn turn;
  if ((connection->ConnectOptions & KXCNO_ALL_CONVERSATIONS_SHARE) != 0 &&
      attempt.definition.Cd.SharingConversations > 1) {
    const ChannelDefinition* application = attempt.connect.Application;
    rcafGetConvClass(connection, application != nullptr ? *application : attempt.definition,
                     attempt.connect.TlsOptions);
    if (!attempt.succeeded(joinSharedSocket(attempt.work, connection, attempt.definition, &turn)))
      return false;
  }
  if (connection->pSess->Conversation != nullptr) return true;
  if (!openSocket(attempt)) return false;
  offerSocket(attempt.work, connection, &turn);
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
  constexpr std::uint8_t levelOfNewerOption = 11;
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

bool settleReconnection(Attempt& attempt) {
  RKXC* connection = attempt.connection;
  const RSES* session = connection->pSess;
  const std::uint32_t application = attempt.connect.Options->Options & reconnectChoice;
  connection->ConnectOptions = (connection->ConnectOptions & ~reconnectChoice) | application;
  if (!isReconnectionWanted(attempt.definition.Cd.DefReconnect, application)) return true;
  if (hasOption(session->Conversation, convShared) && session->ProtocolLevel >= levelOfReconnection) {
    connection->ReconnectStatus |= reconnectPossible;
    return true;
  }
  if ((application & reconnects) == 0) return true;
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
  trace.result(*reason);
  if (cccIsEnvSet("ZVT_CONNECT_REPORT_ALL")) rrxReportError(&work->Error);
  rccReleaseSessionLocked(work, connection);
  rcafReleaseConvClass(connection);
}

}  // namespace kx
