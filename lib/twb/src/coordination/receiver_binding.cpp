// A receiver as a node of the client: its ports, its topics' maps, and its notifications.
#include "lib/twb/src/coordination/binding.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/instance_table.h"
#include "lib/twb/src/receiver/port_entries.h"
#include "lib/twb/src/receiver/topic_mapping.h"

namespace kx::twb::rx {
namespace {

constexpr LogMessage connected{
    11144, Level::information,
    "The TWB-CM Client is connected to the TWB CM Manager at address {0}, port {1}, version {2}."};
constexpr LogMessage disconnected{11145, Level::warning,
                                  "The TWB-CM Client is not connected to the TWB CM Manager."};
constexpr LogMessage mapNotAwaited{
    11146, Level::warning,
    "The TWB-CM Client could not resolve a topic mapping request while the receiver topic is in state {0}, "
    "the expected state is {1}. The topic name is {2}."};
constexpr LogMessage mapRefused{
    11147, Level::warning,
    "The TWB-CM Client did not resolve a topic mapping request for receiver topic {0}, reason: {1}({2})."};
constexpr LogMessage mappedToNothing{
    11149, Level::warning, "The TWB-CM Client resolved topic mapping request for topic {0} with no address."};
constexpr LogMessage mapped{
    11150, Level::information,
    "The TWB-CM Client resolved topic mapping request for topic {0} mapping to destination address {1}, "
    "destination port {2}, and destination repair port {3}."};

using Topic = vyrRxTopicParameters;
using Entry = cm::twbCMTmapParams;

constexpr cm::MappedField<Topic> mappedFields[] = {
    {&Topic::reliability_level, &Entry::reliability},
    {&Topic::brisk_lane_mode, &Entry::brisk_lane_mode},
    {&Topic::enable_msg_properties, &Entry::enable_msg_properties},
    {&Topic::filter_by_stream_mode, &Entry::filter_by_stream_mode},
    {&Topic::goback_time_milli, &Entry::goback_time_milli, &cm::TmapBlocks::of2400},
    {&Topic::stream_join_backtrack, &Entry::stream_join_backtrack, &cm::TmapBlocks::of2400},
    {&Topic::app_level_ack, &Entry::app_level_ack, &cm::TmapBlocks::of2400},
    {&Topic::ackFeedback, &Entry::ackFeedback, &cm::TmapBlocks::of2400},
    {&Topic::nackFeedback, &Entry::nackFeedback, &cm::TmapBlocks::of2400},
    {&Topic::mandatory_acker, &Entry::mandatory_acker, &cm::TmapBlocks::of2400},
    {&Topic::msg_sqn_policy, &Entry::msg_sqn_policy, &cm::TmapBlocks::of2400},
    {&Topic::durable, &Entry::durable, &cm::TmapBlocks::of2500},
    {&Topic::position_update_interval_milli, &Entry::position_update_interval_ms, &cm::TmapBlocks::of2500},
    {&Topic::position_update_interval_packets, &Entry::position_update_interval_pckts,
     &cm::TmapBlocks::of2500},
    {&Topic::logging_control, &Entry::logging_control, &cm::TmapBlocks::of2603},
};

// ---- The listener ----

int vyrrx_on_tmapcli_connected(void* user, const twbCMServerAddress* manager, std::int32_t version) {
  auto& client = *static_cast<twbCMClient*>(user);
  const InstanceRef instance = findRunningInstance(client.context.instance_handle);
  if (!instance) return VYR_FAILURE;
  client.connected = true;
  const cm::ManagerAddress address(manager);
  vyr_log(instance->logger, connected, address.text, address.port, version);
  put_rx_instance_event(*instance, VYR_TWBCM_CONNECTED,
                        {cm::connectedEventText, address.text, address.port, version});
  return VYR_SUCCESS;
}

int vyrrx_on_tmapcli_disconnected(void* user) {
  auto& client = *static_cast<twbCMClient*>(user);
  const InstanceRef instance = findRunningInstance(client.context.instance_handle);
  if (!instance) return VYR_FAILURE;
  client.connected = false;
  vyr_log(instance->logger, disconnected);
  put_rx_instance_event(*instance, VYR_TWBCM_DISCONNECTED, {cm::disconnectedEventText});
  return VYR_SUCCESS;
}

int vyrrx_on_tmapcli_map_resolved(const cm::twbCMTmapEntry* entry, std::int32_t reason, void* request) {
  auto& map = *static_cast<twbCMTopicMap*>(request);
  if (reason != cm::statusSuccess && vyr_log_is_enabled(map.logger, mapRefused))
    vyr_log(map.logger, mapRefused, map.topicName, cm::reasonText(reason), reason);
  return cm::endMapRequest(map, entry, reason, mapNotAwaited);
}

// ---- Ports ----

// They point into the instance's configuration.
std::vector<vyrPort> rx_twbcm_get_ports(const VyrRxInstance& instance) {
  std::vector<vyrPort> ports;
  if (const std::int32_t dataPort = instance.config.basic.DataPort; dataPort > 0)
    ports.emplace_back(defaultPort()).assigned_port = dataPort;
  if (!instance.isRawIp())
    for (const PortEntry& entry : instance.config.ports) ports.push_back(entry.view());
  for (vyrPort& port : ports) port.port_number = port.assigned_port;
  return ports;
}

// What the manager has left at 0 keeps its default.
PortEntry portFor(const cm::twbCMTmapDest& dest) {
  PortEntry entry{defaultPort(), dest.shm_info, std::nullopt};
  vyrPort& port = entry.port;
  port.port_number = dest.port_number;
  port.primary_if_id = dest.primary_if_id;
  port.backup_if_id = dest.backup_if_id;
  port.poll_micro = dest.poll_micro;
  if (dest.kind != 0) port.type = dest.kind;
  if (dest.priority != 0) port.priority = dest.priority;
  if (dest.poll_policy != 0) port.poll_policy = dest.poll_policy;
  if (dest.thread_policy != 0) port.port_thread_policy = dest.thread_policy;
  return entry;
}

// ---- Maps ----

MapEntry mapEntryFor(const cm::twbCMTmapDest& dest) {
  return {dest.dest_address, dest.port_number, dest.repair_port,
          dest.has_2400_fields != 0 ? std::optional(portFor(dest)) : std::nullopt};
}

bool standsFor(const MapEntry& entry, const cm::twbCMTmapDest& dest) {
  return entry.address == dest.dest_address && entry.port == dest.port_number &&
         entry.repairPort == dest.repair_port;
}

cm::twbCMTmapEntry requestFor(const twbCMClient& client, const Topic& parameters) {
  cm::twbCMTmapEntry entry;
  entry.topic_name = textOf(parameters.topic_name);
  entry.topic_type = cm::tmapReceiverTopic;
  entry.protocol = client.protocol;
  entry.marker = parameters.tmap_level;
  cm::putFields(mappedFields, parameters, entry);
  return entry;
}

cm::twbCMNotifyRecord about(const vyrRxTopic& topic) {
  return {.topic_name = textOf(topic.parameters.topic_name),
          .object_name = topic.objectName,
          .topic_handle = topic.slot};
}

}  // namespace

std::shared_ptr<twbCMClient> rx_twbcm_client_init(VyrRxInstance& instance, const twbCMParameters& parameters,
                                                  int* error) {
  const auto client = std::make_shared<twbCMClient>();
  client->context = {{}, instance.slot, instance.name, instance.logger};
  client->protocol = instance.config.basic.Protocol;

  const std::vector<vyrPort> ports = rx_twbcm_get_ports(instance);
  cm::twbCMNodeParameters node =
      cm::nodeParametersOf(*client, cm::NodeType::receiver, instance.id, parameters);
  copyText(node.local_unicast_addr, textOf(parameters.local_unicast_addr));
  node.receiver_ports = ports.data();
  node.receiver_ports_length = static_cast<std::int32_t>(ports.size());
  for (const RxInterface& interface : instance.config.interfaces)
    node.interfaces.push_back({interface.id, interface.protocol, interface.text,
                               interface.local.empty() ? "" : interface.local.front().addressText});

  const cm::twbCMListener listener{.on_connected = vyrrx_on_tmapcli_connected,
                                   .on_disconnected = vyrrx_on_tmapcli_disconnected,
                                   .on_map_resolved = vyrrx_on_tmapcli_map_resolved,
                                   .on_dest_added = [](const cm::twbCMTmapDest*, std::int32_t,
                                                       std::int32_t) -> int { return VYR_SUCCESS; }};
  return cm::startNode(*client, parameters, node, listener, error) ? client : nullptr;
}

std::shared_ptr<twbCMTopicMap> rx_twbcm_get_map(twbCMClient& client, std::int32_t slot, Topic& parameters,
                                                std::vector<MapEntry>& entries, int* error) {
  cm::MapInCreation map;
  const std::int32_t userValue = client.context.instance_handle * mostTopics + slot;
  if (const int code = map.resolve(client, requestFor(client, parameters), userValue)) {
    setError(error, code);
    return nullptr;
  }
  if (parameters.tmap_level == TWBCM_TMAP_FULL) {
    copyText(parameters.topic_name, map->answer.topic_name);
    cm::takeFields(mappedFields, map->answer, parameters);
  }
  for (const cm::twbCMTmapDest& dest : map->answer.params.dests) entries.push_back(mapEntryFor(dest));
  if (!entries.empty())
    vyr_log(map->logger, mapped, parameters.topic_name, entries[0].address, entries[0].port,
            entries[0].repairPort);
  else if (parameters.tmap_unicast_only == 0)
    vyr_log(map->logger, mappedToNothing, parameters.topic_name);
  return map.release();
}

bool describeMappedTopic(std::int32_t userValue, cm::twbCMTmapEntry& entry) {
  RxTopicInfo info;
  if (get_rx_topic_info(info, userValue) != VYR_SUCCESS || !info.map) return false;
  entry.topic_name = info.name;
  entry.topic_type = cm::tmapReceiverTopic;
  entry.protocol = info.protocol;
  entry.params.reliability = info.reliability;
  entry.params.brisk_lane_mode = info.brisklaneMode;
  entry.params.enable_msg_properties = info.properties;
  entry.params.filter_by_stream_mode = info.filterByStreamMode;
  // Those that the topic could use, as the manager gave them.
  for (const cm::twbCMTmapDest& dest : info.map->answer.params.dests)
    if (std::ranges::any_of(info.entries, [&](const MapEntry& used) { return standsFor(used, dest); }))
      entry.params.dests.push_back(dest);
  return true;
}

int resolveStoreLocation(twbCMClient& client, const Topic& parameters, StoreLocation& location, int* error) {
  const cm::twbCMTmapEntry request = requestFor(client, parameters);
  cm::twbCMStoreLocation answer;
  const int result = cm::twbCMClientResolveStoreLocation(&client.context.handle, &answer, &request, error);
  location = {answer.connection, answer.source, answer.topic};
  return result;
}

int twbCMNotifyVyrRxInstanceCreated(twbCMClient& client) {
  return cm::twbCMNotifyMessage(client.context, {}, cm::TWBCM_MSG_NOTIFY_RX_INSTANCE_CREATED, __func__);
}

int twbCMNotifyCreateVyrRxTopic(twbCMClient& client, const vyrRxTopic& topic) {
  return cm::twbCMNotifyMessage(client.context, about(topic), cm::TWBCM_MSG_NOTIFY_RX_TOPIC_CREATED,
                                __func__);
}

int twbCMNotifyCloseVyrRxTopic(twbCMClient& client, const vyrRxTopic& topic) {
  return cm::twbCMNotifyMessage(client.context, about(topic), cm::TWBCM_MSG_NOTIFY_RX_TOPIC_CLOSED, __func__);
}

int twbCMNotifyConfigStatChanged(twbCMClient& client, ConfigChange change, const vyrRxTopic* topic) {
  using enum cm::ChangedConfiguration;
  return cm::twbCMNotifyConfigStatChanged(
      client.context, change == ConfigChange::latencyMonitoring ? ofTopicLatency : ofInstance,
      topic != nullptr ? about(*topic) : cm::twbCMNotifyRecord{});
}

}  // namespace kx::twb::rx
