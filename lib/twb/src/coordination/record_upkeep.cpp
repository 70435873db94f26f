/*
 * Keeps a node's tables of transmitter topics, receiver topics and durable subscriptions in step
 * with its notifications. applyRecordRule sends each created, closed, added or removed
 * notification to the function that changes the table, while durable subscriptions come in through
 * their own functions. Topic tables are keyed by object name, durables by a key from durableKey. A
 * receiver record is shared by a plain subscription and a durable one and lives until both have
 * ended. Queued requests can point at a record, so those are flushed before the record is erased.
 */
#include "lib/twb/src/coordination/record_upkeep.h"

#include <algorithm>

#include "lib/twb/src/coordination/requests.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb::cm {
namespace {

// Used when a durable subscription arrives before its receiver record and names no positive
// interval.
constexpr std::int32_t defaultIntervalMilli = 500;

// In this and the other messages that go through logAbout, {0} is the topic name, {1} the handle
// and {2} the instance name.
constexpr LogMessage transmitterAdded{65415, Level::fullDetail,
                                      "TWBCM added the transmitter topic record (topic_name={0}, topic "
                                      "handle={1}) into the transmitter topic list of the instance {2}."};
constexpr LogMessage receiverAdded{65247, Level::fullDetail,
                                   "TWBCM added the receiver topic record (topic_name={0}, topic handle={1}) "
                                   "into the receiver topic list of the instance {2}."};
// Adding a topic looks for it first, so this line also appears before each new record and is no
// sign of trouble there.
constexpr LogMessage transmitterNotFound{
    65241, Level::fullDetail,
    "TWBCM could not find the transmitter topic record (topic_name={0}, topic handle={1}) in the transmitter "
    "topic list of the instance {2}."};
// Also logged as a warning when a new receiver topic is about to be added, because the addition
// starts with the same lookup.
constexpr LogMessage receiverNotFound{65253, Level::warning,
                                      "TWBCM could not find the receiver topic record (topic_name={0}, topic "
                                      "handle={1}) in the receiver topic list of the instance {2}."};
constexpr LogMessage receiverFound{65255, Level::fullDetail,
                                   "TWBCM found the receiver topic record (topic_name={0}, topic handle={1}) "
                                   "in the receiver topic list of the instance {2}."};
constexpr LogMessage transmitterRemoved{65240, Level::information,
                                        "TWBCM removed the transmitter topic record (topic_name={0}, topic "
                                        "handle={1}) from the transmitter topic list of the instance {2}."};
constexpr LogMessage receiverRemoved{65251, Level::fullDetail,
                                     "TWBCM removed the receiver topic record (topic_name={0}, topic "
                                     "handle={1}) from the receiver topic list of the instance {2}."};

// Filled by logMissing, in whose order {2} is the node's id and {3} the message type. The three
// messages below share the text and differ in their number, which tells the operations apart.
constexpr const char* transmitterMissing =
    "The transmitter topic record (topic name= {0}, object name={1}) does not exist in the TWB-CM client. "
    "Additional Information: (instance id={2}, msg_type={3}).";
constexpr LogMessage missingAtClose{65278, Level::error, transmitterMissing};
constexpr LogMessage missingAtAddition{65281, Level::error, transmitterMissing};
constexpr LogMessage missingAtRemoval{65282, Level::error, transmitterMissing};
constexpr LogMessage receiverMissing{
    65279, Level::error,
    "The receiver topic record (topic name= {0}, object name={1}) does not exist in the TWB-CM client. "
    "Additional Information: (instance id={2}, msg_type={3})."};

// Shares its arguments with the next three messages, since one log call picks between two of them:
// {0} is the destination id and {1} the topic name.
constexpr LogMessage destinationKnown{65212, Level::fullDetail,
                                      "TWBCM failed to add the destination (id={0}) because it already "
                                      "existed in the topic destination list for topic {1}."};
constexpr LogMessage destinationAdded{
    65214, Level::information,
    "TWBCM added the destination (id={0}) into the topic destination list for topic {1}."};
constexpr LogMessage destinationRemoved{
    65215, Level::information,
    "TWBCM removed the destination (id={0}) from the topic destination list for topic {1}."};
constexpr LogMessage destinationUnknown{
    65216, Level::warning,
    "TWBCM failed to remove the destination (id={0}) from the topic destination list for topic {1} because "
    "the destination was not in the destination list of the topic."};

// The text uses its arguments out of order; twbcm_update_TopicR_DS_Position passes the topic name
// and the size first, then the stream id.
constexpr LogMessage positionUpdated{
    65325, Level::fullDetail,
    "TWBCM updated the position (stream id:{2}, start_time={3}, start_position={4}, seq={5} ) for topic {0}. "
    "Current position size: {1}."};
constexpr LogMessage positionsFound{
    65230, Level::fullDetail,
    "TWBCM found {2} durable subscription positions (topic_name={0}, topic handle={1})."};
// Receives the same three arguments as positionsFound but has no place for the third, the count.
constexpr LogMessage noPositions{65231, Level::fullDetail,
                                 "TWBCM could not find the durable subscription position  (topic_name={0}, "
                                 "topic handle={1}) in the topic receiver position  list."};
constexpr LogMessage positionsWithoutRecord{
    65388, Level::fullDetail,
    "TWBCM could not find the durable subscription position because the receiver topic record is NULL."};

constexpr LogMessage durableAdded{65294, Level::fullDetail,
                                  "TWBCM client added the durable subscription topic record (topic_name={0}, "
                                  "topic handle={1}) into the transmitter topic list of the instance {2}."};
constexpr LogMessage durableFound{
    65308, Level::fullDetail,
    "TWBCM client get the durable subscription topic record (topic_name={0}, topic handle={1}) from the "
    "durable subscription topic list of the instance {2}."};
constexpr LogMessage durableNotFound{
    65307, Level::warning,
    "TWBCM client failed to get the durable subscription topic record (topic_name={0}, topic handle={1}) "
    "from the durable subscription topic list of the instance {2}."};
constexpr LogMessage durableRemoved{
    65296, Level::fullDetail,
    "TWBCM client removed the durable subscription topic record (topic_name={0}, topic handle={1}) into the "
    "transmitter topic list of the instance {2}."};
constexpr LogMessage durableNotRemoved{
    65295, Level::error,
    "TWBCM client failed to remove the durable subscription topic record (topic_name={0}, topic handle={1}) "
    "into the transmitter topic list of the instance {2}."};

// Names come from the notification, not from the record, so this can be called when there is no
// record or after it has been erased.
void logAbout(const twbCMNode& node, const LogMessage& message, const twbCMNotifyRecord& topic) {
  vyr_log(node.logger, message, topic.topic_name, topic.topic_handle, node.params.instance_name);
}

void logMissing(const twbCMNode& node, const LogMessage& message, const twbCMNotifyRecord& topic,
                MessageType type) {
  vyr_log(node.logger, message, topic.topic_name, topic.object_name, node.id(), type);
}

// Null when the key is absent. Otherwise the pointer leads to the entry itself, so callers change
// the table through it and must not use it once the entry is erased.
template <typename Table>
Table::mapped_type* lookUp(Table& table, std::string_view key) {
  const auto found = table.find(key);
  return found != table.end() ? &found->second : nullptr;
}

// The record is whole before it enters the table.
template <typename Table>
Table::mapped_type& addTopic(twbCMNode& node, Table& table, const twbCMNotifyRecord& topic,
                             const LogMessage& added) {
  typename Table::mapped_type record;
  record.topic_name = topic.topic_name;
  record.object_name = topic.object_name;
  record.topic_handle = topic.topic_handle;
  // If the key were already there, emplace would keep the old entry and return it, and the log
  // would still report an addition. Callers therefore look the topic up first.
  auto& entered = table.emplace(topic.object_name, std::move(record)).first->second;
  logAbout(node, added, topic);
  return entered;
}

// Sent again after the close, it would enter the record anew.
void endRestoreOf(twbCMNode& node, const void* record) {
  // Requests are matched by the address of what they restore, so this must run while the record
  // still exists; later the same address could belong to another one.
  twbcm_cli_flush_requests(node, [&](const twbCMRequest& request) { return request.restored == record; });
}

// ---- Transmitter topics ----

void twbcm_cli_add_topicT_record(twbCMNode& node, const twbCMNotifyRecord& topic) {
  // A repeated creation leaves the existing record as it is, with its destinations, marks and old
  // handle.
  if (twbcm_cli_find_topicT_record(node, topic) == nullptr)
    addTopic(node, node.topics.transmitters, topic, transmitterAdded);
}

void twbcm_cli_remove_topicT_record(twbCMNode& node, const twbCMNotifyRecord& topic) {
  // The lookup logs a failure too, so closing an unknown topic leaves two lines:
  // transmitterNotFound, then the error with the message type.
  const TransmitterTopicRecord* record = twbcm_cli_find_topicT_record(node, topic);
  if (record == nullptr) return logMissing(node, missingAtClose, topic, TWBCM_MSG_NOTIFY_TX_TOPIC_CLOSED);
  endRestoreOf(node, record);
  // A request may restore a single destination instead of the topic, so each address is matched on
  // its own. Erasing the record below destroys its destinations as well.
  for (const auto& [id, destination] : record->destinations) endRestoreOf(node, &destination);
  // The lookup above has shown that the key is present; erase must not be given the end iterator.
  node.topics.transmitters.erase(node.topics.transmitters.find(topic.object_name));
  logAbout(node, transmitterRemoved, topic);
}

void twbcm_add_tx_destination(twbCMNode& node, const twbCMNotifyRecord& topic) {
  TransmitterTopicRecord* record = twbcm_cli_find_topicT_record(node, topic);
  if (record == nullptr) return logMissing(node, missingAtAddition, topic, TWBCM_MSG_NOTIFY_TX_DEST_ADDED);
  for (const vyrTxDestination& destination : topic.destinations) {
    // An id that is already known keeps its first destination: nothing is overwritten, and the log
    // says that it existed.
    const auto [place, isNew] = record->destinations.try_emplace(topic.dest_id);
    // The new entry is empty until this copy fills it, and the copy goes straight into the table.
    if (isNew) tx::copy_destination_info(destination, place->second);
    vyr_log(node.logger, isNew ? destinationAdded : destinationKnown, topic.dest_id, record->topic_name);
  }
}

void twbcm_remove_tx_destination(twbCMNode& node, const twbCMNotifyRecord& topic) {
  TransmitterTopicRecord* record = twbcm_cli_find_topicT_record(node, topic);
  if (record == nullptr) return logMissing(node, missingAtRemoval, topic, TWBCM_MSG_NOTIFY_TX_DEST_REMOVED);
  const auto known = record->destinations.find(topic.dest_id);
  // Kept in a variable because the iterator is no longer valid after the erase, while the log line
  // below still needs the answer.
  const bool isKnown = known != record->destinations.end();
  if (isKnown) {
    // Must come before the erase, which ends the life of the destination whose address is
    // compared.
    endRestoreOf(node, &known->second);
    record->destinations.erase(known);
  }
  vyr_log(node.logger, isKnown ? destinationRemoved : destinationUnknown, topic.dest_id, record->topic_name);
}

// ---- Receiver topics ----

// A durable topic has its record before it has a handle.
void twbcm_cli_add_topicR_record(twbCMNode& node, const twbCMNotifyRecord& topic) {
  // An existing record is reused, whether it came from a durable subscription or from an earlier
  // creation. Its positions and its durable flag stay.
  ReceiverTopicRecord* record = twbcm_cli_find_topicR_record(node, topic);
  if (record == nullptr) record = &addTopic(node, node.topics.receivers, topic, receiverAdded);
  record->subscribed = true;
  // Set for a reused record too, so that it takes over the handle of the latest creation.
  record->topic_handle = topic.topic_handle;
}

// Ends one of the record's two uses, chosen by the type: TWBCM_MSG_DS_DEL_TOPIC clears the durable
// flag, any other type the subscribed flag. A topic with both uses survives its close with its
// positions, and goes when the durable subscription is deleted; in the other order the close
// erases it.
void twbcm_cli_remove_topicR_record(twbCMNode& node, const twbCMNotifyRecord& topic, MessageType type) {
  ReceiverTopicRecord* record = twbcm_cli_find_topicR_record(node, topic);
  if (record == nullptr) return logMissing(node, receiverMissing, topic, type);
  (type == TWBCM_MSG_DS_DEL_TOPIC ? record->durable : record->subscribed) = false;
  // Runs even when the durable use keeps the record, since a repeated creation would set the
  // subscribed flag again.
  if (!record->subscribed) endRestoreOf(node, record);
  if (record->durable || record->subscribed) return;
  node.topics.receivers.erase(node.topics.receivers.find(topic.object_name));
  logAbout(node, receiverRemoved, topic);
}

}  // namespace

