// What a tier and its topic receivers tell of themselves, and how much they log and measure. A tier that is
// being stopped refuses all of these.
#pragma once

#include "lib/twb/src/cluster/tier/records.h"

namespace kx::twb::tier {

// The caller holds the tier mutex.
int vyrTierGetStatistics(const std::uint32_t* tierIndex, vyrTierStatistics* report, int* error);
// Takes the tier mutex.
int vyrTierResetStatistics(const std::uint32_t* tierIndex, int* error);

// The topic's own record, valid until the next request or the close. Null when there is none to be had.
const vyrTierTopicStatistics* paxtRxGetTierTopicStats(PaxtReceiver* topic);
int paxtRxResetTierTopicStats(PaxtReceiver* topic);

// From level 2 on each delivery records its packet's receive-to-process time.
int paxtRxSetLatencyMonLevel(PaxtReceiver* topic, std::int32_t level);

// Also of the libraries behind a connected link. When one of them fails, the tier's own level has changed.
int paxtTierChangeLogLevel(std::uint32_t tierIndex, std::int32_t level, int* error);

}  // namespace kx::twb::tier
