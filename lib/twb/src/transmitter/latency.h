// Histograms of how long messages wait, from samples.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>

#include "lib/twb/src/foundation/histogram.h"
#include "lib/twb/src/transmitter/packet.h"

struct vyrTxLatencyInfo;

namespace kx::twb::tx {

struct vyrTxTopic;

// Each level has what the ones before have.
inline constexpr std::int32_t monitorQueues = 1;
inline constexpr std::int32_t monitorSending = 2;
inline constexpr std::int32_t monitorPacking = 3;

struct LatencyMonitor {
  std::atomic<std::int32_t> level{0};
  std::atomic<bool> packetsCarryTimes{false};

  std::mutex lock;  // guards what follows
  std::optional<vyrLatencyMonParams> parameters;
  std::unique_ptr<VyrLatencyHistogram> messagesInPacket, packetsPending, submitToSent, submitToPacked;
};

// Under the transmitter API mutex. 0 or -1.
int set_tx_topic_latency_mon(vyrTxTopic& topic, const vyrLatencyMonParams& parameters, int* error);
void reportLatency(vyrTxTopic& topic, vyrTxLatencyInfo& info);

// The time now if the packet that is being begun is to be a sample, else 0.
double takeLatencySample(vyrTxTopic& topic);
void noteClosedPacket(vyrTxTopic& topic, const Packet& packet, int messages);
// Just before an ODATA is sent. Writes the times into one that carries them.
void noteLeavingPacket(vyrTxTopic& topic, Packet& packet);

}  // namespace kx::twb::tx