// The failure is logged here, so callers add a line of their own only where the message type
// matters.
TransmitterTopicRecord* twbcm_cli_find_topicT_record(twbCMNode& node, const twbCMNotifyRecord& topic) {
  TransmitterTopicRecord* record = lookUp(node.topics.transmitters, topic.object_name);
  if (record == nullptr) logAbout(node, transmitterNotFound, topic);
  return record;
}

// Unlike the transmitter lookup, this one logs success as well.
ReceiverTopicRecord* twbcm_cli_find_topicR_record(twbCMNode& node, const twbCMNotifyRecord& topic) {
  ReceiverTopicRecord* record = lookUp(node.topics.receivers, topic.object_name);
  logAbout(node, record != nullptr ? receiverFound : receiverNotFound, topic);
  return record;
}

// The node's type decides which table is searched; a node that is not a transmitter is looked up
// among the receivers. The pointer leads into the record and must not outlive it.
UploadMarks* findUploadMarks(twbCMNode& node, const twbCMNotifyRecord& topic) {
  const auto marks = [](auto* record) { return record != nullptr ? &record->marks : nullptr; };
  return node.params.node_type == NodeType::transmitter ? marks(twbcm_cli_find_topicT_record(node, topic))
                                                        : marks(twbcm_cli_find_topicR_record(node, topic));
}

