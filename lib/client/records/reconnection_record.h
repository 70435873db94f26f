// What a connection keeps for its reconnection.
#pragma once

#include <cstdint>

#include "platform/common/synchronisation.h"

namespace kx {

struct RKXC;
struct ReconnectLane;
struct RSES;
struct Work;

// A verb or a dispatcher's turn that is under way (connection_activity.h).
struct Activity {
  Work* Thread = nullptr;    // none: there is none, or it only waits
  std::int32_t FromUse = 0;  // of a verb: the connection's use count with which it began
  bool IsVisit = false;      // a reconnection does not wait for it
  RSES* Visited = nullptr;

  bool isAtWork() const { return Thread != nullptr && !IsVisit; }
};

struct ReconnectionRecord {
  bool SameQueueManagerOnly = false;  // by the channel definition that the application connected with

  // Made before the connection is queued for the first time.
  EventHandle Ended = nullptr;  // posted while the connection is not being re-established; session mutex
  EventHandle LetGo = nullptr;  // posted while no reconnect thread is at it; reconnect mutex

  // Reconnect mutex.
  ReconnectLane* Lane = nullptr;   // where the connection waits, or has last waited
  RKXC* pNextReconnect = nullptr;  // in its lane

  // The lane's thread's own. Times are microseconds of the common services' clock.
  std::int64_t ReconnectStart = 0;  // when it came to rest; set once, with the session mutex
  std::int64_t LastAttempt = 0;     // 0 until the thread has found the connection at rest
  std::int64_t NextAttempt = 0;     // 0: none is scheduled
  std::int32_t ReconnectAttempts = 0;
  bool IsDue = false;
  bool KeepsOrder = false;  // tries its addresses as they are written, whatever they have cost others
};

}  // namespace kx
