// How destinations join a partition, change their state, and leave.
#pragma once

#include "lib/twb/src/cluster/balancer/records.h"

namespace kx::twb::tx {

// A destination as messages name it. For the sender, or under the topic lock.
struct ShownDestination {
  explicit ShownDestination(const VyrLBDestination& destination);

  const char* address = "NULL";
  std::int32_t port = -1, partitionId, index;
};

// The one way to change a destination's state; it keeps the partition's counts. Under the topic lock.
void setState(VyrLBDestination& destination, DestinationState state);

// ---- For the thread ----

// Gives new destinations a slot, and the messages of failed and closed ones to the others.
void applyDestinationChanges(VyrLBTopic& topic);
// Takes every inner topic out of its partition.
void removeAllDestinations(VyrLBTopic& topic);
// Closes the inner topics that were taken out, and frees their records, as far as that can be done now.
void disposeOfRetiredTopics(VyrLoadBalancer& balancer);

}  // namespace kx::twb::tx
