// The candidate channels that earlier connects read from a channel table, or from KXSERVER, for later ones.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "lib/client/channels/channel_table.h"

namespace kx {

struct rcafCHANNELLIST;
using CandidateList = std::shared_ptr<const rcafCHANNELLIST>;

// Held by a connect while it looks for a list here and, without one, reads the table and keeps the new list,
// so that connects do not read a table side by side.
extern std::mutex channelTableMutex;

// The list for this queue-manager name that was read from this source (as rcdOpenChannelTable takes it); none
// when the table has changed since, or the policy of the configuration or the environment forbids it.
CandidateList rcafCheckChannelTableCache(const Work* work, std::string_view qmName, std::string_view source);

// Keep only lists that hold all that the table has.
void keepCandidateList(std::string_view qmName, std::string_view source, const TableOrigin& origin,
                       CandidateList list);

}  // namespace kx
