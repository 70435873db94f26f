/*
 * Keeps the waiting connections in a list linked through their own records and starts the
 * reconnect thread on demand. Entering appends a connection and posts the news event; the thread
 * waits for that event and walks the list one connection at a time. One mutex guards the links,
 * the thread's flag and the walk's position, so that connections can come and go during a walk. A
 * connection leaves first and then waits until the thread has moved on.
 */
#include "lib/client/reconnect/reconnect_list.h"

#include <mutex>
#include <utility>

#include "lib/client/reconnect/reconnect.h"
#include "lib/client/reconnect/reconnect_thread.h"
#include "lib/client/records/connection_record.h"
#include "platform/common/thread_context.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constinit std::mutex ReconnectMutex;  // guards what follows it
EventHandle ReconnectEvent = nullptr;
RKXC* ReconnectList = nullptr;
bool ReconnectThreadStarted = false;
RKXC* visited = nullptr;      // the thread is at it
RKXC* visitedNext = nullptr;  // its walk goes on there

// The link that leads to the connection, or the one at the end of the list.
RKXC** linkTo(const RKXC* connection) {
  RKXC** link = &ReconnectList;
  while (*link != nullptr && *link != connection) link = &(*link)->Reconnection.pNextReconnect;
  // At the end this is the last entry's null link, or ReconnectList itself when the list is empty,
  // so that adding and removing need no case for the head.
  return link;
}

bool makeEvent(EventHandle* event) {
  return *event != nullptr || xcsCreateThreadEvent(event, 0) == rcOk;
}

bool startThread() {
  constexpr int reconnectThreadKind = 29;
  if (ReconnectThreadStarted) {
    xtr_parms("ReconnectThread is started\n");
    return true;
  }
  std::uint32_t thread = 0;
  ReconnectThreadStarted =
      xcsCreateKXThread(reconnectThreadKind, &thread, 1, ReconnectThread, nullptr) == rcOk;
  return ReconnectThreadStarted;
}

RKXC* visit(RKXC* connection) {
  // Wakes those in awaitReconnectThread, who look at visited again once the mutex is free.
  if (visited != nullptr) xcsPostThreadEvent(visited->Reconnection.LetGo);
  visited = connection;
  if (connection == nullptr) return visitedNext = nullptr;
  xcsResetThreadEvent(connection->Reconnection.LetGo);
  visitedNext = connection->Reconnection.pNextReconnect;
  return connection;
}

}  // namespace

bool enterReconnectList(RKXC* connection) {
  const std::lock_guard lock(ReconnectMutex);
  ReconnectionRecord& record = connection->Reconnection;
  // The thread comes last, so that a failure leaves the list as it was. Events already made are
  // kept for the next try.
  if (!makeEvent(&ReconnectEvent) || !makeEvent(&record.Ended) || !makeEvent(&record.LetGo) || !startThread())
    return false;
  *linkTo(connection) = connection;
  xcsPostThreadEvent(ReconnectEvent);
  return true;
}

void leaveReconnectList(RKXC* connection) {
  const std::lock_guard lock(ReconnectMutex);
  RKXC** link = linkTo(connection);
  if (*link == nullptr) return;
  *link = std::exchange(connection->Reconnection.pNextReconnect, nullptr);
  // With A, B and C queued and the thread at A, taking out B moves visitedNext from B to C.
  if (visitedNext == connection) visitedNext = *link;
}

// The last look is under the mutex, so that the thread has left the event when the record is freed.
void awaitReconnectThread(RKXC* connection) {
  // Not for the thread itself, which would wait for its own next step.
  std::unique_lock lock(ReconnectMutex);
  for (ResultCode waited = rcOk; waited == rcOk && visited == connection; lock.lock()) {
    lock.unlock();
    waited = xcsWaitThreadEvent(connection->Reconnection.LetGo, waitWithoutLimit);
  }
}

void rrcWakeReconnectThread() {
  const std::lock_guard lock(ReconnectMutex);
  if (ReconnectEvent != nullptr) xcsPostThreadEvent(ReconnectEvent);
}

RKXC* firstQueuedConnection() {
  const std::lock_guard lock(ReconnectMutex);
  return visit(ReconnectList);
}

RKXC* nextQueuedConnection() {
  const std::lock_guard lock(ReconnectMutex);
  return visit(visitedNext);
}

bool awaitReconnectWork(std::int32_t milliseconds) {
  const bool hasNews = xcsWaitThreadEvent(ReconnectEvent, milliseconds) == rcOk;
  const std::lock_guard lock(ReconnectMutex);
  xcsResetThreadEvent(ReconnectEvent);
  // Decided under the mutex: a connection that entered just after the timeout keeps the thread
  // alive, and a later one finds false and starts another.
  ReconnectThreadStarted = hasNews || ReconnectList != nullptr;
  return ReconnectThreadStarted;
}

}  // namespace kx
