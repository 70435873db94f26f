// The candidate channels that earlier connects read from a channel table, or from KXSERVER, for later ones.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>

#include "lib/client/channels/channel_table.h"

namespace kx {

struct rcafCHANNELLIST;
using CandidateList = std::shared_ptr<const rcafCHANNELLIST>;

struct ReadCandidates {
  CandidateList List;
  TableOrigin Origin{};
  bool IsComplete = false;  // the list holds all that the source has
};

// Reads the source: 0, or the reason why there is no list.
using CandidateReader = std::function<std::int32_t(ReadCandidates* candidates)>;

// Gives the list for this queue-manager name from this source (as rcdOpenChannelTable takes it). It is read
// anew when the table has changed since, or the policy of the configuration or the environment asks for it.
// Connects with the same name and source take turns. Those that wait while one fails fail like it; the others
// wait for nobody.
std::int32_t rcafCheckChannelTableCache(const Work* work, std::string_view qmName, std::string_view source,
                                        const CandidateReader& read, CandidateList* list);

}  // namespace kx
