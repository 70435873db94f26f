// Copies of the caller's structures that point to nothing of the caller's.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "lib/twb/include/vyr_transmitter.h"

namespace kx::twb::tx {

// Both point into themselves, so they stay where they are.
struct OwnedDestination {
  OwnedDestination() = default;
  OwnedDestination(const OwnedDestination&) = delete;

  vyrTxDestination value{};
  vyrShmInfo shmInfo{};
  std::string backupInterface;
};

struct OwnedTopicParameters {
  OwnedTopicParameters() = default;
  OwnedTopicParameters(const OwnedTopicParameters&) = delete;

  vyrTxTopicParameters value{};
  std::string interface, backupInterface, displayName;
  std::vector<std::uint8_t> authentication, p2pId;
  vyrShmInfo shmInfo{};
  OwnedDestination destination;
};

void copy_destination_info(const vyrTxDestination& source, OwnedDestination& copy);
// Of parameters that have passed their check. lb_params is the load balancer's to copy.
void copyTopicParameters(const vyrTxTopicParameters& source, OwnedTopicParameters& copy);

// A caller's structure in the current layout: what its version lacks is 0.
vyrTxTopicParameters inCurrentLayout(const vyrTxTopicParameters* parameters);

// The destination that topic parameters name, in either way. It points to what they point to.
vyrTxDestination get_tx_topic_dest_info(const vyrTxTopicParameters& parameters);

}  // namespace kx::twb::tx
