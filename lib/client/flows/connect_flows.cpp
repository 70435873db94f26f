// Connect and disconnect.
#include <algorithm>

#include "lib/client/conversation/conversation.h"
#include "lib/client/flows/reply_reader.h"
#include "lib/client/flows/request_parts.h"
#include "lib/client/flows/verb_flows.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/connection_identifier.h"
#include "lib/client/records/session_record.h"
#include "platform/common/host_services.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::int32_t connectWithOptions = 3;
constexpr std::int32_t connectReconnects = 4;
constexpr std::uint32_t sentConnectOptions = 0xFFE2FF1F;  // the others are for the client
constexpr std::uint32_t capabilityClientConverts = 0x1;

// Must hold everything that writeConnect can write, so a new field there needs more room here.
// Without the three names QMgrName, ApplicationName and QMgrId the fields take 4 + 32 + 8 + 140 +
// 24 = 208 bytes, which leaves 124 for the names.
constexpr std::size_t longestConnect = 332;
constexpr std::size_t accountingTokenLength = 32;
constexpr std::size_t connectionTagLength = 128;
constexpr std::size_t connectionIdLength = 24;

// Places in the reply.
constexpr std::size_t replyCapabilities = 172;
constexpr std::size_t replyConnectionId = 176;

void writeAccountingToken(SegmentWriter& connect) {
  char token[accountingTokenLength]{};
  // The length goes in as the room, 30 bytes, and comes back as the length of the value. A value
  // of 5 bytes gives token[0] = 5, fills places 1 to 5, and the type stands at place 31. If the
  // query fails, the length stays zero.
  std::int32_t length = sizeof token - 2;  // in front of the user stands the length, behind it the type
  if (xcsQueryValueForSubpool(xcsIC_MINI_SUBPOOL, valueAccountingIdentifier, token + 1, &length) == rcOk)
    token[0] = static_cast<char>(length);
  token[sizeof token - 1] = KXAT_CLIENT;
  connect.raw(token, sizeof token);
}

void writeOptionsPart(SegmentWriter& connect, const VerbCall& call) {
  const bool tellsCapabilities = call.session->ProtocolLevel >= levelOfCapabilities;
  connect.raw("FCNO", 4);
  connect.s32(tellsCapabilities ? 2 : 1);
  connect.s32(tellsCapabilities ? 1 : 0);
  // The tag is read only from version 3 of the application's structure on. Otherwise zeros of the
  // same width keep the fields behind it in place.
  if (call.verb.Cno != nullptr && call.verb.Cno->Version > 2) {
    connect.raw(call.verb.Cno->ConnTag, connectionTagLength);
  } else {
    connect.zeros(connectionTagLength);
  }
}

// Each protocol level adds its fields behind those of the level before, so the checks must go from
// the lowest level to the highest and a new field belongs at the end.
void writeConnect(SegmentWriter& connect, const VerbCall& call) {
  const RKXC& connection = *call.connection;
  const std::uint8_t level = call.session->ProtocolLevel;
  const bool reconnects = level >= levelOfReconnection && (connection.Flags & connReconnecting) != 0;

  connect.raw(call.verb.QMgrName, sizeof connection.QMgrName);
  connect.raw(connection.ApplicationName, sizeof connection.ApplicationName);
  connect.s32(connection.ApplicationType);
  writeAccountingToken(connect);
  if (level < levelOfLaterVersions) return;
  // Sends 3 for a first connect and 3 + 4 = 7 while reconnecting.
  connect.s32(connectWithOptions + (reconnects ? connectReconnects : 0));
  connect.u32(call.verb.ConnectOptions & sentConnectOptions);
  if (level < levelOfConnectionIds) return;
  writeOptionsPart(connect, call);
  if (level < levelOfReconnection) return;
  connect.raw(connection.ConnectionIds[0], connectionIdLength);
  connect.raw(connection.QMgrId, sizeof connection.QMgrId);
}

// A queue manager that refuses the connect may leave them out.
void takeConnectionId(VerbCall& call, ReplyReader& reply) {
  const char* place = reply.at(replyConnectionId, connectionIdLength);
  // A missing identifier is an error only when the connect itself succeeded.
  if (place == nullptr) return call.failed() ? void() : reply.refuse();
  unsigned char connectionId[connectionIdLength];
  std::memcpy(connectionId, place, sizeof connectionId);
  // The application gets the identifier only from version 5 of its structure on; the connection
  // keeps it in either case.
  if (call.verb.Cno != nullptr && call.verb.Cno->Version >= 5)
    std::memcpy(call.verb.Cno->ConnectionId, connectionId, sizeof connectionId);
  rccSetConnectionId(call.connection, connectionId);
}

void takeCapabilities(VerbCall& call, const ReplyReader& reply) {
  const char* place = reply.at(replyCapabilities, sizeof call.session->CapabilityFlags);
  // A reply too short for the flags is accepted, and the session keeps the flags it had.
  if (place == nullptr) return;
  std::memcpy(&call.session->CapabilityFlags, place, sizeof call.session->CapabilityFlags);
  xtr_parms("pSess->CapabilityFlags = %u", call.session->CapabilityFlags);
  if ((call.session->CapabilityFlags & capabilityClientConverts) != 0)
    call.connection->Flags.fetch_or(connClientConversion);
}

}  // namespace

void connectFlow(VerbCall& call) {
  const std::uint8_t level = call.session->ProtocolLevel;
  if (level >= levelOfLaterVersions) call.session->Flags |= sessionLaterVersions;

  char body[longestConnect];
  SegmentWriter connect(body, sizeof body);
  writeConnect(connect, call);
  RequestParts parts;
  // Only the bytes written for this level are sent, not the whole buffer.
  parts.bytes(body, connect.position());
  if (!sendRequest(call, parts)) return;

  ReplyReader reply(call);
  // The result is left unused because a failed connect may still bring an identifier and
  // capabilities; the two steps below check for themselves whether their part is there.
  reply.finish();
  if (level >= levelOfConnectionIds) takeConnectionId(call, reply);
  if (level >= levelOfCapabilities) takeCapabilities(call, reply);
}

void disconnectFlow(VerbCall& call) {
  // The limit is set before anything is sent, so that it already covers the exchange.
  cccLimitWaitsForEnd(call.session->Conversation);
  const bool isKnown = call.session->ProtocolLevel >= levelOfDisconnect;
  // A level without this flow counts as done with nothing sent. Otherwise the reply is read only
  // after the request has gone out.
  const bool isDone = !isKnown || (sendRequest(call, {}) && ReplyReader(call).finish());
  // While a transaction is open the session is not marked as disconnected, even after a successful
  // exchange, and its waits follow the heartbeat interval again.
  if ((call.connection->Flags & connTransactionOpen) != 0)  // the session goes on for the transaction manager
    cccUnlimitWaits(call.session->Conversation, call.session->Definition->Cd.HeartbeatInterval);
  else if (isDone)
    call.session->Flags |= sessionDisconnected;
}

}  // namespace kx
