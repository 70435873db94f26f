/*
 * Sorts broken connections into lanes, so that those which lost the same partner queue behind one
 * thread and a slow partner need not hold up the others. A connection enters at the end of a lane,
 * and the lane's thread walks the queue or takes the connection that is due, recording which one
 * it is at. Whoever removes a connection calls leaveReconnectLane and then awaitReconnectThread.
 * The reconnect mutex guards lanes, links and the thread's place, and the News event wakes the
 * thread.
 */
#include "lib/client/reconnect/reconnect_lanes.h"

#include <algorithm>
#include <mutex>
#include <new>
#include <utility>

#include "lib/client/connection/connection_activity.h"
#include "lib/client/connection/saved_connect_options.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/reconnect/reconnect_thread.h"
#include "lib/client/records/connection_record.h"
#include "platform/common/host_services.h"
#include "platform/common/thread_context.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constinit std::mutex ReconnectMutex;
ReconnectLane* Lanes = nullptr;  // reconnect mutex; they stay for the next partners

// The link that leads to the connection, or the one at the end of the lane.
RKXC** linkTo(ReconnectLane* lane, const RKXC* connection) {
  // Working on the link and not on the connection spares a special case for the head. Entering
  // twice is harmless, as the link found then already holds the connection.
  RKXC** link = &lane->First;
  while (*link != nullptr && *link != connection) link = &(*link)->Reconnection.pNextReconnect;
  return link;
}

bool makeEvent(EventHandle* event) {
  return *event != nullptr || xcsCreateThreadEvent(event, 0) == rcOk;
}

// ---- The choice of a lane ----

LostPartner partnerOf(const RKXC& connection) {
  // Lanes compare all three parts, so connections to one queue manager through different addresses
  // count as different partners.
  LostPartner partner;
  std::ranges::copy(connection.QMgrId, partner.QMgrId.begin());
  std::ranges::copy(connection.ConnectName, partner.ConnectName.begin());
  if (const SavedConnectOptions* saved = connection.SavedOptions) {
    const KXCD& cd = saved->Definition;
    if (cd.Version < 2)
      std::ranges::copy(cd.ShortConnectionName, partner.Addresses.begin());
    else
      std::ranges::copy(cd.ConnectionName, partner.Addresses.begin());
  }
  return partner;
}

bool isFree(const ReconnectLane& lane) {
  // An empty queue is not enough: the thread may still be busy with a connection that has left,
  // and would see partner and costs change under it.
  return lane.First == nullptr && lane.Visited == nullptr;
}

template <typename Condition>
ReconnectLane* findLane(const Condition& fits) {
  ReconnectLane* lane = Lanes;
  while (lane != nullptr && !fits(*lane)) lane = lane->pNextLane;
  return lane;
}

ReconnectLane* makeLane() {
  auto* lane = new (std::nothrow) ReconnectLane;
  // The lane is linked only once its event exists, so lanes in the list can be posted.
  if (lane == nullptr || !makeEvent(&lane->News)) {
    delete lane;
    return nullptr;
  }
  lane->pNextLane = Lanes;
  return Lanes = lane;
}

bool startThread(ReconnectLane* lane) {
  constexpr int reconnectThreadKind = 29;
  // awaitReconnectWork clears this when a thread is to end, and the next connection then starts
  // another.
  if (lane->ThreadStarted) {
    xtr_parms("ReconnectThread is started\n");
    return true;
  }
  std::uint32_t thread = 0;
  lane->ThreadStarted = xcsCreateKXThread(reconnectThreadKind, &thread, 1, ReconnectThread, lane) == rcOk;
  return lane->ThreadStarted;
}

// By the table in README.md.
ReconnectLane* chooseLane(const RKXC* connection, const LostPartner& partner) {
  ReconnectLane* last = connection->Reconnection.Lane;
  // A thread still at this connection keeps it, so that no second thread works on it and
  // awaitReconnectThread watches the right lane.
  if (last != nullptr && last->Visited == connection) return last;
  const auto servesPartner = [&](const ReconnectLane& lane) {
    return !isFree(lane) && lane.Partner == partner;
  };
  if (ReconnectLane* lane = findLane(servesPartner)) return lane;

  ReconnectLane* lane = findLane(isFree);
  if (lane == nullptr) lane = makeLane();
  if (lane != nullptr && startThread(lane)) return lane;
  // Without a lane of its own the connection shares one that has a thread, even for another
  // partner. Null if no thread runs at all.
  return findLane([](const ReconnectLane& other) { return other.ThreadStarted; });
}

// ---- The thread's place ----

