// A tier's topic transmitters after their check: their destinations and their end.
#pragma once

#include "lib/twb/src/cluster/tier/records.h"

namespace kx::twb::tier {

// With `force` also in a tier that is being stopped.
int paxtTxCloseTierTopic(PaxtTransmitter& topic, bool force, int* error);

// The slot of the control topic that the destination is to be added to or removed from, if there is one.
// The family is AF_INET or AF_INET6.
std::optional<ControlSlot> paxtTierUpdateTxDestination(const PaxtTransmitter* topic,
                                                       const vyrTxDestination* destination, bool add,
                                                       int family, bool unicast);

}  // namespace kx::twb::tier
