// What a node has told the manager of its topics. It belongs to the instance lock.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "lib/twb/src/coordination/positions.h"
#include "lib/twb/src/foundation/sequence_number.h"
#include "lib/twb/src/transmitter/owned_parameters.h"

namespace kx::twb::cm {

// Whether a configuration is still to be uploaded.
struct UploadMark {
  bool due = true;
  std::optional<SequenceNumber> firstCurrent;  // the messages before this one were built before the change

  void change(SequenceNumber nextMessage) { *this = {true, nextMessage}; }
  void acknowledge(SequenceNumber upload) {
    if (!firstCurrent || upload.atOrAfter(*firstCurrent)) *this = {false, std::nullopt};
  }
};

struct UploadMarks {
  UploadMark config, latencyConfig;
};

struct TransmitterTopicRecord {
  std::string topic_name;
  std::string object_name;
  std::int32_t topic_handle = 0;
  UploadMarks marks;
  std::map<std::int32_t, tx::OwnedDestination> destinations;  // by identifier
};

// It exists while either flag is set.
struct ReceiverTopicRecord {
  std::string topic_name;
  std::string object_name;
  std::int32_t topic_handle = 0;  // known once it is subscribed
  bool durable = false;
  bool subscribed = false;
  UploadMarks marks;
  Positions positions;
};

struct DurableRecord {
  std::string object_name;  // the key of its receiver topic record
  std::int32_t qualifier = 0;
  std::int32_t interval_milli = 0;
  std::int32_t interval_positions = 0;  // below 1: only the time counts

  std::int32_t changes = 0;  // since the last update
  std::uint64_t last_update_milli = 0;
  bool tell_at_once = false;  // the next update is for a manager that knows no position

  bool isDue(std::uint64_t now) const {
    return tell_at_once || (interval_positions > 0 && changes >= interval_positions) ||
           now > last_update_milli + static_cast<std::uint64_t>(interval_milli);
  }
  void noteUpdate(std::uint64_t now) {
    changes = 0;
    last_update_milli = now;
    tell_at_once = false;
  }
};

struct TopicRecords {
  std::map<std::string, TransmitterTopicRecord, std::less<>> transmitters;  // by object name
  std::map<std::string, ReceiverTopicRecord, std::less<>> receivers;        // by object name
  std::map<std::string, DurableRecord, std::less<>> durables;               // by durable-subscription key

  ReceiverTopicRecord* receiverOf(const DurableRecord& durable) {
    const auto found = receivers.find(durable.object_name);
    return found != receivers.end() ? &found->second : nullptr;
  }
};

}  // namespace kx::twb::cm
