/*
 * Opens, registers, finds and closes the receive ports of one instance. Opening turns an entry
 * into a port range, creates an RxPort with a shared memory, TCP or datagram socket, and writes
 * the number and port_id back into the entry. The finished port then goes into instance.ports
 * under the exclusive hold of the stream table, and a port that is not dedicated is passed to
 * offerPort as well. Closing runs the other way: the counters move to instance.removed, the port
 * leaves the list, and then its socket is closed. Ports added at run time live in slots of
 * config.ports, where port_id 0 marks a free one.
 */
#include "lib/twb/src/receiver/ports.h"

#include "lib/twb/src/foundation/api_mutex.h"
#include "lib/twb/src/network/tcp/handler.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/groups.h"
#include "lib/twb/src/receiver/instance_threads.h"
#include "lib/twb/src/receiver/interfaces.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/packet_fetch.h"
#include "lib/twb/src/receiver/port_entries.h"

namespace kx::twb::rx {
namespace {

// The wait for the API mutex in removeClosedPort is cut into slices of this length, so that a stop
// request is noticed between two tries.
constexpr double apiLockSliceSeconds = 0.1;

// ---- Opening ----

struct PortRange {
  int low, high;
};

// Stands in for an entry's own range when that is unset or invalid.
constexpr PortRange defaultRange{35000, 60000};

// None for an entry that cannot have a port.
std::optional<PortRange> rangeOf(const VyrRxInstance& instance, const vyrPort& port, std::size_t position) {
  // Neither kind has a port number to choose, so the range is a plain 0 to 0. openSegment does not
  // even receive it.
  if (instance.isRawIp() || port.type == VYR_PORT_TYPE_SHM) return PortRange{0, 0};
  // A fixed number becomes a range of one, 7000 giving 7000 to 7000, so the open functions deal
  // with ranges alone.
  if (port.port_number > 0) return PortRange{port.port_number, port.port_number};
  if (port.type == VYR_PORT_TYPE_MULTICAST) {
    vyr_log(instance.logger, message::dynamicPortNotUnicast, position);
    return {};
  }
  const PortRange range{port.port_range_low, port.port_range_high};
  // Both ends must lie in 1 to highestPort and be in order. An entry with 40000 to 39000, or with
  // 0 to 0, is not refused: it gets 35000 to 60000 and a log message.
  if (range.low >= 1 && range.low <= range.high && range.high <= highestPort) return range;
  vyr_log(instance.logger, message::defaultPortRangeUsed, range.low, range.high, position, defaultRange.low,
          defaultRange.high);
  return defaultRange;
}

std::int64_t bytesOf(const Setting& kbytes) {
  // Widened before the multiplication: 2097152 KB times 1024 is 2^31, which a signed 32-bit
  // integer cannot hold.
  return std::int64_t{kbytes} * 1024;
}

// Needs an entry whose segment is set, as it is dereferenced unchecked.
bool openSegment(const VyrRxInstance& instance, RxPort& port, NetworkError& error) {
  const vyrShmInfo& segment = *port.entry.segment;
  // add_rx_socket derived unicast from the port type, which gives false for shared memory. The
  // segment's own flag replaces that here.
  port.unicast = segment.is_unicast != 0;
  return vyrCreateRecvSocket(
      port.socket,
      SegmentSettings{.name = segment.name,
                      .ringSize = segment.size,
                      .unicast = port.unicast,
                      .faultPolicy = static_cast<FaultPolicy>(segment.fault_detection_policy)},
      instance.logger, error);
}

// The stop and clock callbacks hold a reference to the instance, so the instance has to outlive
// whatever keeps them. The listener uses the first local address of its interface, so that list
// must not be empty.
bool openListener(const VyrRxInstance& instance, RxPort& port, PortRange range, NetworkError& error) {
  const RxAdvanced& advanced = instance.advanced;
  TcpSettings settings{.receiver = true,
                       .owner = instance.slot,
                       .logger = instance.logger,
                       .stop = [&instance] { return interruptsReceive(instance); },
                       .clock = [&instance] { return instance.clock.get(); },
                       .receiveBufferSize = bytesOf(advanced.TcpRecvSocketBufferSizeKbyte),
                       .sendBufferSize = bytesOf(advanced.TcpSendSocketBufferSizeKbyte),
                       .ipVersion = instance.config.basic.IPVersion,
                       .interface = port.interface->local.front(),
                       .lowPort = range.low,
                       .highPort = range.high,
                       .bindRetryMilli = advanced.TcpBindRetryTime};
  if (vyrCreateTcpSocket(port.socket, std::move(settings), error)) return true;
  // openSocket logs this text, so an empty one is filled to keep the message from ending in
  // nothing.
  if (error.text.empty()) error.text = "See previous log messages for more information.";
  return false;
}

bool openDatagrams(const VyrRxInstance& instance, RxPort& port, PortRange range, NetworkError& error) {
  const vyrRConfig& basic = instance.config.basic;
  return vyrCreateRecvSocket(
      port.socket,
      RecvSocketSettings{.ipVersion = basic.IPVersion,
                         .carrier = instance.isRawIp() ? Carrier::rawIp : Carrier::udp,
                         .multicast = !port.unicast,
                         .bindIpv4 = string_to_addr(AF_INET, port.interface->text),
                         .bindIpv6 = string_to_addr(AF_INET6, port.interface->text),
                         .interface = &port.interface->local.front(),
                         .bufferSize = bytesOf(instance.advanced.UdpRecvSocketBufferSizeKbyte),
                         .multicastLoop = basic.MulticastLoop != 0 ? 1 : 0,
                         .lowPort = range.low,
                         .highPort = range.high,
                         .excludedPort = basic.DataPort},
      error);
}

// The port type is looked at before the interface's protocol, because add_rx_socket gives even a
// shared memory port an interface. Were the order reversed, such a port on a TCP interface would
// open a listener.
bool openSocket(const VyrRxInstance& instance, RxPort& port, PortRange range) {
  NetworkError error;
  const bool open = port.entry.port.type == VYR_PORT_TYPE_SHM ? openSegment(instance, port, error)
                    : port.interface->protocol == VYR_TCP     ? openListener(instance, port, range, error)
                                                              : openDatagrams(instance, port, range, error);
  if (!open) vyr_log(instance.logger, message::receiveSocketNotCreated, error.text);
  return open;
}

void setPolling(const RxAdvanced& advanced, RxPort& port) {
  const vyrPort& entry = port.entry.port;
  const bool low = entry.priority == VYR_PORT_PRIORITY_LOW;
  // A negative poll_micro means the entry leaves the time to the instance. With poll_micro -1 and
  // RecvPacketPollMicro 50 the port polls with 50; with RecvPacketPollMicro 0, or at low priority,
  // the -1 is passed on. An entry's 0 counts as its own choice and stays.
  const bool takesInstancesTime = !low && entry.poll_micro < 0 && advanced.RecvPacketPollMicro > 0;
  poll_spin_calibrate(port.socket.poll,
                      takesInstancesTime ? advanced.RecvPacketPollMicro.get() : entry.poll_micro,
                      low ? 1 : advanced.RecvPacketNpoll.get());
  port.socket.poll.yields = entry.poll_policy != VYR_POLL_BUSY;
}

void logBufferSizes(const VyrRxInstance& instance, const RxPort& port) {
  // With 0 asked for, the "too small" message cannot appear for shared memory.
  const std::int64_t asked =
      port.isSharedMemory() ? 0 : bytesOf(instance.advanced.UdpRecvSocketBufferSizeKbyte);
  const auto log = [&](const VyrSocket::Side& side, const LogMessage& inEffect, const LogMessage& tooSmall) {
    // A side without a descriptor was not opened, so there is no size to report.
    if (!side.descriptor) return;
    vyr_log(instance.logger, inEffect, side.bufferSize, port.description);
    if (asked > side.bufferSize) vyr_log(instance.logger, tooSmall, asked, "IPv4");
  };
  log(port.socket.ipv4, port.unicast ? message::ipv4UnicastBuffer : message::ipv4MulticastBuffer,
      message::ipv4BufferTooSmall);
  log(port.socket.ipv6, port.unicast ? message::ipv6UnicastBuffer : message::ipv6MulticastBuffer,
      message::ipv6BufferTooSmall);
}

// Opens the entry's port, and writes its number and identifier into the entry. No thread knows it yet.
int add_rx_socket(VyrRxInstance& instance, PortEntry& entry, std::size_t position, PortRef& opened) {
  const std::optional<PortRange> range = rangeOf(instance, entry.port, position);
  if (!range) return VYR_ERR_CONFIG_ENTRY;
  const auto port = std::make_shared<RxPort>();
  const RxInterface* named = instance.config.findInterface(entry.port.primary_if_id);
  // The open functions read port->entry, so it is filled before the socket exists and copied again
  // below, once the number and port_id are known.
  port->entry = entry;
  // An unknown interface id falls back to the first interface, so config.interfaces must not be
  // empty.
  port->interface = named != nullptr ? named : &instance.config.interfaces.front();
  port->unicast = entry.port.type == VYR_PORT_TYPE_UNICAST;
  if (!openSocket(instance, *port, *range)) return VYR_ERR_SOCKET;

  setPolling(instance.advanced, *port);
  entry.port.assigned_port = port->socket.port;
  // Taken after the socket is open, so a failed attempt uses up no identifier.
  entry.port.port_id = instance.nextPortId++;
  port->entry = entry;
  port->description = print_port(instance.config, entry);
  logBufferSizes(instance, *port);
  opened = port;
  return VYR_SUCCESS;
}

void enterInList(VyrRxInstance& instance, const PortRef& port) {
  // socketTotals and the number form of rx_port_in_use may walk this list with the table's hold
  // alone, so changing it needs the exclusive one.
  const RwHold table(instance.streams.lock, RwHold::exclusive);
  instance.ports.push_back(port);
  instance.portCount.add();
}

int openAtStart(VyrRxInstance& instance, PortEntry& entry, std::size_t position) {
  PortRef port;
  if (const int code = add_rx_socket(instance, entry, position, port)) return code;
  enterInList(instance, port);
  if (!port->isDedicated()) offerPort(instance, port);
  return VYR_SUCCESS;
}

// ---- Closing ----

void addTo(SocketTotals& totals, const RxPort& port) {
  totals.receiveCalls += port.socket.receiveCalls;
  totals.packetsReceived += port.socket.packetsReceived;
  totals.waits += port.socket.waits;
  for (std::size_t type = 0; type < port.packets.size(); ++type) totals.byType[type] += port.packets[type];
}

bool closeSocket(Logger logger, RxPort& port) {
  const std::lock_guard hold(port.closeLock);
  // Set inside closeLock and before the socket goes, so a thread that takes the lock later finds
  // the flag.
  port.socket.closing = true;
  NetworkError error;
  if (port.isTcp() ? vyrCloseSocketTcp(port.socket) : vyrCloseSocket(port.socket, error)) return true;
  vyr_log(logger, message::receiveSocketNotClosed, error.text);
  return false;
}

// The counters move and the port leaves the list within one hold, so a reader holding the table
// counts the port exactly once. The hold ends before the socket is closed.
bool close_rx_port(VyrRxInstance& instance, const PortRef& port) {
  {
    const RwHold table(instance.streams.lock, RwHold::exclusive);
    addTo(instance.removed.sockets, *port);
    std::erase(instance.ports, port);
    instance.portCount.add(-1);
  }
  return closeSocket(instance.logger, *port);
}

// ---- Adding ----

// A slot without a port_id is free.
std::size_t takeFreeSlot(RxConfig& config) {
  // The first free slot is reused: port_ids 3, 0, 5 give slot 1, while 3, 5 give a new slot 2.
  // Growing the vector may move its elements, so references to entries taken earlier may dangle.
  const auto free =
      std::ranges::find_if(config.ports, [](const PortEntry& entry) { return entry.port.port_id == 0; });
  const auto slot = static_cast<std::size_t>(free - config.ports.begin());
  if (slot == config.ports.size()) config.ports.emplace_back();
  config.basic.UdpPortsLength = static_cast<std::int32_t>(config.ports.size());
  return slot;
}

void giveSlotBack(RxConfig& config, std::size_t slot) {
  config.ports[slot] = {};
  // Only the last slot is removed, since erasing one in the middle would shift the entries behind
  // it. An inner slot stays as a free one and still counts in UdpPortsLength.
  if (slot + 1 == config.ports.size()) config.ports.pop_back();
  config.basic.UdpPortsLength = static_cast<std::int32_t>(config.ports.size());
}

int openInSlot(VyrRxInstance& instance, std::size_t slot) {
  PortEntry& entry = instance.config.ports[slot];
  if (const int code = settleInterfaceOf(instance, entry.port)) return code;
  entry.port.port_id = 1;  // so that it is checked
  if (!check_udp_ports(instance.config, PortsToCheck::added, instance.logger)) return VYR_ERR_CONFIG_ENTRY;
  PortRef port;
  if (const int code = add_rx_socket(instance, entry, slot, port)) return code;

  enterInList(instance, port);
  // A dedicated port gets a thread of its own; otherwise the null asks for one that is not tied to
  // a port. The port is offered only after this succeeded, so the failure path has just the list
  // entry and the socket to undo.
  if (!startPacketProcessor(instance, port->isDedicated() ? port : nullptr)) {
    close_rx_port(instance, port);
    return VYR_ERR_THREAD;
  }
  if (!port->isDedicated()) offerPort(instance, port);
  joinPortToGroups(instance, *port);
  return VYR_SUCCESS;
}

// ---- Finding ----

bool coversInterface(const RxInterface& open, const RxInterface& wanted, bool multicast) {
  if (open.protocol != wanted.protocol) return false;
  if (multicast) return open.local.front().index == wanted.local.front().index;
  // An open interface whose text has no address family covers any wanted one of its protocol. The
  // reverse does not hold: a port bound to one address does not cover a wanted interface without
  // one.
  return vyr_addr_family(open.text) == AF_UNSPEC || open.text == wanted.text;
}

bool servesEntry(const RxConfig& config, const RxPort& port, const PortEntry& entry) {
  if (port.entry.port.type != entry.port.type) return false;
  if (port.isSharedMemory())
    return entry.segment && textOf(entry.segment->name) == textOf(port.entry.segment->name);
  // Compares the socket's real number with the requested one, so an entry with port_number 0 does
  // not match a port that was given a number.
  if (port.socket.port != entry.port.port_number) return false;
  const RxInterface* wanted = config.findInterface(entry.port.primary_if_id);
  return wanted != nullptr &&
         (wanted == port.interface || coversInterface(*port.interface, *wanted, !port.unicast));
}

}  // namespace

int openConfiguredPorts(VyrRxInstance& instance) {
  RxConfig& config = instance.config;
  const RxInterface& first = config.interfaces.front();
  if (config.basic.DataPort > 0 && first.protocol != VYR_TCP) {
    // This entry is a local one: the default port appears in instance.ports but not in
    // config.ports.
    PortEntry entry = copyPortEntry(defaultPort());
    entry.port.port_number = config.basic.DataPort;
    entry.port.primary_if_id = first.id;
    if (const int code = openAtStart(instance, entry, 0)) return code;
  }
  instance.nextPortId = 1;  // 0 is the default port's
  for (std::size_t position = 0; position < config.ports.size(); ++position)
    if (const int code = openAtStart(instance, config.ports[position], position)) return code;
  return VYR_SUCCESS;
}

// The work is done on a copy in the slot, because check_udp_ports looks at the configuration. The
// caller's entry changes on success alone.
int add_rx_port(VyrRxInstance& instance, PortEntry& entry) {
  const std::size_t slot = takeFreeSlot(instance.config);
  instance.config.ports[slot] = entry;
  const int code = openInSlot(instance, slot);
  if (code == VYR_SUCCESS)
    entry = instance.config.ports[slot];
  else
    giveSlotBack(instance.config, slot);
  return code;
}

int closePorts(VyrRxInstance& instance) {
  // Buffers still waiting go back to the pool before the ports are dropped. A port in both lists
  // does no harm, as its backlog is empty the second time.
  for (const std::vector<PortRef>* list : {&instance.ports, &instance.ready.queue})
    for (const PortRef& port : *list)
      while (vyrRxPacket* buffer = port->backlog.pop()) bpool_put(*instance.packetPool, buffer);
  instance.ready.queue.clear();

  // Each round passes a copy of the last PortRef, since close_rx_port erases by value and a
  // reference into the vector would change under it. A failed close is remembered and the
  // remaining ports are still closed.
  bool closed = true;
  while (!instance.ports.empty()) closed &= close_rx_port(instance, PortRef(instance.ports.back()));
  return closed ? VYR_SUCCESS : socketNotClosed;
}

void removeClosedPort(VyrRxInstance& instance, const PortRef& port) {
  // A stop may hold the mutex while it waits for this thread, and closes the port itself.
  ApiHold api;
  while (!api && !instance.stop.requested()) api = vyr_rx_api_lock_timed(apiLockSliceSeconds);
  if (instance.stop.requested()) return;
  // The entry is cleared and not erased, so the other slots keep their positions and takeFreeSlot
  // can hand this one out again.
  for (PortEntry& entry : instance.config.ports)
    if (entry.port.port_id == port->entry.port.port_id) entry = {};
  if (port->isDedicated()) instance.packetProcessorCount.add(-1);
  close_rx_port(instance, port);
  api.unlock();

  // The mutex is released by now, so neither the log message nor the event is issued under it.
  vyr_log(instance.logger, message::portRemoved, port->description);
  putPortEvent(instance, VYR_PORT_REMOVED, "vyrPort removed.", port->entry);
}

bool rx_port_in_use(const VyrRxInstance& instance, int number) {
  if (instance.isRawIp()) return number == instance.config.basic.DataPort;
  return std::ranges::any_of(instance.ports,
                             [&](const PortRef& port) { return port->entry.port.assigned_port == number; });
}

bool rx_port_in_use(const VyrRxInstance& instance, const PortEntry& entry) {
  if (instance.isRawIp()) return rx_port_in_use(instance, entry.port.port_number);
  return std::ranges::any_of(instance.ports,
                             [&](const PortRef& port) { return servesEntry(instance.config, *port, entry); });
}

SocketTotals socketTotals(const VyrRxInstance& instance) {
  // Starting from the removed ports' counters keeps the totals from dropping when a port closes.
  SocketTotals totals = instance.removed.sockets;
  for (const PortRef& port : instance.ports) addTo(totals, *port);
  return totals;
}

}  // namespace kx::twb::rx
