// In which order a connect tries its candidates.
#pragma once

#include <vector>

#include "lib/client/connection/channel_candidates.h"

namespace kx {

// Those without a weight in their own order, then the others: in the order of this host when the first of
// them asks for that, else by weight from a random one on, and last those that failed lately.
std::vector<rcafCHANNELENTRY*> rcafSelectChannels(const Work* work, const rcafCHANNELLIST& list);

// None when no candidate has this channel name.
rcafCHANNELENTRY* rcafFindSpecificChannel(const rcafCHANNELLIST& list, const char name[20]);

// Clients of different hosts begin with different channels, those of one host always with the same one.
void rcafShuffleWeighted(rcafCHANNELLIST* list);

}  // namespace kx
