/*
 * Translates between plain structs and the data bytes of an Option. A maker strings the fields
 * together and its reader takes them in the same order, so the two must change together. Nothing
 * in the bytes names a field: position and the length bytes in front of variable parts are the
 * only guide. The head with type, length and word is added later, when the packet is encoded.
 */
#include "tests/twb/harness/options.h"

#include <bit>

namespace harness {
namespace {

// A count, three blank bytes and room for six checkpoints of 12 bytes: 4 + 6 * 12 = 76.
constexpr std::size_t CheckpointsSize = 76;
// As many bytes as lie between the status and the destination in the unicast option: 1 + 2 + 4 + 1
// + 1 + 2 + 4 + 2 + 2 = 19. The receiver's address thus stands where the destination would.
constexpr std::size_t ResponsePadding = 19;

// The length takes one byte, so 255 bytes are the most that it can tell.
Bytes counted(const Bytes& bytes) {
  return u8(bytes.size()) + bytes;
}

// Reads the data of an option to their end.
template <typename Read>
auto readWhole(const Packet& packet, OptionType type, Read read) {
  // A missing option ends here with Malformed. The end is checked after the fields, so that a
  // reader which takes too few of them does not go unnoticed.
  Reader in(packet.option(type).data);
  auto value = read(in);
  in.expectEnd();
  return value;
}

StreamInfo readStreamInfo(Reader& in) {
  StreamInfo info;
  info.destination = addressText(in.take(in.u8()));
  info.mode = in.u8();
  info.heartbeatTimeoutMilli = in.u32();
  // A braced list is evaluated from left to right, so the type is read before the length and the
  // data. As arguments of an ordinary call the reads could come in another order.
  for (int count = in.u8(); count > 0; --count) info.extensions.push_back({in.u8(), in.bytes(in.u8())});
  info.dataPort = in.u16();
  info.destinationRepairPort = in.u16();
  info.receiverRecords = in.u8();
  info.orderInformation = in.u8();
  info.properties = in.u8();
  info.ackRequest = in.u8();
  info.ackWindow = in.u16();
  info.ackIntervalMilli = in.u32();
  info.feedback = static_cast<Feedback>(in.u8());
  // These three bytes are optional and have no flag. Only bytes left over tell that they are
  // there; otherwise destinationId stays empty.
  if (!in.rest().empty()) {
    info.probe = in.u8();
    info.destinationId = in.u16();
  }
  return info;
}

// The same facts as for multicast, but in another order and with a status, a repair port and an
// id. Extensions, probe and destinationId keep their defaults.
StreamInfo readUnicastInfo(Reader& in) {
  StreamInfo info;
  info.status = static_cast<Handshake>(in.u8());
  info.ackRequest = in.u8();
  info.ackWindow = in.u16();
  info.ackIntervalMilli = in.u32();
  info.mode = in.u8();
  info.feedback = static_cast<Feedback>(in.u8());
  info.transmitterRepairPort = in.u16();
  info.heartbeatTimeoutMilli = in.u32();
  info.dataPort = in.u16();
  info.destinationRepairPort = in.u16();
  info.destination = addressText(in.take(in.u8()));
  info.p2pId = in.bytes(in.u8());
  info.receiverRecords = in.u8();
  info.properties = in.u8();
  info.orderInformation = in.u8();
  return info;
}

}  // namespace

Option streamInfoOption(const StreamInfo& info) {
  Bytes data = counted(addressBytes(info.destination)) + u8(info.mode) + u32(info.heartbeatTimeoutMilli) +
               u8(info.extensions.size());
  for (const StreamInfo::Extension& extension : info.extensions) {
    data += u8(extension.type) + counted(extension.data);
  }
  data += u16(info.dataPort) + u16(info.destinationRepairPort) + u8(info.receiverRecords) +
          u8(info.orderInformation) + u8(info.properties) + u8(info.ackRequest) + u16(info.ackWindow) +
          u32(info.ackIntervalMilli) + u8(static_cast<int>(info.feedback));
  // The probe flag travels only along with a destination id; set alone, it is not written.
  if (info.destinationId) data += u8(info.probe) + u16(*info.destinationId);
  return {OptionType::streamInfo, data};
}

Option unicastInfoOption(const StreamInfo& info) {
  return {OptionType::unicastInfo,
          u8(static_cast<int>(info.status)) + u8(info.ackRequest) + u16(info.ackWindow) +
              u32(info.ackIntervalMilli) + u8(info.mode) + u8(static_cast<int>(info.feedback)) +
              u16(info.transmitterRepairPort) + u32(info.heartbeatTimeoutMilli) + u16(info.dataPort) +
              u16(info.destinationRepairPort) + counted(addressBytes(info.destination)) +
              counted(info.p2pId) + u8(info.receiverRecords) + u8(info.properties) +
              u8(info.orderInformation)};
}

// The unicast option wins if a packet has both. If it has neither, the complaint names the
// multicast type.
StreamInfo streamInfoOf(const Packet& packet) {
  if (packet.has(OptionType::unicastInfo)) return readWhole(packet, OptionType::unicastInfo, readUnicastInfo);
  return readWhole(packet, OptionType::streamInfo, readStreamInfo);
}

// Shares its option type with unicastInfoOption, so the reader must know from the exchange which
// of the two to expect. For an IPv4 receiver the data has 1 + 19 + 1 + 4 = 25 bytes.
Option responseOption(const Response& response) {
  return {OptionType::unicastInfo, u8(static_cast<int>(response.status)) + Bytes(ResponsePadding, '\0') +
                                       counted(addressBytes(response.receiver))};
}

Response responseOf(const Packet& packet) {
  return readWhole(packet, OptionType::unicastInfo, [](Reader& in) {
    const auto status = static_cast<Handshake>(in.u8());
    if (in.take(ResponsePadding) != Bytes(ResponsePadding, '\0')) throw Malformed("a response is not blank");
    return Response{status, addressText(in.take(in.u8()))};
  });
}

Option messageInfoOption(const MessageInfo& info) {
  return {OptionType::messageInfo, u64(info.oldest) + u64(info.first) + u8(info.reliability)};
}

MessageInfo messageInfoOf(const Packet& packet) {
  return readWhole(packet, OptionType::messageInfo, [](Reader& in) {
    return MessageInfo{in.u64(), in.u64(), in.u8()};
  });
}

// The option has a fixed size. Two checkpoints fill 4 + 24 = 28 bytes and resize adds 48 zeros.
// More than six do not fit.
Option checkpointsOption(const std::vector<Checkpoint>& checkpoints) {
  Bytes data = u8(checkpoints.size()) + Bytes(3, '\0');
  for (const Checkpoint& checkpoint : checkpoints)
    data += u32(checkpoint.sequence) + u64(checkpoint.nextMessage);
  data.resize(CheckpointsSize);
  return {OptionType::checkpoints, data};
}

std::vector<Checkpoint> checkpointsOf(const Packet& packet) {
  return readWhole(packet, OptionType::checkpoints, [](Reader& whole) {
    // The inner reader covers the fixed block and is not asked for its end, because the places
    // after the counted checkpoints are unused. The outer one still finds bytes beyond the block.
    Reader in(whole.take(CheckpointsSize));
    std::vector<Checkpoint> checkpoints(in.u8());
    in.take(3);
    for (Checkpoint& checkpoint : checkpoints) checkpoint = {in.u32(), in.u64()};
    return checkpoints;
  });
}

// The times travel as the bit patterns of the doubles, so nothing is rounded on the way.
Option timestampOption(const Timestamp& times) {
  return {OptionType::timestamp,
          u64(std::bit_cast<std::uint64_t>(times.submitted)) + u64(std::bit_cast<std::uint64_t>(times.sent))};
}

Timestamp timestampOf(const Packet& packet) {
  return readWhole(packet, OptionType::timestamp, [](Reader& in) {
    return Timestamp{std::bit_cast<double>(in.u64()), std::bit_cast<double>(in.u64())};
  });
}

Option receiverReportOption(const ReceiverReport& report) {
  return {OptionType::receiverReport, report.receiver + u8(report.bufferUse) + u8(report.mandatory)};
}

ReceiverReport receiverReportOf(const Packet& packet) {
  return readWhole(packet, OptionType::receiverReport, [](Reader& in) {
    // A byte of 255 becomes a bufferUse of -1. Only the lowest bit of the last byte decides on
    // mandatory; the others are ignored.
    return ReceiverReport{in.bytes(8), static_cast<std::int8_t>(in.u8()), (in.u8() & 1) != 0};
  });
}

// Entries are counted, but a receiver is written without a length, so its size must be one that
// the other side expects.
Option receiverControlOption(const ReceiverControl& control) {
  Bytes data = u32(control.sequence) + u32(control.suspensionMilli) + u8(control.entries.size());
  for (const ReceiverControl::Entry& entry : control.entries) {
    data += u8(static_cast<int>(entry.action)) + entry.receiver;
  }
  return {OptionType::receiverControl, data};
}

// No count is written: the length of the option tells it, 12 bytes for three numbers.
Option nakListOption(const std::vector<std::uint32_t>& sequences) {
  Option list{OptionType::nakList};
  for (const std::uint32_t sequence : sequences) list.data += u32(sequence);
  return list;
}

std::vector<std::uint32_t> nakListOf(const Packet& packet) {
  std::vector<std::uint32_t> sequences;
  for (Reader in(packet.option(OptionType::nakList).data); !in.rest().empty();) sequences.push_back(in.u32());
  return sequences;
}

Option joinOption(std::uint32_t sequence) {
  return {OptionType::join, u32(sequence)};
}

std::uint32_t joinOf(const Packet& packet) {
  return readWhole(packet, OptionType::join, [](Reader& in) { return in.u32(); });
}

// The protocol goes into the word of the option's head, not into the data, which is the bare
// address.
Option sourceAddressOption(const std::string& address, std::uint16_t protocol) {
  return {OptionType::sourceAddress, addressBytes(address), protocol};
}

std::string sourceAddressOf(const Packet& packet) {
  return addressText(packet.option(OptionType::sourceAddress).data);
}

Option finOption() {
  return {OptionType::fin};
}

Option fastAckOption(bool wanted) {
  return {OptionType::fastAck, u8(wanted)};
}

// The name has neither a length nor a final zero, as the option's own length bounds it. At most
// 251 bytes fit beside the head.
Option topicNameOption(const std::string& name) {
  return {OptionType::topicName, name};
}

std::string topicNameOf(const Packet& packet) {
  return packet.option(OptionType::topicName).data;
}

}  // namespace harness
