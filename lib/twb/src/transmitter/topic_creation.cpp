/*
 * Creates a topic by running a fixed row of steps over one Creation record, under the transmitter
 * API mutex. Each step reads what earlier ones left there (slot, map, port, topic) and returns 0
 * or an error code; the first error ends the row, and the record's destructor gives back what was
 * taken. The topic is built completely before enterInTable makes it visible to other threads. Only
 * then do the coordination client and the Monitor hear of it, and destinations from a resolved map
 * are added to MBU and balanced topics.
 */
#include "lib/twb/src/transmitter/topic_creation.h"

#include <algorithm>

#include "lib/twb/src/cluster/balancer/load_balancer.h"
#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/monitor.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/fireout.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/packet_building.h"
#include "lib/twb/src/transmitter/structure_defaults.h"
#include "lib/twb/src/transmitter/tcp_destinations.h"
#include "lib/twb/src/transmitter/topic_check.h"
#include "lib/twb/src/transmitter/topic_closing.h"

namespace kx::twb::tx {
namespace {

constexpr int traceCreateTopic = 509;
constexpr int traceCreateTopicT = 511;
constexpr std::uint32_t sourcePorts = 65536;
// Packets. Twice this is also the least that unackedPacketLimit can give.
constexpr std::int32_t smallestAckWindow = 500;

// Gives back what it has taken, unless the topic was entered in the table.
struct Creation {
  VyrTxInstance& instance;
  vyrTxTopicParameters parameters;
  // Null unless the load balancer makes the topic.
  const BalancerLink* link;
  std::int32_t slot = -1;
  std::uint16_t sourcePort = 0;
  std::shared_ptr<twbCMTopicMap> map{};
  std::shared_ptr<vyrTxTopic> topic{};
  // Set by enterInTable. From then on the port, the balancer's part and the map belong to the
  // topic's life, and topic_closing.cpp gives them back.
  bool entered = false;

  ~Creation() {
    if (entered) return;
    // Port 0 stands for none taken, which works because tx_alloc_source_port never hands out 0.
    if (VyrUidTable* table = instance.topics.streamIds.get(); table != nullptr && sourcePort != 0)
      vyr_uid_free(*table, sourcePort, -1, true, vyr_wallclock());
    if (topic != nullptr && topic->balanced != nullptr) vyrLBCloseTopic(*topic->balanced);
    if (map != nullptr) withdrawTopicMap(*map, nullptr);
  }