void applyRecordRule(twbCMNode& node, MessageType type, const twbCMNotifyRecord& notification) {
  switch (type) {
    case TWBCM_MSG_NOTIFY_TX_TOPIC_CREATED: return twbcm_cli_add_topicT_record(node, notification);
    case TWBCM_MSG_NOTIFY_TX_TOPIC_CLOSED: return twbcm_cli_remove_topicT_record(node, notification);
    case TWBCM_MSG_NOTIFY_TX_DEST_ADDED: return twbcm_add_tx_destination(node, notification);
    case TWBCM_MSG_NOTIFY_TX_DEST_REMOVED: return twbcm_remove_tx_destination(node, notification);
    case TWBCM_MSG_NOTIFY_RX_TOPIC_CREATED: return twbcm_cli_add_topicR_record(node, notification);
    case TWBCM_MSG_NOTIFY_RX_TOPIC_CLOSED: return twbcm_cli_remove_topicR_record(node, notification, type);
    // Other types leave the records alone. Durable subscriptions need a key as well, so they are
    // not handled here.
    default: return;
  }
}

// The parts always come in the order application, client, object, whatever the order of the bits.
// With the ids "app" and "c1" and the object "prices", a qualifier of 3 gives "c1prices" and 7
// gives "appc1prices"; 0 gives an empty key. Lookup and removal must use the qualifier of the
// addition, or they look for another key.
std::string durableKey(const twbCMNode& node, std::string_view objectName, std::int32_t qualifier) {
  std::string key;
  if ((qualifier & byApplicationId) != 0) key += textOf(node.params.application_id);
  if ((qualifier & byClientId) != 0) key += textOf(node.params.client_id);
  if ((qualifier & byObjectName) != 0) key += objectName;
  return key;
}

