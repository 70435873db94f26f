// What a node has told the manager of its topics. It belongs to the instance lock.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "lib/twb/include/vyr_receiver.h"

namespace kx::twb::cm {

struct ReceiverTopicRecord {
  std::string topic_name;
  std::string object_name;
  std::vector<vyrStorePosition> positions;
};

struct DurableRecord {
  std::string object_name;  // the key of its receiver topic record
  std::int32_t qualifier = 0;
  std::int32_t interval_milli = 0;
  std::int32_t interval_positions = 0;  // below 1: only the time counts

  // Since the last update.
  bool changed = false;
  std::int32_t changes = 0;
  std::uint64_t last_update_milli = 0;

  bool isDue(std::uint64_t now) const {
    return (interval_positions > 0 && changes >= interval_positions) ||
           now > last_update_milli + static_cast<std::uint64_t>(interval_milli);
  }
};

struct TopicRecords {
  std::map<std::string, ReceiverTopicRecord, std::less<>> receivers;  // by object name
  std::map<std::string, DurableRecord, std::less<>> durables;         // by durable-subscription key
};

}  // namespace kx::twb::cm
