#include "lib/client/connection/socket_sharing.h"

#include <algorithm>
#include <memory>

#include "lib/client/connection/connection_sessions.h"
#include "lib/client/connection/connection_sharing.h"
#include "lib/client/exits/channel_exits.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/session_record.h"
#include "lib/client/session/session_attributes.h"
#include "lib/client/sharing/shared_connections.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"

namespace kx {
namespace {

constinit std::mutex configurationMutex;  // guards what follows it, and is never held over a wait
ConfigurationBlock openersConfiguration;

// Another connection stays while it is looked at.
struct EndSharingConnect {
  void operator()(RKXC* connection) const { rccEndSharingConnect(connection); }
};
using SharedConnection = std::unique_ptr<RKXC, EndSharingConnect>;

bool isJoinable(const RKXC& other, const RKXC& connection) {
  return isUsableByOthers(other) && other.ConvClassNumber == connection.ConvClassNumber &&
         (other.ConnectOptions & KXCNO_ALL_CONVERSATIONS_SHARE) != 0;
}

SharedConnection findConnectionToJoin(const RKXC& connection) {
  RKXC* established = nullptr;
  RKXC* connecting = nullptr;
  rccFindShareableConnection(&connection, &established, &connecting);
  SharedConnection found(established != nullptr ? established : connecting);
  if (connecting != nullptr) xcsWaitThreadEvent(connecting->ConnectEvent, longestWaitForOthers());
  if (found != nullptr && !isJoinable(*found, connection)) found.reset();
  return found;
}

}  // namespace

std::int32_t longestWaitForOthers() {
  static const std::int32_t wait = [] {
    constexpr std::int32_t longestSeconds = 1000000;
    std::int32_t seconds = 5;
    xcsGetEnvironmentInteger("KXCONNWT", &seconds);
    return std::clamp(seconds, 0, longestSeconds) * 1000;
  }();
  return wait;
}

// The other connection may end from here on: its thread does not wait for this one's turn.
SocketToJoin findSocketToJoin(const RKXC& connection) {
  const SharedConnection other = findConnectionToJoin(connection);
  if (other == nullptr) return nullptr;
  bool locked = false;
  rccLockSessionMutex(other.get(), &locked);
  // A reconnection may have begun: its new session has no conversation yet, or one that it takes back.
  const RSES* session = isUsableByOthers(*other) ? other->pSess : nullptr;
  rccUnlockSessionMutex(other.get(), &locked);
  return session != nullptr ? keepSocket(session->Conversation) : nullptr;
}

std::int32_t joinSocket(Work* work, RKXC* connection, const ChannelDefinition& definition,
                        const SocketToJoin& socket) {
  RSES* session = connection->pSess;
  const std::int32_t result = ccxJoinConversation(work, socket.get(), &definition);
  if (session->Conversation == nullptr) return result;

  RSES* opener = session->Conversation->pPrimaryConv->pSess;
  rmsCopySessionAttrs(session, opener);
  session->PrimarySession = opener;
  if (result != 0) return result;
  // If the opener's TLS options are not in force, this connect has to be warned as well.
  if (session->Conversation->SecureType == secureTls) work->Flags |= workTlsExisted;
  {
    const std::lock_guard hold(configurationMutex);
    work->Configuration = openersConfiguration;
  }
  if (const std::int32_t failure = rexBuildExitLists(session->Definition, work)) return failure;
  if (const std::int32_t failure = rexInitChannelExits(session->Definition, work, false)) return failure;
  return checkExitSpace(work);
}

void offerSocket(Work* work, RKXC* connection) {
  const RSES* session = connection->pSess;
  if (session->ConvPerSocket <= 1) connection->ConnectOptions &= ~KXCNO_ALL_CONVERSATIONS_SHARE;
  if (!hasOption(session->Conversation, convShared)) return;
  rmsCopySessionAttrs(session->PrimarySession, session);
  {
    const std::lock_guard hold(configurationMutex);
    openersConfiguration = work->Configuration;
  }
  ccxSetConvClass(work, session->Conversation, connection->ConvClassNumber);
}

}  // namespace kx