// The key alone decides the search; the topic serves the log line.
DurableRecord* twbcm_cli_find_ds_record(twbCMNode& node, const twbCMNotifyRecord& topic,
                                        std::string_view key) {
  DurableRecord* record = lookUp(node.topics.durables, key);
  logAbout(node, record != nullptr ? durableFound : durableNotFound, topic);
  return record;
}

void twbcm_cli_add_ds_record(twbCMNode& node, const twbCMNotifyRecord& topic) {
  DurableRecord durable{.object_name = std::string(topic.object_name),
                        .qualifier = topic.qualifier,
                        .interval_milli = topic.interval_milli,
                        .interval_positions = topic.interval_positions};
  ReceiverTopicRecord* receiver = twbcm_cli_find_topicR_record(node, topic);
  // A durable subscription can come before the topic is created. Then the record is made here, not
  // yet subscribed, and the intervals are put in range: -1 positions and 0 milliseconds become 0
  // and 500. With an existing record the intervals stay as the notification gave them.
  if (receiver == nullptr) {
    receiver = &addTopic(node, node.topics.receivers, topic, receiverAdded);
    durable.interval_positions = std::max(durable.interval_positions, 0);
    if (durable.interval_milli <= 0) durable.interval_milli = defaultIntervalMilli;
  }
  receiver->durable = true;
  // Positions start afresh with each addition, also when the key below turns out to be known.
  receiver->positions = {};
  // For a known key emplace changes nothing: the earlier qualifier and intervals stay, and no line
  // is logged.
  if (node.topics.durables.emplace(durableKey(node, topic.object_name, topic.qualifier), durable).second)
    logAbout(node, durableAdded, topic);
}

