// Keeps sent messages until they are acknowledged, so that another destination can get those of a failed one.
// All of it runs on the LoadBalancer thread.
#pragma once

#include "lib/twb/src/cluster/balancer/records.h"

namespace kx::twb::tx {

// Enters a message of the chain, unless it was entered before. False when the history is full.
bool vyrlb_add2history(VyrLBTopic& topic, VyrLBMessage& message);

bool historyMayHaveShrunk(VyrLBTopic& topic);
// Looks at so many listed acknowledgements and so many of the oldest messages. Gives how many were removed.
std::size_t vyrlb_clear_history(VyrLBTopic& topic, std::size_t limit);

// Puts what the destination may not have got back into the chain. Under the topic lock.
void vyrlb_hist2pq(VyrLBDestination& destination);

// Releases every message. The chain and the windows are empty.
void dropHistory(VyrLBTopic& topic);

}  // namespace kx::twb::tx
