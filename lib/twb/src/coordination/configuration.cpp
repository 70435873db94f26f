/*
 * Checks the settings that a client is created from, fills empty structures with defaults, and
 * works out the local ports a client may use. One Check object passes through the helper
 * functions, carrying the logger and the error code, so that a single call can log several faults.
 * A helper stops early where its next step would read a count, pointer or structure that has just
 * failed. The servers are collected along the way, one for each configured address and in the same
 * order.
 */
#include "lib/twb/src/coordination/configuration.h"

#include "lib/twb/src/coordination/client_messages.h"
#include "lib/twb/src/coordination/message_texts.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb::cm {
namespace {

namespace says = client_messages;

constexpr std::int32_t highestPort = 65535;
constexpr PortRange defaultPorts{30000, 60000};
constexpr std::int32_t shortestHeartbeatTimeout = 100;
constexpr std::int32_t shortestHeartbeatInterval = 25;

// Zero counts as a port here: for the local port it means that none is fixed, and localPortRange
// goes on to the range.
bool isPort(std::int32_t number) {
  return number >= 0 && number <= highestPort;
}

// A later check that holds does not reset the error, so 0 at the end means that each check made
// has held. After several faults it is the code of the last one.
struct Check {
  Logger logger;
  int error = 0;

  // Gives the condition back, so that a caller can stop or go on. The arguments are evaluated even
  // when the condition holds, so they must not read through a pointer that the condition has yet
  // to prove.
  template <typename... Arguments>
  bool require(bool condition, const LogMessage& message, const Arguments&... arguments) {
    if (condition) return true;
    vyr_log(logger, message, arguments...);
    error = VYR_ERR_BAD_PARAMETER;
    return false;
  }

  // The marker is what makeEmpty writes. Without it the other fields may hold anything, so callers
  // return at once. The general code set by require is replaced by the more exact one.
  bool requireInitialised(const vyrStructHeader& header, const char* structure) {
    if (require(header.marker == VYR_STRUCT_MARKER, says::notInitialised, structure, "twbCMClientInit"))
      return true;
    error = VYR_ERR_STRUCTURE_INIT;
    return false;
  }

  // The size comes from the array type. In a field of 64 characters a text of 63 passes, while one
  // of 64 leaves no room for the terminator and is refused.
  template <std::size_t size>
  void requireTerminated(const char (&field)[size], const LogMessage& message, const char* name) {
    require(wholeTextOf(field).size() < size, message, name, size);
  }
};

void checkServers(Check& check, const twbCMParameters& parameters, std::vector<Server>& servers) {
  const std::int32_t count = parameters.twbcm_addrs_length;
  // The order matters: the pointer is tested only once the count is known to be positive, and the
  // loop below relies on both.
  if (!check.require(count >= 1, says::notPositive, "twbcm_addrs_length", count) ||
      !check.require(parameters.twbcm_addrs != nullptr, says::addressesMissing, "twbcm_addrs",
                     "twbcm_addrs_length", count))
    return;

  const AddressHints hints{.family = parameters.ip_version == VYR_IPver_IPv4   ? AF_INET
                                     : parameters.ip_version == VYR_IPver_IPv6 ? AF_INET6
                                                                               : AF_UNSPEC,
                           .type = SOCK_DGRAM,
                           .protocol = IPPROTO_UDP};
  // Counts from 1 for the log messages, hence the index of number - 1.
  for (std::int32_t number = 1; number <= count; ++number) {
    Server& server = servers.emplace_back(parameters.twbcm_addrs[number - 1]);
    // A view of the caller's field, not of the copy, since the copy is written from it below.
    const std::string_view host = textOf(parameters.twbcm_addrs[number - 1].ip_address);
    const std::int32_t port = server.configured.port_number;
    copyText(server.configured.ip_address, host);

    if (check.require(!host.empty(), says::addressEmpty, "twbcm_addrs.ip_address", number)) {
      NetworkError error;
      // A port out of range is replaced by 0 for the look-up, so that the name is still tested.
      // With port 70000 the host is resolved, and the port is then reported by itself below.
      const auto address = vyrGetAddrInfo(host, std::to_string(isPort(port) ? port : 0), hints, error);
      if (check.require(address.has_value(), says::addressNotResolved, "twbcm_addrs.ip_address", host, number,
                        error.text))
        server.address = *address;
    }
    check.require(isPort(port), says::serverPortNotValid, "twbcm_addrs.port_number", port, number);
  }
}

// The three rules are tested independently. A timeout of 50 with an interval of 60 breaks two of
// them, the shortest timeout and the order of the two. Equal values are accepted.
void checkHeartbeat(Check& check, std::int32_t timeout, std::int32_t interval) {
  check.require(timeout >= shortestHeartbeatTimeout, says::timeoutTooShort, "heartbeat_timeout_milli",
                timeout, shortestHeartbeatTimeout);
  check.require(interval >= shortestHeartbeatInterval, says::intervalTooShort, "heartbeat_interval_milli",
                interval, shortestHeartbeatInterval);
  check.require(interval <= timeout, says::intervalAboveTimeout, "heartbeat_interval_milli", interval,
                "heartbeat_timeout_milli", timeout);
}

// Each service asks for its own callbacks on top of the two common ones. A tier without
// on_leadership_lost is refused, whereas a service that is neither topic nor tier needs just the
// common two.
bool servesService(const twbCMListener& listener, std::int32_t service) {
  return listener.on_connected && listener.on_disconnected &&
         (service != topicService || (listener.on_map_resolved && listener.on_dest_added)) &&
         (service != tierService || (listener.on_leadership && listener.on_leadership_lost));
}

void checkNode(Check& check, const twbCMNodeParameters& node) {
  check.require(node.node_type >= NodeType::receiver && node.node_type <= NodeType::tier,
                says::nodeTypeNotValid, "node_type", node.node_type, NodeType::receiver, NodeType::tier);
  const std::int32_t ports = node.receiver_ports_length;
  check.require(ports >= 0, says::portCountNegative, "receiver_ports_length", ports);
  // A null pointer is fine when there are no ports. A negative count passes here, since the line
  // before has reported it.
  check.require(ports < 1 || node.receiver_ports != nullptr, says::portsMissing, "receiver_ports",
                "receiver_ports_length", ports);
  check.requireTerminated(node.local_unicast_addr, says::localAddressTooLong, "local_unicast_addr");
}

void checkLocalPort(Check& check, const twbCMPort& port) {
  if (!check.requireInitialised(port.header, "twbCMPort")) return;
  check.require(isPort(port.port_number), says::localPortNotValid, "local_unicast_port.port_number",
                port.port_number, 0, highestPort);
  const std::int32_t low = port.port_range_low, high = port.port_range_high;
  // A high end of 0 means that no range is given, whatever the low end is. Otherwise 40000 to
  // 40010 passes, and 0 to 100 fails because the low end must be at least 1.
  check.require(high == 0 || (low >= 1 && low <= high && high <= highestPort), says::portRangeNotValid,
                "local_unicast_port.port_range", low, high);
}

template <typename Structure>
Structure& makeEmpty(void* structure, int version) {
  // The memory is the caller's and must be large enough for the whole Structure.
  std::memset(structure, 0, sizeof(Structure));
  auto& made = *static_cast<Structure*>(structure);
  made.header = {version, VYR_STRUCT_MARKER};
  return made;
}

}  // namespace

