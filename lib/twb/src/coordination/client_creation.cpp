// twbCMClientInit: a new node, in an instance that fits it or in a new one.
#include "lib/twb/src/coordination/client_creation.h"

#include <unistd.h>

#include "lib/twb/src/coordination/client_messages.h"
#include "lib/twb/src/coordination/client_table.h"
#include "lib/twb/src/coordination/client_threads.h"
#include "lib/twb/src/coordination/configuration.h"
#include "lib/twb/src/coordination/connection.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb::cm {
namespace {

namespace says = client_messages;

// Folds the address into 32 bits, with one mixing step for even positions and another for odd
// ones. Starting with bytes 0x20 and 0x01, the hash is first 0x20, then 0x20 ^ ~(0x01 ^ 0x10000 ^
// 0x01), which is 0xFFFEFFDF.
std::uint32_t hashOfIpv6(const VyrAddr& address) {
  std::uint32_t hash = 0;
  for (std::size_t i = 0; i < ipv6Length; ++i) {
    // Goes through a signed byte, so values from 0x80 up fill the upper bits too: 0x80 becomes
    // 0xFFFFFF80. Dropping the inner cast would change the hash of such addresses.
    const auto byte = static_cast<std::uint32_t>(static_cast<std::int8_t>(address.bytes[i]));
    hash ^= i % 2 == 0 ? byte ^ hash << 7 ^ hash >> 3 : ~(byte ^ hash << 11 ^ hash >> 5);
  }
  return hash;
}

// ---- The instance. Its steps give 0 or an error code ----

int socketFailure(Logger logger, const LogMessage& message, const NetworkError& error) {
  vyr_log(logger, message, error.text);
  // Callers read 0 as success, so a failure that brings no code of its own must still give
  // something else.
  return error.code != 0 ? error.code : VYR_ERR_GENERAL;
}

// Both sockets are on the wildcard address. The interface serves only for the identifier.
int openSockets(twbCMClientInstance& client, int ipVersion, Logger logger) {
  constexpr std::int64_t receiveBufferSize = 4'096'000;
  NetworkError error;
  const InterfaceChoice interfaces =
      vyrGetLocalIf("", false, ipVersion, error, VyrLogRecord(logger, Level::trace, says::interfaceRecord));
  if (interfaces.empty()) return socketFailure(logger, says::interfaceNotResolved, error);

  // The search for a port starts at a random place between the two limits. When the limits are
  // equal there is just that one port to try.
  const RecvSocketSettings receiving{.ipVersion = ipVersion,
                                     .bufferSize = receiveBufferSize,
                                     .lowPort = client.local_ports.low,
                                     .highPort = client.local_ports.high,
                                     .randomStart = true};
  if (!vyrCreateRecvSocket(client.receive_socket, receiving, error))
    return socketFailure(logger, says::receiveSocketNotCreated, error);

  // The port is part of the identifier, so the identifier can be made only after the receive
  // socket is open. The instance's index must be set by then as well.
  const std::uint16_t port = client.receive_socket.port;
  client.client_id = twbcm_make_global_id(static_cast<std::uint8_t>(client.index), interfaces.front(), port);
  if (client.client_id == 0) {
    vyr_log(logger, says::idNotCreated);
    return VYR_ERR_GENERAL;
  }
  vyr_log(logger, says::receiveSocketCreated, client.id(), client.index, port);

  if (!vyrCreateSendSocket(client.send_socket, {.ipVersion = ipVersion}, error))
    return socketFailure(logger, says::sendSocketNotCreated, error);
  return 0;
}

// The steps are chained with &&, so the first failure keeps the later ones from running. The
// timer's tasks are added before the thread that runs the timer starts.
int startThreads(twbCMClientInstance& client, Logger logger) {
  const auto start = [&](VyrThread& thread, const char* name, const LogMessage& failure, auto body) {
    // The thread keeps a reference to the instance, which therefore must not move. It lives on the
    // heap, and createNode later moves just the pointer to it into the table.
    const int result = cumCreateThread(thread, {}, name, [&client, body] { body(client); });
    if (result != 0) vyr_log(logger, failure, name, result);
    return result == 0;
  };
  const bool started = start(client.transmitter_thread, "MessageTransmitter", says::transmitterNotStarted,
                             twbcm_cli_message_transmitter) &&
                       start(client.processor_thread, "MessageProcessor", says::processorNotStarted,
                             twbcm_cli_message_processor) &&
                       addTimerTasks(client, logger) &&
                       start(client.timer_thread, "TaskTimer", says::timerNotStarted,
                             [](twbCMClientInstance& own) { TaskTimer(own.timer); });
  return started ? 0 : VYR_ERR_GENERAL;
}

int twbcm_cli_init_client(twbCMClientInstance& client, const twbCMClientConfig& config) {
  constexpr std::int32_t idleBuffers = 256;
  client.pool = bpool_create({.bufferSize = requestBufferSize,
                              .capacity = idleBuffers,
                              .limit = queueLimit,
                              .highMark = queueLimit,
                              .lowMark = queueLimit});
  // This leaves as an exception, while the steps below report by error code.
  if (!client.pool) throw std::bad_alloc();
  // The sockets and the identifier come before the threads, which have the instance in their hands
  // as soon as they start.
  if (const int error = openSockets(client, config.parameters->ip_version, config.logger)) return error;
  return startThreads(client, config.logger);
}

// With its settings, and nothing started.
std::unique_ptr<twbCMClientInstance> describeInstance(const twbCMClientConfig& config,
                                                      std::vector<Server> servers) {
  // The result serves createNode twice: as the pattern to look for in the table, and, when nothing
  // there fits, as the new instance itself.
  auto client = std::make_unique<twbCMClientInstance>();
  client->service = config.service_id;
  client->heartbeat_timeout_milli = config.parameters->heartbeat_timeout_milli;
  client->heartbeat_interval_milli = config.parameters->heartbeat_interval_milli;
  client->local_ports = localPortRange(localPortOf(*config.parameters));
  client->servers = std::move(servers);
  return client;
}

// Servers are compared pairwise by configured address text and port, so the same servers in
// another order, or one server written in two ways, make different settings. Request time-outs are
// left out, because enter adjusts a shared instance to each node's.
bool haveSameSettings(const twbCMClientInstance& a, const twbCMClientInstance& b) {
  const auto nameOf = [](const Server& server) {
    return std::pair(textOf(server.configured.ip_address), server.configured.port_number);
  };
  return a.service == b.service && a.heartbeat_timeout_milli == b.heartbeat_timeout_milli &&
         a.heartbeat_interval_milli == b.heartbeat_interval_milli && a.local_ports == b.local_ports &&
         std::ranges::equal(a.servers, b.servers, {}, nameOf, nameOf);
}

// Takes the instance's lock while its callers hold the table's mutex. Code that needs both must
// take them in this order, or two threads can block each other.
bool isStopping(twbCMClientInstance& client) {
  const std::lock_guard hold(client.lock);
  return client.state == State::stopping;
}

// The index of the instance to join, else of the first free slot, else mostInstances.
std::int32_t twbcm_cli_find_instance(const ClientTable& table, const twbCMClientInstance& wanted) {
  auto found = std::ranges::find_if(table.instances, [&](const auto& client) {
    return client && haveSameSettings(*client, wanted) && !isStopping(*client);
  });
  // Empty slots are looked at only when no instance fits. With an unlike instance in slot 0 and
  // slot 1 empty, the result is 1.
  if (found == table.instances.end())
    found = std::ranges::find(table.instances, nullptr, &std::unique_ptr<twbCMClientInstance>::get);
  return static_cast<std::int32_t>(found - table.instances.begin());
}

// An instance keeps its port until its threads have ended, which another thread may be waiting for just now.
void awaitFixedPort(ClientTable& table, std::unique_lock<std::mutex>& hold, PortRange wanted) {
  // With a range of ports a new instance can take another one, so there is nothing to wait for.
  if (wanted.low != wanted.high) return;
  // The wait gives up the table's mutex, so that the stopping thread can clear its slot. After the
  // limit the creation goes on regardless, and opening the socket decides.
  table.instanceGone.wait_until(hold, deadlineIn(defaultStopLimitMilli), [&] {
    return std::ranges::none_of(table.instances, [&](const auto& client) {
      return client && client->receive_socket.port == wanted.low && isStopping(*client);
    });
  });
}

// ---- The node ----

// mostNodes when none is free.
std::int32_t freeNodeIndex(const ClientTable& table) {
  std::int32_t index = 0;
  // Looks through the instances together, so a node's index is unique in the whole table and not
  // just in its instance. With 0 and 2 in use, wherever they are, the result is 1.
  const auto hasIt = [&](const auto& client) { return client && nodeAt(*client, index) != nullptr; };
  while (index < mostNodes && std::ranges::any_of(table.instances, hasIt)) ++index;
  return index;
}

// Counted in bytes without a terminator; longer names are cut, not refused.
constexpr std::size_t longestInterfaceName = 64;

// The caller's pointers are set to null in the copy, and what they point to is copied into the
// entry's own fields. The node thus does not depend on how long the caller keeps that memory.
ReceiverPort copyOf(const vyrPort& given) {
  ReceiverPort copy{given, {}, {}};
  // A port given as 0 takes the number in assigned_port instead.
  if (given.port_number == 0) copy.port.port_number = given.assigned_port;
  if (const char* backup = std::exchange(copy.port.backupInterface, nullptr))
    copy.backupInterface.emplace(backup, strnlen(backup, longestInterfaceName));
  if (const vyrShmInfo* segment = std::exchange(copy.port.shm_info, nullptr)) copy.shm_info = *segment;
  return copy;
}

// A node that receives and was given no address is reached on its first unicast port's, else by its host's
// name.
void chooseLocalAddress(twbCMNode& node) {
  auto& address = node.params.local_unicast_addr;
  // An address that was given is kept, and without ports the address stays empty.
  if (address[0] != '\0' || node.ports.empty()) return;
  for (const ReceiverPort& entry : node.ports) {
    const vyrPort& port = entry.port;
    // Skips ports that are not unicast or have no number, and those whose interface text has no
    // address family. The first port that passes is taken.
    if (port.type != VYR_PORT_TYPE_UNICAST || port.port_number < 1 ||
        vyr_addr_family(textOf(port.networkInterface)) == AF_UNSPEC)
      continue;
    copyText(address, textOf(port.networkInterface));
    return vyr_log(node.logger, says::localAddressFromPort, node.id(), node.index, node.client.id(), address);
  }
  copyText(address, node.host_name);
  vyr_log(node.logger, says::localAddressFromHostName, address, node.id(), node.index, node.client.id());
}

bool twbcm_cli_init_node(twbCMNode& node, const twbCMClientConfig& config) {
  const std::int32_t timeout = config.parameters->request_timeout_milli;
  // Zero and negative values mean no time limit; 1 ms is the shortest real one.
  node.request_timeout_milli = timeout >= 1 ? timeout : withoutTimeLimit;
  node.logger = config.logger;
  node.listener = *config.listener;

  // The assignment copies the caller's pointer to the ports too. The next lines take it out again
  // and keep copies of the ports.
  twbCMNodeParameters& params = node.params = *config.node;
  const vyrPort* ports = std::exchange(params.receiver_ports, nullptr);
  for (std::int32_t i = 0; i < params.receiver_ports_length; ++i) node.ports.push_back(copyOf(ports[i]));
  for (twbCMInterface& interface : params.interfaces)
    if (interface.name.size() > longestInterfaceName) interface.name.resize(longestInterfaceName);

  char host[256] = {};
  if (gethostname(host, sizeof host) != 0) {
    vyr_log(node.logger, says::noHostName, node.id(), node.index, errno);
    return false;
  }
  node.host_name = textOf(host);
  // Needs the ports and the host name in place, since it chooses between them.
  chooseLocalAddress(node);
  return true;
}

// Writes one record in pieces: the opening text ends inside a bracket, the ports follow, and the
// last call closes it. Two ports read like "(7001:0:a) (7002:1:b)", with a space before each but
// the first.
void logCreation(const twbCMNode& node) {
  const twbCMNodeParameters& params = node.params;
  const VyrLogRecord record(node.logger, says::nodeCreated.level, says::nodeCreated.number);
  vyr_log_text(record, says::nodeCreated.text, node.id(), node.index, params.node_type,
               textOf(params.application_id), textOf(params.client_id), params.local_unicast_addr);
  for (const ReceiverPort& entry : node.ports) {
    if (&entry != node.ports.data()) vyr_log_text(record, " ");
    vyr_log_text(record, "({0}:{1}:{2})", entry.port.port_number, entry.port.priority,
                 textOf(entry.port.networkInterface));
  }
  vyr_log_text(record, "]) has been created (clientID={0}, instance={1}).", node.client.id(),
               node.client.index);
}

// The last step of a creation. As it is noexcept, an exception here would end the process, so
// whatever may fail belongs before it.
twbCMClientHandle enter(std::unique_ptr<twbCMNode> made) noexcept {
  constexpr std::int32_t shortestCheckMilli = 25;
  // Taken before the pointer is moved into the instance below; the node itself stays where it is.
  twbCMNode& node = *made;
  twbCMClientInstance& client = node.client;
  logCreation(node);

  const std::lock_guard hold(client.lock);
  client.nodes[static_cast<std::size_t>(node.index)] = std::move(made);
  // Nodes share the instance's limit, so the longest one counts.
  client.request_timeout_milli = std::max(client.request_timeout_milli, node.request_timeout_milli);
  // A quarter of the node's time-out, but at least 25 ms and never longer than the present period:
  // 1000 ms asks for 250, while 60 ms would give 15 and gets 25. std::clamp needs the present
  // period to be 25 or more.
  client.check_period_milli =
      std::clamp(node.request_timeout_milli / 4, shortestCheckMilli, client.check_period_milli);
  connectWhatIsDisconnected(client);
  return {client.index, node.index, node.generation};
}

// The table's mutex is held from the search to the entry, so two creations cannot take the same
// slot or node index. Until the slot is filled a failure leaves the table's instances as they
// were, and the fresh instance goes with this function.
int createNode(twbCMClientHandle& handle, const twbCMClientConfig& config) {
  std::vector<Server> servers;
  if (const int error = twbcm_cli_check_config(config, servers)) return error;
  std::unique_ptr<twbCMClientInstance> fresh = describeInstance(config, std::move(servers));

  ClientTable& table = clientTable();
  std::unique_lock hold(table.mutex);
  // Must come before the searches below, because the wait can release the mutex and let the table
  // change.
  awaitFixedPort(table, hold, fresh->local_ports);
  fresh->index = twbcm_cli_find_instance(table, *fresh);
  const std::int32_t nodeIndex = freeNodeIndex(table);
  if (fresh->index == mostInstances || nodeIndex == mostNodes) {
    const bool ofInstances = fresh->index == mostInstances;
    vyr_log(config.logger, ofInstances ? says::tooManyInstances : says::tooManyNodes,
            ofInstances ? mostInstances : mostNodes);
    return VYR_ERR_TOO_MANY_INSTANCES;
  }

  auto& slot = table.instances[static_cast<std::size_t>(fresh->index)];
  // An instance that was found is joined as it is, and the fresh one is dropped at the end.
  // Otherwise the fresh one gets its sockets and threads now, with its index already set.
  if (const int error = slot ? 0 : twbcm_cli_init_client(*fresh, config)) return error;
  // The node holds a reference to its instance, which stays valid when the pointer moves into the
  // slot. On an early return the node is destroyed before the fresh instance.
  auto node = std::make_unique<twbCMNode>(slot ? *slot : *fresh);
  node->index = nodeIndex;
  // Counted over the whole table, so a handle to an earlier node with the same indexes can be told
  // from this one.
  node->generation = ++table.last_generation;
  if (!twbcm_cli_init_node(*node, config)) return VYR_ERR_GENERAL;

  if (!slot) {
    slot = std::move(fresh);
    vyr_log(config.logger, says::instanceCreated, slot->id(), slot->index);
  }
  // Tells the caller which port was really bound, which may have been chosen from a range or
  // belong to an instance that was already there.
  if (twbCMPort* port = localPortOf(*config.parameters)) port->bound_port = slot->receive_socket.port;
  handle = enter(std::move(node));
  return 0;
}

}  // namespace

