#include "lib/client/sharing/shared_connection_list.h"

#include <limits>
#include <mutex>
#include <utility>

#include "lib/client/sharing/shared_connections.h"
#include "lib/client/sharing/sharing_functions.h"
#include "platform/common/failure_records.h"

namespace kx {
namespace {

// Taken last and held for the list only. It also guards the first use that a search has of a primary.
constinit std::mutex sharedConnectionsMutex;
constinit CONV* sharedConnections = nullptr;  // newest first
constinit std::uint32_t lastSocketNumber = 0;

bool hasRoom(const CONV* primary) {
  const auto members = sharedWord(primary->NumCurrentConvs).load();
  return members != 0 && members < sharedWord(primary->MaxConvs).load() &&
         !hasOption(primary, convNoMoreConvs | convSilent);
}

// The partner closes a socket once all its conversations have ended. Here they may stay on it for a while.
// With the join mutex held.
bool isKeptOpen(const CONV* primary) {
  const CONV* member = primary->NextMember;
  while (member != nullptr && hasOption(member, convEndSent | convBroken)) member = member->NextMember;
  return member != nullptr;
}

// The newest other socket of the class that is older than the one with this number. The caller gets a use of
// it.
CONV* findCandidate(const CONV* full, std::uint32_t olderThan) {
  const auto convClass = sharedWord(full->ConvClass).load();
  const std::lock_guard hold(sharedConnectionsMutex);
  for (CONV* candidate = sharedConnections; candidate != nullptr;
       candidate = candidate->NextSharedConnection) {
    if (candidate == full || candidate->SocketNumber >= olderThan ||
        sharedWord(candidate->ConvClass).load() != convClass || !hasRoom(candidate))
      continue;
    sharedWord(candidate->Uses).fetch_add(1);
    return candidate;
  }
  return nullptr;
}

}  // namespace

void ccxAddSharedConnection(CONV* primary) {
  const std::lock_guard hold(sharedConnectionsMutex);
  primary->SocketNumber = ++lastSocketNumber;
  primary->NextSharedConnection = std::exchange(sharedConnections, primary);
}

void ccxRemoveSharedConnection(CONV* primary) {
  const std::lock_guard hold(sharedConnectionsMutex);
  CONV** link = &sharedConnections;
  while (*link != nullptr && *link != primary) link = &(*link)->NextSharedConnection;
  if (*link == nullptr) {
    xcsFFSTSFn({"shared_connection_list", __LINE__}, componentCommunications, sharingUnlinkConversation, 3,
               resultCode(0x20809901), {.number = {static_cast<std::int32_t>(primary->SocketNumber)}});
    return;
  }
  *link = std::exchange(primary->NextSharedConnection, nullptr);
}

void endPrimaryUse(CONV* primary) {
  if (sharedWord(primary->Uses).fetch_sub(1) == 1) ccxFreeConversation(primary);
}

SocketToJoin keepSocket(const CONV* member) {
  sharedWord(member->pPrimaryConv->Uses).fetch_add(1);
  return SocketToJoin(member->pPrimaryConv);
}

void EndSocketUse::operator()(CONV* primary) const {
  endPrimaryUse(primary);
}

JoinTurn::JoinTurn(CONV* first) {
  sharedWord(first->Uses).fetch_add(1);
  if (enter(first)) return;
  auto olderThan = std::numeric_limits<std::uint32_t>::max();
  while (CONV* candidate = findCandidate(first, olderThan)) {
    olderThan = candidate->SocketNumber;
    if (enter(candidate)) return;
  }
}

// Ends the use of a candidate that takes no other conversation.
bool JoinTurn::enter(CONV* candidate) {
  xcsRequestThreadMutexSem(candidate->JoinMutex, waitWithoutLimit);
  if (hasRoom(candidate) && isKeptOpen(candidate)) {
    primary = candidate;
    return true;
  }
  xcsReleaseThreadMutexSem(candidate->JoinMutex);
  endPrimaryUse(candidate);
  return false;
}

JoinTurn::~JoinTurn() {
  if (primary == nullptr) return;
  xcsReleaseThreadMutexSem(primary->JoinMutex);
  endPrimaryUse(primary);
}

}  // namespace kx
