// From a caller's vyrTxDestination to addresses and an interface that can be sent to.
#include <netinet/in.h>

#include <algorithm>
#include <optional>

#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/local_interfaces.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/structure_defaults.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

constexpr int traceBuildDest = 510;

// Each step gives 0 or an error code.

template <typename... Arguments>
int refuse(const vyrTxTopic& topic, const LogMessage& message, const Arguments&... arguments) {
  // Each refusal made here carries the same error code, so the log message alone tells the causes
  // apart.
  vyr_log(topic.logger(), message, arguments...);
  return VYR_ERR_BAD_ADDRESS;
}

// Settles both ports on the Destination's own copy of the caller's structure, so later readers of
// `given` see the ports in effect. The data port must come first, because an unset repair port
// copies it: with 0 and 0 given and a configured DataPort of 7500, both become 7500.
int choosePorts(const vyrTxTopic& topic, Destination& destination) {
  vyrTxDestination& given = destination.given.value;
  if (given.dest_data_port <= 0) given.dest_data_port = topic.instance.config.DataPort;
  if (given.dest_repair_port <= 0) given.dest_repair_port = given.dest_data_port;
  // Both upper limits must be checked before the casts below, which would wrap silently: 70000
  // would turn into port 4464.
  if (given.dest_data_port > UINT16_MAX)
    return refuse(topic, says::dataPortNotValid, given.dest_data_port, 0, UINT16_MAX);
  if (given.dest_repair_port > UINT16_MAX)
    return refuse(topic, says::repairPortNotValid, given.dest_repair_port, 0, UINT16_MAX);
  destination.address.dataPort = static_cast<std::uint16_t>(given.dest_data_port);
  destination.address.repairPort = static_cast<std::uint16_t>(given.dest_repair_port);
  return 0;
}

// Readers send their NAKs by UDP, to the address of the first interface.
int attachSharedMemory(vyrTxTopic& topic, Destination& destination, int family) {
  const vyrTxDestination& given = destination.given.value;
  // Refused before the region is touched, so a topic of the wrong kind attaches nothing.
  if (!topic.namesItsSource())
    return refuse(topic, says::shmNotSupported, topic.given().transport, topic.name);
  if (given.shm_info == nullptr) return refuse(topic, says::shmDestinationWithoutInfo);
  const vyrShmInfo& info = *given.shm_info;

  const LocalInterface& interface = topic.instance.interfaces.front();
  // With no IP version asked for, the first interface decides the family. If one was asked for and
  // that interface has no address of it, the destination is refused just below.
  if (family == AF_UNSPEC) family = interface.info.family();
  destination.address.source = destination.address.group = interface.address(family);
  if (!destination.address.source)
    return refuse(topic, family == AF_INET ? says::noIpv4Address : says::noIpv6Address, info.name, 0);

  // A caller with an older api_version has a structure without this field, so it may be read only
  // after the version check; such callers get policy 0.
  const bool hasPolicy = given.header.api_version >= versionWithFaultPolicy;
  // Starts as an error so that a failed attach which sets no code of its own still gives something
  // other than 0. build_dest_T would take 0 for success.
  int error = VYR_ERR_SHARED_MEMORY;
  destination.region =
      SHM_alloc({.name = info.name,
                 .ringSize = info.size,
                 .unicast = info.is_unicast != 0,
                 .faultPolicy = static_cast<FaultPolicy>(hasPolicy ? info.fault_detection_policy : 0)},
                topic.logger(), &error);
  if (destination.region == nullptr) {
    vyr_log(topic.logger(), says::shmNotAttached, info.name, error);
    return error;
  }
  // Data and repairs go into the same region, so the ports do not choose where packets are
  // written. They still count in hasSent, which compares the data port.
  destination.forData = destination.forRepairs = SocketAddress(*destination.region);
  destination.addressText = info.name;
  // fetch_or gives the bits as they were before, so the head is marked for rebuilding just when
  // the UDP bit was newly set, not again for each further shared-memory destination.
  if ((topic.protocols.fetch_or(VYR_PGM_UDP) & VYR_PGM_UDP) == 0) topic.packer.rebuildHead = true;
  return 0;
}

// The names of mapped destinations have been looked up already.
std::optional<SocketAddress> addressOf(const vyrTxTopic& topic, const char* text, int family,
                                       NetworkError& error) {
  // A topic with a parent uses the parent's map of looked-up names; one without uses its own.
  const auto& map = topic.parent != nullptr ? topic.parent->map : topic.map;
  const ResolvedHost* known = map != nullptr ? twbcm_resolved_host(*map, text) : nullptr;
  if (known == nullptr) return vyrGetAddrInfo(text, "", {.family = family, .type = SOCK_DGRAM}, error);
  error = known->error;
  // Empty when the earlier lookup found no address of this family; the caller then refuses with
  // the error text copied above.
  return known->first(family);
}

