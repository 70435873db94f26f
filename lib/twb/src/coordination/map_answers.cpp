// The manager's messages about topic maps and store locations.
#include "lib/twb/src/coordination/handlers.h"
#include "lib/twb/src/coordination/listener_calls.h"
#include "lib/twb/src/coordination/message_texts.h"
#include "lib/twb/src/coordination/requests.h"
#include "lib/twb/src/coordination/sending.h"
#include "lib/twb/src/coordination/topic_map_codec.h"

namespace kx::twb::cm {
namespace {

constexpr LogMessage nodeUnknown{65075, Level::error,
                                 "The TWB node (nodeID={0}) in the message (msg_sqn={1}, req_sqn={2}, "
                                 "msg_type={3}, clientID={4}, serverID={5}) is not valid."};
constexpr LogMessage removalNodeUnknown{
    65084, Level::error,
    "The TWB node (nodeID={0}) in the response (msg_sqn={1}, req_sqn={2}, msg_type={3}, clientID={4}, "
    "serverID={5}) is not valid."};
constexpr LogMessage slotNotValid{65076, Level::error,
                                  "The topic id ({0}) in the response (msg_sqn={1}, req_sqn={2}, "
                                  "msg_type={3}, clientID={4}, nodeID={5}, serverID={6}) is not valid."};
constexpr LogMessage removalSlotNotValid{
    65085, Level::error,
    "The topic id ({0}) in the TWB-CM remove map response (msg_sqn={1}, req_sqn={2}, msg_type={3}, "
    "clientID={4}, nodeID={5}, serverID={6}) is not valid."};
// The text is shared with the message about maps, and the number of its own tells in the log which
// of the two it was.
constexpr LogMessage storeSlotNotValid{65423, Level::error, slotNotValid.text};
constexpr LogMessage otherRequest{
    65077, Level::error,
    "The TWB-CM response (type={0}, msg_sqn={1}, topic_id={2}, topic_type={3}, transport={4}, clientID={5}, "
    "nodeID={6}, node_inst={7}, serverID={8}) does not match the request (type={9}, req_sqn={10}, "
    "topic_id={11}, node_inst={12})."};
constexpr LogMessage otherTransport{65078, Level::error,
                                    "The TWB-CM message (type={0}, msg_sqn={1}, topic_id={2}, clientID={3}, "
                                    "nodeID={4}, serverID={5}) does not match the topic transport ({6})."};
constexpr LogMessage otherStatus{65079, Level::error,
                                 "The TWB-CM message (type={0}, msg_sqn={1}, topic_id={2}, clientID={3}, "
                                 "nodeID={4}, serverID={5}) does not match the topic status ({6})."};
constexpr LogMessage hasItsDestination{
    65080, Level::error,
    "The TWB-CM message (type={0}, msg_sqn={1}, topic_id={2}, topic_type={3}, transport={4}, clientID={5}, "
    "nodeID={6}, serverID={7}) does not match the topic state (num_dests={8})."};
constexpr LogMessage tooManyDestinations{
    65081, Level::error,
    "The number of destination addresses ({0}) in the TWB-CM response (type={1}, msg_sqn={2}, req_sqn={3}, "
    "topic_id={4}, topic_type={5}, transport={6}, clientID={7}, nodeID={8}, serverID={9}) is not valid."};
constexpr LogMessage addressLengthNotValid{
    65082, Level::error,
    "The destination address length ({0}) in the TWB-CM response (type={1}, msg_sqn={2}, req_sqn={3}, "
    "topic_id={4}, topic_type={5}, transport={6}, clientID={7}, nodeID={8}, serverID={9}) is not valid."};
constexpr LogMessage mapRestored{
    65129, Level::fullDetail,
    "The topic mapping (topic_id={0}, topic_type={1}, transport={2}, clientID={3}, nodeID={4}, serverID={5}) "
    "has been restored (num_tmap_recs={6})."};
constexpr LogMessage interfaceChosen{
    65149, Level::fullDetail,
    "The TWB-CM Client selected the following network interface ID: if_id={4}. Additional Information: "
    "server id={0}, server version={1}, client id={2}, client version={3}, network interface={5}."};
// A number without a text, since logParsed puts this message together from several pieces.
constexpr std::uint32_t parsedRecord = 65083;
constexpr LogMessage notBeingRemoved{
    65086, Level::fullDetail,
    "The TWB-CM remove map response (msg_sqn={0}, req_sqn={1}, msg_type={2}, topic_id={3}, topic_type={4}, "
    "transport={5}, clientID={6}, nodeID={7}, serverID={8}) has been received, but the topic (status={9}) is "
    "not in a remove pending state."};
constexpr LogMessage mapRemoved{
    65087, Level::fullDetail,
    "The topic mapping (topic_id={0}, topic_type={1}, transport={2}, clientID={3}, nodeID={4}, serverID={5}) "
    "has been removed (num_tmap_recs={6}), because it was removed by the TWB-CM Server."};
constexpr LogMessage noStore{
    65165, Level::warning, "The TWB-CM Client received message store location response with no destination."};
constexpr LogMessage storeResolved{
    65161, Level::information,
    "The TWB-CM Client resolved message store location mapping request for topic {0}."};

// One of the two answers a request and the other is pushed. Both carry an update number in front
// of the slot, which the other map messages lack.
bool isUpdate(MessageType type) {
  return type == TWBCM_MSG_GET_MAP_UPDATE_RESP || type == TWBCM_MSG_MAP_UPDATE;
}
bool isRestoreAnswer(MessageType type) {
  return type == TWBCM_MSG_RESTORE_TX_MAP_RESP || type == TWBCM_MSG_RESTORE_RX_MAP_RESP;
}

// ---- Whom a message is about ----

twbCMNode* findNode(twbCMClientInstance& client, const ReceivedMessage& message, std::uint64_t nodeId,
                    const LogMessage& unknown) {
  twbCMNode* node = twbcm_cli_find_node(client, nodeId);
  // A node that is stopping is treated as unknown, so no message can change its maps any more.
  if (node != nullptr && !isStopping(*node)) return node;
  logToNodes(client, unknown, Hex{nodeId}, message.msg_sqn, message.req_sqn, message.type, client.id(),
             client.serverId());
  return nullptr;
}

// The map in that slot, if the message may be about it: an answer is about what its request was.
MapRecord* findMap(twbCMNode& node, const ReceivedMessage& message, std::uint32_t slot,
                   const LogMessage& notValid) {
  const twbCMClientInstance& client = node.client;
  // The slot comes from the manager and is tested before it is used as an index. As it is
  // unsigned, a negative number sent by mistake would be very large and be refused here too.
  if (slot >= node.maps.size()) {
    vyr_log(node.logger, notValid, slot, message.msg_sqn, message.req_sqn, message.type, client.id(),
            node.id(), client.serverId());
    return nullptr;
  }
  MapRecord& map = node.maps[slot];
  const twbCMRequest* request = message.request;
  // An answer must come back to the node that asked and name the map it asked about. Updates are
  // excepted from the second rule, as a request for missed updates is not about one map: its
  // answer may name any slot of that node. A pushed message has no request, so a valid slot is
  // enough.
  if (request == nullptr ||
      (message.requester == &node && (isUpdate(message.type) || std::cmp_equal(request->topic_id, slot))))
    return &map;
  vyr_log(node.logger, otherRequest, message.type, message.msg_sqn, slot, map.topic_type, map.transport,
          client.id(), node.id(), node.index, client.serverId(), request->msg_type, message.req_sqn,
          request->topic_id, request->node);
  return nullptr;
}

// ---- Decoding a map message ----

struct MapBody {
  std::uint64_t nodeId = 0;
  // Filled for updates, and left as it starts for the other messages.
  SequenceNumber updateSqn;
  std::uint32_t slot = 0;
  // The number that the manager states, which is not yet the number decoded. readEntry compares it
  // with the limit before it reads a destination.
  std::uint16_t count = 0;
  // Set when an address has a length that is not allowed. It stays empty when the body is too
  // short, so that refuseUndecoded can tell the two apart.
  std::optional<std::size_t> badAddressLength;  // where the decoding stopped
  // Read from the answer to a transmitter's resolve request, and 0 for the other messages.
  std::uint8_t appendActiveReceivers = 0;
  twbCMTmapEntry entry;
};

// What a destination consists of depends on the manager's version, and each newer version appends
// to the older form. The reads must keep this order, because one field too many or too few would
// shift all that follows.
bool readDestination(ReceivedMessage& message, std::int32_t version, Logger logger, MapBody& body) {
  PacketReader& in = message.body;
  twbCMTmapDest& dest = body.entry.params.dests.emplace_back();
  // A pushed update does not carry the kind, so its destinations keep the default. The answer to
  // an update request does carry it.
  if (speaks2400(version) && message.type != TWBCM_MSG_MAP_UPDATE) dest.kind = in.u8();
  dest.dest_address = readShortText(in);
  // The reader is asked first, so that a body that has ended early is not reported as a bad
  // length. An empty address is accepted for shared memory, where the kind stands in for it, and
  // refused for every other kind.
  if (const std::size_t length = dest.dest_address.size();
      in.ok() && (length > longestMapText || (length == 0 && dest.kind != VYR_PORT_TYPE_SHM))) {
    body.badAddressLength = length;
    return false;
  }
  dest.port_number = in.u16();
  dest.repair_port = in.u16();
  if (speaks2400(version) && !twbcm_get_2_4_dest_fields(dest, in, logger)) return false;
  if (speaks2500(version)) dest.lb_partition_id = static_cast<std::int32_t>(in.u32());
  if (speaks2501(version)) dest.poll_micro = static_cast<std::int32_t>(in.u32());
  return (!speaks2603(version) || twbcm_get_2_6_dest_fields(dest, in, logger)) && in.ok();
}

// The fields of each version follow one another in the body, and the chain of conditions stops at
// the first part that fails. A topic name that is too long also ends it, without setting
// badAddressLength.
bool readTopic(PacketReader& in, std::int32_t version, Logger logger, twbCMTmapEntry& entry) {
  entry.topic_name = readShortText(in);
  entry.topic_type = in.u8();
  return entry.topic_name.size() <= longestMapText && twbcm_get_tmap_base_fields(entry, in) &&
         twbcm_get_2_4_tmap_entry_fields(entry, in, logger) &&
         (!speaks2500(version) || twbcm_get_2_5_tmap_entry_fields(entry, in, logger)) &&
         (!speaks2603(version) || twbcm_get_2_6_tmap_entry_fields(entry, in, logger));
}

// All that follows the number of destinations.
bool readEntry(const twbCMNode& node, ReceivedMessage& message, MapBody& body) {
  const std::int32_t version = node.client.server_version;
  // This comes before the loop, so that a 16-bit number such as 65535 does not cause that many
  // reads and allocations.
  if (body.count > mostMapDestinations) return false;
  for (int i = 0; i < body.count; ++i)
    if (!readDestination(message, version, node.logger, body)) return false;
  // This byte stands between the destinations and the topic, so it has to be read here even though
  // it is used much later.
  if (message.type == TWBCM_MSG_RESOLVE_TX_MAP_RESP) body.appendActiveReceivers = message.body.u8();
  // A pushed update ends after its destinations, as do all messages of managers older than 2400.
  // completeEntry fills in the topic for the latter.
  const bool hasTopic = speaks2400(version) && message.type != TWBCM_MSG_MAP_UPDATE;
  return (!hasTopic || readTopic(message.body, version, node.logger, body.entry)) && message.body.ok();
}

// ---- One map message ----

struct MapMessage {
  // Bundles what the steps for one message share. It holds references, so it must not be kept
  // beyond the handler or be captured by deferred work.
  twbCMNode& node;
  const ReceivedMessage& received;
  MapBody& body;
  MapRecord& map;

