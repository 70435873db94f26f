#include "lib/twb/src/receiver/port_entries.h"

#include "lib/twb/src/foundation/config_reader.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/receiver/messages.h"

namespace kx::twb::rx {
namespace {

constexpr std::int32_t firstVersionWithPollTime = 2501;
constexpr std::int32_t firstVersionWithPolicies = 2601;
constexpr int dataPortIndex = -1;  // stands for DataPort where messages number the entries

bool hasVersion(const vyrPort& port, std::int32_t version) {
  const bool marked =
      port.header.marker == VYR_STRUCT_MARKER || port.header.marker == VYR_STRUCT_MARKER_INTERNAL;
  return marked && port.header.api_version >= version;
}

bool isInfiniBand(int protocol) {
  return protocol == VYR_PGM_IB || protocol == VYR_PGM_IB_IP || protocol == VYR_TCP_IB;
}
bool isTcp(int protocol) {
  return protocol == VYR_TCP || protocol == VYR_TCP_IB;
}

// ---- The check ----

struct EntryCheck {
  RxConfig& config;
  PortsToCheck which;
  Logger logger;
  int index;

  vyrPort& port() const { return config.ports[index].port; }
  bool skips(int other) const {
    return which == PortsToCheck::added && config.ports[other].port.port_id == 0;
  }

