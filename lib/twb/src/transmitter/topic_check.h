// The check and print-out of a topic's parameters. Each function logs what it refuses.
#pragma once

#include "lib/twb/src/transmitter/instance.h"

namespace kx::twb::tx {

inline constexpr std::size_t longestTopicName = 250;

// The parameters are in the current layout.
bool check_tx_topic_params(const VyrTxInstance& instance, const vyrTxTopicParameters& parameters);
// Without a destination it checks the one that the parameters name themselves.
bool check_tx_topic_destination(const VyrTxInstance& instance, const vyrTxTopicParameters& parameters,
                                const vyrTxDestination* destination, const VyrLogRecord& record);
bool checkTopicName(const vyrTxTopicParameters& parameters, Logger logger);
// `version` is that of the structure that points to it; `prefix` stands before a field's name in messages.
bool checkShmInfo(const vyrShmInfo& info, std::int32_t version, const char* prefix, Logger logger);

// What topics with VYR_HISTORY_MINIMAL_LIMIT may reserve together.
inline std::int64_t reservableHistory(const VyrTxInstance& instance) {
  return std::int64_t{instance.memory.MaxPacketsAllowed} * 4 / 5;
}

}  // namespace kx::twb::tx
