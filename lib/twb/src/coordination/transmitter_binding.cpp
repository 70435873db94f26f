// A transmitter as a node of the client: its topics' maps and destinations, and its notifications.
#include "lib/twb/src/coordination/binding.h"
#include "lib/twb/src/coordination/listener_calls.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/statistics.h"
#include "lib/twb/src/transmitter/topic_check.h"
#include "lib/twb/src/transmitter/topic_creation.h"

namespace kx::twb::tx {
namespace {

constexpr std::int32_t defaultProbeTimeoutMilli = 60000;

constexpr LogMessage connected{11109, Level::information,
                               "The TWB-CM Client of transmitter instance {0} is connected to the TWB-CM "
                               "Manager at address {1} and port {2}."};
constexpr LogMessage disconnected{
    11110, Level::warning,
    "The TWB-CM Client of transmitter instance {0} is not connected to the TWB-CM Manager."};
constexpr LogMessage mapNotAwaited{
    11111, Level::warning,
    "The TWB-CM Client resolved a topic mapping request while the transmitter topic is in state {0}, the "
    "expected state is {1}. The topic name is {2}."};
constexpr LogMessage mapRefused{
    11112, Level::warning,
    "The TWB-CM Client of transmitter instance {0} failed to resolve a topic mapping request for topic {1}. "
    "The error message is {2}. The error code is {3}."};
constexpr LogMessage mappedToNothing{
    11114, Level::information,
    "The TWB-CM Client resolved topic mapping request for transmitter topic {0} with no address."};
constexpr LogMessage destinationNotBuilt{
    11117, Level::warning,
    "The VYR Transmitter failed to build a destination from the address added by the TWB-CM Client for "
    "unicast topic {0} using destination address {1}, destination port {2}, and destination repair port "
    "{3}."};
constexpr LogMessage destinationBuilt{
    11118, Level::information,
    "The VYR Transmitter successfully built a destination from the address added by the TWB-CM Client for "
    "unicast transmitter topic {0} using destination address {1}, destination port {2}, and destination "
    "repair port {3}."};
constexpr std::uint32_t destinationRecord = 11391;

using Topic = vyrTxTopicParameters;
using Entry = cm::twbCMTmapParams;

constexpr cm::MappedField<Topic> mappedFields[] = {
    {&Topic::reliability, &Entry::reliability},
    {&Topic::brisk_lane_mode, &Entry::brisk_lane_mode},
    {&Topic::enable_msg_properties, &Entry::enable_msg_properties},
    {&Topic::transport, &Entry::transport},
    {&Topic::feedback_mode, &Entry::feedback_mode},
    {&Topic::mbu_ipver, &Entry::mbu_ipver},
    {&Topic::is_late_join, &Entry::is_late_join, &cm::TmapBlocks::of2400},
    {&Topic::heartbeat_timeout_milli, &Entry::heartbeat_timeout_milli, &cm::TmapBlocks::of2400},
    {&Topic::heartbeat_interval_milli, &Entry::heartbeat_interval_milli, &cm::TmapBlocks::of2400},
    {&Topic::ack_timeout_milli, &Entry::ack_timeout_milli, &cm::TmapBlocks::of2400},
    {&Topic::ack_interval_milli, &Entry::ack_interval_milli, &cm::TmapBlocks::of2400},
    {&Topic::ack_probe_milli, &Entry::ack_probe_milli, &cm::TmapBlocks::of2400},
    {&Topic::max_ack_retries, &Entry::max_ack_retries, &cm::TmapBlocks::of2400},
    {&Topic::history_size_packets, &Entry::history_size_packets, &cm::TmapBlocks::of2400},
    {&Topic::history_time_milli, &Entry::history_time_milli, &cm::TmapBlocks::of2400},
    {&Topic::handshake_timeout_milli, &Entry::handshake_timeout_milli, &cm::TmapBlocks::of2400},
    {&Topic::single_source_tier_topic, &Entry::single_source_tier_topic, &cm::TmapBlocks::of2400},
    {&Topic::num_ackers, &Entry::num_ackers, &cm::TmapBlocks::of2400},
    {&Topic::num_mandatory_ackers, &Entry::num_mandatory_ackers, &cm::TmapBlocks::of2400},
    {&Topic::fast_ack_notification, &Entry::fast_ack_notification, &cm::TmapBlocks::of2400},
    {&Topic::tx_message_number, &Entry::tx_message_number, &cm::TmapBlocks::of2400},
    {&Topic::use_direct_send, &Entry::use_direct_send, &cm::TmapBlocks::of2500},
    {&Topic::logging_control, &Entry::logging_control, &cm::TmapBlocks::of2603},
    {&Topic::unacked_data_kbytes, &Entry::unacked_data_kbytes, &cm::TmapBlocks::of2603},
};

// ---- The request. The topic's parameters are not checked yet ----

std::vector<std::uint8_t> bytesAt(const void* bytes, std::int32_t length) {
  const auto* first = static_cast<const std::uint8_t*>(bytes);
  return first != nullptr && length > 0 ? std::vector(first, first + length) : std::vector<std::uint8_t>{};
}

cm::twbCMTmapLBParams travellingPartOf(const vyrLBParams& given) {
  cm::twbCMTmapLBParams balancing{given.pending_qsize, given.history_qsize, given.histclean_policy, {}};
  if (given.partitions == nullptr || given.partitions_length < 0) return balancing;
  const std::size_t count =
      std::min(static_cast<std::size_t>(given.partitions_length), cm::mostMapPartitions);
  for (const vyrLBPartition& partition : std::span(given.partitions, count))
    balancing.partitions.push_back({std::string(textOf(partition.topic_name)), partition.partition_id,
                                    partition.type, partition.window_size});
  return balancing;
}

cm::twbCMTmapEntry twbcm_set_tx_topic_params(const twbCMClient& client, const Topic& parameters) {
  cm::twbCMTmapEntry entry;
  entry.topic_name = textOf(parameters.topic_name);
  entry.topic_type = cm::tmapTransmitterTopic;
  entry.protocol = client.protocol;
  entry.marker = parameters.tmap_level;
  cm::putFields(mappedFields, parameters, entry);
  entry.params.authentication_message =
      bytesAt(parameters.authentication_message, parameters.authentication_message_length);
  entry.params.p2pId = bytesAt(parameters.p2pId, parameters.p2pId_length);
  if (parameters.lb_params != nullptr) entry.params.lb_params = travellingPartOf(*parameters.lb_params);
  return entry;
}

// ---- The answer ----

void pointAt(const std::vector<std::uint8_t>& answer, const void*& bytes, std::int32_t& length) {
  bytes = answer.empty() ? nullptr : answer.data();
  length = static_cast<std::int32_t>(answer.size());
}

const vyrLBParams* keepBalancing(twbCMTopicMap& map) {
  const std::optional<cm::twbCMTmapLBParams>& answer = map.answer.params.lb_params;
  if (!answer) return nullptr;
  constexpr vyrStructHeader header{VYR_API_VERSION, VYR_STRUCT_MARKER};
  for (const cm::twbCMTmapPartition& given : answer->partitions) {
    map.partitions.push_back({header, "", given.partition_id, given.type, given.window_size});
    copyText(map.partitions.back().topic_name, given.topic_name);
  }
  map.balancing = {header,
                   answer->pending_qsize,
                   answer->history_qsize,
                   answer->histclean_policy,
                   static_cast<std::int32_t>(map.partitions.size()),
                   map.partitions.data()};
  return &map.balancing;
}

void takeParameters(twbCMTopicMap& map, Topic& parameters) {
  const cm::twbCMTmapEntry& answer = map.answer;
  copyText(parameters.topic_name, answer.topic_name);
  cm::takeFields(mappedFields, answer, parameters);
  if (answer.received.of2400) {
    pointAt(answer.params.authentication_message, parameters.authentication_message,
            parameters.authentication_message_length);
    pointAt(answer.params.p2pId, parameters.p2pId, parameters.p2pId_length);
  }
  if (answer.received.of2500) parameters.lb_params = keepBalancing(map);
}

// ---- The names of its destinations ----

// Null when the node is stopping.
struct LookupsOfNode {
  cm::SharedNameLookups lookups;
  std::int32_t patienceMilli = 0;
};

LookupsOfNode lookupsOf(const cm::twbCMClientHandle& handle) {
  constexpr std::int32_t usualPatienceMilli = 2000;
  const cm::NodeAccess node(handle);
  if (!node) return {};
  const std::int32_t limit = node->request_timeout_milli;
  return {node->client.names, limit != cm::withoutTimeLimit ? limit : usualPatienceMilli};
}

void tellLater(const cm::twbCMMapHandle& handle, const std::vector<cm::twbCMTmapDest>& dests) {
  const cm::NodeAccess node(handle.node);
  if (!node || node->maps[static_cast<std::size_t>(handle.slot)].generation != handle.generation) return;
  for (const cm::twbCMTmapDest& dest : dests) cm::tellDestinationAdded(*node, handle.slot, dest);
}

// The caller holds the API mutex, so it waits no longer than for the map. What is missing then comes later,
// if the topic can take it.
void awaitNames(twbCMTopicMap& map, bool takesLater) {
  std::vector<cm::twbCMTmapDest>& dests = map.answer.params.dests;
  if (std::ranges::none_of(dests, &cm::twbCMTmapDest::hasName)) return;
  const auto [lookups, patienceMilli] = lookupsOf(map.handle.node);
  if (lookups == nullptr) return;
  const Deadline deadline = deadlineIn(patienceMilli);
  std::vector<cm::AwaitedName> names;  // all are looked up while the first is awaited
  for (const cm::twbCMTmapDest& dest : dests)
    names.push_back(dest.hasName() ? cm::lookUpName(lookups, dest.dest_address) : nullptr);

  std::vector<cm::twbCMTmapDest> present, missing;
  for (std::size_t i = 0; i < dests.size(); ++i) {
    const bool known = names[i] == nullptr || cm::awaitName(lookups, *names[i], deadline, dests[i].resolved);
    (known || !takesLater ? present : missing).push_back(std::move(dests[i]));
  }
  dests = std::move(present);
  if (!missing.empty()) tellLater(map.handle, missing);
}

// ---- Destinations that come later ----

std::int32_t userValueOf(vyrTxTopicHandle topic) {
  return (topic.instance << 16 | 1) + topic.slot;
}
vyrTxTopicHandle topicOf(std::int32_t userValue) {
  return {.slot = (userValue & 0xFFFF) - 1, .instance = userValue >> 16};
}

int giveUnicastDestination(vyrTxTopic& topic) {
  const VyrLogRecord record(topic.logger(), Level::information, destinationRecord);
  vyr_log_text(record,
               "The VYR Transmitter successfully built a destination from the address added by the TWB-CM "
               "Client for unicast transmitter topic {0}. ",
               topic.name);
  vyrTxDestination given{};
  if (!twbcm_init_tx_destination(*topic.map, 0, topic, given, record)) {
    vyr_log(topic.logger(), says::mappedDestinationMissing, topic.name);
    return VYR_FAILURE;
  }
  // Its packets were built with room for an address of this family.
  const DestinationPtr destination = build_dest_T(topic, given, topic.given().mbu_ipver, nullptr);
  if (destination == nullptr || !record)
    vyr_log(topic.logger(), destination != nullptr ? destinationBuilt : destinationNotBuilt, topic.name,
            textOf(given.dest_address), given.dest_data_port, given.dest_repair_port);
  if (destination == nullptr) return VYR_FAILURE;
  installDestination(topic, destination);
  topic.map->status = MapRequestStatus::withDestinations;
  return VYR_SUCCESS;
}

// ---- The listener ----

int vyrtx_on_tmapcli_connected(void* user, const twbCMServerAddress* manager, std::int32_t version) {
  auto& client = *static_cast<twbCMClient*>(user);
  const std::shared_ptr<VyrTxInstance> instance = findInstance(client.context.instance_handle);
  if (instance == nullptr || !instance->running()) return VYR_FAILURE;
  client.connected = true;
  const cm::ManagerAddress address(manager);
  vyr_log(instance->logger(), connected, instance->number, address.text, address.port);
  put_tx_instance_event(*instance, VYR_TWBCM_CONNECTED,
                        {cm::connectedEventText, address.text, address.port, version});
  return VYR_SUCCESS;
}

int vyrtx_on_tmapcli_disconnected(void* user) {
  auto& client = *static_cast<twbCMClient*>(user);
  const std::shared_ptr<VyrTxInstance> instance = findInstance(client.context.instance_handle);
  if (instance == nullptr || !instance->running()) return VYR_FAILURE;
  client.connected = false;
  vyr_log(instance->logger(), disconnected, instance->number);
  put_tx_instance_event(*instance, VYR_TWBCM_DISCONNECTED, {cm::disconnectedEventText});
  return VYR_SUCCESS;
}

int vyrtx_on_tmapcli_map_resolved(const cm::twbCMTmapEntry* entry, std::int32_t reason, void* request) {
  auto& map = *static_cast<twbCMTopicMap*>(request);
  if (reason != cm::statusSuccess && vyr_log_is_enabled(map.logger, mapRefused))
    vyr_log(map.logger, mapRefused, map.instance, map.topicName, cm::reasonText(reason), reason);
  return cm::endMapRequest(map, entry, reason, mapNotAwaited);
}

int vyrtx_on_tmapcli_dest_added(const cm::twbCMTmapDest* dests, std::int32_t count, std::int32_t userValue) {
  const HeldTopic held = holdTopic(topicOf(userValue));
  if (count < 1 || held.topic == nullptr || !held.topic->accepting || held.topic->map == nullptr)
    return VYR_FAILURE;
  vyrTxTopic& topic = *held.topic;
  const bool takesMany = topic.isMbu() || topic.isBalanced();
  if (!takesMany && twbcm_map_kind(*topic.map) != MapKind::waiting) return VYR_FAILURE;
  topic.map->answer.params.dests.assign(dests, dests + count);
  return takesMany ? tmap_dest_added(topic) : giveUnicastDestination(topic);
}

// ---- Notifications ----

cm::twbCMNotifyRecord about(const vyrTxTopic& topic, const Destination* destination = nullptr) {
  cm::twbCMNotifyRecord record{
      .topic_name = topic.name, .object_name = topic.displayName, .topic_handle = topic.slot};
  if (destination != nullptr) {
    record.dest_id = destination->id;
    record.destinations = {&destination->given.value, 1};
  }
  return record;
}

}  // namespace

std::shared_ptr<twbCMClient> tx_twbcm_client_init(VyrTxInstance& instance,
                                                  const twbCMParameters& parameters) {
  const auto client = std::make_shared<twbCMClient>();
  client->context = {{}, instance.number, instance.log.name, instance.logger()};
  client->protocol = instance.config.Protocol;

  cm::twbCMNodeParameters node =
      cm::nodeParametersOf(*client, cm::NodeType::transmitter, instance.identity, parameters);
  for (const LocalInterface& interface : instance.interfaces)
    node.interfaces.push_back({interface.id, interface.protocol, interface.text, interface.info.addressText});

  const cm::twbCMListener listener{.on_connected = vyrtx_on_tmapcli_connected,
                                   .on_disconnected = vyrtx_on_tmapcli_disconnected,
                                   .on_map_resolved = vyrtx_on_tmapcli_map_resolved,
                                   .on_dest_added = vyrtx_on_tmapcli_dest_added};
  return cm::startNode(*client, parameters, node, listener, nullptr) ? client : nullptr;
}

std::shared_ptr<twbCMTopicMap> resolve_tx_topic_map(twbCMClient& client, std::int32_t slot, Topic& parameters,
                                                    int* error) {
  cm::MapInCreation map;
  if (const int code = map.resolve(client, twbcm_set_tx_topic_params(client, parameters),
                                   userValueOf({slot, client.context.instance_handle}))) {
    setError(error, code);
    return nullptr;
  }
  if (parameters.tmap_level == TWBCM_TMAP_FULL) takeParameters(*map, parameters);
  awaitNames(*map, parameters.transport == VYR_TRANSPORT_MBU || parameters.transport == VYR_TRANSPORT_MBU_LB);
  if (map->status == MapRequestStatus::withDestinations) return map.release();
  vyr_log(map->logger, mappedToNothing, textOf(parameters.topic_name));
  if (parameters.transport != VYR_TRANSPORT_MULTICAST) return map.release();
  setError(error, VYR_ERR_TOPIC_MAPPING);
  return nullptr;
}

MapKind twbcm_map_kind(const twbCMTopicMap& map) {
  return map.status == MapRequestStatus::withDestinations ? MapKind::resolved : MapKind::waiting;
}

std::size_t twbcm_map_destination_count(const twbCMTopicMap& map) {
  return map.answer.params.dests.size();
}

bool twbcm_init_tx_destination(twbCMTopicMap& map, std::size_t index, const vyrTxTopic& topic,
                               vyrTxDestination& destination, const VyrLogRecord& record) {
  if (index >= twbcm_map_destination_count(map)) return false;
  cm::twbCMTmapDest& dest = map.answer.params.dests[index];
  destination = get_tx_topic_dest_info(topic.given());
  destination.header = {VYR_API_VERSION, VYR_STRUCT_MARKER};
  copyText(destination.dest_address, dest.dest_address);
  destination.dest_data_port = dest.port_number;
  destination.dest_repair_port = dest.repair_port;
  destination.enable_standby = 1;
  destination.probe_timeout_milli = defaultProbeTimeoutMilli;

  if (dest.has_2400_fields != 0) {
    destination.primary_if_id = dest.primary_if_id;
    destination.backup_if_id = dest.backup_if_id;
    destination.enable_standby = dest.enable_standby;
    destination.probe_timeout_milli = dest.probe_timeout_milli;
    destination.lb_partition_id = dest.lb_partition_id;
    if (dest.shm_info) {
      destination.shm_info = &*dest.shm_info;
      destination.use_shared_memory = 1;
    }
  } else if (topic.given().tmap_level == TWBCM_TMAP_FULL) {
    return false;
  }
  return check_tx_topic_destination(topic.instance, topic.given(), &destination, record);
}

bool describeMappedTopic(std::int32_t userValue, cm::twbCMTmapEntry& entry) {
  std::vector<TopicDestinationInfo> room(cm::mostMapDestinations);
  TopicInfo info{room};
  if (get_tx_topic_info(info, userValue) != VYR_SUCCESS) return false;
  entry.topic_name = info.name;
  entry.topic_type = info.kind;
  entry.protocol = info.protocol;
  entry.params.reliability = info.reliability;
  entry.params.brisk_lane_mode = info.briskLaneMode;
  entry.params.enable_msg_properties = info.messageProperties;
  entry.params.transport = info.transport;
  entry.params.feedback_mode = info.feedbackMode;
  entry.params.mbu_ipver = info.mbuIpVersion;
  for (const TopicDestinationInfo& destination : info.destinations) {
    cm::twbCMTmapDest& dest = entry.params.dests.emplace_back();
    dest.dest_address = destination.address;
    dest.port_number = destination.dataPort;
    dest.repair_port = destination.repairPort;
  }
  return true;
}

const ResolvedHost* twbcm_resolved_host(const twbCMTopicMap& map, std::string_view name) {
  const auto& dests = map.answer.params.dests;
  const auto found = std::ranges::find_if(
      dests, [name](const cm::twbCMTmapDest& dest) { return dest.hasName() && dest.dest_address == name; });
  return found != dests.end() ? &found->resolved : nullptr;
}

int twbCMNotifyVyrTxInstanceCreated(twbCMClient& client) {
  return cm::twbCMNotifyMessage(client.context, {}, cm::TWBCM_MSG_NOTIFY_TX_INSTANCE_CREATED, __func__);
}

int twbCMNotifyCreateVyrTxTopic(twbCMClient& client, const vyrTxTopic& topic) {
  return cm::twbCMNotifyMessage(client.context, about(topic), cm::TWBCM_MSG_NOTIFY_TX_TOPIC_CREATED,
                                __func__);
}

int twbCMNotifyCloseVyrTxTopic(twbCMClient& client, const vyrTxTopic& topic) {
  return cm::twbCMNotifyMessage(client.context, about(topic), cm::TWBCM_MSG_NOTIFY_TX_TOPIC_CLOSED, __func__);
}

int twbCMNotifyTxDestAdded(twbCMClient& client, const vyrTxTopic& topic, const Destination& destination) {
  return cm::twbCMNotifyMessage(client.context, about(topic, &destination),
                                cm::TWBCM_MSG_NOTIFY_TX_DEST_ADDED, __func__);
}

int twbCMNotifyTxDestRemoved(twbCMClient& client, const vyrTxTopic& topic, const Destination& destination) {
  return cm::twbCMNotifyMessage(client.context, about(topic, &destination),
                                cm::TWBCM_MSG_NOTIFY_TX_DEST_REMOVED, __func__);
}

int twbCMNotifyConfigStatChanged(twbCMClient& client, ConfigChange change, const vyrTxTopic* topic) {
  using enum cm::ChangedConfiguration;
  if (topic == nullptr) return cm::twbCMNotifyConfigStatChanged(client.context, ofInstance, {});
  return cm::twbCMNotifyConfigStatChanged(
      client.context, change == ConfigChange::latencyMonitoring ? ofTopicLatency : ofTopic, about(*topic));
}

}  // namespace kx::twb::tx
