// Who is at work on a connection.
//
// A connection is re-established only when it is at rest: every verb and every turn of a dispatcher that
// began on the old session has ended, or only waits. Whoever comes later, or goes on after waiting, waits for
// the end of the reconnection. So nobody at work sees handles or sessions change.
//
// Multicast needs no queue manager. Its verbs and turns only visit the session, which stays until they leave.
#pragma once

#include <cstdint>

#include "lib/client/records/connection_record.h"

namespace kx {

// ---- Verbs; with the session mutex, by the thread that holds the connection ----

// Until the hold that the thread has just taken ends. A verb inside one that is at work adds nothing.
void beginVerbAtWork(Work* work, RKXC* connection);
void beginVerbOnVisit(Work* work, RKXC* connection, RSES* session);
bool isAtWork(const Work* work, const RKXC& connection);

// Before one of the thread's holds ends; without the mutex.
void endVerbActivity(Work* work, RKXC* connection);

// Without the mutex, before a verb closes a multicast handle or gets from one. The reconnect thread's verbs
// have no hold: for them it is false during a visit, and else keeps visits away until the reconnection has
// ended.
bool barVisits(const Work* work, RKXC* connection);
constexpr std::uint32_t reconnectBarsVisits = 0x100;  // in RKXC::ReconnectStatus

// ---- Dispatchers ----

// One turn on the connection, with its start mutex. Gives the thread the session to work with.
class TurnScope {
 public:
  TurnScope(Work* work, RKXC* connection);
  ~TurnScope();
  TurnScope(const TurnScope&) = delete;
  TurnScope& operator=(const TurnScope&) = delete;

  // False while the connection is re-established: the turn is for multicast consumers alone.
  bool isOrdinary() const { return isOrdinary_; }

 private:
  Work* work_;
  RKXC* connection_;
  bool isOrdinary_;
};

// ---- Waits ----

// The reconnect thread would wait for itself, and a channel exit is in the middle of its session's work.
bool mayWaitForReconnection(const Work* work);

// The thread's verb and turn only wait meanwhile; those that it begins inside count for themselves. The end
// waits for a reconnection under way, and gives the thread the session anew.
class RestScope {
 public:
  RestScope(Work* work, RKXC* connection);
  ~RestScope();
  RestScope(const RestScope&) = delete;
  RestScope& operator=(const RestScope&) = delete;

 private:
  Work* work_;
  RKXC* connection_;
  Activity verb_;
  Activity turn_;
};

// The session that the thread goes on with after a callback or an exit, whose verbs may have led to another.
RSES* rccCurrentSession(const Work* work, RKXC* connection);

// With the session mutex.
inline bool isAtRest(const RKXC& connection) {
  return !connection.Verb.isAtWork() && !connection.Turn.isAtWork();
}

}  // namespace kx
