/*
 * Keeps account of which thread works on a connection, so that a reconnection can wait until the
 * old session is no longer in use. A connection has one slot for a verb and one for a dispatcher's
 * turn, filled and emptied under the session mutex. Work in a slot holds a reconnection off, while
 * a visit merely keeps its session alive by a count. Emptying the last slot at work wakes the
 * reconnect thread, and a thread that waits takes its entries out and puts them back afterwards.
 */
#include "lib/client/connection/connection_activity.h"

#include <utility>

#include "lib/client/connection/connection_sessions.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

// All of these with the session mutex.

bool isReconnecting(const RKXC& connection) {
  return (connection.Flags & connReconnecting) != 0;
}

// Who has been at work since before the queueing stays with the old session.
RSES* presentSession(const RKXC& connection) {
  return isReconnecting(connection) ? connection.pFailedSess : connection.pSess;
}

// Each visit counted here is taken back in end. A visit without a session is allowed and counts
// nothing.
Activity visit(Work* work, RSES* session) {
  if (session != nullptr) ++session->Visitors;
  return {.Thread = work, .IsVisit = true, .Visited = session};
}

// Empties the slot and returns what was in it, without touching the visitor count. The reconnect
// thread is woken only if this entry was at work and nothing else is: the end of a visit changes
// nothing for it.
Activity withdraw(RKXC* connection, Activity* activity) {
  const Activity was = std::exchange(*activity, {});
  if (was.isAtWork() && isReconnecting(*connection) && isAtRest(*connection))
    rrcWakeReconnectThread(connection);
  return was;
}

// Without the mutex. The last visitor ends a session that its connection has given up.
void end(Work* work, RKXC* connection, Activity* activity) {
  SessionLock lock(connection);
  RSES* visited = withdraw(connection, activity).Visited;
  if (!isAtWork(work, *connection)) work->pSess = nullptr;  // it may go at any time now
  if (visited == nullptr || --visited->Visitors > 0 || !visited->IsGivenUp) return;
  // The mutex goes first, so that the session is released without it. With two visitors the first
  // leaves a count of 1 and returns, and the second reaches 0 and releases a session that was
  // given up.
  lock.release();
  rccReleaseSession(work, visited);
}

}  // namespace

// ---- Verbs ----

void beginVerbAtWork(Work* work, RKXC* connection) {
  Activity& verb = connection->Verb;
  // An inner verb finds the slot taken and leaves FromUse at the use count of the outer one.
  if (verb.Thread == nullptr) verb = {.Thread = work, .FromUse = connection->UseCount};
  verb.IsVisit = false;  // a multicast verb whose exit issues another is at work from here on
}

void beginVerbOnVisit(Work* work, RKXC* connection, RSES* session) {
  if (connection->Verb.Thread != nullptr) return;
  connection->Verb = visit(work, session);
  connection->Verb.FromUse = connection->UseCount;
}

bool isAtWork(const Work* work, const RKXC& connection) {
  const auto isOwn = [work](const Activity& activity) {
    return activity.Thread == work && activity.isAtWork();
  };
  return isOwn(connection.Verb) || isOwn(connection.Turn);
}

void endVerbActivity(Work* work, RKXC* connection) {
  // With a verb begun at use count 1, the end of an inner hold at 2 changes nothing. The end of
  // the hold at 1 ends the verb.
  if (connection->Verb.Thread == work && connection->UseCount <= connection->Verb.FromUse)
    end(work, connection, &connection->Verb);
}

bool barVisits(const Work* work, RKXC* connection) {
  if ((work->Flags & workReconnecting) == 0) return true;
  const SessionLock lock(connection);
  // Test and bar happen under one lock, so no visit can begin between them.
  if (connection->Verb.IsVisit) return false;
  connection->ReconnectStatus |= reconnectBarsVisits;
  return true;
}

// ---- Dispatchers ----

TurnScope::TurnScope(Work* work, RKXC* connection) : work_(work), connection_(connection) {
  const SessionLock lock(connection);
  isOrdinary_ = !isReconnecting(*connection);
  work->pSess = presentSession(*connection);
  connection->Turn = isOrdinary_ ? Activity{.Thread = work} : visit(work, work->pSess);
}

TurnScope::~TurnScope() {
  end(work_, connection_, &connection_->Turn);
}

// ---- Waits ----

bool mayWaitForReconnection(const Work* work) {
  return (work->Flags & workReconnecting) == 0 && !isInChannelExit(work);
}

RestScope::RestScope(Work* work, RKXC* connection) : work_(work), connection_(connection) {
  if (!mayWaitForReconnection(work)) return;
  const SessionLock lock(connection);
  // The entries are kept whole, with FromUse and the visited session, for the destructor. A
  // visitor remains counted while it waits, so its session cannot go.
  if (connection->Verb.Thread == work) verb_ = withdraw(connection, &connection->Verb);
  if (connection->Turn.Thread == work) turn_ = withdraw(connection, &connection->Turn);
}

RestScope::~RestScope() {
  if (!mayWaitForReconnection(work_)) return;
  SessionLock lock(connection_);
  for (ResultCode waited = rcOk; waited == rcOk && isReconnecting(*connection_); lock.take()) {
    // The mutex is free during the wait and is taken again before the state is tested. One wake-up
    // is thus no proof: a further reconnection is waited for as well.
    lock.release();
    waited = xcsWaitThreadEvent(connection_->Reconnection.Ended, waitWithoutLimit);
  }
  if (!isReconnecting(*connection_)) connection_->ReconnectStatus &= ~reconnectRequested;
  // Put back under the same lock that saw the reconnection ended, so that no new one can find the
  // connection at rest in between.
  if (verb_.Thread != nullptr) connection_->Verb = verb_;
  if (turn_.Thread != nullptr) connection_->Turn = turn_;
  // The wait fails only for a thread that ends the process.
  work_->pSess = isReconnecting(*connection_) ? nullptr : connection_->pSess;
}

RSES* rccCurrentSession(const Work* work, RKXC* connection) {
  const SessionLock lock(connection);
  if ((work->Flags & workReconnecting) != 0) return connection->pSess;
  // A thread that merely visits goes on with the session it visits, even if the connection has
  // another by now.
  if (!isAtWork(work, *connection))
    for (const Activity* activity : {&connection->Verb, &connection->Turn})
      if (activity->Thread == work) return activity->Visited;
  return presentSession(*connection);
}

}  // namespace kx
