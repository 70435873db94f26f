// The candidate channels of a queue-manager name. Lists that were read from a channel table, or from
// KXSERVER, are kept for later connects until the table changes.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/channels/channel_table.h"

namespace kx {

struct rcafCHANNELENTRY {
  std::unique_ptr<ChannelDefinition> Definition;
  std::atomic<std::int64_t> FailureTime{0};  // xcsQueryTime of its last failure; 0 when it works
};

using ChannelCandidates = std::vector<std::unique_ptr<rcafCHANNELENTRY>>;

struct rcafCHANNELLIST {
  std::string QMgrName{};            // 48 characters
  std::string RequestedTable{};      // "!" or the URL that the connect asked for
  TableOrigin Origin{};              // where the definitions were found
  ChannelCandidates Alphabetical{};  // without weight, in the order of the table
  ChannelCandidates Weighted{};      // in the order in which connects with affinity try them

  // Guarded by channelTableMutex.
  std::int32_t UseCount = 1;  // connects that go through the list
  bool Stale = false;
};

// Held while a list is looked up, or read and kept, so that connects do not read a table side by side.
extern std::mutex channelTableMutex;

// The kept list for the name and the table, with its use count raised; null when the table must be read. The
// caller holds the mutex.
rcafCHANNELLIST* rcafCheckChannelTableCache(Work* work, std::string_view qmName,
                                            std::string_view requestedTable);

// Keeps a new, complete list, which its connect goes on using. The caller holds the mutex.
rcafCHANNELLIST* rcafKeepChannelList(std::unique_ptr<rcafCHANNELLIST> list);

// Ends a connect's use of a kept list.
void rcafReleaseChannelList(rcafCHANNELLIST* list);

}  // namespace kx
