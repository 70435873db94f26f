// Measures rates, and adapts the send rate and the batch times to the repairs that receivers ask for.
#pragma once

#include "lib/twb/src/transmitter/instance.h"

namespace kx::twb::tx {

inline constexpr std::uint64_t monitorPeriodMilli = 250;

// For the Repair threads.
void lengthenBatchTimeForNak(vyrTxTopic& topic, bool hasList);

// ---- For the Monitor thread ----

// Once in each monitor period.
void monitor_all_streams(VyrTxInstance& instance);
// Every two seconds: batch times of topics without NAKs shrink.
void refresh_tx_destinations(VyrTxInstance& instance);

// One step of the dynamic limit, by the NAKs since the last. Gives the rate in bytes a millisecond.
std::int64_t adaptBucketRate(VyrTokenBucket& bucket, std::int64_t naks);
void update_dynamic_rate(VyrTxInstance& instance);

// Raises and ends the instance's repair alert.
void check_repair_alert(VyrTxInstance& instance, std::uint64_t repairs, std::uint64_t milliseconds);

}  // namespace kx::twb::tx