  bool inRange(const char* field, std::int32_t value, std::int32_t lowest, std::int32_t highest) const {
    const std::string description = print_port(config, config.ports[index]);
    return checkRange(formatted("UdpPorts[%d].%s (%s)", index, field, description.c_str()), value, lowest,
                      highest, logger);
  }
};

bool checkChoices(const EntryCheck& check) {
  const vyrPort& port = check.port();
  bool valid = check.inRange("priority", port.priority, VYR_PORT_PRIORITY_LOW, VYR_PORT_PRIORITY_HIGH);
  valid &= check.inRange("poll_micro", port.poll_micro, -1, largestValue);
  valid &= check.inRange("poll_policy", port.poll_policy, VYR_POLL_YIELD, VYR_POLL_BUSY);
  valid &= check.inRange("port_thread_policy", port.port_thread_policy, VYR_PORT_THREAD_SHARED,
                         VYR_PORT_THREAD_EXCLUSIVE);
  valid &= check.inRange("type", port.type, VYR_PORT_TYPE_MULTICAST, VYR_PORT_TYPE_SHM);
  return valid;
}

bool settlePrimaryInterface(const EntryCheck& check) {
  vyrPort& port = check.port();
  if (check.config.findInterface(port.primary_if_id) != nullptr) return true;
  const int protocol = check.config.basic.Protocol;
  const bool mustName = protocol == VYR_MULTI_PROTOCOL || isInfiniBand(protocol);
  if (mustName) vyr_log(check.logger, message::unknownPrimaryInterface, check.index, port.primary_if_id);
  if (!check.config.interfaces.empty()) port.primary_if_id = check.config.interfaces.front().id;
  return !mustName;
}

bool checkBackupInterface(const EntryCheck& check) {
  const std::int32_t id = check.port().backup_if_id;
  const RxInterface* backup = check.config.findInterface(id);
  if (id == 0 || (backup != nullptr && isInfiniBand(backup->protocol))) return true;
  vyr_log(check.logger, backup == nullptr ? message::unknownBackupInterface : message::badBackupProtocol,
          check.index, id);
  return false;
}

bool checkUnicastPort(const EntryCheck& check) {
  const vyrPort& port = check.port();
  bool valid = check.inRange("port_number", port.port_number, 0, highestPort);

  const std::string_view text = textOf(port.networkInterface);
  if (!check.config.hasConfiguredInterfaces() && !namesNoInterface(text) &&
      vyr_addr_family(text) == AF_UNSPEC) {
    vyr_log(check.logger, message::badPortInterface, "UdpPort.networkInterface", text);
    valid = false;
  }
  const std::int32_t low = port.port_range_low, high = port.port_range_high;
  if (port.port_number == 0 && high != 0 && (low < 0 || low > high || high > highestPort)) {
    vyr_log(check.logger, message::badPortRange, "UdpPort.port_range", low, high);
    valid = false;
  }
  return valid;
}

bool checkMulticastPort(const EntryCheck& check) {
  const RxInterface* interface = check.config.findInterface(check.port().primary_if_id);
  const bool overTcp = interface != nullptr && isTcp(interface->protocol);
  if (overTcp) vyr_log(check.logger, message::tcpPortNotUnicast, check.index);
  return check.inRange("port_number", check.port().port_number, 1, highestPort) && !overTcp;
}

bool isDuplicate(const RxConfig& config, const vyrPort& port, const vyrPort& other) {
  if (other.type != VYR_PORT_TYPE_MULTICAST || other.port_number != port.port_number) return false;
  const RxInterface* own = config.findInterface(port.primary_if_id);
  const RxInterface* others = config.findInterface(other.primary_if_id);
  if (own == nullptr || others == nullptr || own->protocol != others->protocol) return false;
  const bool multicast = port.type == VYR_PORT_TYPE_MULTICAST;
  return own->protocol == VYR_PGM_UDP ? multicast || namesNoInterface(own->text)
                                      : multicast && own->text == others->text;
}

bool checkPortIsUnique(const EntryCheck& check) {
  const RxConfig& config = check.config;
  if (check.port().port_number == 0 || config.interfaces.empty()) return true;
  vyrPort dataPort = defaultPort();
  dataPort.port_number = config.basic.DataPort;
  dataPort.primary_if_id = config.interfaces.front().id;

  bool unique = true;
  for (int other = dataPortIndex; other < check.index; ++other) {
    if (other != dataPortIndex && check.skips(other)) continue;
    if (!isDuplicate(config, check.port(), other == dataPortIndex ? dataPort : config.ports[other].port))
      continue;
    vyr_log(check.logger, message::duplicatePort, check.index, check.port().port_number, other);
    unique = false;
  }
  return unique;
}

bool checkSegment(const EntryCheck& check) {
  const std::optional<vyrShmInfo>& segment = check.config.ports[check.index].segment;
  if (!segment) {
    vyr_log(check.logger, message::segmentMissing, check.index);
    return false;
  }
  bool valid = check.inRange("shm_info->fault_detection_policy", segment->fault_detection_policy, 0, 2);
  for (int other = 0; other < check.index; ++other) {
    const std::optional<vyrShmInfo>& others = check.config.ports[other].segment;
    if (check.skips(other) || !others || textOf(others->name) != textOf(segment->name)) continue;
    vyr_log(check.logger, message::duplicateSegment, check.index, textOf(segment->name), other);
    valid = false;
  }
  return valid;
}

bool checkEntry(const EntryCheck& check) {
  const std::int32_t type = check.port().type;
  const bool usesNetwork = type == VYR_PORT_TYPE_MULTICAST || type == VYR_PORT_TYPE_UNICAST;
  bool valid = checkChoices(check);
  if (usesNetwork) valid &= settlePrimaryInterface(check);
  valid &= checkBackupInterface(check);
  if (type == VYR_PORT_TYPE_UNICAST) valid &= checkUnicastPort(check);
  if (type == VYR_PORT_TYPE_MULTICAST) valid &= checkMulticastPort(check);
  if (usesNetwork) valid &= checkPortIsUnique(check);
  if (type == VYR_PORT_TYPE_SHM) valid &= checkSegment(check);
  return valid;
}

bool checkWithoutEntries(const RxConfig& config, Logger logger) {
  if (!config.hasConfiguredInterfaces() && !isTcp(config.basic.Protocol))
    return checkRange("DataPort", config.basic.DataPort, 1, highestPort, logger);
  vyr_log(logger, config.hasConfiguredInterfaces() ? message::interfacesNeedPorts : message::tcpNeedsPorts,
          0);
  return false;
}

// ---- The description ----

std::string describeSegment(const std::optional<vyrShmInfo>& segment) {
  if (!segment) return " shm_info=[nil]";
  return formatted(" shm_info=[name=%s is_unicast=%d size=%d fault_detection_policy=%d]", segment->name,
                   segment->is_unicast, segment->size, segment->fault_detection_policy);
}

std::string describeNumbers(const vyrPort& port) {
  if (port.port_number > 0) return formatted(" port_number=%d", port.port_number);
  return formatted(" assigned_port=%d port_range_low=%d port_range_high=%d", port.assigned_port,
                   port.port_range_low, port.port_range_high);
}

std::string describeInterface(const char* role, const RxInterface& interface) {
  return formatted(" %s=[if_id=%d addr=%s protocol=%d is_bond=%d]", role, interface.id,
                   interface.text.c_str(), interface.protocol, interface.isBond);
}

std::string describeInterfaces(const RxConfig& config, const PortEntry& entry) {
  const vyrPort& port = entry.port;
  const int protocol = config.basic.Protocol;
  const bool unicast = port.type == VYR_PORT_TYPE_UNICAST;
  std::string text;
  if (!config.hasConfiguredInterfaces()) {
    if (unicast || isInfiniBand(protocol)) text += formatted(" networkInterface=%s", port.networkInterface);
    if (entry.backupInterface && isInfiniBand(protocol))
      text += formatted(" backup_networkInterface=%s backup_in_use=%d", entry.backupInterface->c_str(),
                        port.backup_in_use);
    return text;
  }
  const RxInterface* primary = config.findInterface(port.primary_if_id);
  const RxInterface* backup = config.findInterface(port.backup_if_id);
  if (primary != nullptr && (protocol == VYR_MULTI_PROTOCOL || unicast || isInfiniBand(primary->protocol)))
    text += describeInterface("networkInterface", *primary);
  if (backup != nullptr && isInfiniBand(backup->protocol))
    text += describeInterface("backup_networkInterface", *backup);
  return text;
}

}  // namespace

vyrPort PortEntry::view() const {
  vyrPort whole = port;
  if (segment) whole.shm_info = const_cast<vyrShmInfo*>(&*segment);
  if (backupInterface) whole.backupInterface = backupInterface->c_str();
  return whole;
}

vyrPort defaultPort(std::int32_t apiVersion) {
  vyrPort port{};
  port.priority = VYR_PORT_PRIORITY_NORMAL;
  port.type = VYR_PORT_TYPE_MULTICAST;
  port.header = {apiVersion, VYR_STRUCT_MARKER};
  port.poll_micro = -1;
  port.poll_policy = VYR_POLL_YIELD;
  port.port_thread_policy = VYR_PORT_THREAD_SHARED;
  return port;
}

PortEntry copyPortEntry(const vyrPort& given) {
  PortEntry entry;
  vyrPort& port = entry.port = given;
  copyText(port.networkInterface, textOf(given.networkInterface));
  port.shm_info = nullptr;
  port.backupInterface = nullptr;
  if (given.type == VYR_PORT_TYPE_SHM && given.shm_info != nullptr) {
    entry.segment = *given.shm_info;
    copyText(entry.segment->name, textOf(given.shm_info->name));
  }
  if (given.backupInterface != nullptr) entry.backupInterface = given.backupInterface;

  const vyrPort defaults = defaultPort();
  if (!hasVersion(given, firstVersionWithPollTime)) port.poll_micro = defaults.poll_micro;
  if (!hasVersion(given, firstVersionWithPolicies)) {
    port.poll_policy = defaults.poll_policy;
    port.port_thread_policy = defaults.port_thread_policy;
  }
  return entry;
}

bool namesNoInterface(std::string_view text) {
  const std::string keyword = cfg_keyword(text);
  return keyword.empty() || keyword == "NONE" || keyword == "ALL";
}

bool check_udp_ports(RxConfig& config, PortsToCheck which, Logger logger) {
  const vyrRConfig& basic = config.basic;
  if (!checkRange("UdpPortsLength", basic.UdpPortsLength, 0, mostPortEntries, logger)) return false;
  if (basic.UdpPortsLength == 0) return checkWithoutEntries(config, logger);

  bool valid = basic.Protocol != VYR_PGM_IP;
  if (!valid) vyr_log(logger, message::rawIpTakesNoPorts, basic.UdpPortsLength);
  valid &= checkRange("DataPort", basic.DataPort, 0, highestPort, logger);
  if (config.ports.empty()) {
    vyr_log(logger, message::portsMissing, basic.UdpPortsLength);
    return false;
  }
  for (int index = 0; index < std::ssize(config.ports); ++index) {
    const EntryCheck check{config, which, logger, index};
    if (!check.skips(index)) valid &= checkEntry(check);
  }
  return valid;
}

std::string print_port(const RxConfig& config, const PortEntry& entry) {
  const vyrPort& port = entry.port;
  return formatted(" (port_id=%d type=%d priority=%d", port.port_id, port.type, port.priority) +
         (port.type == VYR_PORT_TYPE_SHM ? describeSegment(entry.segment)
                                         : describeNumbers(port) + describeInterfaces(config, entry)) +
         formatted(" poll_micro=%d poll_policy=%d port_thread_policy=%d)", port.poll_micro, port.poll_policy,
                   port.port_thread_policy);
}

}  // namespace kx::twb::rx
