/*
 * Keeps a client and its nodes registered with one manager out of a list, and moves on to the next
 * when that one falls silent. The client connects first; its nodes follow once the answer has
 * come, either because the manager lists them as known or through a registration of their own.
 * Each node has two states: state follows the link to the manager, while conn_status is what the
 * listener has been told. A quick change of manager can therefore pass without an outage being
 * reported. Flags set at the loss tell becomeConnected what to restore.
 */
#include "lib/twb/src/coordination/connection.h"

#include "lib/twb/src/coordination/client_messages.h"
#include "lib/twb/src/coordination/handlers.h"
#include "lib/twb/src/coordination/listener_calls.h"
#include "lib/twb/src/coordination/requests.h"
#include "lib/twb/src/coordination/sending.h"

namespace kx::twb::cm {
namespace {

namespace says = client_messages;

// ---- Losing ----

void moveToNextServer(twbCMClientInstance& client) {
  // Wraps around: with three servers index 2 is followed by 0, and a single server is tried again.
  // The list must not be empty.
  client.current_server = (client.current_server + 1) % client.servers.size();
}

// The listener is not told here and conn_status stays as it is; connectTimedOut reports the outage
// if no other manager is found in time.
void disconnectNode(twbCMNode& node, std::uint64_t now) {
  twbCMClientInstance& client = node.client;
  const twbCMServerAddress& server = client.server();
  vyr_log(node.logger, says::heartbeatTimeout, now, client.last_received_milli,
          client.heartbeat_timeout_milli, client.id(), node.id(), client.serverId(), server.ip_address,
          server.port_number, client.connect_failures);
  // A node that was still connecting keeps the restore flags of an earlier loss, so a restore that
  // is still owed is not forgotten.
  if (node.state == State::connected) {
    vyr_log(node.logger, says::nodeDisconnected, node.id(), client.id(), client.serverId(), server.ip_address,
            server.port_number);
    node.restore_maps = node.numTmapRecs > 0;
    node.restore_topics = true;
    node.config_mark.change(node.client.msg_sqn);
  }
  node.state = State::disconnected;
  // The next manager's answer to it would find the node registered by a newer one.
  twbcm_cli_flush_requests(
      node, [](const twbCMRequest& request) { return request.msg_type == TWBCM_MSG_CONNECT_NODE; });
}

// The lost manager counts as the first failure. With three servers, two connects that time out
// complete the round in connectTimedOut.
void loseManager(twbCMClientInstance& client, std::uint64_t now) {
  client.connect_failures = 1;
  client.state = State::disconnected;
  twbcm_cli_flush_tx_queue(client, nullptr);
  forEachNode(client, [&](twbCMNode& node) {
    if (!isStopping(node)) disconnectNode(node, now);
  });
  // Done after the nodes have logged their loss, since their messages name the current server.
  moveToNextServer(client);
  client.changed.notify_all();
}

// From here on the node's operations are refused, until it is registered again.
void reportOutage(twbCMNode& node) {
  // Set before the listener is called, so that operations are already refused while it runs and
  // the same outage is not reported twice.
  node.conn_status = State::disconnected;
  tellDisconnected(node);
  twbcm_cli_flush_requests(node);
}

// ---- Finding ----

void sendConnectNode(twbCMNode& node) {
  // A manager that does not know the node numbers its map updates anew.
  node.update_sqn = {};
  // Requests for missed updates use the numbers of the earlier registration, which mean nothing
  // once update_sqn has started again.
  twbcm_cli_flush_requests(
      node, [](const twbCMRequest& request) { return request.msg_type == TWBCM_MSG_GET_MAP_UPDATE; });
  twbcm_cli_send_message(node.client, {.type = TWBCM_MSG_CONNECT_NODE, .node = &node});
}

// Captures the function alone; the node is the one that the deferred call is given. A restore has
// no result, so success is returned for it.
void deferRestore(twbCMNode& node, void (*restore)(twbCMNode&)) {
  defer(node, [restore](twbCMNode& restored) {
    restore(restored);
    return VYR_SUCCESS;
  });
}

// Sent to this manager, a removal could hit the next map in its slot, and the end of an earlier restore would
// pass for the end of the coming one.
void endWhatConcernedTheLastManager(twbCMNode& node) {
  for (std::int32_t slot = 0; slot < slotCount; ++slot)
    if (node.maps[static_cast<std::size_t>(slot)].status == MapStatus::removing) clearRemovedMap(node, slot);
  // The map status that a request type waits for selects the requests to end; requests of other
  // kinds stay.
  twbcm_cli_flush_requests(node, [](const twbCMRequest& request) {
    const MapStatus awaited = mapStatusAwaiting(request.msg_type);
    return awaited == MapStatus::restoring || awaited == MapStatus::removing;
  });
}

// managerKnewIt is true for a node found in the manager's list, and false for one that had to
// register. It decides what the listener hears and whether maps are restored.
void becomeConnected(twbCMNode& node, bool managerKnewIt) {
  twbCMClientInstance& client = node.client;
  node.state = State::connected;
  vyr_log(node.logger, says::nodeConnected, node.id(), client.id(), client.serverId(),
          client.server().ip_address, client.server().port_number, client.server_version);

  // The exchange gives the status before this call. A node whose outage was reported is told that
  // it is connected. One whose outage went unreported hears of a reconnection if the manager knew
  // it, and otherwise nothing.
  if (std::exchange(node.conn_status, State::connected) != State::connected)
    tellConnected(node);
  else if (managerKnewIt)
    tellReconnected(node);

  // The exchange must come first, so that the flag is cleared even when the manager still has the
  // maps. Otherwise a later connection would restore them without need.
  if (std::exchange(node.restore_maps, false) && !managerKnewIt) {
    endWhatConcernedTheLastManager(node);
    deferRestore(node, twbcm_cli_restore_maps);
  }
  if (std::exchange(node.restore_topics, false)) deferRestore(node, twbcm_cli_restore_topic_records);
  node.config_mark.change(node.client.msg_sqn);

  resendDueRequests(client);
  if (node.leadership != 0)
    twbcm_cli_send_message(client, {.type = TWBCM_MSG_TIER_LEADERSHIP_REQUEST, .node = &node});
  client.changed.notify_all();
}

// ---- The nodes that a manager lists ----

struct NodeList {
  struct Entry {
    std::uint64_t node_id;
    SequenceNumber update_sqn;
  };

