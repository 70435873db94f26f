// Turns a stored packet into numbered messages and hands them to the application.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// With the topic's operation lock, and no other. False when the packet's content is given up, for want of
// memory or because it breaks a limit: then none of it was handed out.
bool deliverPacket(VyrRxInstance& instance, vyrRxStream& stream, BufferHold buffer);

// Throws away unfinished messages that can no longer be completed. Passes over a topic that is in use.
void sweepUnfinishedMessages(VyrRxInstance& instance, vyrRxStream& stream);

}  // namespace kx::twb::rx
