/*
 * Lays out an outgoing message: a length, a short header, then a body that depends on the sender,
 * the message type and the server's version. writeMessage writes the header and calls writeBody,
 * which parts answers to the manager from messages of a node and of the client instance. Node
 * messages without a case of their own go on to writeNotification if they carry a record. The
 * order of the writes is the wire format, and newer fields are added only for servers whose
 * version passes the matching speaks check.
 */
#include "lib/twb/src/coordination/message_bodies.h"

#include "lib/twb/src/coordination/client_messages.h"
#include "lib/twb/src/coordination/message_texts.h"
#include "lib/twb/src/coordination/record_codec.h"
#include "lib/twb/src/coordination/requests.h"
#include "lib/twb/src/coordination/topic_map_codec.h"

namespace kx::twb::cm {
namespace {

namespace says = client_messages;

// Fields that are narrower on the wire travel as their low bits.
void writeByte(PacketWriter& out, auto value) {
  out.u8(static_cast<std::uint8_t>(value));
}
void writeU16(PacketWriter& out, auto value) {
  out.u16(static_cast<std::uint16_t>(value));
}
void writeU32(PacketWriter& out, auto value) {
  out.u32(static_cast<std::uint32_t>(value));
}

void writeTopicName(PacketWriter& out, std::string_view name) {
  // Names in notification records do not pass through the checks on map requests, so a longer one
  // is cut here.
  writeShortText(out, name.substr(0, longestSentTopicName));
}

// A list that ends where the request's buffer does. Its count is written first and kept up.
class CutList {
 public:
  // counter_ remembers where the count stands, and the zero written there holds its place. A list
  // to which nothing is added is therefore already complete.
  explicit CutList(PacketWriter& out) : out_(out), counter_(out.position()) { out_.u16(0); }

  // False, with nothing written, when the entry and `bytesAfter` more do not fit.
  template <typename Write>
  bool add(std::size_t bytesAfter, Write&& write) {
    // The copy writes into the same buffer but has its own position. If the entry is given up,
    // out_ still stands before it, and the next write goes over the leftover bytes.
    PacketWriter tried = out_;
    write(tried);
    // bytesAfter keeps room for what must follow the list. Were the room 1000 and bytesAfter 1, an
    // entry ending at 999 would be kept and one ending at 1000 refused.
    if (!tried.ok() || tried.position() + bytesAfter > roomInRequestBuffer) return false;
    out_ = tried;
    // Updated with each entry, so the count matches the list wherever the list is cut.
    out_.at(counter_).u16(++count_);
    return true;
  }
  std::uint16_t count() const { return count_; }

