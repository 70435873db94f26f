// Latency monitoring. Level 1 samples queue lengths, 2 the time from receipt to the application, 3 also the
// time in the queue and on the network. While it is off, each of these is one comparison.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// For the thread that receives: gives the packets that are sampled their receive time.
void noteReceiveTime(VyrRxInstance& instance, RxPort& port, vyrRxPacket& buffer);

// The packet begins to wait for the application.
void noteProcessingTime(const VyrRxInstance& instance, const vyrRxTopic& topic, vyrRxPacket& buffer);

void sampleTransit(vyrRxTopic& topic, vyrRxPacket& buffer, PacketTimes times);
void sampleQueueLength(vyrRxTopic& topic, std::uint64_t length);
void sampleProcessing(const VyrRxInstance& instance, vyrRxTopic& topic, double receiveTime,
                      double processingTime);

// ---- With the API mutex ----

// Gives 0 or a VYR_ERR_ code.
int setLatencyMonitoring(VyrRxInstance& instance, vyrRxTopic& topic, const vyrLatencyMonParams& parameters);
void endLatencyMonitoring(VyrRxInstance& instance, vyrRxTopic& topic);

// Takes over a LatencyMonSampleRate that was changed.
void followSampleRate(VyrRxInstance& instance);

// False when the topic is not monitored.
bool vyr_RxGetLatencyInfo(const VyrRxInstance& instance, vyrRxTopic& topic, const vyrRxLatencyInfo& reports);

}  // namespace kx::twb::rx