  // Gives false, so that a caller can log and refuse in one return statement. The value fills the
  // last place of the text, which is the transport or the status.
  bool refuse(const LogMessage& text, std::int32_t value) const {
    vyr_log(node.logger, text, received.type, received.msg_sqn, body.slot, node.client.id(), node.id(),
            node.client.serverId(), value);
    return false;
  }
  // Here the refused value fills the first place of the text, so the two kinds of text cannot be
  // exchanged between these methods.
  bool refuseField(const LogMessage& text, std::size_t value) const {
    vyr_log(node.logger, text, value, received.type, received.msg_sqn, received.req_sqn, body.slot,
            map.topic_type, map.transport, node.client.id(), node.id(), node.client.serverId());
    return false;
  }
};

// Maps of these two transports take further destinations without a limit on the total. The limit
// on the number in one message still holds.
bool hasDestinationList(const MapRecord& map) {
  return map.transport == VYR_TRANSPORT_MBU || map.transport == VYR_TRANSPORT_MBU_LB;
}

// A unicast map takes its first destination and no second: there is room at num_dests 0 and none
// at 1. Other transports that have no list never have room.
bool hasRoomForDestination(const MapRecord& map) {
  return hasDestinationList(map) || (map.transport == VYR_TRANSPORT_UDP_UNICAST && map.num_dests == 0);
}

// The tests go from the general to the particular, and the first that fails is the one logged.
// What is left for the last message is a resolved unicast map that already has a destination.
bool updateFitsMap(const MapMessage& message) {
  const auto& [node, received, body, map] = message;
  if (!hasDestinationList(map) && map.transport != VYR_TRANSPORT_UDP_UNICAST)
    return message.refuse(otherTransport, map.transport);
  if (map.status != MapStatus::resolved)
    return message.refuse(otherStatus, static_cast<std::int32_t>(map.status));
  if (hasRoomForDestination(map)) return true;
  vyr_log(node.logger, hasItsDestination, received.type, received.msg_sqn, body.slot, map.topic_type,
          map.transport, node.client.id(), node.id(), node.client.serverId(), map.num_dests);
  return false;
}

// Meant for answers, since it dereferences the request. An answer that comes after its request has
// lost the map is logged and dropped.
bool mapAwaitsAnswer(const MapMessage& message) {
  return !hasLostItsMap(message.node.client, *message.received.request) ||
         message.refuse(otherStatus, static_cast<std::int32_t>(message.map.status));
}

bool refuseUndecoded(const MapMessage& message) {
  // Too many destinations is tested first, because readEntry then stops before it looks at an
  // address. A body that is merely too short passes both tests and is dropped without a log entry
  // of its own.
  if (message.body.count > mostMapDestinations)
    return message.refuseField(tooManyDestinations, message.body.count);
  if (const auto length = message.body.badAddressLength)
    return message.refuseField(addressLengthNotValid, *length);
  return false;
}

void completeDestination(const twbCMNode& node, twbCMTmapDest& dest) {
  const twbCMClientInstance& client = node.client;
  // A destination that names no interface gets the first of the node's own. A node without
  // interfaces leaves it as it is.
  if ((dest.has_2400_fields == 0 || dest.primary_if_id == 0) && !node.params.interfaces.empty()) {
    const twbCMInterface& first = node.params.interfaces.front();
    dest.primary_if_id = first.net_if_id;
    // The flag goes with the identifier just set. Without it the destination would still count as
    // one without these fields.
    dest.has_2400_fields = 1;
    vyr_log(node.logger, interfaceChosen, client.serverId(), client.server_version, client.id(),
            clientVersion, first.net_if_id, first.address);
  }
  // The defaults come last, so that they are applied to a destination whose interface has been
  // settled.
  applyDestinationDefaults(dest, client.server_version);
}

// The oldest managers send only destinations.
void completeEntry(const MapMessage& message) {
  const auto& [node, received, body, map] = message;
  for (twbCMTmapDest& dest : body.entry.params.dests) completeDestination(node, dest);
  if (speaks2400(node.client.server_version)) return;
  // The type comes from the map's record, as the message had none. It is set even when the map has
  // no full entry to copy from below.
  body.entry.topic_type = map.topic_type;
  if (map.entry == nullptr || map.entry->marker != tmapMarkerFull) return;
  // The decoded destinations are put aside while the map's own entry is copied over the body,
  // which would otherwise overwrite them. The result is the topic as it was requested, with the
  // destinations that the manager sent.
  std::vector<twbCMTmapDest> dests = std::move(body.entry.params.dests);
  body.entry = *map.entry;
  body.entry.params.dests = std::move(dests);
}

void logParsed(const MapMessage& message) {
  const auto& [node, received, body, map] = message;
  const VyrLogRecord record(node.logger, Level::fullDetail, parsedRecord);
  // Ends here when this level is not logged, which saves formatting all the destinations.
  if (!record) return;
  vyr_log_text(record,
               "The TWB-CM message (type={0}, msg_sqn={1}, req_sqn={2}, num_dests={3}, clientID={4}, "
               "nodeID={5}, serverID={6})",
               received.type, received.msg_sqn, received.req_sqn, body.count, node.client.id(), node.id(),
               node.client.serverId());
  vyr_log_text(record, " for topic (topic_id={0}, topic_type={1}, transport={2}, status={3}, dest_addrs=[",
               body.slot, map.topic_type, map.transport, map.status);
  for (const twbCMTmapDest& dest : body.entry.params.dests) {
    // Puts a space before each destination but the first, which is known by its address in the
    // vector.
    if (&dest != body.entry.params.dests.data()) vyr_log_text(record, " ");
    vyr_log_text(record, "({0}:{1}:{2})", dest.dest_address, dest.port_number, dest.repair_port);
  }
  vyr_log_text(record, "], total_num_dests={0}, append_active_receivers={1}) has been parsed successfully.",
               map.num_dests, map.append_active_receivers);
}

// The point from which the map is changed. Callers have decoded the whole body and made their
// tests before this, so nothing in here can refuse the message.
void accept(const MapMessage& message) {
  const auto& [node, received, body, map] = message;
  completeEntry(message);
  if (received.type == TWBCM_MSG_RESOLVE_TX_MAP_RESP) {
    map.append_active_receivers = body.appendActiveReceivers;
    // The topic takes this transport over, and with it the kind of updates that it can take.
    if (map.entry->marker == tmapMarkerFull) map.transport = body.entry.params.transport;
  }
  // A pushed update adds to the destinations that the map has, while any other message starts the
  // count anew. With 2 destinations, a pushed update with 1 gives 3, and an answer with 1 gives 1.
  const std::int32_t before = received.type == TWBCM_MSG_MAP_UPDATE ? map.num_dests : 0;
  // Keeps the sum within its type. With INT32_MAX - 1 before and a count of 3, the first part is
  // lowered to INT32_MAX - 3 and the sum is INT32_MAX.
  map.num_dests = std::min(before, INT32_MAX - body.count) + body.count;
  map.status = MapStatus::resolved;
  // Comes after the changes, since the text shows the map's new status and total.
  logParsed(message);
}

void tellDestinationsAdded(const MapMessage& message) {
  // Every destination gets a deferred call of its own. They have passed through completeEntry by
  // now, so the listener sees the chosen interface and the defaults.
  for (const twbCMTmapDest& dest : message.body.entry.params.dests)
    tellDestinationAdded(message.node, static_cast<std::int32_t>(message.body.slot), dest);
}

bool takeResolveAnswer(twbCMNode& node, ReceivedMessage& received, MapBody& body) {
  MapRecord* map = findMap(node, received, body.slot, slotNotValid);
  if (map == nullptr) return false;
  const MapMessage message{node, received, body, *map};
  if (!mapAwaitsAnswer(message)) return false;
  // The map is found first and the rest of the body read after that, so a refusal can name the
  // topic's type and transport.
  if (!readEntry(node, received, body)) return refuseUndecoded(message);
  accept(message);
  // The request must end before the callback, during which the lock is released. It is not to be
  // used after this line.
  endRequest(node.client, *received.request, Ending::answered);
  // The entry lies in the handler's own body and not in the map, so it lasts through the callback
  // even if the map is cleared meanwhile.
  tellMapResolved(node, &body.entry, statusSuccess, map->user_pointer);
  return true;
}

// It names the destinations that the request lacked.
bool takeRestoreAnswer(twbCMNode& node, ReceivedMessage& received, MapBody& body) {
  MapRecord* map = findMap(node, received, body.slot, slotNotValid);
  if (map == nullptr) return false;
  const MapMessage message{node, received, body, *map};
  if (!mapAwaitsAnswer(message)) return false;
  // Destinations that the map cannot take are neither decoded nor counted, and the restore still
  // succeeds. A unicast map that kept its destination, num_dests 1, thus accepts an answer that
  // names one again.
  const bool addsDestinations = body.count > 0 && hasRoomForDestination(*map);
  // Too large a number is refused even when the destinations would have been passed over.
  if (body.count > mostMapDestinations || (addsDestinations && !readEntry(node, received, body)))
    return refuseUndecoded(message);
  vyr_log(node.logger, mapRestored, body.slot, map->topic_type, map->transport, node.client.id(), node.id(),
          node.client.serverId(), node.numTmapRecs);
  if (!addsDestinations) return true;
  accept(message);
  tellDestinationsAdded(message);
  return true;
}

// The updates that were missed are asked for. One that is not counted now comes again after a heartbeat.
void countUpdate(twbCMNode& node, SequenceNumber number) {
  // With 5 counted and 8 arriving, the updates up to 7 are asked for, and 8 is counted if that
  // request could be made. A number that is not newer changes nothing, so an update that arrives
  // again does not set the count back.
  if (node.update_sqn.before(number) && requestMapUpdates(node, number - 1)) node.update_sqn = number;
}

bool takeUpdate(twbCMNode& node, ReceivedMessage& received, MapBody& body) {
  // Decoded before the map is looked for, because whether the update may be counted depends on the
  // decoding and not on the slot being valid.
  const bool decoded = readEntry(node, received, body);
  MapRecord* map = findMap(node, received, body.slot, slotNotValid);
  // One that has overtaken its map's answer stays uncounted, and is asked for until the map can take it.
  const bool isEarly =
      map != nullptr && (map->status == MapStatus::requested || map->status == MapStatus::restoring);
  // An update that is decoded but then refused, because of its slot, transport or status, is
  // counted all the same. Otherwise it would be asked for again and again with the same outcome.
  if (decoded && !isEarly) countUpdate(node, body.updateSqn);
  if (map == nullptr) return false;
  const MapMessage message{node, received, body, *map};
  if (!decoded) return refuseUndecoded(message);
  if (updateFitsMap(message)) {
    accept(message);
    tellDestinationsAdded(message);
    return true;
  }
  // The handler gives false for this update, which would leave its request outstanding, though no
  // repetition could make it fit. So the request is ended here, and the pointer is cleared so that
  // the caller does not use it again. The request of an early update stays outstanding on purpose,
  // since the map can take that update later.
  if (received.request != nullptr && !isEarly)
    endRequest(node.client, *std::exchange(received.request, nullptr), Ending::answered);
  return false;
}

// An empty text is accepted, and for the connection it has a meaning: there is no store.
bool readStoreText(PacketReader& in, std::string& text) {
  text = readShortText(in);
  return in.ok() && text.size() <= longestMapText;
}

}  // namespace

bool handleMapMessage(twbCMClientInstance& client, ReceivedMessage& message) {
  MapBody body;
  body.nodeId = message.body.u64();
  // The number stands between the node and the slot, so it must be read at this place and for
  // updates alone.
  if (isUpdate(message.type)) body.updateSqn = {message.body.u32()};
  body.slot = message.body.u32();
  body.count = message.body.u16();
  // The node is needed before the rest can be read, as the version that decides the form of the
  // destinations is taken from its client.
  twbCMNode* node = message.body.ok() ? findNode(client, message, body.nodeId, nodeUnknown) : nullptr;
  if (node == nullptr) return false;
  if (isUpdate(message.type)) return takeUpdate(*node, message, body);
  return (isRestoreAnswer(message.type) ? takeRestoreAnswer : takeResolveAnswer)(*node, message, body);
}

bool handleMapRemoved(twbCMClientInstance& client, ReceivedMessage& message) {
  const std::uint64_t nodeId = message.body.u64();
  const std::uint32_t slot = message.body.u32();
  twbCMNode* node = message.body.ok() ? findNode(client, message, nodeId, removalNodeUnknown) : nullptr;
  const MapRecord* map = node != nullptr ? findMap(*node, message, slot, removalSlotNotValid) : nullptr;
  if (map == nullptr) return false;
  // The removal is carried out for a request that still has its map. A late answer must not clear
  // the slot, which may be in use for another topic by now.
  if (hasLostItsMap(client, *message.request)) {
    vyr_log(node->logger, notBeingRemoved, message.msg_sqn, message.req_sqn, message.type, slot,
            map->topic_type, map->transport, client.id(), node->id(), client.serverId(), map->status);
    return false;
  }
  // The log entry and the clearing are shared with other places that learn that the manager has
  // dropped a map.
  clearRemovedMap(*node, static_cast<std::int32_t>(slot));
  return true;
}

bool handleStoreLocation(twbCMClientInstance& client, ReceivedMessage& message) {
  PacketReader& in = message.body;
  const std::uint64_t nodeId = in.u64();
  const std::uint32_t slot = in.u32();
  twbCMStoreLocation location;
  location.version = clientVersion;
  if (!readStoreText(in, location.connection)) return false;
  // The source and the topic follow a connection that is not empty. After an empty one nothing
  // more is read, and both stay empty.
  if (!location.connection.empty() &&
      !(readStoreText(in, location.source) && readStoreText(in, location.topic)))
    return false;

  twbCMNode* node = findNode(client, message, nodeId, nodeUnknown);
  const MapRecord* map = node != nullptr ? findMap(*node, message, slot, storeSlotNotValid) : nullptr;
  if (map == nullptr) return false;
  // Having no store is an answer too. The warning is logged, and the waiting caller is still given
  // the location, with its empty connection.
  if (location.connection.empty()) vyr_log(node->logger, noStore);
  vyr_log(node->logger, storeResolved, map->entry != nullptr ? map->entry->topic_name.c_str() : "");
  // The waiter is written to as the last step, after every test, so an answer that is dropped
  // leaves it as it was.
  message.request->waiter->location = std::move(location);
  return true;
}

void clearRemovedMap(twbCMNode& node, std::int32_t slot) {
  const MapRecord& map = node.maps[static_cast<std::size_t>(slot)];
  // Logged before the map is cleared, because the text needs its type and transport. The number of
  // records is therefore given as it will be afterwards, one less than now.
  vyr_log(node.logger, mapRemoved, slot, map.topic_type, map.transport, node.client.id(), node.id(),
          node.client.serverId(), node.numTmapRecs - 1);
  clearMap(node, slot);
}

}  // namespace kx::twb::cm
