#include "lib/twb/src/coordination/notifications.h"

#include "lib/twb/src/coordination/node_access.h"
#include "lib/twb/src/coordination/record_upkeep.h"
#include "lib/twb/src/foundation/operation.h"

namespace kx::twb::cm {
namespace {

constexpr std::chrono::milliseconds patienceForFirstConnect{11};

enum Kind : std::uint32_t {
  topicCreated = 0,
  destinationAdded = 1,
  topicClosed = 2,
  destinationRemoved = 3,
  receiverCreated = 11,
  transmitterCreated = 12,
};

constexpr LogMessage notifying{65183, Level::trace, "{0}: {1}({2}) : {3}({4})"};
constexpr LogMessage handleNotValid{
    65184, Level::error,
    "TWB-CM client failed to send the notification to the TWB-CM Server because the TWB-CM client instance "
    "is not valid. Additional Information:  (topic name={0}, client handle={1}, node handle={2},notification "
    "type={3})."};
constexpr LogMessage managerTooOld{
    65187, Level::error,
    "TWB-CM client failed to the notification to the TWB Coordination Manager Server (topic_name={0},  "
    "nodeID={1}, notification type={2}), because the TWB-CM Server that this TWB-CM client connected to is "
    "not 2500 version or above."};
constexpr LogMessage notConnected{
    65188, Level::error,
    "TWB-CM client failed to send the notification to the TWB Coordination Manager Server (topic_name={0}, "
    "nodeID={1}, notification type={2}), because the node is not connected."};
constexpr LogMessage noFreeSlot{
    65211, Level::error,
    "TWB-CM client failed to send the notification to the TWB Coordination Manager Server (topic_name={0}, "
    "nodeID={1}, notification type={2}), the maximum number of allowed notifications ({3}) is already used"};
constexpr LogMessage notingChange{65381, Level::trace, "twbCMNotifyConfigStatChanged: {0}({1}) : {2}({3})"};
constexpr LogMessage changeWithoutNode{
    65382, Level::error,
    "TWB-CM client failed to notify the configuration changed because the TWB-CM client instance is not "
    "valid. Additional Information:  (topic name={0}, instance id={1})."};

// The manager's notification level selects by it.
std::uint32_t notificationKind(MessageType type) {
  switch (type) {
    case TWBCM_MSG_NOTIFY_TX_DEST_ADDED: return destinationAdded;
    case TWBCM_MSG_NOTIFY_TX_DEST_REMOVED: return destinationRemoved;
    case TWBCM_MSG_NOTIFY_TX_TOPIC_CLOSED:
    case TWBCM_MSG_NOTIFY_RX_TOPIC_CLOSED: return topicClosed;
    case TWBCM_MSG_NOTIFY_RX_INSTANCE_CREATED: return receiverCreated;
    case TWBCM_MSG_NOTIFY_TX_INSTANCE_CREATED: return transmitterCreated;
    default: return topicCreated;
  }
}

bool isAboutInstance(MessageType type) {
  return type == TWBCM_MSG_NOTIFY_RX_INSTANCE_CREATED || type == TWBCM_MSG_NOTIFY_TX_INSTANCE_CREATED;
}

bool isAboutDestination(MessageType type) {
  return type == TWBCM_MSG_NOTIFY_TX_DEST_ADDED || type == TWBCM_MSG_NOTIFY_TX_DEST_REMOVED;
}

// The manager's answer to the connect brings the levels.
void awaitLevels(twbCMNode& node) {
  twbCMClientInstance& client = node.client;
  const NodeInUse inUse(node);
  client.changed.wait_for(client.lock, patienceForFirstConnect,
                          [&] { return client.state != State::connecting || isStopping(node); });
}

// A manager that monitors instances, or topics, is told of them whatever its notification level.
bool isWanted(const twbCMClientInstance& client, MessageType type, const twbCMNotifyRecord& record) {
  if (record.upload || level_permits(notificationKind(type), client.notification_level)) return true;
  if (isAboutDestination(type) || client.monitoring_level == 0) return false;
  return client.monitoring_level != 1 || isAboutInstance(type);
}

// An earlier manager may have wanted to know of it.
bool endsWhatIsRecorded(const twbCMNode& node, MessageType type, const twbCMNotifyRecord& record) {
  if (type == TWBCM_MSG_NOTIFY_RX_TOPIC_CLOSED) return node.topics.receivers.contains(record.object_name);
  const auto topic = node.topics.transmitters.find(record.object_name);
  if (topic == node.topics.transmitters.end()) return false;
  return type == TWBCM_MSG_NOTIFY_TX_TOPIC_CLOSED ||
         (type == TWBCM_MSG_NOTIFY_TX_DEST_REMOVED && topic->second.destinations.contains(record.dest_id));
}

bool managerTakes(const twbCMNode& node, MessageType type, const twbCMNotifyRecord& record) {
  if (!isWanted(node.client, type, record)) return false;
  if (speaks2500(node.client.server_version)) return true;
  vyr_log(node.logger, managerTooOld, record.topic_name, node.id(), notificationKind(type));
  return false;
}

bool send(twbCMNode& node, MessageType type, const twbCMNotifyRecord& record) {
  if (node.conn_status != State::connected && !isAboutInstance(type)) {
    vyr_log(node.logger, notConnected, record.topic_name, node.id(), notificationKind(type));
    return false;
  }
  const std::int32_t slot = freeNotificationSlot(node);
  if (slot < 0) {
    vyr_log(node.logger, noFreeSlot, record.topic_name, node.id(), notificationKind(type), slotCount);
    return false;
  }
  return twbcm_cli_send_message(node.client,
                                {.type = type, .node = &node, .topic_id = slot, .record = &record});
}

}  // namespace

// The caller's topic is created or closed whatever becomes of its notification.
int twbCMNotifyMessage(const twbCMNotifyContext& context, twbCMNotifyRecord record, MessageType type,
                       const char* operation) try {
  record.instance_handle = context.instance_handle;
  vyr_log(context.logger, notifying, operation, context.instance_handle, context.instance_name,
          record.topic_handle, record.topic_name);
  const NodeAccess node(context.handle);
  if (!node) {
    vyr_log(context.logger, handleNotValid, record.topic_name, context.handle.client, context.handle.node,
            notificationKind(type));
    return VYR_FAILURE;
  }
  if (isAboutInstance(type)) awaitLevels(*node);
  if (isStopping(*node)) return VYR_FAILURE;

  const bool taken = managerTakes(*node, type, record);
  // Also when it cannot be sent now: the next manager is told from the records.
  if (taken || endsWhatIsRecorded(*node, type, record)) applyRecordRule(*node, type, record);
  return taken && send(*node, type, record) ? VYR_SUCCESS : VYR_FAILURE;
} catch (const std::bad_alloc&) {
  logAllocationFailure(context.logger, operation);
  return VYR_FAILURE;
}

int twbCMNotifyConfigStatChanged(const twbCMNotifyContext& context, ChangedConfiguration changed,
                                 const twbCMNotifyRecord& topic) {
  vyr_log(context.logger, notingChange, context.instance_handle, context.instance_name, topic.topic_handle,
          topic.topic_name);
  const NodeAccess node(context.handle);
  if (!node) {
    vyr_log(context.logger, changeWithoutNode, topic.topic_name, 0);
    return VYR_FAILURE;
  }
  const SequenceNumber next = node->client.msg_sqn;
  if (changed == ChangedConfiguration::ofInstance)
    node->config_mark.change(next);
  else if (UploadMarks* marks = findUploadMarks(*node, topic))
    (changed == ChangedConfiguration::ofTopic ? marks->config : marks->latencyConfig).change(next);
  return VYR_SUCCESS;
}

}  // namespace kx::twb::cm