void twbcm_cli_remove_ds_record(twbCMNode& node, const twbCMNotifyRecord& topic, std::string_view key) {
  auto& durables = node.topics.durables;
  const auto found = durables.find(key);
  logAbout(node, found != durables.end() ? durableRemoved : durableNotRemoved, topic);
  if (found != durables.end()) {
    // A durable record can also be the target of a restoring request, so its requests go before it
    // does.
    endRestoreOf(node, &found->second);
    durables.erase(found);
  }
  // Done even when the key was unknown, so the receiver record does not stay marked as durable. It
  // is erased here unless the topic is still subscribed.
  twbcm_cli_remove_topicR_record(node, topic, TWBCM_MSG_DS_DEL_TOPIC);
}

void twbcm_update_TopicR_DS_Position(Logger logger, ReceiverTopicRecord& record,
                                     const vyrStorePosition& position) {
  // The change comes before the log line, which therefore reports the size after it.
  record.positions.change(position);
  // Asking first spares the conversion of the stream id to hex when the message would not be
  // written.
  if (vyr_log_is_enabled(logger, positionUpdated))
    vyr_log(logger, positionUpdated, record.topic_name, record.positions.size(),
            to_hex_string(position.stream_id, sizeof position.stream_id), position.starttime,
            position.start_position, position.sequence);
}

// A null record is allowed and gives an empty result with its own log line. Otherwise room is
// handed on to forRemoval as the limit; the record is const here, so this call does not itself
// take positions out of it.
Positions::Parting twbcm_get_TopicR_DS_Position(Logger logger, const ReceiverTopicRecord* record,
                                                std::size_t room) {
  if (record == nullptr) {
    vyr_log(logger, positionsWithoutRecord);
    return {};
  }
  vyr_log(logger, record->positions.size() == 0 ? noPositions : positionsFound, record->topic_name,
          record->topic_handle, record->positions.size());
  return record->positions.forRemoval(room);
}

}  // namespace kx::twb::cm