// With index 2, port 7001 (0x1B59) and time byte 0xA5, a little-endian host gives 0xA502591B in
// the upper half. The lower half holds the IPv4 address with its bytes as they are in memory.
std::uint64_t twbcm_make_global_id(std::uint8_t index, const VyrIfInfo& interface, std::uint16_t port) {
  std::uint32_t address = 0;
  if (interface.ipv4)
    std::memcpy(&address, interface.ipv4.bytes.data(), sizeof address);
  else if (interface.hasIpv6())
    address = hashOfIpv6(interface.bestIpv6());
  // An IPv4 address of all zeros counts as none. An IPv6 hash that happens to be 0 is accepted,
  // since the port keeps the identifier of a bound socket from being 0.
  if (address == 0 && (interface.ipv4 || !interface.hasIpv6())) return 0;

  const std::uint64_t time = vyr_time_ms_epoch() & 0xFF;
  return time << 56 | std::uint64_t{index} << 48 | std::uint64_t{htons(port)} << 32 | address;
}

int twbCMClientInit(twbCMClientHandle* handle, const twbCMClientConfig* config, int* error) {
  if (!handle || !config || !config->parameters || !config->node || !config->listener)
    return fail(error, VYR_ERR_BAD_PARAMETER);
  *handle = {};
  vyr_clock_calibrate();
  return runOperation("twbCMClientInit", error, [&] {
    const int code = createNode(*handle, *config);
    setError(error, code);
    return code == 0 ? VYR_SUCCESS : VYR_FAILURE;
  });
}

}  // namespace kx::twb::cm
