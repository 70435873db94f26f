#pragma once

#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {

// For a topic that the load balancer makes. One of a broadcast partition has no destination record.
struct BalancerLink {
  std::shared_ptr<vyrTxTopic> parent;
  std::shared_ptr<VyrLBDestination> destination;
};

// The parameters are initialised. `link` is null unless the load balancer makes the topic. 0 or -1.
int vyrT_Create_Topic(std::int32_t instanceNumber, const vyrTxTopicParameters* parameters,
                      vyrTxTopicHandle& handle, const BalancerLink* link, int* error);

// Under the transmitter API mutex: adds the destinations of the topic's map. Gives the result for the last.
int tmap_dest_added(vyrTxTopic& topic);

// How many packets may be unacknowledged before the topic is suspended.
std::int64_t unackedPacketLimit(const vyrTxTopic& topic, std::int32_t kilobytes);

}  // namespace kx::twb::tx