// Needs destination.interface to be set already. The family comes from the first source that knows
// it: the IP version asked for, then the text if it is a numeric address, then the interface if it
// has a single family. If none does, the lookup decides. `interfaceNamed` only chooses the message
// on failure.
int resolveGroup(const vyrTxTopic& topic, Destination& destination, int family, bool interfaceNamed) {
  const char* text = destination.given.value.dest_address;
  const int numericFamily = vyr_addr_family(text);
  if (family == AF_UNSPEC) family = numericFamily;
  if (family == AF_UNSPEC) family = topic.instance.interfaces[destination.interface].info.onlyFamily();

  NetworkError error;
  const std::optional<SocketAddress> resolved = addressOf(topic, text, family, error);
  // Judged by the text's own family, not by `family`, which the caller or the interface may have
  // filled in for a host name too.
  const bool isName = numericFamily == AF_UNSPEC;
  if (!resolved)
    return refuse(topic, isName && interfaceNamed ? says::nameNotResolved : says::addressNotResolved, text,
                  error.text);
  destination.address.group = resolved->address();
  destination.addressText = vyr_ntop(destination.address.group);
  // Taken from the resolved address, so a host name that leads to a multicast group is treated as
  // a group as well.
  destination.multicast = is_multicast_addr(destination.address.group);
  if (isName) vyr_log(topic.logger(), says::nameResolved, text, destination.addressText);
  return 0;
}

// Runs after resolveGroup, which sets `multicast`. Differing ports are refused, for example 7500
// for data and 7501 for repairs; a repair port left unset passes, since choosePorts has copied the
// data port into it.
int checkTcp(const vyrTxTopic& topic, const Destination& destination) {
  const char* text = destination.given.value.dest_address;
  const StreamAddress& address = destination.address;
  if (address.dataPort != address.repairPort)
    return refuse(topic, says::tcpRepairPort, text, address.dataPort, address.repairPort);
  if (topic.given().transport == VYR_TRANSPORT_MULTICAST)
    return refuse(topic, says::tcpOnMulticastTopic, topic.streamIdText, text, address.dataPort);
  if (destination.multicast)
    return refuse(topic, says::tcpToGroup, topic.streamIdText, text, address.dataPort);
  return 0;
}

int resolveNetworkDestination(const vyrTxTopic& topic, Destination& destination, int family) {
  VyrTxInstance& instance = topic.instance;
  vyrTxDestination& given = destination.given.value;
  const bool interfaceNamed = given.network_interface[0] != '\0';
  const std::optional<std::size_t> index = resolve_dest_interface(instance, given);
  if (!index) return VYR_ERR_BAD_ADDRESS;
  const LocalInterface& interface = instance.interfaces[*index];
  destination.interface = *index;
  destination.tcp = interface.protocol == VYR_TCP;

  if (const int error = resolveGroup(topic, destination, family, interfaceNamed)) return error;
  if (const int error = destination.tcp ? checkTcp(topic, destination) : 0) return error;
  if (destination.multicast && topic.isUnicast())
    return refuse(topic, says::unicastToGroup, given.dest_address);

  StreamAddress& address = destination.address;
  // The socket and the source address both depend on the family of the resolved group, so neither
  // can be settled before resolveGroup has run.
  if (!check_dest_send_socket(instance, *index, address.group.family(), given.dest_address))
    return VYR_ERR_SOCKET_CREATE;
  address.source = interface.address(address.group.family());
  const std::uint32_t scope = interface.info.scopeOf(address.group);
  destination.forData = SocketAddress(address.group, address.dataPort, scope);
  destination.forRepairs = SocketAddress(address.group, address.repairPort, scope);
  return 0;
}

// 0 when every identifier is taken: the destination is then known by its address.
std::uint16_t tx_alloc_dest_id(vyrTxTopic& topic) {
  Destinations& destinations = topic.destinations;
  const std::lock_guard hold(destinations.lock);
  // Makes 65536 tries, enough to go once round the 16-bit range. The counter is an int because a
  // 16-bit one would wrap before it could exceed UINT16_MAX, and the loop would not end.
  for (int tries = 0; tries <= UINT16_MAX; ++tries) {
    // The counter belongs to the instance, but an identifier need only be unique within this
    // topic's list. 0 is skipped because hasSent reads it as "no identifier" and compares
    // addresses instead.
    const std::uint16_t id = topic.instance.topics.nextDestinationId++;
    if (id != 0 &&
        std::ranges::none_of(destinations.list, [id](const DestinationPtr& d) { return d->id == id; }))
      return id;
  }
  return 0;
}

}  // namespace

// Builds the Destination apart from the topic's list; linkDestination later adds it and gives it
// its serial. It must not be called with the destination lock held, since tx_alloc_dest_id takes
// that lock on MBU topics.
DestinationPtr build_dest_T(vyrTxTopic& topic, const vyrTxDestination& given, int ipVersion, int* error) {
  OperationTrace trace(traceBuildDest, "build_dest_T");
  const DestinationPtr destination = std::make_shared<Destination>();
  copy_destination_info(given, destination->given);
  const int family = ipVersion == VYR_IPver_IPv4   ? AF_INET
                     : ipVersion == VYR_IPver_IPv6 ? AF_INET6
                                                   : AF_UNSPEC;

  int code = choosePorts(topic, *destination);
  if (code == 0)
    code = given.use_shared_memory != 0 ? attachSharedMemory(topic, *destination, family)
                                        : resolveNetworkDestination(topic, *destination, family);
  if (code != 0) {
    trace.result(fail(error, code));
    return nullptr;
  }
  // Comes after all checks, so a refused destination uses up no identifier. With enable_standby
  // the destination starts inactive and probing, and gets no data until its first answer lets
  // revive make it active.
  if (topic.isMbu()) {
    destination->id = tx_alloc_dest_id(topic);
    destination->active = given.enable_standby == 0;
    destination->probing = given.enable_standby != 0;
  }
  return destination;
}

}  // namespace kx::twb::tx
