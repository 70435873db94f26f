// What each destination has not acknowledged, and what follows from that: who is next, and lastAck.
#pragma once

#include "lib/twb/src/cluster/balancer/records.h"

namespace kx::twb::tx {

// ---- For the sender ----

// The slot of the least loaded destination that has room, or -1. Under the acknowledgement lock.
std::int32_t vyrlb_choose_dest(VyrLBPartitionState& partition);
// Null when none has room.
VyrLBDestination* currentDestination(VyrLBPartitionState& partition);
// True when one more message fills the window.
bool isAlmostFull(VyrLBDestination& destination);
// Notes a message that was submitted to the current destination, and chooses the next.
void enterWindow(VyrLBDestination& destination, VyrLBMessage& message, SequenceNumber packet);
void emptyWindow(VyrLBDestination& destination);

// Of every partition and of the topic. Under the topic lock.
void computeLastAck(VyrLBTopic& topic);

}  // namespace kx::twb::tx
