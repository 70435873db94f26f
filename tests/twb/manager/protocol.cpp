/*
 * Translates between bytes and the structures of the protocol, without any state of its own.
 * Incoming bytes go through decodePacket, which splits them into messages, and decodeMessage,
 * which picks a layout by type and version. The readers take fields in the order of the bytes, so
 * their statements cannot be reordered, and bytes that do not fit end in Malformed. In the other
 * direction mapBody and bodyOf write bodies, and encode puts finished messages into a packet.
 */
#include "tests/twb/manager/protocol.h"

namespace manager {
namespace {

using harness::Malformed;
using harness::u16;
using harness::u32;
using harness::u64;
using harness::u8;

constexpr std::uint32_t Signature = 0x0A442081;
// The first length that is too long: 32767 bytes still pass.
constexpr std::size_t PacketLimit = 32768;
// Slots run from 0 to 4351.
constexpr std::uint32_t Slots = 4352;
constexpr std::size_t LongestTopicName = 250;

// Its text ends up in the manager's violations, so it says what is wrong with the message.
void require(bool holds, const char* otherwise) {
  if (!holds) throw Malformed(otherwise);
}

bool readFlag(Reader& in) {
  const int flag = in.u8();
  require(flag <= 1, "a flag is neither 0 nor 1");
  return flag == 1;
}

// ---- Topic maps ----

struct Blocks {
  // Layouts name the fields in the order of their bytes, with the size or kind of text behind the
  // colon; a name alone takes 4 bytes. Base is read in every version, the others only from their
  // version on and where their marker says so.
  const char *base, *of2400, *of2500, *of2603;
};
constexpr Blocks ReceiverBlocks{
    "protocol:1 reliability:1 brisk_lane_mode:1 enable_msg_properties:1 filter_by_stream_mode:1",
    "goback_time_milli stream_join_backtrack app_level_ack ackFeedback nackFeedback mandatory_acker "
    "msg_sqn_policy",
    "durable position_update_interval_ms position_update_interval_pckts", "logging_control"};
constexpr Blocks TransmitterBlocks{
    "protocol:1 reliability:1 brisk_lane_mode:1 enable_msg_properties:1 transport:1 feedback_mode:1 "
    "mbu_ipver:1",
    "is_late_join:1 heartbeat_timeout_milli heartbeat_interval_milli ack_timeout_milli ack_interval_milli "
    "ack_probe_milli max_ack_retries history_size_packets history_time_milli handshake_timeout_milli "
    "single_source_tier_topic:1 num_ackers num_mandatory_ackers fast_ack_notification tx_message_number "
    "authentication_message:short p2pId:short",
    "use_direct_send", "logging_control unacked_data_kbytes"};

bool hasFields(const Map& map, const char* marker) {
  // The lookup comes first, as a map that was not read from a message may have no marker at all.
  return map.parameters.numbers.contains(marker) && map.parameters[marker] == FieldsFollow;
}

std::optional<Balancing> readBalancing(Reader& in) {
  // The flag is the only byte when there is no balancing.
  if (!readFlag(in)) return std::nullopt;
  Balancing balancing;
  balancing.pending = in.u32();
  balancing.history = in.u32();
  balancing.cleaningPolicy = in.u16();
  balancing.partitions.resize(in.u16());
  for (Balancing::Partition& partition : balancing.partitions) {
    partition.id = in.u32();
    partition.topic = readShortText(in, LongestTopicName);
    partition.type = in.u16();
    partition.window = in.u32();
  }
  return balancing;
}

Bytes writeBalancing(const std::optional<Balancing>& balancing) {
  // Mirrors readBalancing: a single 0 stands for none.
  if (!balancing) return u8(0);
  Bytes bytes = u8(1) + u32(balancing->pending) + u32(balancing->history) + u16(balancing->cleaningPolicy) +
                u16(balancing->partitions.size());
  for (const Balancing::Partition& partition : balancing->partitions) {
    bytes += u32(partition.id) + shortText(partition.topic) + u16(partition.type) + u32(partition.window);
  }
  return bytes;
}

// Each version adds its block behind those of the older ones, so reading stops at the first that
// the version lacks. At 2500 these are the base and the blocks of 2400 and 2500.
void readBlocks(Reader& in, int version, Map& map) {
  const Blocks& blocks = map.ofTransmitter ? TransmitterBlocks : ReceiverBlocks;
  readFields(in, blocks.base, map.parameters);
  if (version <= 100) return;
  readFields(in, "marker_2400", map.parameters);
  if (hasFields(map, "marker_2400")) readFields(in, blocks.of2400, map.parameters);
  if (version <= 2400) return;
  readFields(in, "marker_2500", map.parameters);
  // Stands between the marker and its block and is there whatever the marker says, so it has to be
  // read before the marker is looked at.
  if (map.ofTransmitter) map.balancing = readBalancing(in);
  if (hasFields(map, "marker_2500")) readFields(in, blocks.of2500, map.parameters);
  if (version <= 2600) return;
  readFields(in, "marker_2603", map.parameters);
  if (hasFields(map, "marker_2603")) readFields(in, blocks.of2603, map.parameters);
}

// Towards the client the balancer's parameters stand last in their block, and only behind marker 2.
Bytes writeBlocks(int version, const Map& map) {
  const Blocks& blocks = map.ofTransmitter ? TransmitterBlocks : ReceiverBlocks;
  const auto block = [&](const char* marker, const char* layout) {
    // The marker is written in any case; only its fields depend on it.
    return writeFields(marker, map.parameters) +
           (hasFields(map, marker) ? writeFields(layout, map.parameters) : "");
  };
  Bytes bytes = writeFields(blocks.base, map.parameters) + block("marker_2400", blocks.of2400);
  // No check for version 100, because mapBody does not come here with it.
  if (version <= 2400) return bytes;
  bytes += block("marker_2500", blocks.of2500);
  if (map.ofTransmitter && hasFields(map, "marker_2500")) bytes += writeBalancing(map.balancing);
  if (version > 2600) bytes += block("marker_2603", blocks.of2603);
  return bytes;
}

void readDestinationFields(Reader& in, Destination& to) {
  to.protocol = in.u32();
  to.kind = in.u32();
  to.standby = in.u8();
  to.probeTimeoutMilli = in.u32();
  to.priority = in.u32();
  // The flag decides between the two forms: a pair of interfaces, or the description of shared
  // memory.
  if (!readFlag(in)) {
    to.primaryInterface = in.u32();
    to.backupInterface = in.u32();
    return;
  }
  require(to.kind == SharedMemoryKind, "a destination of another kind has shared memory");
  SharedMemory& memory = to.sharedMemory.emplace();
  memory.isUnicast = in.u8();
  memory.size = in.u32();
  memory.name = readShortText(in, 255);
  memory.faultDetection = in.u8();
}

// Later versions add their fields at the end, so the checks go from old to new. Kind, interfaces
// and shared memory are there only when the destination says that it has fields.
Destination readDestination(Reader& in, int version, bool ofTransmitter) {
  Destination to{.address = readShortText(in, 256)};
  require(!to.address.empty(), "a destination has no address");
  to.port = in.u16();
  to.repairPort = in.u16();
  // At version 100 the flag is not in the bytes, and the short circuit keeps it from being read.
  to.hasFields = version > 100 && readFlag(in);
  if (to.hasFields) readDestinationFields(in, to);
  if (version > 2400) to.partition = in.u32();
  if (version > 2500) to.pollMicro = in.u32();
  if (version > 2600 && ofTransmitter && to.hasFields) {
    to.pollPolicy = in.u8();
    to.threadPolicy = in.u8();
    if (to.sharedMemory) to.sharedMemory->singleSender = in.u8();
  }
  return to;
}

// Follows the order of readDestination, but writes the two policies for receivers' destinations as
// well.
Bytes writeDestination(int version, const Destination& to) {
  Bytes bytes = shortText(to.address) + u16(to.port) + u16(to.repairPort);
  if (version <= 100) return bytes;
  const bool isShared = to.kind == SharedMemoryKind;
  bytes += u8(to.hasFields);
  if (to.hasFields) {
    bytes += u32(to.protocol) + u32(to.kind) + u8(to.standby) + u32(to.probeTimeoutMilli) + u32(to.priority);
    // Shared memory is written only if the kind says so and its description is there; otherwise
    // the interfaces take its place.
    if (const auto& memory = to.sharedMemory; isShared && memory) {
      bytes += u8(1) + u8(memory->isUnicast) + u32(memory->size) + shortText(memory->name) +
               u8(memory->faultDetection);
    } else {
      bytes += u8(0) + u32(to.primaryInterface) + u32(to.backupInterface);
    }
  }
  if (version > 2400) bytes += u32(to.partition);
  if (version > 2500) bytes += u32(to.pollMicro);
  if (version > 2600 && to.hasFields) {
    bytes += u8(to.pollPolicy) + u8(to.threadPolicy);
    // Goes by the kind alone, so the byte is written as 0 when the description is absent.
    if (isShared) bytes += u8(to.sharedMemory ? to.sharedMemory->singleSender : 0);
  }
  return bytes;
}

// ---- The messages of a client ----

void readSlot(Reader& in, Received& message) {
  message.slot = in.u32();
  require(message.slot < Slots, "there is no such slot");
}

void readTopic(Reader& in, Received& message) {
  message.topic = readShortText(in, LongestTopicName);
  readSlot(in, message);
}

void readMapRequest(Reader& in, int version, Received& message) {
  const int type = message.type;
  readTopic(in, message);
  Map& map = message.map;
  map.topic = message.topic;
  // Set before the blocks are read, as it chooses between the layouts of transmitters and
  // receivers.
  map.ofTransmitter = type == ResolveTxMap || type == RestoreTxMap || type == TxStoreLocation;
  if (type == RxStoreLocation || type == TxStoreLocation) {
    require(version > 100, "version 100 knows no stores");
    // Store locations have the layout of 2500 whatever version is in use, so a manager of 2603
    // must not look for the newer block here.
    return readBlocks(in, 2500, map);
  }
  readBlocks(in, version, map);
  // Only a restored map brings its destinations along.
  if (type != RestoreTxMap && type != RestoreRxMap) return;
  for (int left = in.u16(); left > 0; --left) {
    map.destinations.push_back(readDestination(in, version, map.ofTransmitter));
  }
  // Behind the destinations, and only when a transmitter's map is restored.
  if (map.ofTransmitter) readFields(in, "append_active_receivers:1", message.fields);
}

Port readPort(Reader& in, int version) {
  // Braces evaluate their initializers from left to right, so the number is read before the kind.
  Port port{.number = in.u16(), .kind = in.u8()};
  if (version > 100) readFields(in, "priority:1", port.fields);
  port.interface = readShortText(in, 64);
  if (version <= 100) return port;
  const bool isShared = readFlag(in);
  // The flag repeats what the kind says. If they differed, the layout chosen below would not be
  // the one the kind calls for.
  require(isShared == (port.kind == SharedMemoryKind), "a port's form is not that of its kind");
  readFields(in, isShared ? "is_unicast:1 size name:short fault_detection_policy:1" : "backupInterface:short",
             port.fields);
  readFields(in, "backup_in_use:1 port_id primary_if_id backup_if_id", port.fields);
  return port;
}

// Version 100 ends after the ports and 2400 after the interfaces; 2500 adds the names of instance
// and host, whose lengths take 4 bytes, and 2603 an extension that must be empty.
Identity readIdentity(Reader& in, int version) {
  Identity node{.type = in.u8()};
  require(node.type >= ReceiverNode && node.type <= TierNode, "there is no such type of node");
  node.application = readShortText(in, 64);
  node.client = readShortText(in, 64);
  node.unicastAddress = readShortText(in, 256);
  for (int left = in.u16(); left > 0; --left) node.ports.push_back(readPort(in, version));
  if (version <= 100) return node;
  node.interfaces.resize(in.u8());
  for (Record& interface : node.interfaces) readFields(in, "net_if_id protocol name:long", interface);
  if (version <= 2400) return node;
  node.instanceName = in.bytes(in.u32());
  node.hostName = in.bytes(in.u32());
  if (version > 2600) require(in.u32() == 0, "the extension is not empty");
  return node;
}

void readNames(Reader& in, Received& message) {
  readTopic(in, message);
  message.object = readShortText(in);
}

// Topic, slot and object name as in readNames, then the two handles of 2 bytes each.
void readPrefix(Reader& in, Received& message) {
  readNames(in, message);
  message.topicHandle = in.u16();
  message.instance = in.u16();
}

void readDurable(Reader& in, int version, Received& message) {
  const int type = message.type;
  // These two types name the topic and object without handles. Reading handles here would eat the
  // bytes that follow.
  const bool hasHandles = type != PositionUpdate && type != GetPosition;
  hasHandles ? readPrefix(in, message) : readNames(in, message);
  require(type != PositionUpdate || message.slot == 0, "a position update names a slot");
  // Stands before the positions, so it is read even for types that end here.
  if (version > 2600) message.qualifier = in.u16();
  if (type != PositionUpdate && type != DeleteDurable) return;
  // Each position takes 36 bytes: 4 of kind and four numbers of 8.
  message.positions.resize(in.u16());
  for (Position& position : message.positions) {
    position.kind = in.u32();
    position.startTime = in.u64();
    position.endTime = in.u64();
    position.stream = in.u64();
    position.sequence = in.u64();
  }
}

void readDestinations(Reader& in, Received& message) {
  readPrefix(in, message);
  readFields(in, "destination", message.fields);
  // A removal names only the destination's identifier; the others go on with a list.
  if (message.type == TxDestRemoved) return;
  for (int left = in.u16(); left > 0; --left) {
    readFields(in, TransmitterDestinationLayout, message.destinations.emplace_back());
  }
}

void readUpload(Reader& in, Uploads uploads, Received& message) {
  const int type = message.type;
  const char* const layout = uploadLayout(type);
  // Types that no case of readBodyOfNode takes end up here, so this is also where unknown ones are
  // turned away.
  require(layout != nullptr, "no client sends this type");
  // These four concern the node as a whole and have no topic in front.
  if (type != TxConfig && type != TxStatistics && type != RxStatistics && type != RxConfig)
    readPrefix(in, message);
  Record& fields = message.fields;
  if (type == TxStreamStatistics || type == RxStreamStatistics) {
    readFields(in, "streams:2", fields);
    // Without streams the message ends here, with neither index nor statistics.
    if (fields["streams"] == 0) return;
  }
  if (type == TxStreamStatistics) require(fields["streams"] == 1, "a transmitter topic has several streams");
  if (type == RxStreamStatistics) {
    readFields(in, "stream_index:2", fields);
    // The index counts from 0: with 2 streams it is 0 or 1.
    require(fields["stream_index"] < fields["streams"], "there is no such stream");
  }
  // Both have to use up the same bytes, because decodeMessage expects the end right after.
  uploads == Uploads::kept ? readFields(in, layout, fields) : checkFields(in, layout);
}

void readBodyOfNode(Reader& in, int version, Uploads uploads, Received& message) {
  // Every message that comes here starts with its node.
  message.node = in.u64();
  switch (message.type) {
    case ConnectNode: message.identity = readIdentity(in, version); return;
    case DisconnectNode: return;
    case ResolveTxMap:
    case ResolveRxMap:
    case RestoreTxMap:
    case RestoreRxMap:
    case RxStoreLocation:
    case TxStoreLocation: return readMapRequest(in, version, message);
    case RemoveMap: return readSlot(in, message);
    case GetMapUpdate: return readFields(in, "update", message.fields);
    case TxTopicCreated:
    case RxTopicCreated:
    case TxTopicClosed:
    case RxTopicClosed:
    case RestoreTxTopic:
    case RestoreRxTopic: return readPrefix(in, message);
    case TxDestAdded:
    case TxDestRemoved:
    case RestoreTxDest: return readDestinations(in, message);
    case PositionUpdate:
    case GetPosition:
    case AddDurable:
    case DeleteDurable:
    case RestoreDurable: return readDurable(in, version, message);
    case RxInstanceCreated:
    case TxInstanceCreated: message.instance = in.u16(); return;
    case LeadershipRequest: return readFields(in, "tier:8 leads:1", message.fields);
    case LeadershipRelease: return readFields(in, "tier:8", message.fields);
    default: return readUpload(in, uploads, message);
  }
}

void readAnswer(Reader& in, Received& message) {
  // The number that transmit gave the request; the manager files the answer under it.
  message.fields.numbers["request"] = in.u32();
  require(in.u16() == Success, "an answer has a status");
  message.node = in.u64();
  readFields(in, "result", message.fields);
}

}  // namespace

bool isRequestOfManager(int type) {
  const bool inRange = (type >= SetRxLogLevel && type <= SetTxLatency) ||
                       (type >= SetTierLogLevel && type <= ResetTierStatistics);
  // Requests have even numbers and their answers the next odd one. A caller that holds an answer
  // therefore asks with its type less 1.
  return inRange && type % 2 == 0;
}

bool Map::followsReceivers() const {
  constexpr int Unicast = 2, Mbu = 3, Balanced = 5;
  // A receiver's map counts as 0, which is none of the three.
  const std::int64_t transport = ofTransmitter ? parameters["transport"] : 0;
  return transport == Unicast || transport == Mbu || transport == Balanced;
}

Packet decodePacket(std::string_view bytes) {
  require(bytes.size() < PacketLimit, "the packet is too long");
  Reader in(bytes);
  require(in.u32() == Signature, "the packet has no signature");
  Packet packet;
  packet.version = in.u32();
  packet.service = in.u16();
  packet.source = in.u64();
  packet.destination = in.u64();
  packet.sequence = in.u32();
  packet.messages.resize(in.u16());
  require(!packet.messages.empty(), "the packet has no message");
  const std::size_t length = in.u32();
  // The length counts all that follows it, including the 4 bytes of length before each message.
  // One message of 19 bytes gives 23.
  require(length == in.rest().size(), "the packet is not as long as it says");
  for (Bytes& message : packet.messages) message = in.bytes(in.u32());
  // The total can be right while the messages' own lengths add up to less; this finds the rest.
  in.expectEnd();
  return packet;
}

// The header comes to 36 bytes, in the order in which decodePacket reads it.
Bytes encode(const Packet& packet) {
  Bytes messages;
  for (const Bytes& message : packet.messages) messages += u32(message.size()) + message;
  return u32(Signature) + u32(packet.version) + u16(packet.service) + u64(packet.source) +
         u64(packet.destination) + u32(packet.sequence) + u16(packet.messages.size()) + u32(messages.size()) +
         messages;
}

int typeOf(std::string_view message) {
  // Reads with a Reader of its own, so decodeMessage still starts at the first byte.
  return Reader(message).u16();
}

Received decodeMessage(std::string_view bytes, int version, Uploads uploads) {
  Reader in(bytes);
  Received message{.type = in.u16(), .sequence = in.u32()};
  // A message in several fragments is not put together but reported.
  require(in.u8() == 0, "the message is a fragment");
  if (message.type == Heartbeat) {
    for (int left = in.u16(); left > 0; --left) message.nodes.push_back(in.u64());
  } else if (message.type == Connect) {
    // Answers are picked out before the messages of a node, since they start with the request's
    // number and not with the node. A Disconnect has no body, so it falls through to the check of
    // the end.
    readFields(in, "port:2 heartbeat_timeout_milli", message.fields);
  } else if (isRequestOfManager(message.type - 1)) {
    readAnswer(in, message);
  } else if (message.type != Disconnect) {
    readBodyOfNode(in, version, uploads, message);
  }
  // Bytes beyond the layout are a fault too, so a layout that is too short does not go unnoticed.
  in.expectEnd();
  return message;
}

Bytes bodyOf(const Request& request) {
  const Bytes node = u64(request.node), topic = u32(request.topicHandle) + shortText(request.topic);
  switch (request.type) {
    case SetRxLogLevel:
    case SetTxLogLevel:
    case SetTierLogLevel: return node + u32(request.level);
    case SetRxConfig:
    case SetTxConfig: return node + shortText(request.text);
    case SetRxLatency:
    case SetTxLatency: return node + topic + shortText(request.text);
    case ResetTxStatistics:
    case ResetRxStatistics:
    case ResetTierStatistics: return node;
    case ResetTxTopicStatistics:
    case ResetRxTopicStatistics:
    case ResetRxLatency:
    case ResetTxLatency: return node + topic;
    // Not Malformed, since here the calling code chose the type and not a client.
    default: throw std::invalid_argument("no request of a manager has this type");
  }
}

Bytes bodyOf(const std::vector<Position>& positions) {
  // The count takes 2 bytes and each position 36, so one position makes 38.
  Bytes bytes = u16(positions.size());
  for (const Position& at : positions) {
    bytes += u32(at.kind) + u64(at.startTime) + u64(at.endTime) + u64(at.stream) + u64(at.sequence);
  }
  return bytes;
}

Bytes mapBody(int type, int version, std::uint64_t node, std::uint32_t slot, const Map& map,
              std::uint32_t update) {
  constexpr int ReceiverTopic = 1, TransmitterTopic = 2;
  // A MapUpdate, and everything at version 100, carries the destinations alone: no kind before
  // each, no topic name and no blocks.
  const bool describesTopic = version > 100 && type != MapUpdate;
  Bytes bytes = u64(node);
  // The update's number stands before the slot, and only in these two types.
  if (type == MapUpdate || type == answerTo(GetMapUpdate)) bytes += u32(update);
  bytes += u32(slot) + u16(map.destinations.size());
  for (const Destination& to : map.destinations) {
    if (describesTopic) bytes += u8(to.kind);
    bytes += writeDestination(version, to);
  }
  // Comes before the early return, so the answer has this byte at version 100 too.
  if (type == answerTo(ResolveTxMap)) bytes += u8(map.followsReceivers());
  if (!describesTopic) return bytes;
  return bytes + shortText(map.topic) + u8(map.ofTransmitter ? TransmitterTopic : ReceiverTopic) +
         writeBlocks(version, map);
}

}  // namespace manager
