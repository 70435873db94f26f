// Telling a manager that does not know the node all that the last one knew. It runs as deferred work.
#include "lib/twb/src/coordination/binding.h"
#include "lib/twb/src/coordination/handlers.h"
#include "lib/twb/src/coordination/node_access.h"
#include "lib/twb/src/coordination/requests.h"

namespace kx::twb::cm {
namespace {

constexpr LogMessage restoringTransmitter{65304, Level::fullDetail,
                                          "The transmitter topic record (topic name{0}, object_name={1}, "
                                          "clientID={2}, nodeID={3}, serverID={4}) is being restored."};
constexpr LogMessage restoringReceiver{65305, Level::fullDetail,
                                       "The receiver topic record (topic name{0}, object_name={1}, "
                                       "clientID={2}, nodeID={3}, serverID={4}) is being restored."};
constexpr LogMessage restoringDurable{
    65306, Level::fullDetail,
    "The durable subscription topic record (topic name{0}, object_name={1}, clientID={2}, nodeID={3}, "
    "serverID={4}) is being restored."};
constexpr LogMessage noFreeSlot{
    65356, Level::error,
    "TWB-CM client failed to send the restore topic message to the TWB Coordination Manager Server "
    "(topic_name={0}, nodeID={1}, notification type={2}), the maximum number of allowed notifications ({3}) "
    "is already used"};
constexpr LogMessage restoringMaps{65130, Level::fullDetail,
                                   "The topic mapping entries (num_tmap_recs={0}) of node (nodeID={1}, "
                                   "node_type={2}, clientID={3}, serverID={4}) are being restored."};
constexpr LogMessage restoringMap{65131, Level::fullDetail,
                                  "The topic mapping (topic_id={0}, topic_type={1}, transport={2}, "
                                  "clientID={3}, nodeID={4}, serverID={5}) is being restored."};
constexpr LogMessage mapNotRestored{
    65132, Level::fullDetail,
    "The TWB-CM client failed to restore the topic mapping (topic_id={0}, topic_type={1}, transport={2}, "
    "dest_addrs_length={3}, clientID={4}, nodeID={5}, serverID={6})."};

// ---- Topics ----

void twbcm_cli_send_restore(twbCMNode& node, const twbCMNotifyRecord& record, MessageType type,
                            const void* restored) {
  // The slot is not reserved here. The send marks it as pending once the message is handed over,
  // so the next call finds another one.
  const std::int32_t slot = freeNotificationSlot(node);
  // With all slots taken this record is skipped, and the callers carry on with the next.
  if (slot < 0) return vyr_log(node.logger, noFreeSlot, record.topic_name, node.id(), 0, slotCount);
  twbcm_cli_send_message(
      node.client, {.type = type, .node = &node, .topic_id = slot, .record = &record, .restored = restored});
}

template <typename Record>
twbCMNotifyRecord beginRestore(const twbCMNode& node, const Record& record, const LogMessage& message) {
  vyr_log(node.logger, message, record.topic_name, record.object_name, node.client.id(), node.id(),
          node.client.serverId());
  // The fields that all three kinds of topic share; the callers add destination or qualifier.
  return {.topic_name = record.topic_name,
          .object_name = record.object_name,
          .topic_handle = record.topic_handle,
          .instance_handle = node.params.instance_handle};
}

void restoreTransmitterTopic(twbCMNode& node, const TransmitterTopicRecord& record) {
  twbCMNotifyRecord notification = beginRestore(node, record, restoringTransmitter);
  twbcm_cli_send_restore(node, notification, TWBCM_MSG_RESTORE_TX_TOPIC, &record);
  // Each destination is a message of its own and takes its own slot: a topic with three
  // destinations needs four. The notification is reused, and only the destination fields change
  // between sends.
  for (const auto& [id, destination] : record.destinations) {
    notification.dest_id = id;
    notification.destinations = {&destination.value, 1};
    twbcm_cli_send_restore(node, notification, TWBCM_MSG_RESTORE_TX_DEST, &destination);
  }
}

// The positions follow the answer.
void twbcm_cli_restore_ds_records(twbCMNode& node) {
  for (auto& [key, durable] : node.topics.durables) {
    ReceiverTopicRecord* receiver = node.topics.receiverOf(durable);
    // Name and positions are kept in the receiver's record, so without one there is nothing to
    // restore.
    if (receiver == nullptr) continue;
    twbCMNotifyRecord notification = beginRestore(node, *receiver, restoringDurable);
    notification.topic_handle = 0;  // as when it was registered
    notification.qualifier = durable.qualifier;
    twbcm_cli_send_restore(node, notification, TWBCM_MSG_RESTORE_DS_TOPIC, &durable);
    // The positions go out through twbcm_cli_queue_positions. When it is called for due ones only,
    // it holds them back while the request that carries &durable is outstanding, which is why the
    // address passed above must be that of the durable record.
    receiver->positions.tellAllAnew();
    durable.tell_at_once = true;
    node.client.positions_pending = true;
  }
}

// Called after the restore messages are sent, so the mark gets a number beyond theirs. A topic and
// two destinations sent as 40, 41 and 42 leave msg_sqn, and thus the mark, at 43.
void markForUpload(UploadMarks& marks, SequenceNumber nextMessage) {
  marks.config.change(nextMessage);
  marks.latencyConfig.change(nextMessage);
}

// ---- Maps ----

bool isInForce(const MapRecord& map) {
  // Restoring counts too: a map whose restore was cut short by the loss of another manager is
  // restored again. Maps still requested or already being removed are left to their own requests.
  return map.status == MapStatus::resolved || map.status == MapStatus::restoring;
}

void restoreMap(twbCMNode& node, std::int32_t slot) {
  twbCMClientInstance& client = node.client;
  MapRecord& map = node.maps[static_cast<std::size_t>(slot)];
  vyr_log(node.logger, restoringMap, slot, map.topic_type, map.transport, client.id(), node.id(),
          client.serverId());
  const bool ofTransmitter = map.topic_type == tmapTransmitterTopic;
  // Copied because the lock is released below, and the slot may by then be cleared or hold another
  // map.
  const std::uint32_t generation = map.generation;
  const std::int32_t userValue = map.user_value;

  twbCMTmapEntry entry;
  const bool described = [&] {
    // The lock is released for the describing call alone; the end of the lambda takes it back
    // before anything of the node is read.
    const Unlocked unlocked(node);
    return (ofTransmitter ? tx::describeMappedTopic : rx::describeMappedTopic)(userValue, entry);
  }();
  // `map` still refers to the same slot, but not necessarily to the same map. If the generation
  // differs or the map is no longer in force, the description is dropped without a log line.
  if (isStopping(node) || map.generation != generation || !isInForce(map)) return;
  // A multicast map without destination addresses would tell the manager nothing to go by. The map
  // keeps its status and just remains unknown to this manager.
  if (!described || (map.transport == VYR_TRANSPORT_MULTICAST && entry.params.dests.empty()))
    return vyr_log(node.logger, mapNotRestored, slot, map.topic_type, map.transport,
                   entry.params.dests.size(), client.id(), node.id(), client.serverId());
  // Set before the send: an ending is applied only to a map found in restoring. This also holds
  // for a send that fails at once, which puts the map back to resolved.
  map.status = MapStatus::restoring;
  twbcm_cli_send_message(client, {.type = ofTransmitter ? TWBCM_MSG_RESTORE_TX_MAP : TWBCM_MSG_RESTORE_RX_MAP,
                                  .node = &node,
                                  .topic_id = slot,
                                  .entry = &entry});
}

}  // namespace

void twbcm_cli_restore_topic_records(twbCMNode& node) {
  // What the last manager left unanswered.
  twbcm_cli_flush_requests(node, [](const twbCMRequest& request) { return request.restored != nullptr; });
  // Checked after the flush, so the old restore requests are ended, and their slots freed, for a
  // manager that gets no topic records too.
  if (!speaks2500(node.client.server_version)) return;
  for (auto& [name, record] : node.topics.transmitters) {
    // A send that fails inside these loops ends as notHandedOver, which calls no listener, so the
    // records being walked are not changed from there.
    restoreTransmitterTopic(node, record);
    markForUpload(record.marks, node.client.msg_sqn);
  }
  for (auto& [name, record] : node.topics.receivers) {
    twbcm_cli_send_restore(node, beginRestore(node, record, restoringReceiver), TWBCM_MSG_RESTORE_RX_TOPIC,
                           &record);
    markForUpload(record.marks, node.client.msg_sqn);
  }
  // Durable subscriptions come last, after the receiver topics whose records they draw on.
  twbcm_cli_restore_ds_records(node);
}

void twbcm_cli_restore_maps(twbCMNode& node) {
  vyr_log(node.logger, restoringMaps, node.numTmapRecs, node.id(), node.params.node_type, node.client.id(),
          node.client.serverId());
  // restoreMap releases the lock, so both the stopping state and the slot's status are read afresh
  // for each slot.
  for (std::int32_t slot = 0; slot < slotCount && !isStopping(node); ++slot)
    if (isInForce(node.maps[static_cast<std::size_t>(slot)])) restoreMap(node, slot);
}

}  // namespace kx::twb::cm
