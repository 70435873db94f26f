#include "lib/twb/src/receiver/interfaces.h"

#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/port_entries.h"

namespace kx::twb::rx {
namespace {

constexpr std::size_t longestInterfaceText = 63;
constexpr std::int32_t mostInterfaces = 64;
constexpr std::int32_t firstInterface = 1;
constexpr std::uint32_t interfaceChoiceRecord = 11065;

bool isNumeric(std::string_view text) {
  return vyr_addr_family(text) != AF_UNSPEC;
}

std::int32_t findOrAppend(RxConfig& config, std::string_view text) {
  const auto found = std::ranges::find(config.interfaces, text, &RxInterface::text);
  if (found != config.interfaces.end()) return found->id;
  const auto id = static_cast<std::int32_t>(config.interfaces.size() + 1);
  config.interfaces.push_back({id, config.basic.Protocol, std::string(text)});
  return id;
}

void copyConfiguredInterfaces(RxConfig& config) {
  vyrRConfig& basic = config.basic;
  for (const vyrNetworkIf& entry : std::span(basic.networkInterfaces, basic.networkInterfacesLength))
    config.interfaces.push_back(
        {entry.net_if_id, basic.Protocol == VYR_MULTI_PROTOCOL ? entry.protocol : basic.Protocol,
         std::string(std::string_view(entry.network_interface).substr(0, longestInterfaceText)),
         entry.is_bond});
  basic.DataPort = 0;
}

void deriveInterfaces(RxConfig& config) {
  const std::string_view multicastText = textOf(config.basic.MulticastInterface);
  findOrAppend(config, multicastText);
  for (PortEntry& entry : config.ports) {
    vyrPort& port = entry.port;
    port.primary_if_id = firstInterface;
    port.backup_if_id = 0;
    if (port.type == VYR_PORT_TYPE_SHM || port.type == VYR_PORT_TYPE_MULTICAST) continue;
    // A port that names no interface listens on all: the address of the first would bind it.
    if (const std::string_view text = textOf(port.networkInterface); !namesNoInterface(text))
      port.primary_if_id = findOrAppend(config, text);
    else if (isNumeric(multicastText))
      port.primary_if_id = findOrAppend(config, "NONE");
  }
}

bool openNakSocket(const VyrRxInstance& instance, const RxInterface& interface, VyrSocket& socket,
                   bool multicast) {
  const SendSocketSettings settings{
      .ipVersion = instance.config.basic.IPVersion,
      .carrier = interface.protocol == VYR_PGM_IP ? Carrier::rawIp : Carrier::udp,
      .multicast = multicast,
      .interface = &interface.local.front(),
      .bufferSize = std::int64_t{instance.advanced.UdpSendSocketBufferSizeKbyte} * 1024,
      .multicastLoop = multicast ? 1 : 0};
  NetworkError error;
  if (vyrCreateSendSocket(socket, settings, error)) return true;
  vyr_log(instance.logger,
          multicast ? message::multicastNakSocketNotCreated : message::unicastNakSocketNotCreated,
          error.text);
  return false;
}

bool closeNakSocket(Logger logger, VyrSocket& socket, const LogMessage& failure) {
  NetworkError error;
  if (vyrCloseSocket(socket, error)) return true;
  vyr_log(logger, failure, error.text);
  return false;
}

}  // namespace

int build_config_net_ifs(RxConfig& config, Logger logger) {
  const vyrRConfig& basic = config.basic;
  if (!config.hasConfiguredInterfaces()) {
    if (basic.Protocol != VYR_MULTI_PROTOCOL) deriveInterfaces(config);
    return VYR_SUCCESS;
  }
  if (!check_config_net_ifs(basic.networkInterfaces, basic.networkInterfacesLength, basic.Protocol,
                            basic.IPVersion, logger))
    return VYR_ERR_CONFIG_ENTRY;
  copyConfiguredInterfaces(config);
  return VYR_SUCCESS;
}

int build_local_ifis(VyrRxInstance& instance) {
  for (RxInterface& interface : instance.config.interfaces) {
    if (!interface.local.empty()) continue;
    NetworkError error;
    interface.local = vyrGetLocalIf(interface.text, true, instance.config.basic.IPVersion, error,
                                    VyrLogRecord(instance.logger, Level::trace, interfaceChoiceRecord));
    if (!interface.local.empty()) continue;
    vyr_log(instance.logger, message::noLocalInterface, error.text);
    return VYR_ERR_LOCAL_INTERFACE;
  }
  return VYR_SUCCESS;
}

int build_send_sockets(VyrRxInstance& instance) {
  for (RxInterface& interface : instance.config.interfaces) {
    if (instance.advanced.EnableMulticastNacks == 0 || interface.protocol == VYR_TCP ||
        interface.multicastNaks)
      continue;
    auto socket = std::make_unique<VyrSocket>();
    if (!openNakSocket(instance, interface, *socket, true)) return VYR_ERR_SOCKET;
    interface.multicastNaks = std::move(socket);
    if (instance.firstMulticastNaks == nullptr) instance.firstMulticastNaks = interface.multicastNaks.get();
  }
  // One serves all interfaces: the system chooses the way.
  VyrSocket& unicast = instance.unicastNaks;
  const bool open = unicast.isOpenFor(AF_INET) || unicast.isOpenFor(AF_INET6);
  return open || openNakSocket(instance, instance.config.interfaces.front(), unicast, false) ? VYR_SUCCESS
                                                                                             : VYR_ERR_SOCKET;
}

int close_nack_sockets(VyrRxInstance& instance) {
  bool closed = closeNakSocket(instance.logger, instance.unicastNaks, message::unicastNakSocketNotClosed);
  for (RxInterface& interface : instance.config.interfaces)
    if (interface.multicastNaks)
      closed &=
          closeNakSocket(instance.logger, *interface.multicastNaks, message::multicastNakSocketNotClosed);
  return closed ? VYR_SUCCESS : socketNotClosed;
}

int settleInterfaceOf(VyrRxInstance& instance, vyrPort& port) {
  RxConfig& config = instance.config;
  if (config.hasConfiguredInterfaces()) return VYR_SUCCESS;
  const std::string_view text = textOf(port.networkInterface);
  const std::size_t known = config.interfaces.size();
  port.backup_if_id = 0;
  port.primary_if_id =
      port.type == VYR_PORT_TYPE_UNICAST && isNumeric(text) ? findOrAppend(config, text) : firstInterface;
  if (config.interfaces.size() == known) return VYR_SUCCESS;

  int code = checkRange("networkInterfacesLength", port.primary_if_id, 0, mostInterfaces, instance.logger)
                 ? build_local_ifis(instance)
                 : VYR_ERR_CONFIG_ENTRY;
  if (code == VYR_SUCCESS) code = build_send_sockets(instance);
  if (code != VYR_SUCCESS) config.interfaces.pop_back();
  return code;
}

}  // namespace kx::twb::rx
