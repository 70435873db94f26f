// Live packets and events that wait until the store has caught up with them. All of this needs the context
// lock.
#pragma once

#include "lib/twb/src/cluster/latejoin/context.h"

namespace kx::twb::rx {

// Holds the taken packet, or without one a copy of `live`. Lets go what does not form an unbroken run with
// it, and the oldest when there is no room.
void holdPacket(twbLateJoin& context, twbMsljStream& stream, vyrPacket& live, TakenPacket taken);

// Holds a copy behind the packets that wait. Without any the event is dropped. A loss lets them all go.
void holdEvent(twbLateJoin& context, twbMsljStream& stream, const vyrEvent& event);

bool holdsPacketsOf(twbLateJoin& context, twbMsljStream& stream);

// Takes the first entry away, delivered or not, and acknowledges its packet.
void entry_release(twbLateJoin& context, HeldQueue& queue);
// The first packet with the events behind it.
void releaseFirstPacket(twbLateJoin& context, HeldQueue& queue);
void releaseAll(twbLateJoin& context, HeldQueue& queue);

// For a taken packet that is not wanted. Does nothing without one.
void acknowledgeAndReturn(TakenPacket taken);

}  // namespace kx::twb::rx
