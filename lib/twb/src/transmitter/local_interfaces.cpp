/*
 * Sets up the network side of a transmitter instance and later matches destinations to it. At
 * creation resolveInterfaces fills instance.interfaces, createReceiveSockets opens the repair
 * sockets and sets the repair port, and setIdentity builds the GSI from both, so they have to run
 * in that order. fireout_init then opens one send socket per interface. An index into
 * instance.interfaces also serves as the index into such a socket set, which is how
 * resolve_dest_interface and check_dest_send_socket work together.
 */
#include "lib/twb/src/transmitter/local_interfaces.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "lib/twb/src/network/tcp/handler.h"
#include "lib/twb/src/packets/packet_writer.h"
#include "lib/twb/src/transmitter/messages.h"

namespace kx::twb::tx {
namespace {

// A longer interface text is cut to this length when it is listed, without a log line.
constexpr std::size_t longestInterfaceText = 63;
// Added to the packet size to get the smallest send buffer that fireout_init accepts: packets of
// 1500 bytes ask for at least 1756.
constexpr std::int64_t sendBufferHeadroom = 256;

// Widens before it multiplies, because a large setting would not fit 32 bits: 4194304 KB are
// 4294967296 bytes.
std::int64_t inBytes(const Setting& kilobytes) {
  return std::int64_t{kilobytes} * 1024;
}

// Takes the interfaces from one of two places in the configuration. It appends, so it relies on an
// empty list at the start.
void listInterfaces(VyrTxInstance& instance) {
  const vyrTConfig& config = instance.config;
  const auto add = [&](std::int32_t id, std::int32_t protocol, std::string_view text) {
    // The last member, the resolved info, stays empty until resolveInterfaces fills it.
    instance.interfaces.push_back({id, protocol, std::string(text.substr(0, longestInterfaceText)), {}});
    // Gathers the protocol bits of all interfaces, so with several protocols the instance has each
    // of them set.
    instance.protocols |= protocol;
  };
  for (std::int32_t i = 0; i < config.networkInterfacesLength; ++i) {
    const vyrNetworkIf& entry = config.networkInterfaces[i];
    // An entry's own protocol counts only under VYR_MULTI_PROTOCOL; otherwise the instance's
    // protocol holds for all entries.
    add(entry.net_if_id, config.Protocol == VYR_MULTI_PROTOCOL ? entry.protocol : config.Protocol,
        entry.network_interface);
  }
  // A configured list wins: MulticastInterface and the supplemental interfaces are then ignored.
  if (!instance.interfaces.empty()) return;
  // Without a list the identifiers are made up here: the multicast interface gets 1 and the
  // supplemental ones follow from 2, so three of them get 2, 3 and 4.
  add(1, config.Protocol, textOf(config.MulticastInterface));
  for (std::int32_t i = 0; i < config.supplementalInterfacesLength; ++i)
    add(i + 2, config.Protocol, config.supplementalInterfaces[i]);
}

// The address that reaches furthest, as four bytes.
std::array<std::uint8_t, 4> tx_select_source_address(const VyrTxInstance& instance) {
  // Starts as an empty address. The comparison below is strict, so among addresses of equal scope
  // the first one wins, and IPv4 goes before IPv6 on the same interface.
  VyrAddr best;
  for (const LocalInterface& interface : instance.interfaces)
    for (const int family : {AF_INET, AF_INET6})
      if (twbGetAddrScope(interface.address(family)) > twbGetAddrScope(best))
        best = interface.address(family);
  std::array<std::uint8_t, 4> identity{};
  // An IPv6 address does not fit into four bytes, so its hash stands in for it. The hash is used
  // in that case only; otherwise the first four address bytes are taken as they are.
  const std::uint32_t hash = fnv1a_hash(best.bytes.data(), ipv6Length);
  std::memcpy(identity.data(),
              best.length == ipv6Length ? static_cast<const void*>(&hash) : best.bytes.data(),
              identity.size());
  return identity;
}

// Describes the first interface only, so the list must not be empty, and the repair port must be
// set already.
void describeNetwork(VyrTxInstance& instance) {
  const auto textOfAddress = [](const VyrAddr& address) { return address ? vyr_ntop(address) : "None"; };
  instance.ipv4Text = textOfAddress(instance.interfaces.front().address(AF_INET));
  instance.ipv6Text = textOfAddress(instance.interfaces.front().address(AF_INET6));
  char host[256] = "";
  // The size is one less than the buffer, so the last byte remains the zero from the initialiser
  // even if a long host name is cut without a terminator.
  gethostname(host, sizeof host - 1);
  instance.networkDescription =
      formatted("IPv4 address = %s ; IPv6 address = %s ; Port number = %d ; Host name = %s ",
                instance.ipv4Text.c_str(), instance.ipv6Text.c_str(), instance.repairPort, host);
  vyr_log(instance.logger(), says::networkConfiguration, instance.ipv4Text, instance.ipv6Text,
          instance.repairPort, textOf(host));
}

// The stop and clock callbacks refer to the instance itself, so it has to stay in place for as
// long as the socket may call them.
bool createTcpSocket(VyrTxInstance& instance, NetworkError& error) {
  return vyrCreateTcpSocket(instance.tcpSocket,
                            {.owner = instance.number,
                             .logger = instance.logger(),
                             .stop = [&instance] { return instance.stop.requested(); },
                             .clock = [&instance] { return vyr_tx_clock_ms(instance); },
                             .receiveBufferSize = inBytes(instance.settings.TcpRecvSocketBufferSizeKbyte),
                             .sendBufferSize = inBytes(instance.settings.TcpSendSocketBufferSizeKbyte)},
                            error);
}

// Matches either the text from the configuration or the name found when the interface was
// resolved. ANY and NONE stand for the first interface. The caller logs a failure.
std::optional<std::size_t> find_interface_by_name(const VyrTxInstance& instance, std::string_view text) {
  if (const std::string keyword = keywordOf(text); keyword == "ANY" || keyword == "NONE") return 0;
  for (std::size_t i = 0; i < instance.interfaces.size(); ++i)
    if (const LocalInterface& interface = instance.interfaces[i];
        text == interface.text || text == interface.info.name)
      return i;
  return std::nullopt;
}

}  // namespace

// Stops at the first interface that can't be resolved; the entries after it then keep an empty
// info.
bool resolveInterfaces(VyrTxInstance& instance) {
  listInterfaces(instance);
  for (LocalInterface& interface : instance.interfaces) {
    NetworkError error;
    const InterfaceChoice choice =
        vyrGetLocalIf(interface.text, true, instance.config.IPVersion, error,
                      VyrLogRecord(instance.logger(), Level::trace, says::interfaceRecord));
    if (choice.empty()) {
      vyr_log(instance.logger(), says::interfaceNotResolved, interface.text, error.text);
      return false;
    }
    // One text may yield several choices; the first one is used.
    interface.info = choice.front();
  }
  return true;
}

// Every instance binds the UDP socket, whatever its protocols: that port is what makes its GSI unique on the
// host.
bool createReceiveSockets(VyrTxInstance& instance) {
  const AdvancedSettings& settings = instance.settings;
  // A positive fixed port makes both ends of the range equal: 35000 gives 35000 to 35000. With 0
  // or less the configured range applies.
  const std::int32_t fixed = settings.FixedRepairPort;
  const RecvSocketSettings common{.ipVersion = instance.config.IPVersion,
                                  .bufferSize = inBytes(settings.UdpRecvSocketBufferSizeKbyte)};
  RecvSocketSettings udp = common, raw = common;
  udp.lowPort = fixed > 0 ? fixed : settings.RepairPortRangeLow.load();
  udp.highPort = fixed > 0 ? fixed : settings.RepairPortRangeHigh.load();
  udp.randomStart = true;
  raw.carrier = Carrier::rawIp;

  NetworkError error;
  // The checks short-circuit, so after a failure no further socket is tried and error belongs to
  // the one that failed. The raw and TCP sockets are opened only if a protocol needs them.
  if (!vyrCreateRecvSocket(instance.udpRepairSocket, udp, error) ||
      (instance.onRawIp() && !vyrCreateRecvSocket(instance.rawRepairSocket, raw, error)) ||
      (instance.usesTcp() && !createTcpSocket(instance, error))) {
    vyr_log(instance.logger(), says::repairSocketNotCreated, error.text);
    return false;
  }
  // The port of the UDP socket is the repair port of the whole instance, also when it runs on raw
  // IP or TCP. Port 0 counts as a failure.
  instance.repairPort = instance.udpRepairSocket.port;
  return instance.repairPort != 0;
}

// Writes four address bytes and two port bytes as the GSI, then the same six bytes and two more as
// the identity. Needs resolved interfaces and the repair port.
void setIdentity(VyrTxInstance& instance) {
  PacketWriter gsi(instance.gsi);
  gsi.bytes(tx_select_source_address(instance));
  gsi.u16(instance.repairPort);

  // An instance that starts later with the same address and port has the same GSI. Sixteen bits
  // from the hash of the start time tell the two identities apart, except by chance.
  const double start = vyr_wallclock();
  const std::uint32_t hash = fnv1a_hash(&start, sizeof start);
  PacketWriter identity(instance.identity);
  identity.bytes(instance.gsi);
  identity.u8(static_cast<std::uint8_t>(hash));
  identity.u8(static_cast<std::uint8_t>(hash >> 8));
  describeNetwork(instance);
}

// Adds the sockets in the order of the interfaces. The set must be empty at the start, or socket
// and interface indexes no longer agree.
bool fireout_init(const VyrTxInstance& instance, bool routerAlert, SocketSet& sockets) {
  const vyrTConfig& config = instance.config;
  for (const LocalInterface& interface : instance.interfaces) {
    const SendSocketSettings settings{.ipVersion = config.IPVersion,
                                      .carrier = instance.onRawIp() ? Carrier::rawIp : Carrier::udp,
                                      .multicast = true,
                                      .interface = &interface.info,
                                      .bufferSize = inBytes(instance.settings.UdpSendSocketBufferSizeKbyte),
                                      .minimumBufferSize = config.PacketSizeBytes + sendBufferHeadroom,
                                      .multicastLoop = config.MulticastLoop,
                                      .hopLimit = config.McastSocketTTL,
                                      .routerAlert = routerAlert && instance.onRawIp()};
    // The socket joins the set before it is created, so after a failure the set ends with the one
    // that could not be opened.
    if (NetworkError error; !vyrCreateSendSocket(sockets.emplace_back(), settings, error)) {
      vyr_log(instance.logger(), says::sendSocketNotCreated, error.text);
      return false;
    }
  }
  return true;
}

// Searches by name when the configuration has no interface list, and by identifier when it has
// one.
std::optional<std::size_t> resolve_dest_interface(const VyrTxInstance& instance,
                                                  vyrTxDestination& destination) {
  const std::vector<LocalInterface>& interfaces = instance.interfaces;
  // Asks the configuration and not the resolved list, because listInterfaces fills that one in
  // both cases.
  if (instance.config.networkInterfacesLength < 1) {
    const std::string_view text = textOf(destination.network_interface);
    // A destination that names no interface gets the first one.
    const std::optional<std::size_t> index = text.empty() ? 0 : find_interface_by_name(instance, text);
    if (!index) vyr_log(instance.logger(), says::interfaceNameUnknown, text, interfaces.size());
    return index;
  }
  const auto found = std::ranges::find(interfaces, destination.primary_if_id, &LocalInterface::id);
  if (found == interfaces.end()) {
    vyr_log(instance.logger(), says::interfaceIdUnknown, destination.primary_if_id, interfaces.size());
    return std::nullopt;
  }
  // Writes into the caller's destination, so that later users of it find the interface text there.
  copyText(destination.network_interface, found->text);
  return found - interfaces.begin();
}

// The interface must be a valid index, such as resolve_dest_interface returns. The address is
// checked before the socket, so the log names the more basic cause. The sockets looked at are
// those of the first fireOut entry.
bool check_dest_send_socket(const VyrTxInstance& instance, std::size_t interface, int family,
                            const char* address) {
  const bool ipv4 = family == AF_INET;
  if (!instance.interfaces[interface].address(family))
    vyr_log(instance.logger(), ipv4 ? says::noIpv4Address : says::noIpv6Address, address, interface);
  else if (!instance.fireOut.front().dataSockets[interface].isOpenFor(family))
    vyr_log(instance.logger(), ipv4 ? says::noIpv4Socket : says::noIpv6Socket, address, interface);
  else
    return true;
  return false;
}

}  // namespace kx::twb::tx