 private:
  PacketWriter& out_;
  std::size_t counter_;
  std::uint16_t count_ = 0;
};

// ---- Connection ----

void writeHeartbeat(twbCMClientInstance& client, PacketWriter& out) {
  // This copy stays at the count's place while out moves on. The count is known only after the
  // loop, since nodes in other states are left out: with three nodes, one of them neither
  // connecting nor connected, it becomes 2.
  PacketWriter counter = out;
  out.u16(0);
  std::uint16_t count = 0;
  forEachNode(client, [&](const twbCMNode& node) {
    if (node.state != State::connecting && node.state != State::connected) return;
    out.u64(node.params.node_id);
    ++count;
  });
  counter.u16(count);
}

void writePort(const ReceiverPort& entry, std::int32_t version, PacketWriter& out) {
  const vyrPort& port = entry.port;
  writeU16(out, port.port_number);
  writeByte(out, port.type);
  // The priority stands between the type and the interface, so it cannot be moved down to the
  // other fields that older servers do not get.
  if (speaks2400(version)) writeByte(out, port.priority);
  writeShortText(out, wholeTextOf(port.networkInterface));
  if (!speaks2400(version)) return;

  // The byte tells the reader which of two layouts follows. A shared memory port without shm_info
  // is sent as 0 and takes the other layout, with its backup interface or an empty text.
  const bool sharedMemory = port.type == VYR_PORT_TYPE_SHM && entry.shm_info;
  writeByte(out, sharedMemory);
  if (sharedMemory) {
    writeByte(out, entry.shm_info->is_unicast);
    writeU32(out, entry.shm_info->size);
    writeShortText(out, wholeTextOf(entry.shm_info->name));
    writeByte(out, entry.shm_info->fault_detection_policy);
  } else {
    writeShortText(out, entry.backupInterface.value_or(""));
  }
  writeByte(out, port.backup_in_use);
  for (const std::int32_t id : {port.port_id, port.primary_if_id, port.backup_if_id}) writeU32(out, id);
}

void writePorts(const twbCMNode& node, PacketWriter& out) {
  // A port is not even tried with less room than this left. Were the room 1000, one would be tried
  // at position 900 but not at 901. The first port that is not added ends the list, and the log
  // gives how many were sent.
  constexpr std::size_t leastRoomForAPort = 100;
  CutList list(out);
  for (const ReceiverPort& port : node.ports) {
    if (out.position() + leastRoomForAPort <= roomInRequestBuffer &&
        list.add(0, [&](PacketWriter& entry) { writePort(port, node.client.server_version, entry); }))
      continue;
    return vyr_log(node.logger, says::portsCut, requestBufferSize, node.id(), node.ports.size(),
                   list.count());
  }
}

// Each version check adds fields behind those that older servers read, so a new field belongs in
// the block of its version and not among the earlier ones.
void writeConnectNode(const twbCMNode& node, PacketWriter& out) {
  const twbCMNodeParameters& params = node.params;
  const std::int32_t version = node.client.server_version;
  writeByte(out, params.node_type);
  writeShortText(out, wholeTextOf(params.application_id));
  writeShortText(out, wholeTextOf(params.client_id));
  writeShortText(out, wholeTextOf(params.local_unicast_addr));
  writePorts(node, out);
  if (speaks2400(version)) {
    writeByte(out, params.interfaces.size());
    for (const twbCMInterface& interface : params.interfaces) {
      writeU32(out, interface.net_if_id);
      writeU32(out, interface.protocol);
      writeLongText(out, interface.name);
    }
  }
  if (speaks2500(version)) {
    writeLongText(out, params.instance_name);
    writeLongText(out, node.host_name);
  }
  if (speaks2603(version)) writeLongText(out, {});  // room for an extension
}

// ---- Maps ----

void writeTopic(const OutgoingMessage& message, PacketWriter& out) {
  // The message must have an entry and a node, as both are used without a test. Resolve, store
  // location and restore messages all come through here.
  const twbCMTmapEntry& entry = *message.entry;
  const Logger logger = message.node->logger;
  const std::int32_t version = message.node->client.server_version;
  const bool forStore = isStoreLocationRequest(message.type);

  writeTopicName(out, entry.topic_name);
  writeU32(out, message.topic_id);
  twbcm_set_tmap_base_fields(entry, out);
  if (speaks2400(version)) twbcm_set_2_4_tmap_entry_fields(entry, out, logger);
  // Store requests get this group one step earlier than maps. A server that speaks 2400 but not
  // 2500 receives it for a store location and not for a map, and the 2.6 group goes out for maps
  // alone.
  if (forStore ? speaks2400(version) : speaks2500(version))
    twbcm_set_2_5_tmap_entry_fields(entry, out, logger);
  if (!forStore && speaks2603(version)) twbcm_set_2_6_tmap_entry_fields(entry, out, logger);
}

// Ports must lie in 0 to 65535 because writeU16 keeps only the low bits: 70000 would go out as
// 4464.
bool isValid(const twbCMTmapDest& dest) {
  return !dest.dest_address.empty() && std::in_range<std::uint16_t>(dest.port_number) &&
         std::in_range<std::uint16_t>(dest.repair_port);
}

void writeDestination(const OutgoingMessage& message, const twbCMTmapDest& dest, PacketWriter& out) {
  const Logger logger = message.node->logger;
  const std::int32_t version = message.node->client.server_version;
  writeShortText(out, dest.dest_address);
  writeU16(out, dest.port_number);
  writeU16(out, dest.repair_port);
  if (speaks2400(version)) twbcm_set_2_4_dest_fields(dest, out, logger);
  if (speaks2500(version)) twbcm_set_dest_lb_partition_id(dest, out);
  if (speaks2501(version)) twbcm_set_dest_poll_micro(dest, out);
  // The message type counts as well as the version, so a restored receiver map goes without these
  // fields.
  if (speaks2603(version) && message.type == TWBCM_MSG_RESTORE_TX_MAP)
    twbcm_set_2_6_dest_fields(dest, out, logger);
}

// Destinations that are not valid are logged and skipped, while the first one that does not fit
// ends the list. What is sent is thus the leading part of the valid ones, in their order. For a
// transmitter, each add keeps one byte back for the flag after the list.
void writeRestoredMap(const OutgoingMessage& message, PacketWriter& out) {
  const twbCMNode& node = *message.node;
  const twbCMTmapEntry& entry = *message.entry;
  const std::vector<twbCMTmapDest>& dests = entry.params.dests;
  const bool ofTransmitter = message.type == TWBCM_MSG_RESTORE_TX_MAP;

  writeTopic(message, out);
  CutList list(out);
  for (std::size_t index = 0; index < dests.size(); ++index) {
    const twbCMTmapDest& dest = dests[index];
    if (!isValid(dest)) {
      vyr_log(node.logger, says::restoreDestinationNotValid, dest.dest_address, dest.port_number,
              dest.repair_port, index, entry.topic_name, entry.topic_type, message.topic_id, node.id());
    } else if (!list.add(ofTransmitter ? 1 : 0,
                         [&](PacketWriter& to) { writeDestination(message, dest, to); })) {
      vyr_log(node.logger, says::restoreCut, message.type, entry.topic_name, entry.topic_type,
              message.topic_id, entry.params.transport, node.id(), dests.size(), list.count(),
              requestBufferSize);
      break;
    }
  }
  // topic_id is used here as the map's slot, so it must be a valid index into node.maps.
  if (ofTransmitter) out.u8(node.maps[static_cast<std::size_t>(message.topic_id)].append_active_receivers);
}

// ---- Notifications and uploads ----

void writeNames(const OutgoingMessage& message, PacketWriter& out) {
  writeTopicName(out, message.record->topic_name);
  writeU32(out, message.topic_id);
  writeShortText(out, message.record->object_name);
}

// The start shared by most topic notifications. Position requests and updates use writeNames alone
// and so carry no handles.
void writePrefix(const OutgoingMessage& message, PacketWriter& out) {
  writeNames(message, out);
  writeU16(out, message.record->topic_handle);
  writeU16(out, message.record->instance_handle);
}

void writeQualifier(const OutgoingMessage& message, PacketWriter& out) {
  if (speaks2603(message.node->client.server_version)) writeU16(out, message.record->qualifier);
}

template <typename Record>
void writeRecords(FieldTable table, std::span<const Record> records, PacketWriter& out) {
  // The count goes out first and nothing is cut as in CutList, so the number of records has to be
  // limited beforehand. For positions, positionsThatFit gives that limit.
  writeU16(out, records.size());
  for (const Record& record : records) twbcm_encode_record(table, &record, out);
}

bool writeNotification(const OutgoingMessage& message, PacketWriter& out) {
  const twbCMNotifyRecord& record = *message.record;
  switch (message.type) {
    case TWBCM_MSG_NOTIFY_TX_TOPIC_CREATED:
    case TWBCM_MSG_NOTIFY_RX_TOPIC_CREATED:
    case TWBCM_MSG_NOTIFY_TX_TOPIC_CLOSED:
    case TWBCM_MSG_NOTIFY_RX_TOPIC_CLOSED:
    case TWBCM_MSG_RESTORE_TX_TOPIC:
    case TWBCM_MSG_RESTORE_RX_TOPIC: writePrefix(message, out); return true;

    case TWBCM_MSG_NOTIFY_TX_DEST_ADDED:
    case TWBCM_MSG_RESTORE_TX_DEST:
    case TWBCM_MSG_NOTIFY_TX_DEST_REMOVED:
      writePrefix(message, out);
      writeU32(out, record.dest_id);
      // A removed destination is named by its id alone. Added and restored ones also carry their
      // records.
      if (message.type != TWBCM_MSG_NOTIFY_TX_DEST_REMOVED)
        writeRecords(destinationTable, record.destinations, out);
      return true;

    case TWBCM_MSG_DS_ADD_TOPIC:
    case TWBCM_MSG_RESTORE_DS_TOPIC:
    case TWBCM_MSG_DS_DEL_TOPIC:
      writePrefix(message, out);
      writeQualifier(message, out);
      if (message.type == TWBCM_MSG_DS_DEL_TOPIC) writeRecords(positionTable, record.positions, out);
      return true;

    case TWBCM_MSG_DS_GET_POSITION:
    case TWBCM_MSG_DS_POSITION_UPDATE:
      writeNames(message, out);
      writeQualifier(message, out);
      if (message.type == TWBCM_MSG_DS_POSITION_UPDATE) writeRecords(positionTable, record.positions, out);
      return true;

    case TWBCM_MSG_NOTIFY_RX_INSTANCE_CREATED:
    case TWBCM_MSG_NOTIFY_TX_INSTANCE_CREATED: writeU16(out, record.instance_handle); return true;

    case TWBCM_MSG_MON_TX_STREAM_ACK_STATS:
    case TWBCM_MSG_MON_TX_TOPIC_STREAM_STATS:
    case TWBCM_MSG_MON_RX_TOPIC_STREAM_STATS:
    case TWBCM_MSG_MON_RX_TOPIC_STATS:
    case TWBCM_MSG_MON_RX_TOPIC_CONFIG:
    case TWBCM_MSG_MON_TX_TOPIC_CONFIG:
    case TWBCM_MSG_MON_RX_TOPIC_LATENCY_INFO:
    case TWBCM_MSG_MON_TX_TOPIC_LATENCY_INFO:
    case TWBCM_MSG_MON_RX_TOPIC_LATENCY_CONFIG:
    case TWBCM_MSG_MON_TX_TOPIC_LATENCY_CONFIG:
    // Uploads about a topic first name it with the prefix, then join the uploads below, which have
    // none. record.upload writes the figures in both cases.
    case TWBCM_MSG_MON_RX_TOPIC_TIER_STATS: writePrefix(message, out); [[fallthrough]];
    case TWBCM_MSG_MON_TX_CONFIG_STATS:
    case TWBCM_MSG_MON_TX_STATS:
    case TWBCM_MSG_MON_RX_STATS:
    case TWBCM_MSG_MON_RX_CONFIG_STATS: record.upload(out); return true;

    default: return false;
  }
}

// ---- By sender ----

bool writeBodyOfNode(const OutgoingMessage& message, PacketWriter& out) {
  const twbCMNode& node = *message.node;
  // Written before the type is looked at, so the cases below add only what follows the id. A
  // disconnect needs nothing more.
  out.u64(node.params.node_id);
  switch (message.type) {
    case TWBCM_MSG_CONNECT_NODE: writeConnectNode(node, out); return true;
    case TWBCM_MSG_DISCONNECT_NODE: return true;

    case TWBCM_MSG_RESOLVE_TX_MAP:
    case TWBCM_MSG_RESOLVE_RX_MAP:
    case TWBCM_MSG_RX_STORE_LOCATION:
    case TWBCM_MSG_TX_STORE_LOCATION: writeTopic(message, out); return true;
    case TWBCM_MSG_RESTORE_TX_MAP:
    case TWBCM_MSG_RESTORE_RX_MAP: writeRestoredMap(message, out); return true;
    case TWBCM_MSG_REMOVE_MAP: writeU32(out, message.topic_id); return true;
    case TWBCM_MSG_GET_MAP_UPDATE: out.u32(message.update_sqn.value); return true;

    case TWBCM_MSG_TIER_LEADERSHIP_REQUEST:
      out.u64(node.params.tier_id);
      out.u8(node.leadership);
      return true;
    case TWBCM_MSG_TIER_LEADERSHIP_RELEASE: out.u64(node.params.tier_id); return true;

    // writeNotification uses the record without a test, so a message without one is reported as
    // unknown here.
    default: return message.record != nullptr && writeNotification(message, out);
  }
}

bool writeBodyOfInstance(twbCMClientInstance& client, MessageType type, PacketWriter& out) {
  switch (type) {
    case TWBCM_MSG_HEARTBEAT: writeHeartbeat(client, out); return true;
    case TWBCM_MSG_CONNECT:
      out.u16(client.receive_socket.port);
      writeU32(out, client.heartbeat_timeout_milli);
      return true;
    // A disconnect is known but has no body. Any other type that gets here gives false.
    default: return type == TWBCM_MSG_DISCONNECT;
  }
}

bool writeBody(twbCMClientInstance& client, const OutgoingMessage& message, PacketWriter& out) {
  // Answers are told apart first, whether or not a node is set, and carry no node id. They need a
  // record, which holds the id being answered and the result.
  if (!isAnswerToManager(message.type))
    return message.node != nullptr ? writeBodyOfNode(message, out)
                                   : writeBodyOfInstance(client, message.type, out);
  out.u32(message.req_sqn);
  writeU16(out, statusSuccess);  // a failure shows in the result alone
  out.u64(message.record->answered_id);
  writeU32(out, message.record->result);
  return true;
}

}  // namespace

// Returns false for a type that has no body layout. The header and length are written even then,
// so the result has to be checked before the bytes are used.
bool writeMessage(twbCMClientInstance& client, const OutgoingMessage& message, PacketWriter& out) {
  PacketWriter length = out;
  out.u32(0);
  // Taken after the length field, so the length does not count its own four bytes. A disconnect of
  // the client instance has 2 for the type, 4 for the sequence number and 1 for the fragment mark:
  // the length is 7 and 11 bytes are written.
  const std::size_t start = out.position();
  out.u16(message.type);
  // The number is only read here and not moved on, so writing a message to measure it uses up no
  // sequence number.
  out.u32(client.msg_sqn.value);
  out.u8(0);  // not fragmented
  const bool known = writeBody(client, message, out);
  writeU32(length, out.position() - start);
  return known;
}

// Measures by really writing the message into client.message_area, which overwrites what was
// there. Positions already in the record take up room too, so the result is how many more can be
// added.
std::size_t positionsThatFit(twbCMClientInstance& client, const OutgoingMessage& message) {
  constexpr std::size_t positionLength = 36;
  PacketWriter out(client.message_area);
  writeMessage(client, message, out);
  // With 1300 bytes left, 1300 / 36 gives 36 positions. With fewer than 36 bytes left the division
  // gives 0 and the result is raised to 1, so a caller that splits its positions by this number
  // still moves forward.
  return std::max((client.message_area.size() - out.position()) / positionLength, std::size_t{1});
}

}  // namespace kx::twb::cm