RKXC* visit(ReconnectLane* lane, RKXC* connection) {
  // Posted before the reset below, so that a second visit in a row to the same connection leaves
  // its event unposted.
  if (lane->Visited != nullptr) xcsPostThreadEvent(lane->Visited->Reconnection.LetGo);
  lane->Visited = connection;
  if (connection == nullptr) return lane->VisitedNext = nullptr;
  xcsResetThreadEvent(connection->Reconnection.LetGo);
  // Kept apart from the connection's own link, which is cleared when the connection leaves during
  // the visit.
  lane->VisitedNext = connection->Reconnection.pNextReconnect;
  return connection;
}

}  // namespace

bool enterReconnectLane(RKXC* connection) {
  const LostPartner partner = partnerOf(*connection);
  const std::lock_guard lock(ReconnectMutex);
  ReconnectionRecord& record = connection->Reconnection;
  // The events come before the choice of a lane, so a failure here leaves the lanes as they were.
  // A second entry finds them made.
  if (!makeEvent(&record.Ended) || !makeEvent(&record.LetGo)) return false;
  ReconnectLane* lane = chooseLane(connection, partner);
  if (lane == nullptr) return false;
  // Asked before the connection is linked, since the lane is no longer free afterwards.
  if (isFree(*lane)) {
    lane->Partner = partner;
    lane->Costs.forget();
  }
  record.Lane = lane;
  // The time-out runs from when the connection is at rest. For one still busy,
  // rrcWakeReconnectThread sets the start.
  if (isAtRest(*connection)) xcsQueryMTimeFn(&record.ReconnectStart);
  *linkTo(lane, connection) = connection;
  xcsPostThreadEvent(lane->News);
  return true;
}

void leaveReconnectLane(RKXC* connection) {
  const std::lock_guard lock(ReconnectMutex);
  ReconnectLane* lane = connection->Reconnection.Lane;
  if (lane == nullptr) return;
  RKXC** link = linkTo(lane, connection);
  if (*link == nullptr) return;
  *link = std::exchange(connection->Reconnection.pNextReconnect, nullptr);
  // The link now holds the successor. With A, B and C queued and the thread at A, B's leaving
  // makes C the next.
  if (lane->VisitedNext == connection) lane->VisitedNext = *link;
}

// The last look is under the mutex, so that the thread has left the event when the record is freed.
void awaitReconnectThread(RKXC* connection) {
  std::unique_lock lock(ReconnectMutex);
  const ReconnectionRecord& record = connection->Reconnection;
  // The connection must have left its lane, or the thread could come back to it. The mutex is free
  // during the wait because visit needs it to post the event, and is taken again before each look.
  for (ResultCode waited = rcOk; waited == rcOk && record.Lane->Visited == connection; lock.lock()) {
    lock.unlock();
    waited = xcsWaitThreadEvent(record.LetGo, waitWithoutLimit);
  }
}

void rrcWakeReconnectThread(RKXC* connection) {
  ReconnectionRecord& record = connection->Reconnection;
  // Only the first call sets the start, so verbs that wait later do not prolong the time-out. The
  // connection must have been queued before.
  if (record.ReconnectStart == 0) xcsQueryMTimeFn(&record.ReconnectStart);
  const std::lock_guard lock(ReconnectMutex);
  xcsPostThreadEvent(record.Lane->News);
}

RKXC* firstQueuedConnection(ReconnectLane* lane) {
  const std::lock_guard lock(ReconnectMutex);
  return visit(lane, lane->First);
}

RKXC* nextQueuedConnection(ReconnectLane* lane) {
  const std::lock_guard lock(ReconnectMutex);
  // At the end of the walk this is null, which also lets go of the last connection.
  return visit(lane, lane->VisitedNext);
}

// It may come back, break and be queued again before the walk ends. Then it has to come to rest first.
RKXC* takeDueConnection(ReconnectLane* lane) {
  const std::lock_guard lock(ReconnectMutex);
  RKXC* first = nullptr;
  for (RKXC* queued = lane->First; queued != nullptr; queued = queued->Reconnection.pNextReconnect) {
    const ReconnectionRecord& record = queued->Reconnection;
    // The one whose last attempt is longest ago goes first; among equals, the one queued earlier.
    if (record.IsDue && (first == nullptr || record.LastAttempt < first->Reconnection.LastAttempt))
      first = queued;
  }
  if (first != nullptr) first->Reconnection.IsDue = false;
  return visit(lane, first);
}

bool awaitReconnectWork(ReconnectLane* lane, std::int32_t milliseconds) {
  const bool hasNews = xcsWaitThreadEvent(lane->News, milliseconds) == rcOk;
  const std::lock_guard lock(ReconnectMutex);
  // Connections enter under the same mutex, so one whose news is wiped out here is already in the
  // queue and is found there.
  xcsResetThreadEvent(lane->News);
  // False tells the thread to end. If a connection slips in just after the wait ran out, First is
  // set and the thread stays; one that comes later finds the flag cleared and starts a new thread.
  lane->ThreadStarted = hasNews || lane->First != nullptr;
  return lane->ThreadStarted;
}

}  // namespace kx
