// The monitoring run: which uploads are made, at the interval and level that the manager has set.
#include <ranges>

#include "lib/twb/src/coordination/handlers.h"
#include "lib/twb/src/coordination/node_access.h"
#include "lib/twb/src/coordination/uploads.h"

namespace kx::twb::cm {
namespace {

// The levels are compared by size, so each includes those below it: at 2, topics are uploaded but
// latencies are not.
enum MonitoringLevel { instances = 1, topics = 2, latencies = 3 };

struct TopicStep {
  MessageType type;
  MonitoringLevel level;
  // Null for an upload made on every run at its level. Otherwise it picks the mark of the topic's
  // record that must be due.
  UploadMark UploadMarks::*onlyWhenDue = nullptr;
};

// For each topic the steps are tried in the order of the table.
constexpr TopicStep ofTransmitterTopic[] = {
    {TWBCM_MSG_MON_TX_TOPIC_STREAM_STATS, topics},
    {TWBCM_MSG_MON_TX_TOPIC_LATENCY_INFO, latencies},
    {TWBCM_MSG_MON_TX_TOPIC_CONFIG, topics, &UploadMarks::config},
    {TWBCM_MSG_MON_TX_TOPIC_LATENCY_CONFIG, latencies, &UploadMarks::latencyConfig},
    {TWBCM_MSG_MON_TX_STREAM_ACK_STATS, topics},
};

constexpr TopicStep ofReceiverTopic[] = {
    {TWBCM_MSG_MON_RX_TOPIC_STREAM_STATS, topics},
    {TWBCM_MSG_MON_RX_TOPIC_STATS, topics},
    {TWBCM_MSG_MON_RX_TOPIC_LATENCY_INFO, latencies},
    {TWBCM_MSG_MON_RX_TOPIC_CONFIG, topics, &UploadMarks::config},
    {TWBCM_MSG_MON_RX_TOPIC_TIER_STATS, topics, &UploadMarks::config},
    {TWBCM_MSG_MON_RX_TOPIC_LATENCY_CONFIG, latencies, &UploadMarks::latencyConfig},
};

// What follows an upload: the next one of the same node, the next node, or the end of the whole
// run.
enum class Next { upload, node, run };

// To be asked again whenever the instance lock has been released, because either state may have
// changed meanwhile.
bool isConnected(const twbCMNode& node) {
  return node.state == State::connected && node.client.state == State::connected;
}

// `describe` completes the job, or gives false for an upload that is not to be made. It is asked again once
// the API mutex is held: only from then on does a topic's handle stay that topic's.
template <typename Describe>
Next makeUpload(twbCMNode& node, MessageType type, Describe describe) {
  MonitoringJob job{{{node.client.index, node.index, node.generation},
                     node.params.instance_handle,
                     node.params.instance_name,
                     node.logger}};
  // Asking before the API mutex is taken saves the wait for an upload that is not due.
  if (!describe(job)) return Next::upload;
  const std::optional<ApiHold> api = holdApiMutexOf(node);
  // Comes before the test for an empty hold: a node that is stopping also yields an empty one, and
  // must not be reported as busy.
  if (!isConnected(node)) return Next::node;
  if (!api) {
    reportBusy(type, node.logger);
    // Ends the run, so that a busy mutex does not cost another wait for each remaining upload.
    return Next::run;
  }
  if (describe(job)) {
    // The upload runs without the instance lock but with the API mutex. The lock is taken again at
    // the end of this scope, before the node's state is read.
    const Unlocked unlocked(node);
    upload(type, job);
  }
  return isConnected(node) ? Next::upload : Next::node;
}

// Statistics go out on every run, the configuration only while its mark is due. Neither depends on
// the topic level.
Next uploadInstance(twbCMNode& node, MessageType statistics, MessageType configuration) {
  const Next next = makeUpload(node, statistics, [](MonitoringJob&) { return true; });
  if (next != Next::upload) return next;
  return makeUpload(node, configuration, [&](MonitoringJob&) { return node.config_mark.due; });
}

bool hasHandle(const TransmitterTopicRecord&) {
  return true;
}
bool hasHandle(const ReceiverTopicRecord& record) {
  // A receiver's record can exist without a subscription, and then its handle must not be used.
  return record.subscribed;
}

// Topics come and go between two uploads, so it walks a copy of the keys.
template <typename Table>
Next uploadTopics(twbCMNode& node, const Table& table, std::span<const TopicStep> steps) {
  if (node.client.monitoring_level < topics) return Next::upload;
  const auto keys = std::views::keys(table);
  for (const std::string& objectName : std::vector<std::string>(keys.begin(), keys.end()))
    for (const TopicStep& step : steps) {
      const Next next = makeUpload(node, step.type, [&](MonitoringJob& job) {
        // Found anew by name at each call, because the record may have been removed or replaced
        // while the lock was released.
        const auto found = table.find(objectName);
        if (found == table.end() || !hasHandle(found->second)) return false;
        const auto& record = found->second;
        job.topic_name = record.topic_name;
        job.object_name = objectName;
        job.topic_handle = record.topic_handle;
        // The level is read here again, since it may have changed after the check at the top. A
        // latency step needs 3.
        return node.client.monitoring_level >= step.level &&
               (step.onlyWhenDue == nullptr || (record.marks.*step.onlyWhenDue).due);
      });
      if (next != Next::upload) return next;
    }
  return Next::upload;
}

// A tier has no instance of either side.
Next uploadNode(twbCMNode& node) {
  if (node.params.node_type == NodeType::transmitter) {
    const Next next = uploadInstance(node, TWBCM_MSG_MON_TX_STATS, TWBCM_MSG_MON_TX_CONFIG_STATS);
    return next == Next::upload ? uploadTopics(node, node.topics.transmitters, ofTransmitterTopic) : next;
  }
  if (node.params.node_type == NodeType::receiver) {
    const Next next = uploadInstance(node, TWBCM_MSG_MON_RX_STATS, TWBCM_MSG_MON_RX_CONFIG_STATS);
    return next == Next::upload ? uploadTopics(node, node.topics.receivers, ofReceiverTopic) : next;
  }
  // There is nothing to upload for a tier, so the run goes on with the next node.
  return Next::node;
}

}  // namespace

// Gives the milliseconds to wait before the next check. An interval below 1 or a level below 1
// turns the uploads off, and the idle period applies.
std::int32_t twbcm_cli_check_monitoring(twbCMClientInstance& client) {
  // Read before the uploads, which release the lock: a change made meanwhile takes effect with the
  // next call.
  const std::int32_t interval = client.monitoring_interval_milli;
  if (client.state != State::connected || interval < 1 || client.monitoring_level < instances)
    return periods.idleMonitoringMilli;
  for (const auto& node : client.nodes)
    if (node && isConnected(*node) && uploadNode(*node) == Next::run) break;
  return interval;
}

}  // namespace kx::twb::cm
