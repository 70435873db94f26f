// The road of a packet from the receiver to the application: at once, or by the processor queue.
#pragma once

#include <bitset>

#include "lib/twb/src/cluster/tier/records.h"

namespace kx::twb::tier {

// ---- The receiver's callbacks. Their user word is the PaxtReceiver ----

void deliverDirectly(vyrPacket* packet, void* topic);
void queueWaitingPackets(void* topic);

// Hands a packet that was taken from the receiver over to the processor queue.
void queuePacket(vyrPacket& packet, PaxtReceiver& topic);

// ---- For a processor. Without the tier's section, and after paxtRxProcessOrderInfo ----

// By the messages' places in their packet.
using Selection = std::bitset<VYR_MAX_PACKET_MESSAGES>;

struct DeliveryRange {
  std::uint64_t firstId = 0, lastId = UINT64_MAX;
  const Selection* selection = nullptr;  // on a topic with a filter: in place of the messages' marks
  bool returnsPacket = false;            // it is the packet's last range
  void* context = nullptr;               // for the acknowledgement entry
};

// A packet that is not returned keeps its messages, for the ranges that follow.
void deliverRange(PaxtReceiver& topic, vyrPacket& packet, const DeliveryRange& range);

// ---- Packets that will not be delivered. They go back to the receiver and acknowledge nothing ----

void dropPacket(vyrPacket& packet);
// Gives the number of their messages. Those of an intra-tier topic go back to the tier.
std::int64_t dropPendingPackets(PaxtTier& tier, const TierHold&, PaxtReceiver& topic);

std::uint32_t pendingCount(const PaxtReceiver& topic, const TierHold&);

}  // namespace kx::twb::tier
