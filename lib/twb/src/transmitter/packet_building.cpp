#include "lib/twb/src/transmitter/packet_building.h"

#include <algorithm>

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

constexpr int traceBuildSpm = 513;
constexpr std::size_t nlaHeadLength = 4;
constexpr std::size_t checkpointLength = 12;

Bytes bytesOf(const VyrAddr& address) {
  return {address.bytes.data(), address.length};
}

std::uint16_t place(std::size_t position) {
  return static_cast<std::uint16_t>(position);
}

// Writes the parts that ODATA, SPM and NCF have in common, and notes where their fields lie.
struct Builder {
  const vyrTxTopic& topic;
  PacketWriter out;
  PacketLayout layout{};

  void header(PacketType type, std::uint8_t options) {
    writeCommonHeader(out, {.sourcePort = topic.sourcePort,
                            .destinationPort = topic.address.dataPort,
                            .type = type,
                            .options = options,
                            .gsi = topic.instance.gsi});
  }
  std::uint16_t nla(const VyrAddr& address) {
    const std::size_t position = out.position() + nlaHeadLength;
    out.nla(bytesOf(address));
    return place(position);
  }
};

std::uint8_t modeByte(const vyrTxTopic& topic, std::int32_t reliability) {
  constexpr std::uint8_t brisklaneBits[] = {0, modeBrisklaneLabel, modeBrisklaneBitmap, modeBrisklaneName};
  return static_cast<std::uint8_t>(brisklaneBits[topic.given().brisk_lane_mode] | reliability);
}

void writeAckTerms(Builder& b, std::uint8_t ackRequest) {
  b.out.u8(ackRequest);
  b.out.u16(static_cast<std::uint16_t>(std::min(b.topic.ackWindow, UINT16_MAX)));
  b.out.u32(static_cast<std::uint32_t>(b.topic.given().ack_interval_milli));
}

void writePorts(PacketWriter& out, const StreamAddress& address) {
  out.u16(address.dataPort);
  out.u16(address.repairPort);
}

void writeStreamInfo(Builder& b, std::uint8_t mode, std::uint8_t ackRequest) {
  const vyrTxTopic& topic = b.topic;
  PacketWriter& out = b.out;
  out.u8(static_cast<std::uint8_t>(topic.address.group.length));
  b.layout.groupAddress = place(out.position());
  out.bytes(bytesOf(topic.address.group));
  out.u8(mode);
  out.u32(static_cast<std::uint32_t>(topic.given().heartbeat_timeout_milli));
  out.u8(0);  // extension entries
  b.layout.ports = place(out.position());
  writePorts(out, topic.address);
  out.zeros(2);  // no receiver records, no order information
  out.u8(topic.given().enable_msg_properties != 0);
  writeAckTerms(b, ackRequest);
  out.u8(static_cast<std::uint8_t>(topic.feedback));
  if (!topic.isMbu()) return;
  b.layout.mbuFields = place(out.position());
  out.zeros(3);
}

void writeUnicastInfo(Builder& b, std::uint8_t mode, std::uint8_t ackRequest, bool inHandshake) {
  const vyrTxTopic& topic = b.topic;
  PacketWriter& out = b.out;
  out.u8(inHandshake ? handshakeInProgress : handshakeAccepted);
  writeAckTerms(b, ackRequest);
  out.u8(mode);
  out.u8(static_cast<std::uint8_t>(topic.feedback));
  out.u16(topic.instance.repairPort);
  out.u32(static_cast<std::uint32_t>(topic.given().heartbeat_timeout_milli));
  b.layout.ports = place(out.position());
  writePorts(out, topic.address);
  out.u8(static_cast<std::uint8_t>(topic.address.group.length));
  b.layout.groupAddress = place(out.position());
  out.bytes(bytesOf(topic.address.group));
  out.u8(static_cast<std::uint8_t>(topic.parameters.p2pId.size()));
  out.bytes(topic.parameters.p2pId);
  out.u8(0);  // no receiver records
  out.u8(topic.given().enable_msg_properties != 0);
  out.u8(0);  // no order information
}

// What a receiver needs to decide on a stream.
void writeDescription(Builder& b, OptionWriter& options, PacketType type, std::uint8_t ackRequest,
                      bool inHandshake) {
  const vyrTxTopic& topic = b.topic;
  const bool isData = type == PacketType::odata;
  const std::uint8_t mode =
      modeByte(topic, isData && topic.failover ? modeFailoverData : topic.reliability.load());
  options.begin(topic.isUnicast() ? VYR_OPT_UNICAST_INFO : VYR_OPT_STREAM_INFO);
  if (topic.isUnicast())
    writeUnicastInfo(b, mode, ackRequest, inHandshake);
  else
    writeStreamInfo(b, mode, ackRequest);

  if (!topic.parameters.authentication.empty()) {
    options.begin(VYR_OPT_AUTH_MESSAGE);
    b.out.bytes(topic.parameters.authentication);
  }
  if (isData && topic.namesItsSource()) {
    b.layout.sourceAddress =
        place(options.begin(VYR_OPT_SOURCE_ADDR, static_cast<std::uint16_t>(topic.protocols)));
    b.out.bytes(bytesOf(topic.address.source));
  }
  options.begin(VYR_OPT_TOPIC_NAME);
  b.out.bytes(topic.name.data(), topic.name.size());
}

