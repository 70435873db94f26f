// The monitoring uploads: each reads one kind of statistics and sends it as a notification.
#pragma once

#include "lib/twb/src/coordination/notifications.h"

namespace kx::twb::cm {

// The node, and for a topic's upload the topic. It owns its texts.
struct MonitoringJob {
  twbCMNotifyContext context;
  std::string topic_name{};
  std::string object_name{};
  std::int32_t topic_handle = 0;
};

// Under the API mutex of the node's side, which keeps what the statistics point to, and without the
// instance lock. What fails is logged: the next run makes a fresh report.
void upload(MessageType type, const MonitoringJob& job);

// Logs that the API mutex was not to be had.
void reportBusy(MessageType type, Logger logger);

// The part of the upload of a topic's tier statistics that follows the reading. 0 or -1.
int sendTierStatistics(const MonitoringJob& job, const vyrRxTopicStatistics& statistics);

}  // namespace kx::twb::cm