// The parameters, the listener and the node must not be null, as they are read without a test.
// Servers are appended, and are of use only when the result is 0.
int twbcm_cli_check_config(const twbCMClientConfig& config, std::vector<Server>& servers) {
  const twbCMParameters& parameters = *config.parameters;
  Check check{config.logger};
  if (!check.requireInitialised(parameters.header, "twbCMParameters")) return check.error;

  check.require(parameters.ip_version >= VYR_IPver_IPv4 && parameters.ip_version <= VYR_IPver_BOTH,
                says::ipVersionNotValid, "ip_version", parameters.ip_version, VYR_IPver_IPv4, VYR_IPver_BOTH);
  check.requireTerminated(parameters.application_id, says::applicationIdTooLong, "application_id");
  check.requireTerminated(parameters.client_id, says::clientIdTooLong, "client_id");
  checkServers(check, parameters, servers);
  checkHeartbeat(check, parameters.heartbeat_timeout_milli, parameters.heartbeat_interval_milli);
  if (!check.require(servesService(*config.listener, config.service_id), says::callbackMissing))
    return check.error;

  checkNode(check, *config.node);
  if (const twbCMPort* port = localPortOf(parameters)) checkLocalPort(check, *port);
  return check.error;
}

// The version is tested before the field is read, because older parameters do not have it.
twbCMPort* localPortOf(const twbCMParameters& parameters) {
  return speaks2603(parameters.header.api_version) ? parameters.local_unicast_port : nullptr;
}

// A fixed port comes before a range, and a range before the default: port 40123 gives 40123 to
// 40123, port 0 with 41000 to 41010 gives that range, and all zeros give 30000 to 60000.
PortRange localPortRange(const twbCMPort* port) {
  if (port == nullptr) return defaultPorts;
  if (port->port_number >= 1) return {port->port_number, port->port_number};
  // The ends are compared again because checkLocalPort accepts a low end of 5000 with a high end
  // of 0, which must lead to the default.
  if (port->port_range_low >= 1 && port->port_range_low <= port->port_range_high)
    return {port->port_range_low, port->port_range_high};
  return defaultPorts;
}

// An unknown type is refused before anything is written to the structure.
int twbCMClientInitStructure(int type, void* structure, int version, int* error) {
  if (structure == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
  switch (type) {
    case VYR_STRUCT_CM_SERVER_ADDRESS: makeEmpty<twbCMServerAddress>(structure, version); break;
    case VYR_STRUCT_CM_PORT: makeEmpty<twbCMPort>(structure, version); break;
    case VYR_STRUCT_CM_PARAMETERS: {
      auto& parameters = makeEmpty<twbCMParameters>(structure, version);
      // These defaults pass checkHeartbeat. What stays zero, such as the number of addresses, must
      // be set by the caller or the check refuses it.
      parameters.ip_version = VYR_IPver_IPv4;
      parameters.request_timeout_milli = 2000;
      parameters.heartbeat_timeout_milli = 30000;
      parameters.heartbeat_interval_milli = 5000;
      break;
    }
    default: return fail(error, VYR_ERR_BAD_PARAMETER);
  }
  setError(error, 0);
  return VYR_SUCCESS;
}

}  // namespace kx::twb::cm