  template <typename... Arguments>
  int refuse(int error, const LogMessage& message, const Arguments&... arguments) const {
    // Returns the code it was given, so that a step can log and fail in one statement.
    vyr_log(instance.logger(), message, arguments...);
    return error;
  }
};

MapKind mapKindOf(const vyrTxTopic& topic) {
  return topic.map != nullptr ? twbcm_map_kind(*topic.map) : MapKind::none;
}

// ---- The record. Each step that can fail gives 0 or an error code ----

void setNames(vyrTxTopic& topic) {
  const VyrTxInstance& instance = topic.instance;
  // The stream id is the instance's GSI followed by the source port, so the port must be set
  // before this runs.
  PacketWriter id(topic.streamId);
  id.bytes(instance.gsi);
  id.u16(topic.sourcePort);
  topic.streamIdText = to_hex_string(topic.streamId.data(), topic.streamId.size());
  topic.name = textOf(topic.given().topic_name);
  const char* displayName = topic.given().display_name;
  // Without a display name, topic "A" in slot 3 of instance 1 is shown as "A#1.3".
  topic.displayName = displayName != nullptr
                          ? displayName
                          : formatted("%s#%d.%d", topic.name.c_str(), instance.number, topic.slot);
}

void setModes(vyrTxTopic& topic) {
  const vyrTxTopicParameters& given = topic.given();
  std::int32_t reliability = given.reliability;
  // The two NOT_ORDERED and ORDERED variants are run as plain VYR_RELIABLE. The replaced value is
  // also what requestedReliability holds.
  if (reliability == VYR_RELIABLE_NOT_ORDERED || reliability == VYR_RELIABLE_ORDERED) {
    vyr_log(topic.logger(), says::reliabilityReplaced, reliability);
    reliability = VYR_RELIABLE;
  }
  topic.reliability = topic.requestedReliability = reliability;
  topic.reliable = reliability != VYR_UNRELIABLE;
  // Rests on the order of the constants: the failover modes must have the highest values.
  topic.failover = reliability >= VYR_RELIABLE_FAILOVER_PRIM;
  // A unicast topic has a single receiver side to wait for, so WAIT1_ACK becomes plain ACK there,
  // and setLimits then makes no acker tables for it.
  topic.feedback = topic.isUnicast() && given.feedback_mode == VYR_FEEDBACK_WAIT1_ACK ? VYR_FEEDBACK_ACK
                                                                                      : given.feedback_mode;
  topic.protocols = topic.instance.protocols;
  if (given.on_event == nullptr) vyr_log(topic.logger(), says::topicWithoutCallback, topic.name);
}

void setLimits(vyrTxTopic& topic) {
  const vyrTxTopicParameters& given = topic.given();
  const VyrTxInstance& instance = topic.instance;
  // The policy counts only from the API version that introduced it. For an older caller the
  // history limits are upper bounds.
  topic.historyLimitsAreLowerBounds = given.header.api_version >= versionWithHistoryPolicy &&
                                      given.history_cleaning_policy == VYR_HISTORY_MINIMAL_LIMIT;
  // Negative sizes and times become 0, which trimming takes as no limit.
  topic.limits.historySize = std::max(given.history_size_packets, 0);
  topic.limits.historyTime = std::max(given.history_time_milli, 0);
  topic.createdWithHistoryTime = given.history_time_milli > 0;
  topic.limits.maxAckRetries = std::max(given.max_ack_retries, 0);
  topic.limits.applicationBatches = given.app_controlled_batch != 0;
  topic.limits.leftOutOfSnapshot = given.logging_control != 0;
  // A fiftieth of the minimal history, but at least 500: 100000 packets give 2000, 10000 would
  // give 200 and so get 500.
  topic.ackWindow = std::max(instance.memory.MinHistoryPackets / 50, smallestAckWindow);
  // Starting from the current number keeps a new topic from looking behind a trim round that came
  // before it.
  topic.history.trimGeneration = instance.memory.trimGeneration.load();
  setHeartbeatInterval(topic.heartbeat, given.heartbeat_interval_milli,
                       instance.settings.InterHeartbeatMinMilli);
  if (instance.settings.AdaptivePacketRate != 0)
    topic.packer.batchTime = instance.settings.maxBatchingSeconds();
  // The acker tables are made just for this mode. It reads the mode that setModes settled on, not
  // the one asked for, so setModes must run first.
  if (topic.feedback != VYR_FEEDBACK_WAIT1_ACK) return;
  topic.acks.ackers =
      resizedAckerTable({}, static_cast<std::size_t>(std::max(given.num_ackers, 1)), topic.firstSequence);
  // Unlike num_ackers, which counts as at least 1, the number of mandatory ackers may be 0.
  topic.acks.mandatoryAckers =
      resizedAckerTable({}, static_cast<std::size_t>(given.num_mandatory_ackers), topic.firstSequence);
}

// For a topic whose destinations come later: its options have room for their addresses.
void tx_set_mbu_family(vyrTxTopic& topic) {
  // Any value other than IPv6 gives the IPv4 length. preparePackets builds the options after this,
  // so the lengths must be set by then.
  topic.address.source.length = topic.address.group.length =
      topic.given().mbu_ipver == VYR_IPver_IPv6 ? ipv6Length : ipv4Length;
}

// Fills the destination from entry 0 of the map. The short message at the end is logged only when
// the detailed record is not.
bool takeMappedDestination(vyrTxTopic& topic, vyrTxDestination& destination) {
  const VyrLogRecord record(topic.logger(), Level::information, says::mapRecord);
  vyr_log_text(record, "The TWB-CM Client resolved topic mapping request for transmitter topic {0}. ",
               topic.name);
  if (!twbcm_init_tx_destination(*topic.map, 0, topic, destination, record)) return false;
  if (!record)
    vyr_log(topic.logger(), says::mapResolved, topic.name, textOf(destination.dest_address),
            destination.dest_data_port, destination.dest_repair_port);
  return true;
}

int setDestination(vyrTxTopic& topic) {
  // An MBU or balanced topic gets its destinations through later calls, and a map that is still
  // waiting has none to give yet. These topics go on with an address length and no address.
  if (topic.isMbu() || topic.isBalanced() || mapKindOf(topic) == MapKind::waiting) {
    tx_set_mbu_family(topic);
    topic.destinationComesLater = true;
    return 0;
  }
  // Starts from what the parameters say; a map then fills in the same structure.
  vyrTxDestination given = get_tx_topic_dest_info(topic.given());
  if (topic.map != nullptr && !takeMappedDestination(topic, given)) return VYR_ERR_TOPIC_MAPPING;
  // Checked after the map has been applied, since the map may change the destination.
  if (topic.given().transport == VYR_TRANSPORT_SHM &&
      (given.use_shared_memory == 0 || given.shm_info == nullptr))
    return VYR_ERR_TOPIC_INVALID;
  given.header.api_version = topic.given().header.api_version;  // by which it was checked

  int error = 0;
  const DestinationPtr destination = build_dest_T(topic, given, 0, &error);
  if (destination == nullptr) return error;
  // The topic takes over the address of its first destination. preparePackets needs it afterwards
  // for the options.
  topic.address = destination->address;
  linkDestination(topic.destinations, destination);
  return 0;
}

int preparePackets(const Creation& creation, vyrTxTopic& topic) {
  const std::int32_t packetSize = topic.instance.config.PacketSizeBytes;
  // The head must be built first, because both capacities below are worked out from its size.
  build_odata_options(topic);
  // The test counts the timestamp option in, though payloadCapacity leaves it out: a packet that
  // carries the option must still have room for at least one byte of data.
  if (pieceCapacity(packetSize, topic.packer.head.size() + timestampOptionLength) < 1)
    return creation.refuse(VYR_ERR_BAD_PARAMETER, says::optionsDoNotFit);
  topic.payloadCapacity = pieceCapacity(packetSize, topic.packer.head.size());
  // Divides by payloadCapacity, so it cannot move above the line that sets it.
  topic.limits.unackedPackets = unackedPacketLimit(topic, topic.given().unacked_data_kbytes);
  // One topic may not be allowed as many unacknowledged packets as the whole instance can have.
  if (topic.limits.unackedPackets >= topic.instance.memory.MaxPacketsAllowed)
    return creation.refuse(VYR_ERR_BAD_PARAMETER, says::unackedDataTooLarge);
  topic.sender.spm.reserve(longestPacketHead);
  topic.sender.checkpoints.reserve(topic.failover ? mostCheckpoints : 0);
  return 0;
}

// ---- Steps ----

int findSlot(Creation& creation) {
  VyrTxInstance& instance = creation.instance;
  const std::int32_t slots = instance.settings.MaxStreamsPerTransmitter;
  // The slot after the last one used is tried first, then the lowest free one. With 8 slots and
  // nextSlot 8, the search starts at 0 and takes 2 if 0 and 1 are in use. As a reference, it
  // leaves the result in the record.
  std::int32_t& slot = creation.slot = instance.topics.nextSlot;
  if (slot >= slots || findTopic(instance, slot) != nullptr)
    for (slot = 0; slot < slots && findTopic(instance, slot) != nullptr;) ++slot;
  return slot < slots ? 0
                      : creation.refuse(VYR_ERR_TOO_MANY_STREAMS, says::tooManyTopics,
                                        textOf(creation.parameters.topic_name));
}

int resolveMap(Creation& creation) {
  if (creation.parameters.tmap_level < TWBCM_TMAP_BASIC) return 0;
  twbCMClient* client = creation.instance.coordination;
  if (client == nullptr) return creation.refuse(VYR_ERR_BAD_PARAMETER, says::topicMapWithoutClient);
  // The map is looked up by a topic before checkParameters has run, so the name has to be checked
  // here on its own.
  if (!checkTopicName(creation.parameters, creation.instance.logger())) return VYR_ERR_BAD_PARAMETER;
  int error = 0;
  creation.map = resolve_tx_topic_map(*client, creation.slot, creation.parameters, &error);
  // A map that is still waiting also counts as success; setDestination tells the two kinds apart.
  return creation.map != nullptr ? 0 : error;
}

int checkParameters(Creation& creation) {
  return check_tx_topic_params(creation.instance, creation.parameters)
             ? 0
             : creation.refuse(VYR_ERR_BAD_PARAMETER, says::topicNotValid);
}

// Receivers remember a closed stream for a while, so a number comes again only after all the others.
int tx_alloc_source_port(Creation& creation) {
  TopicTable& table = creation.instance.topics;
  // The first topic of an instance starts from a random port. Later ones go on from the last port
  // given out.
  if (double random = 0; !table.lastSourcePort)
    table.lastSourcePort = static_cast<std::uint16_t>(vyr_random(random) * sourcePorts);
  // The sum is wider than a port and the cast wraps it. After 65534 come 65535, then 0, which is
  // skipped, then 1. The last port given out is tried at the very end.
  const std::uint32_t start = *table.lastSourcePort + 1u;
  for (std::uint32_t i = 0; i < sourcePorts; ++i) {
    const auto port = static_cast<std::uint16_t>(start + i);
    if (port == 0 || findTopicByPort(creation.instance, port) != nullptr) continue;
    // Without a table of stream ids it is enough that no topic of this instance has the port.
    const UidResult result =
        table.streamIds == nullptr
            ? UidResult::done
            : vyr_uid_add(*table.streamIds, port, creation.parameters.heartbeat_timeout_milli, true,
                          vyr_wallclock());
    // A failure of the table ends the search, while a refusal concerns this one number and the
    // next is tried.
    if (result == UidResult::failed) break;
    if (result == UidResult::refused) continue;
    // Noting the port in the record is what makes the destructor free it if a later step fails.
    table.lastSourcePort = creation.sourcePort = port;
    return 0;
  }
  return creation.refuse(VYR_ERR_TOO_MANY_STREAMS, says::tooManyTopics,
                         textOf(creation.parameters.topic_name));
}

int create_topic_T(Creation& creation) {
  const OperationTrace trace(traceCreateTopicT, "create_topic_T");
  VyrTxInstance& instance = creation.instance;
  creation.topic = std::make_shared<vyrTxTopic>(instance, instance.topics.firstSequence,
                                                static_cast<std::size_t>(instance.memory.MaxPacketsAllowed),
                                                vyr_tx_clock_ms(instance));
  vyrTxTopic& topic = *creation.topic;
  // Slot and port come before setNames, which puts them into the stream id and the display name.
  topic.slot = creation.slot;
  topic.sourcePort = creation.sourcePort;
  if (const BalancerLink* link = creation.link) {
    topic.parent = link->parent;
    topic.balancedDestination = link->destination;
  }
  // setDestination asks the topic for its map, so it is handed over before that step.
  topic.map = creation.map;
  copyTopicParameters(creation.parameters, topic.parameters);
  // The order matters: setModes logs with the name, setLimits reads the feedback mode,
  // setDestination comes before preparePackets because the packet head depends on the address.
  setNames(topic);
  setModes(topic);
  setLimits(topic);

  int error = setDestination(topic);
  if (error == 0) error = preparePackets(creation, topic);
  return error == 0 ? 0 : creation.refuse(error, says::topicNotCreated, topic.name);
}

int createBalancedTopic(Creation& creation) {
  if (!creation.topic->isBalanced()) return 0;
  VyrTxInstance& instance = creation.instance;
  int error = 0;
  // The balancer is made with the first balanced topic and then stays with the instance. If that
  // fails, its error code is the one returned below.
  if (instance.loadBalancer == nullptr) instance.loadBalancer = vyrLBInit(instance, &error);
  if (VyrLoadBalancer* balancer = instance.loadBalancer)
    vyrLBCreateTopic(*balancer, creation.parameters, *creation.topic, &error);
  // Success is judged by the topic's link to the balancer, not by the error code.
  return creation.topic->balanced != nullptr ? 0 : error;
}

int addFirstDestinations(Creation& creation) {
  vyrTxTopic& topic = *creation.topic;
  int error = 0;
  // Concerns topics that have a parent, which the balancer's link supplies. An error from adding
  // the destination ends the creation.
  if (const vyrTxDestination* given = topic.given().destination_info;
      given != nullptr && topic.parent != nullptr)
    update_mbu_dest(topic, *given, &error, "vyrTxCreateTopic", ChangeKind::add);
  for (const DestinationPtr& destination : topic.destinations.list)
    if (destination->tcp) tcpEstConn(topic, *destination);
  return error;
}

void logCreation(const vyrTxTopic& topic) {
  // Nothing to describe yet for MBU and balanced topics, or while a map is waiting.
  if (topic.destinations.list.empty())
    return vyr_log(topic.logger(), says::topicCreatedWithoutDestination, topic.name, topic.streamIdText,
                   topic.slot, topic.sourcePort, topic.reliability.load());
  const Destination& destination = *topic.destinations.list.front();
  const LocalInterface& interface = topic.instance.interfaces[destination.interface];
  vyr_log(topic.logger(), says::topicCreated, topic.name, topic.streamIdText, topic.slot, topic.sourcePort,
          topic.reliability.load(), destination.given.value.dest_address, destination.addressText,
          topic.address.dataPort, topic.address.repairPort, interface.text, destination.interface, "none",
          interface.protocol);
}

// From here on other threads see the topic. Its first SPM goes ahead of its data.
int enterInTable(Creation& creation) {
  VyrTxInstance& instance = creation.instance;
  vyrTxTopic& topic = *creation.topic;
  TopicTable& table = instance.topics;
  logCreation(topic);
  // Set before the topic enters the table, so that a thread that finds it there finds it ready.
  topic.accepting = true;
  topic.heartbeat.spmRebuild = true;
  {
    const auto slot = static_cast<std::size_t>(topic.slot);
    const std::lock_guard hold(table.lock);
    // The vector only grows here: slot 5 in a table of 3 makes it 6 long, slot 1 leaves it at 3.
    table.slots.resize(std::max(table.slots.size(), slot + 1));
    table.slotOfPort.emplace(topic.sourcePort, topic.slot);
    table.slots[slot] = creation.topic;
  }
  // No step after this can fail, so the destructor has nothing left to undo.
  creation.entered = true;
  table.nextSlot = topic.slot + 1;
  // sharePendingQueue divides by this count, so it must already include the new topic.
  ++table.count;
  sharePendingQueue(instance);
  // free_tx_topic takes the same amount off again, under the same condition.
  if (topic.historyLimitsAreLowerBounds) instance.memory.reservedHistory += topic.limits.historySize;
  schedule_tx_topic_fireout(topic);
  poll_wait_signal(instance.spmWait);  // it may be asleep for longer than this topic's times allow
  return 0;
}

// ---- Telling others ----

void tellOfCreation(twbCMClient& client, vyrTxTopic& topic) {
  // The topic is announced before its destinations, which are reported as belonging to it.
  twbCMNotifyCreateVyrTxTopic(client, topic);
  topic.destinations.managerKnowsTopic = true;
  if (topic.isMbu() || topic.isBalanced()) {
    // The result is not passed on: the topic stays created even if a mapped destination is
    // refused.
    if (mapKindOf(topic) == MapKind::resolved) tmap_dest_added(topic);
  } else {
    for (const DestinationPtr& destination : topic.destinations.list)
      twbCMNotifyTxDestAdded(client, topic, *destination);
  }
}

void introduceToMonitor(ApiHold& hold, vyrTxTopic& topic, vyrTxTopicParameters copy) {
  // Works on a copy, so the application's callback in the topic's parameters stays as it was. If
  // the callback in the copy differs afterwards, it becomes a second listener, which announce
  // serves beside the application.
  monitorCreateTopic(hold, copy, {topic.instance.number, topic.slot});
  topic.monitorWord = copy.event_user;
  if (copy.on_event != topic.given().on_event) topic.monitorListener.set({copy.on_event, copy.event_user});
}

int addMappedDestination(vyrTxTopic& topic, std::size_t index) {
  const VyrLogRecord record(topic.logger(), Level::information, says::mappedDestinationRecord);
  vyr_log_text(
      record,
      "The TWB-CM Client resolved topic mapping and added a destination to an MBU transmitter topic {0}. ",
      topic.name);
  vyrTxDestination destination{};
  if (!twbcm_init_tx_destination(*topic.map, index, topic, destination, record)) {
    vyr_log(topic.logger(), says::mappedDestinationMissing, topic.name);
    return VYR_FAILURE;
  }
  int error = 0;
  // A balanced topic hands its destinations to the balancer, an MBU topic takes them itself.
  const int result = topic.balanced != nullptr
                         ? vyrLBAddDestination(*topic.balanced, destination, &error)
                         : update_mbu_dest(topic, destination, &error, "tmap_dest_added", ChangeKind::add);
  // A success that the detailed record already tells is not logged twice. A failure is logged
  // either way.
  if (result != VYR_SUCCESS || !record)
    vyr_log(topic.logger(),
            result == VYR_SUCCESS ? says::mappedDestinationAdded : says::mappedDestinationRefused, topic.name,
            textOf(destination.dest_address), destination.dest_data_port, destination.dest_repair_port,
            error);
  return result;
}

}  // namespace

int vyrT_Create_Topic(std::int32_t instanceNumber, const vyrTxTopicParameters* parameters,
                      vyrTxTopicHandle& handle, const BalancerLink* link, int* error) {
  OperationTrace trace(traceCreateTopic, "vyrT_Create_Topic");
  if (instanceNumber < 0 || instanceNumber > mostInstances)
    return trace.result(fail(error, VYR_ERR_INSTANCE_INVALID));
  // The handle stays invalid on every failure below, and is filled in after all steps have
  // succeeded.
  handle = {-1, -1};
  ApiHold hold = vyr_tx_api_lock();
  const std::shared_ptr<VyrTxInstance> instance = findInstance(instanceNumber);
  if (instance == nullptr || !instance->running() || instance->beingStopped)
    return trace.result(fail(error, VYR_ERR_INSTANCE_CLOSED));

  // Declared after the API hold and the instance, so it is destroyed before them: what it gives
  // back is given back under the mutex and with the instance alive.
  Creation creation{*instance, inCurrentLayout(parameters), link};
  // The slot is needed for the map and the port for the names, so the steps cannot change places
  // freely. enterInTable comes last because it cannot fail.
  for (const auto step : {findSlot, resolveMap, checkParameters, tx_alloc_source_port, create_topic_T,
                          createBalancedTopic, addFirstDestinations, enterInTable})
    if (const int code = step(creation)) return trace.result(fail(error, code));

  vyrTxTopic& topic = *creation.topic;
  handle = {topic.slot, instanceNumber};
  if (twbCMClient* client = instance->coordination) tellOfCreation(*client, topic);
  if (instance->usesMonitor) introduceToMonitor(hold, topic, creation.parameters);
  // Such a caller has no vyrTxDestination. It gets its topic all the same.
  const bool tooOld = creation.parameters.header.api_version < versionWithDestinations && !topic.isMbu() &&
                      !topic.isBalanced();
  // The error code may be set although the result is success, so a caller has to look at the
  // result first.
  setError(error, tooOld ? VYR_ERR_API_VERSION : 0);
  return trace.result(VYR_SUCCESS);
}

int tmap_dest_added(vyrTxTopic& topic) {
  // Goes on after a failure, so one bad entry does not hold up the others. An empty map gives
  // success.
  int result = VYR_SUCCESS;
  for (std::size_t i = 0; i < twbcm_map_destination_count(*topic.map); ++i)
    result = addMappedDestination(topic, i);
  return result;
}

std::int64_t unackedPacketLimit(const vyrTxTopic& topic, std::int32_t kilobytes) {
  // With a capacity of 1400 bytes and an ack window of 500, 10240 kilobytes give 7489 packets.
  // 1000 kilobytes would give 731 and are raised to 1000, two ack windows.
  return std::max(std::int64_t{kilobytes} * 1024 / topic.payloadCapacity, 2 * std::int64_t{topic.ackWindow});
}

}  // namespace kx::twb::tx
