// The lanes of the reconnections. Each has a thread of its own, so that a partner that hangs holds up only
// those who have lost it. README.md has the rules.
#pragma once

#include <kxclient/kxi.h>

#include <array>
#include <cstdint>

#include "lib/client/connection/address_costs.h"
#include "platform/common/synchronisation.h"

namespace kx {

struct RKXC;

// Who was lost, and where it is looked for. A copy, since the attempts of a connection write these fields.
struct LostPartner {
  std::array<char, 48> QMgrId{};
  std::array<char, 48> ConnectName{};
  std::array<char, sizeof KXCD::ConnectionName> Addresses{};  // of the application's own definition

  bool operator==(const LostPartner&) const = default;
};

struct ReconnectLane {
  // Set once, before others see the lane.
  EventHandle News = nullptr;
  ReconnectLane* pNextLane = nullptr;

  // Reconnect mutex.
  bool ThreadStarted = false;
  LostPartner Partner;
  RKXC* First = nullptr;        // of those that wait, in the order of their queueing
  RKXC* Visited = nullptr;      // the thread is at it
  RKXC* VisitedNext = nullptr;  // its walk goes on there

  AddressCosts Costs;  // the thread's while it is at a connection, else with the reconnect mutex

  bool IsHeldUp = false;  // the last attempt was long, and has failed; the thread's own
};

// These take the reconnect mutex and give it up.

// Starts the lane's thread unless it runs, else wakes it. False, with nothing changed, when the system has no
// memory, thread or event to give. With the session mutex.
bool enterReconnectLane(RKXC* connection);
void leaveReconnectLane(RKXC* connection);
// Until no thread is any longer at a connection that has left its lane.
void awaitReconnectThread(RKXC* connection);

// ---- For the lane's thread ----

// A connection stays for as long as the thread is at it: until the next of these calls. None at the end.
RKXC* firstQueuedConnection(ReconnectLane* lane);
RKXC* nextQueuedConnection(ReconnectLane* lane);
// Of those that are due the one whose last attempt is the longest ago. It is no longer due then.
RKXC* takeDueConnection(ReconnectLane* lane);

// Waits for news. False when the thread is to end, since there was none and the lane is empty.
bool awaitReconnectWork(ReconnectLane* lane, std::int32_t milliseconds);

}  // namespace kx
