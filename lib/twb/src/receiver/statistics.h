// The statistics records, and their resets. All need the API mutex.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// The array for stream records and its capacity are the caller's, and stay.
void vyr_RxGetStatistics(VyrRxInstance& instance, vyrRxStatistics& report, bool withStreams);
void vyr_RxGetTopicStatistics(VyrRxInstance& instance, const vyrRxTopic& topic, vyrRxTopicStatistics& report);
void fillConfigurationStatistics(const VyrRxInstance& instance, vyrRConfigStatistics& report);

void reset_rx_instance_stats(VyrRxInstance& instance);
void reset_rx_topic_stats(VyrRxInstance& instance, vyrRxTopic& topic);

// In the queues of all topics. The stream table's hold will do as well.
std::int32_t queuedPackets(const VyrRxInstance& instance);

}  // namespace kx::twb::rx
