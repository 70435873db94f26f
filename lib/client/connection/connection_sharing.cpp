/*
 * Lets a connect find another thread's connection in the table of connections and use it without
 * holding it. Such uses are counted in SharingConnects: the two searches and
 * rccBeginSharingConnect count up, rccEndSharingConnect counts down, and rccAwaitSharingConnects
 * blocks until the count is 0. ConnectionMutex joins the look at the flags and the count into one
 * step. rccStartConnecting and rccEndConnecting frame a connect whose end others await on
 * ConnectEvent.
 */
#include "lib/client/connection/connection_sharing.h"
#include "lib/client/connection/connection_functions.h"

#include <cstring>

#include "platform/common/failure_records.h"
#include "platform/utilities/connection_handle_numbers.h"

namespace kx {
namespace {

struct SharingSearch {
  const RKXC* Connecting;
  RKXC* ToShare = nullptr;
  RKXC* ToWaitFor = nullptr;
};

// Others may be waiting for a connect that is at its next address. So it waits only for those that began
// before it, or two would wait for each other.
bool mayWaitFor(const RKXC& other, const RKXC& connecting) {
  // With TraceId 5 and 7 both connecting, 7 may wait for 5, but 5 not for 7. A connect that has
  // not set connConnecting may wait for either, since nobody starts to wait for it without that
  // flag.
  return (connecting.Flags & connConnecting) == 0 || other.TraceId < connecting.TraceId;
}

// Takes the first fit, so a connect in progress can win over an established connection further on.
// True has to end the walk: a second match would overwrite the first, whose count nobody would
// give back.
bool checkShareable(LookupTable*, LookupEntry* entry, void* argument) {
  auto& search = *static_cast<SharingSearch*>(argument);
  auto* candidate = static_cast<RKXC*>(entry->Record);
  if (candidate == search.Connecting || (candidate->ConnectOptions & KXCNO_ALL_CONVERSATIONS_SHARE) == 0 ||
      candidate->ConvClassNumber != search.Connecting->ConvClassNumber)
    return false;

  const MutexHold hold(candidate->ConnectionMutex);
  const std::uint32_t flags = candidate->Flags;
  if (isUsableByOthers(*candidate) && (flags & connQuiescing) == 0) {
    search.ToShare = candidate;
  } else if ((flags & connConnecting) != 0 && (flags & (connBroken | connDeleting)) == 0 &&
             mayWaitFor(*candidate, *search.Connecting)) {
    // Set under the mutex that rccEndConnecting takes too: either that finds this bit and posts
    // ConnectEvent, or connConnecting was already gone here.
    candidate->Flags |= connOthersWait;
    search.ToWaitFor = candidate;
  } else {
    return false;
  }
  ++candidate->SharingConnects;
  return true;
}

struct IdentifierSearch {
  const unsigned char* ConnectionId;
  RKXC* Found = nullptr;
};

bool matchConnectionId(LookupTable*, LookupEntry* entry, void* argument) {
  auto& search = *static_cast<IdentifierSearch*>(argument);
  auto* candidate = static_cast<RKXC*>(entry->Record);
  const MutexHold hold(candidate->ConnectionMutex);
  bool matches = false;
  for (const auto& known : candidate->ConnectionIds)
    matches = matches || std::memcmp(known, search.ConnectionId, sizeof known) == 0;
  if (!matches || !isUsableByOthers(*candidate)) return false;
  search.Found = candidate;
  ++candidate->SharingConnects;
  return true;
}

}  // namespace

// Flags change without the mutex. But once a connection is broken or being deleted, whoever ends its session
// waits for the connects that were counted before.
bool isUsableByOthers(const RKXC& connection) {
  constexpr std::uint32_t notUsable = connBroken | connDeleting | connReconnecting;
  // Flags 0x44, established and consuming, leave 0x4 and pass; 0x6, established but broken, stays
  // 0x6 and fails.
  return (connection.Flags & (connEstablished | notUsable)) == connEstablished;
}

void rccFindShareableConnection(const RKXC* connection, RKXC** toShare, RKXC** toWaitFor) {
  SharingSearch search{connection};
  zutLookupIterate(zutCommonAnchor().Connections, LookupWalk::locked, checkShareable, &search);
  *toShare = search.ToShare;
  *toWaitFor = search.ToWaitFor;
}

RKXC* rccFindSpiConnection(const unsigned char connectionId[24], std::int32_t* compCode,
                           std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = KXRC_CONNECTION_ID_UNKNOWN;
  if (const ResultCode code = zutLockLocalThreads()) {
    xcsFFSTSFn({"connection_sharing", __LINE__}, componentClient, connectionFindById, 244, code);
    *reason = KXRC_UNEXPECTED_ERROR;
    return nullptr;
  }
  IdentifierSearch search{connectionId};
  zutLookupIterate(zutCommonAnchor().Connections, LookupWalk::locked, matchConnectionId, &search);
  zutUnlockLocalThreads();
  if (search.Found != nullptr) {
    *compCode = KXCC_OK;
    *reason = KXRC_NONE;
  }
  return search.Found;
}

bool rccBeginSharingConnect(RKXC* connection) {
  const MutexHold hold(connection->ConnectionMutex);
  if (!isUsableByOthers(*connection)) return false;
  ++connection->SharingConnects;
  return true;
}

void rccEndSharingConnect(RKXC* connection) {
  const MutexHold hold(connection->ConnectionMutex);
  if (--connection->SharingConnects == 0) xcsPostThreadEvent(connection->SharingConnectsDone);
}

void rccAwaitSharingConnects(RKXC* connection) {
  ResultCode waited = rcOk;
  while (waited == rcOk) {
    {
      // The last look is under the mutex, so that the last connect has left it when the record is freed.
      const MutexHold hold(connection->ConnectionMutex);
      if (connection->SharingConnects == 0) return;
      // Clears the post of an earlier fall to 0, which would make the loop spin. It is done under
      // the mutex so that the post of the last user can only come later, and ends the wait below.
      xcsResetThreadEvent(connection->SharingConnectsDone);
    }
    waited = xcsWaitThreadEvent(connection->SharingConnectsDone, waitWithoutLimit);
  }
}

void rccStartConnecting(RKXC* connection) {
  const MutexHold hold(connection->ConnectionMutex);
  // Comes before the flag shows: a post left by the previous connect would wake new waiters at
  // once.
  xcsResetThreadEvent(connection->ConnectEvent);
  connection->Flags &= ~connEstablished;
  connection->Flags |= connConnecting;
}

void rccEndConnecting(RKXC* connection, bool established) {
  const MutexHold hold(connection->ConnectionMutex);
  if (established) connection->Flags |= connEstablished;
  // For an established connect 0x1804 becomes 0x4, and the event is posted. After a failed one
  // neither connEstablished nor connConnecting is left, yet waiters are woken just the same.
  const std::uint32_t before = connection->Flags.fetch_and(~(connConnecting | connOthersWait));
  if ((before & connOthersWait) != 0) xcsPostThreadEvent(connection->ConnectEvent);
}

}  // namespace kx
