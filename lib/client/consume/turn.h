// One turn of a connection: what is called, and in which order. The thread has the connection's start mutex.
#pragma once

#include <cstdint>

#include "lib/client/records/connection_record.h"

namespace kx {

struct Turn {
  Work* work;
  RKXC* Connection;
  bool IsStartWait = false;
  bool IsMulticastOnly = false;  // the connection is being re-established

  std::int32_t Calls = 0;
  bool HasPassedOver = false;  // somebody whose message is held back, since others wait
  std::int32_t ActiveConsumers = 0;
  std::int64_t Deadline = 0;  // of the nearest no-message call; 0 = none
  bool HasStopped = false;
  bool EndsWait = false;    // the start and wait returns,
  std::int32_t Reason = 0;  // with this failure if there is one
};

// A connection that is to be re-established must come to rest.
inline bool mayCall(const Turn& turn) {
  return turn.IsMulticastOnly || (turn.Connection->Flags & connReconnecting) == 0;
}

inline bool goesOn(const Turn& turn) {
  return isDelivering(*turn.Connection) && mayCall(turn) && !turn.EndsWait;
}

// Not in a turn that may run beside the reconnect thread.
inline bool isSweepDue(const Turn& turn) {
  return (turn.Connection->Consumption.Marks & consumeSweepPending) != 0 && goesOn(turn) &&
         !turn.IsMulticastOnly;
}

void rpqServeConnection(Turn* turn);

// Also for the thread of a verb, when no dispatcher does it.
void rpqBeginDelivery(Work* work, RKXC* connection);
void carryOutRequests(Turn* turn);

}  // namespace kx
