// What a queue manager knows of the clusters that a channel belongs to: a record for the channel, with a
// chain of one for each cluster.
#pragma once

#include <cstdint>

namespace kx {

constexpr std::uint32_t clusterIsJoined = 0x1;  // bit of ClusterCacheRecord::Flags

struct ClusterCacheRecord {
  char Name[48];
  std::uint32_t Flags;
  const ClusterCacheRecord* Next;
};

inline const ClusterCacheRecord* rfxLink(const ClusterCacheRecord* record) {
  return record->Next;
}

}  // namespace kx