  std::uint16_t count = 0;     // as it was sent
  std::vector<Entry> entries;  // no more than a process can have
};

// The reading goes on past mostNodes, though no more entries are kept, because
// handleConnectResponse reads the fields that follow the list.
bool readNodeList(PacketReader& in, NodeList& list) {
  constexpr std::uint16_t entryLength = 12;
  list.count = in.u16();
  for (int index = 0; index < list.count; ++index) {
    // The length covers the 8 bytes of the id and the 4 of the sequence number, but not its own 2.
    if (in.u16() != entryLength) return false;
    // Braces evaluate from left to right, so the id is read before the sequence number, as they
    // are sent.
    const NodeList::Entry entry{in.u64(), {in.u32()}};
    if (index < mostNodes) list.entries.push_back(entry);
  }
  return in.ok();
}

void connectListedNodes(twbCMClientInstance& client, const NodeList& list, bool sameManager) {
  const twbCMServerAddress& server = client.server();
  if (list.count > mostNodes)
    logToNodes(client, says::tooManyNodesInConnect, list.count, client.id(), client.serverId(),
               server.ip_address, server.port_number, client.server_version);
  logToNodes(client, says::clientConnected, client.id(), client.serverId(), server.ip_address,
             server.port_number, client.server_version);

  // With the same manager the earlier number is kept: a node at 7 that is listed at 10 stays at 7,
  // and the next heartbeat's answer leads to requests for 8 to 10. With another manager the node
  // takes over 10, since its own number belongs to a different count.
  for (const auto& [nodeId, update_sqn] : list.entries) {
    twbCMNode* node = twbcm_cli_find_node(client, nodeId);
    if (node == nullptr || node->state != State::disconnected) continue;
    // What it pushed while it was not heard is asked for after the next heartbeat.
    node->update_sqn = sameManager ? earlierOf(node->update_sqn, update_sqn) : update_sqn;
    becomeConnected(*node, true);
  }
}

}  // namespace

void connectWhatIsDisconnected(twbCMClientInstance& client) {
  if (client.state == State::disconnected) twbcm_cli_send_message(client, {.type = TWBCM_MSG_CONNECT});
  // Nodes wait until the client itself is connected; handleConnectResponse calls this function
  // again for them.
  if (client.state != State::connected) return;
  forEachNode(client, [](twbCMNode& node) {
    if (node.state == State::disconnected) sendConnectNode(node);
  });
}

// Silence is tested first, so a manager being given up gets no further heartbeat. With a timeout
// of 30000 and an interval of 5000, both last times being 100000, a heartbeat goes out from 105001
// and the manager is lost from 130001. Sums are compared because an unsigned difference would wrap
// if now were the smaller.
void superviseHeartbeat(twbCMClientInstance& client) {
  const std::uint64_t now = clientMilliseconds();
  if (now > client.last_received_milli + static_cast<std::uint64_t>(client.heartbeat_timeout_milli))
    loseManager(client, now);
  else if (now > client.last_heartbeat_milli + static_cast<std::uint64_t>(client.heartbeat_interval_milli))
    twbcm_cli_send_message(client, {.type = TWBCM_MSG_HEARTBEAT});
}

void connectTimedOut(twbCMClientInstance& client, twbCMRequest& connect) {
  const std::uint64_t now = clientMilliseconds();
  ++client.connect_failures;
  logToNodes(client, says::connectTimeout, now, connect.timeout, client.id(), client.serverId(),
             client.server().ip_address, client.server().port_number, client.connect_failures);
  endRequest(client, connect, Ending::timedOut);
  moveToNextServer(client);

  // An outage is reported only when as many connects have failed as there are servers and nothing
  // has been received for longer than the request timeout. Until then the next server is tried
  // quietly.
  if (client.connect_failures < std::ssize(client.servers) ||
      now <= client.last_received_milli + static_cast<std::uint64_t>(client.request_timeout_milli))
    return;
  forEachNode(client, [](twbCMNode& node) {
    // Nodes whose listener already knows of the outage are passed over.
    if (node.conn_status == State::connected && node.state == State::disconnected) reportOutage(node);
  });
}

// Neither the server nor the count of failures changes, as the manager itself is judged by
// superviseHeartbeat and connectTimedOut.
void nodeConnectTimedOut(twbCMNode& node, twbCMRequest& connect) {
  twbCMClientInstance& client = node.client;
  vyr_log(node.logger, says::nodeConnectTimeout, clientMilliseconds(), connect.timeout, node.id(),
          client.id(), client.serverId(), client.server().ip_address, client.server().port_number);
  endRequest(client, connect, Ending::timedOut);
}

void registerAgain(twbCMNode& node) {
  twbCMClientInstance& client = node.client;
  vyr_log(node.logger, says::nodeUnknownToManager, client.id(), node.id(), client.serverId(),
          statusUnknownNode);
  reportOutage(node);
  twbcm_cli_flush_tx_queue(client, &node);
  // Tested only after the outage was reported, because the listener's call may release the lock
  // and the state may have changed meanwhile.
  if (node.state != State::connected) return;
  // Cleared so that the coming registration does not restore maps from an earlier loss.
  node.restore_maps = false;
  node.state = State::disconnected;
  client.changed.notify_all();
  sendConnectNode(node);
}

// The version must be strictly lower than the present one. Each new attempt thus goes further
// down, and the attempts end at oldestVersion at the latest.
bool connectWithLowerVersion(twbCMClientInstance& client, twbCMRequest& connect, std::int32_t version) {
  if (version < oldestVersion || version >= client.server_version) return false;
  logToNodes(client, says::managerIsOlder, version, clientVersion);
  logToNodes(client, says::reconnectingWithVersion, version);
  endRequest(client, connect, Ending::errorStatus, statusVersionTooHigh);
  client.server_version = version;
  // The current server has not moved, so the same manager is asked again.
  connectWhatIsDisconnected(client);
  return true;
}

// ---- Answers ----

bool handleHeartbeatResponse(twbCMClientInstance& client, ReceivedMessage& message) {
  NodeList list;
  if (!readNodeList(message.body, list)) return false;
  if (list.count > mostNodes)
    logToNodes(client, says::tooManyNodesInHeartbeat, list.count, client.id(), client.serverId());

  // The limit is for the message, not for each node. The next heartbeat goes on.
  int allowance = mostUpdateRequests;
  // With an allowance of 10, a node that lacks 7 updates takes 7, and a second one that lacks 5
  // gets 3.
  for (const auto& [nodeId, update_sqn] : list.entries) {
    twbCMNode* node = twbcm_cli_find_node(client, nodeId);
    if (node == nullptr || isStopping(*node)) continue;
    // A node that is ahead of the listed number gives a negative difference, which becomes 0.
    const int missing = std::clamp(update_sqn - node->update_sqn, 0, allowance);
    if (!requestMapUpdates(*node, node->update_sqn + missing)) break;
    allowance -= missing;
  }
  return true;
}

// The whole body is read and tested before the client is changed, so a message that is cut short
// leaves the state as it was.
bool handleConnectResponse(twbCMClientInstance& client, ReceivedMessage& message) {
  if (client.state != State::connecting) {
    logToNodes(client, says::notConnecting, Hex{message.source_id}, client.server().ip_address,
               client.server().port_number, client.id(), client.state, message.version);
    return false;
  }
  PacketReader& in = message.body;
  NodeList list;
  if (!readNodeList(in, list)) return false;
  // The field is read only from version 2500 on; in an older answer it would be taken from
  // whatever follows the list.
  const bool withLevels = speaks2500(message.version) && in.u16() == 1;
  std::array<std::int32_t, 3> levels{};
  if (withLevels)
    for (std::int32_t& level : levels) level = static_cast<std::int32_t>(in.u32());
  if (!in.ok()) return false;

  client.state = State::connected;
  // The exchange stores the new id and gives the old one, which shows whether the numbers of the
  // map updates still count.
  const bool sameManager = std::exchange(client.server_id, message.source_id) == message.source_id;
  client.server_version = message.version;
  // Taken from the request, which knows the server it was meant for, and read before the request
  // is ended.
  client.current_server = message.request->server_index;
  client.connect_failures = 0;
  endRequest(client, *message.request, Ending::answered);
  connectListedNodes(client, list, sameManager);

  // The message has the monitoring interval between the two levels, hence this order. Without
  // levels the earlier values stay.
  if (withLevels)
    std::tie(client.notification_level, client.monitoring_interval_milli, client.monitoring_level) =
        std::tuple_cat(levels);
  logToNodes(client, says::levelsSet, client.id(), client.serverId(), client.notification_level,
             client.monitoring_level, client.monitoring_interval_milli);

  forEachNode(client, [&](twbCMNode& node) {
    if (node.state == State::disconnected && node.restore_maps)
      vyr_log(node.logger, says::mapsMarkedForRestore, node.numTmapRecs, node.id(), client.id(),
              client.serverId());
  });
  // Registers the nodes that the manager did not list; those it listed are connected by now.
  connectWhatIsDisconnected(client);
  return true;
}

bool handleConnectNodeResponse(twbCMClientInstance& client, ReceivedMessage& message) {
  const std::uint64_t nodeId = message.body.u64();
  twbCMNode& node = *message.requester;
  if (!message.body.ok()) return false;
  if (nodeId != node.params.node_id) {
    logToNodes(client, says::unknownNodeInAnswer, Hex{nodeId}, message.msg_sqn, message.req_sqn, message.type,
               client.id(), client.serverId());
    return false;
  }
  // An answer that comes when the node is no longer waiting for one must not connect it.
  if (node.state != State::connecting) {
    vyr_log(node.logger, says::nodeNotConnecting, message.msg_sqn, message.req_sqn, client.id(),
            client.serverId(), client.server().ip_address, client.server().port_number, node.id(), node.state,
            client.server_version);
    return false;
  }
  // Ended first, so that the answered request is no longer pending when becomeConnected resends
  // what is due.
  endRequest(client, *message.request, Ending::answered);
  becomeConnected(node, false);
  return true;
}

}  // namespace kx::twb::cm