void writeMessageInfo(Builder& b, OptionWriter& options, std::uint64_t nextMessage) {
  const vyrTxTopic& topic = b.topic;
  if (!topic.failover && topic.given().tx_message_number != VYR_TX_SQN_SEND) return;
  b.layout.messageInfo = place(options.begin(VYR_OPT_MSG_INFO));
  b.out.u64(topic.history.oldestMessage);
  b.out.u64(nextMessage);
  b.out.u8(static_cast<std::uint8_t>(topic.reliability));
}

void writeFastAckAndJoin(Builder& b, OptionWriter& options) {
  if (b.topic.given().fast_ack_notification != 0 && b.topic.acknowledged()) {
    b.layout.fastAck = place(options.begin(VYR_OPT_FAST_ACK));
    b.out.u8(0);
  }
  if (const std::optional<SequenceNumber> join = joinNumber(b.topic)) {
    b.layout.join = place(options.begin(PGM_OPT_JOIN));
    b.out.u32(join->value);
  }
}

void writeCheckpoints(PacketWriter& out, const std::vector<Checkpoint>& checkpoints) {
  out.u8(static_cast<std::uint8_t>(checkpoints.size()));
  out.zeros(3);
  for (const Checkpoint& checkpoint : checkpoints) {
    out.u32(checkpoint.sequence.value);
    out.u64(checkpoint.nextMessage);
  }
  out.zeros((mostCheckpoints - checkpoints.size()) * checkpointLength);
}

}  // namespace

std::optional<SequenceNumber> joinNumber(const vyrTxTopic& topic) {
  if (topic.given().is_late_join != 0) return topic.firstSequence;
  if (topic.feedback == VYR_FEEDBACK_WAIT1_ACK) return topic.acks.next;
  return std::nullopt;
}

void build_odata_options(vyrTxTopic& topic) {
  Packer& packer = topic.packer;
  packer.head.resize(longestPacketHead);
  Builder b{topic, PacketWriter(packer.head)};
  b.header(PacketType::odata, optionsPresent);
  b.out.zeros(dataHeaderLength - commonHeaderLength);

  OptionWriter options(b.out);
  writeMessageInfo(b, options, packer.nextMessage);
  writeFastAckAndJoin(b, options);
  if (!topic.isUnicast() || topic.inHandshake()) writeDescription(b, options, PacketType::odata, 0, true);
  if (topic.latency.packetsCarryTimes) {
    b.layout.timestamp = place(options.begin(VYR_OPT_TIMESTAMP));
    b.out.zeros(timestampOptionLength - optionHeadLength);
  }
  options.finish();
  packer.head.resize(b.out.position());
  packer.layout = b.layout;
}

PacketLayout BuildSpmPacket(vyrTxTopic& topic, bool endsStream) {
  const OperationTrace trace(traceBuildSpm);
  Sender& sender = topic.sender;
  sender.spm.resize(longestPacketHead);
  Builder b{topic, PacketWriter(sender.spm)};
  b.header(PacketType::spm, optionsPresent);
  b.out.u32(sender.spmSequence);
  b.out.u32(topic.history.trail.load().value);
  b.out.u32(topic.history.lead.load().value);
  b.layout.sourceAddress = b.nla(topic.address.source);

  OptionWriter options(b.out);
  writeMessageInfo(b, options, sender.nextMessage);
  if (topic.failover) {
    options.begin(VYR_OPT_MSG_CHECKPOINTS);
    writeCheckpoints(b.out, sender.checkpoints);
    sender.checkpoints.clear();
  }
  writeFastAckAndJoin(b, options);
  b.layout.endsStream = endsStream;
  if (endsStream) options.begin(PGM_OPT_FIN);
  writeDescription(b, options, PacketType::spm, takeAckRequest(topic), topic.inHandshake());
  options.finish();
  sender.spm.resize(b.out.position());
  sender.spmLength = static_cast<std::int32_t>(sender.spm.size());
  return b.layout;
}

void buildNcf(const vyrTxTopic& topic, const Feedback& nak, Packet& ncf) {
  Builder b{topic, PacketWriter(ncf.room())};
  b.header(PacketType::ncf, nak.nakList ? optionsPresent | optionsForTheNetwork : 0);
  b.out.u32(nak.sequence.value);
  b.layout.sourceAddress = b.nla(topic.address.source);
  b.layout.groupAddress = b.nla(topic.address.group);
  if (nak.nakList) {
    OptionWriter options(b.out);
    options.begin(PGM_OPT_NAK_LIST);
    b.out.bytes(*nak.nakList);
    options.finish();
  }
  ncf.length = static_cast<std::uint32_t>(b.out.position());
  ncf.layout = b.layout;
}

void addressPacket(WritableBytes packet, const PacketLayout& layout, const Destination& destination,
                   bool probe) {
  const StreamAddress& address = destination.address;
  PacketWriter(packet, destinationPortOffset).u16(address.dataPort);
  if (layout.sourceAddress != 0) PacketWriter(packet, layout.sourceAddress).bytes(bytesOf(address.source));
  if (layout.groupAddress != 0) PacketWriter(packet, layout.groupAddress).bytes(bytesOf(address.group));
  if (PacketWriter ports(packet, layout.ports); layout.ports != 0) writePorts(ports, address);
  if (layout.mbuFields == 0) return;
  PacketWriter fields(packet, layout.mbuFields);
  fields.u8(probe);
  fields.u16(destination.id);
}

}  // namespace kx::twb::tx
