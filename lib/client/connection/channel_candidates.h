// The channels that a connect may take.
#pragma once

#include <kxclient/kxi.h>

#include <atomic>
#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/channels/channel_table_cache.h"
#include "platform/utilities/connect_options_copy.h"

namespace kx {

struct rcafCHANNELENTRY {
  ChannelDefinition Definition;              // with a single address
  std::atomic<std::int64_t> FailureTime{0};  // xcsQueryTime of its last failure; 0 when it works

  explicit rcafCHANNELENTRY(const ChannelDefinition& definition) : Definition(definition) {}
};

// Several connects may use a list at once: only the failure times change.
struct rcafCHANNELLIST {
  std::deque<rcafCHANNELENTRY> Entries;
  std::vector<rcafCHANNELENTRY*> Alphabetical;  // those without a weight, as they were found
  std::vector<rcafCHANNELENTRY*> Weighted;      // in an order that is always the same on this host
  std::string TableName;                        // where they were read, as messages may show it
};

CandidateList rcafBuildListFromChannelDef(const ChannelDefinition& definition);

// These answer 0, or the reason why there is no list.
std::int32_t rcafBuildListFromPreconnect(Work* work, const PreconnectContext& context, CandidateList* list);
std::int32_t findTableCandidates(Work* work, std::string_view qmName, const KXCNO& options,
                                 CandidateList* list);

}  // namespace kx
