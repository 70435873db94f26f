/*
 * Gives a topic the destinations that a coordination manager has assigned to it. Creation first
 * resolves the map, which fills the topic's entries, and later applies it, which opens ports and
 * joins multicast groups and drops entries that cannot be used. Removal withdraws the map and
 * leaves the groups that were joined. The entries belong to the API mutex, so the query at the end
 * takes that lock itself.
 */
#include "lib/twb/src/receiver/topic_mapping.h"

#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/api_mutex.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/groups.h"
#include "lib/twb/src/receiver/instance_table.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/port_entries.h"
#include "lib/twb/src/receiver/ports.h"
#include "lib/twb/src/receiver/print_outs.h"

namespace kx::twb::rx {
namespace {

// The longest that a query waits for the API mutex before it answers VYR_BUSY.
constexpr double apiLockSeconds = 0.5;

// An entry without port details counts as having a group, so a unicast-only topic also ignores
// whatever an older manager sends.
bool isIgnored(const VyrRxInstance& instance, const vyrRxTopic& topic, const MapEntry& entry) {
  if (topic.parameters.tmap_unicast_only == 0 || !entry.hasGroup()) return false;
  vyr_log(instance.logger, message::mappedAddressIgnored, topic.parameters.topic_name);
  return true;
}

bool isOpen(const VyrRxInstance& instance, const vyrRxTopic& topic, int number, const LogMessage& complaint) {
  if (rx_port_in_use(instance, number)) return true;
  vyr_log(instance.logger, complaint, topic.parameters.topic_name, number);
  return false;
}

// The port is a copy, changed here to suit: it gets the wanted number, and the first configured
// interface if this instance does not know the one named. A port already in use is a success
// without an event.
bool open(VyrRxInstance& instance, const vyrRxTopic& topic, PortEntry port, int number) {
  port.port.port_number = number;
  if (instance.config.findInterface(port.port.primary_if_id) == nullptr)
    port.port.primary_if_id = instance.config.interfaces.front().id;
  if (rx_port_in_use(instance, port)) return true;
  const bool added = add_rx_port(instance, port) == VYR_SUCCESS;
  if (added) putPortEvent(instance, VYR_PORT_ADDED, "vyrPort added.", port);
  vyr_log(instance.logger, added ? message::mappedPortAdded : message::mappedPortNotAdded,
          print_port(instance.config, port), topic.parameters.topic_name);
  return added;
}

bool providePorts(VyrRxInstance& instance, const vyrRxTopic& topic, const MapEntry& entry) {
  // Repairs need a port of their own only if one is given and differs: 7500 for both means a
  // single port. Shared memory has none.
  const bool hasRepairPort =
      !entry.isSharedMemory() && entry.repairPort > 0 && entry.repairPort != entry.port;
  if (!entry.portToOpen)
    return isOpen(instance, topic, entry.port, message::mappedPortNotOpen) &&
           (!hasRepairPort || isOpen(instance, topic, entry.repairPort, message::mappedRepairPortNotOpen));
  return open(instance, topic, *entry.portToOpen, entry.port) &&
         (!hasRepairPort || open(instance, topic, *entry.portToOpen, entry.repairPort));
}

int changeMembership(VyrRxInstance& instance, const MapEntry& entry, Membership change) {
  // An entry without a group succeeds without a call, so it is marked as joined like the others,
  // and leaving it does nothing.
  return entry.hasGroup() ? vyrRDoJoinLeaveGroup(instance, entry.address.c_str(), entry.interfaceId(), change)
                          : VYR_SUCCESS;
}

}  // namespace

int resolveTopicMap(VyrRxInstance& instance, vyrRxTopic& topic) {
  const std::int32_t level = topic.parameters.tmap_level;
  if (level == TWBCM_TMAP_DISABLED) return VYR_SUCCESS;
  if (level != TWBCM_TMAP_BASIC && level != TWBCM_TMAP_FULL) {
    vyr_log(instance.logger, message::badMappingLevel, "tmap_level", level, "TWBCM_TMAP_DISABLED",
            TWBCM_TMAP_DISABLED, "TWBCM_TMAP_BASIC", TWBCM_TMAP_BASIC, "TWBCM_TMAP_FULL", TWBCM_TMAP_FULL);
    return VYR_ERR_BAD_PARAMETER;
  }
  if (!instance.coordination) {
    vyr_log(instance.logger, message::mappingNeedsClient);
    return VYR_ERR_BAD_PARAMETER;
  }
  // The answer if the client gives no map and sets no code of its own.
  int error = VYR_ERR_TOPIC_MAPPING;
  topic.map =
      rx_twbcm_get_map(*instance.coordination, topic.slot, topic.parameters, topic.mapEntries, &error);
  if (!topic.isStreamSet()) topic.name = topic.parameters.topic_name;  // the manager may have changed it
  if (topic.map) return VYR_SUCCESS;
  vyr_log(instance.logger, message::mapNotResolved, topic.parameters.topic_name);
  return error;
}

int applyTopicMap(VyrRxInstance& instance, vyrRxTopic& topic) {
  int code = VYR_SUCCESS;
  // Runs backwards because entries are erased on the way: erasing index 1 of 3 moves only index 2,
  // which has been dealt with.
  for (std::size_t index = topic.mapEntries.size(); index-- > 0;) {
    MapEntry& entry = topic.mapEntries[index];
    // An ignored entry, or one without its ports, is dropped and the topic goes on without it.
    // Only a group that cannot be joined makes the whole step fail, and even then the remaining
    // entries are still tried.
    if (!isIgnored(instance, topic, entry) && providePorts(instance, topic, entry)) {
      entry.joined = changeMembership(instance, entry, Membership::join) == VYR_SUCCESS;
      if (entry.joined) continue;
      vyr_log(instance.logger, message::mappedGroupNotJoined, topic.parameters.topic_name, entry.address);
      code = VYR_ERR_TOPIC_MAPPING;
    }
    topic.mapEntries.erase(topic.mapEntries.begin() + static_cast<std::ptrdiff_t>(index));
  }
  return code;
}

void removeTopicMap(VyrRxInstance& instance, vyrRxTopic& topic) {
  // A withdrawal that fails is only logged, so the local cleanup goes on regardless. A topic
  // without a map skips this.
  if (int error = 0; topic.map && withdrawTopicMap(*topic.map, &error) != VYR_SUCCESS)
    vyr_log(instance.logger, message::mapNotRemoved, topic.parameters.topic_name, topic.slot,
            errorText(error), error);
  topic.map.reset();
  // The list is emptied before the groups are left, so a second call finds nothing to leave. Only
  // entries marked as joined count, which makes this fit for a creation that stopped halfway.
  for (const MapEntry& entry : std::exchange(topic.mapEntries, {}))
    if (entry.joined) changeMembership(instance, entry, Membership::leave);
}

int get_rx_topic_info(RxTopicInfo& info, std::int32_t identifier) {
  const ApiHold api = vyr_rx_api_lock_timed(apiLockSeconds);
  if (!api) return VYR_BUSY;
  // The identifier is the instance's number times mostTopics plus the topic's slot. If mostTopics
  // were 1000, 2003 would mean slot 3 of instance 2.
  const InstanceRef instance = findRunningInstance(identifier / mostTopics);
  const TopicRef topic = instance ? findTopic(*instance, identifier % mostTopics) : nullptr;
  if (!topic) return VYR_FAILURE;
  const vyrRxTopicParameters& parameters = topic->parameters;
  // The entries are read under the API mutex, which is held until the return.
  info = {parameters.topic_name,
          instance->config.basic.Protocol,
          parameters.reliability_level,
          bkl_mode_from_flags(topic->brisklaneFlags),
          topic->properties,
          parameters.filter_by_stream_mode,
          topic->mapEntries,
          topic->map};
  return VYR_SUCCESS;
}

}  // namespace kx::twb::rx
