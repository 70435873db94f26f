// The end of a tier's topic receiver, and what a receiver asks before it.
#pragma once

#include "lib/twb/src/cluster/tier/records.h"

namespace kx::twb::tier {

// With `force` also in a tier that is being stopped. VYR_BUSY while the topic is still in use: it then takes
// no more packets, and the call is to be repeated.
int paxtRxCloseTierTopic(PaxtReceiver& topic, bool force, int* error);

// Whether it may be closed now. A synchronised follower waits until the leader has closed it.
bool paxtRxIsTierTopicReady(const PaxtReceiver& topic);

// These two never wait for the tier's section: when it is busy they give 0 and false.
std::uint32_t paxtRxGetPendingCount(const PaxtReceiver& topic);
// Whether nothing is pending, or the leader's order covers all that was received.
bool paxtRxIsStopping(const PaxtReceiver& topic);

}  // namespace kx::twb::tier
