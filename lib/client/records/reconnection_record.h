// What a connection keeps for its reconnection.
#pragma once

#include <cstdint>

#include "platform/common/synchronisation.h"

namespace kx {

struct RKXC;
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
  EventHandle LetGo = nullptr;  // posted while the reconnect thread is not at it; reconnect mutex

  RKXC* pNextReconnect = nullptr;  // reconnect mutex

  // The reconnect thread's own. Times are microseconds of the common services' clock.
  std::int64_t ReconnectStart = 0;  // 0 until the connection has come to rest
  std::int64_t LastAttempt = 0;
  std::int64_t NextAttempt = 0;  // 0: none is scheduled
  std::int32_t ReconnectAttempts = 0;
  bool IsDue = false;
};

}  // namespace kx
