/*
 * Decodes a datagram into a ReceivedPacket whose spans point into that datagram. decodePacket
 * checks the header and the checksum, then readBody picks a step by packet type; except for NAK
 * and ACK, the steps move one shared PacketReader from field to field. A step that fails notes its
 * reason through refuse() and gives false, which ends the steps above it. Reads past the end give
 * 0, so a step can read several fields and ask ok() once afterwards. Lists stay raw bytes until
 * EntryList is indexed.
 */
#include "lib/twb/src/packets/received_packet.h"

#include <algorithm>

#include "lib/twb/src/packets/feedback.h"

namespace kx::twb {
namespace {

// Lengths on the wire, not sizeof: a Checkpoint is 4 + 8 = 12 bytes there, whatever padding the
// struct has. A type without its own value gets 0, by which size() would divide.
template <typename Entry>
constexpr std::size_t entryLength = 0;
template <>
constexpr std::size_t entryLength<SequenceNumber> = 4;
template <>
constexpr std::size_t entryLength<Checkpoint> = 12;
template <>
constexpr std::size_t entryLength<ControlRequest> = 9;

void readEntry(PacketReader& in, SequenceNumber& entry) {
  entry.value = in.u32();
}
void readEntry(PacketReader& in, Checkpoint& entry) {
  entry.packet.value = in.u32();
  entry.message = in.u64();
}
void readEntry(PacketReader& in, ControlRequest& entry) {
  entry.action = in.u8();
  std::ranges::copy(in.bytes(entry.receiver.size()), entry.receiver.begin());
}

// Gives false, so that a step can end with it.
bool refuse(ReceivedPacket& packet, PacketFault fault, std::size_t detail = 0) {
  packet.fault = fault;
  packet.faultDetail = detail;
  return false;
}

bool isAddressLength(std::size_t length) {
  return length == 4 || length == 16;
}

// For a value that was just read from an option that may end before it.
template <typename Value>
std::optional<Value> ifPresent(Value value, const PacketReader& in) {
  return in.ok() ? std::optional(value) : std::nullopt;
}

// ---- Options ----

bool readStreamInfo(PacketReader& in, ReceivedPacket& packet) {
  const std::size_t length = in.u8();
  if (!in.ok()) return false;
  if (!isAddressLength(length)) {
    // The fault is noted but the option counts as read, so the options after it are still decoded.
    // No terms are set.
    refuse(packet, PacketFault::groupLength, length);
    return true;
  }
  StreamTerms& terms = packet.options.terms.emplace();
  terms.destination = in.bytes(length);
  if (!in.ok()) return false;

  // From here on the option may end at any point: once a read fails, the later optional fields
  // stay empty and the plain ones become 0 or false.
  terms.mode = ifPresent(in.u8(), in);
  terms.heartbeatTimeout = ifPresent(static_cast<std::int32_t>(in.u32()), in);
  // An extension is a type byte, a length byte and that many bytes, so one of length 3 takes 5
  // bytes. If the option ended before the count, the count reads as 0 and the loop is passed over.
  for (int extensions = in.u8(); extensions > 0; --extensions) {
    in.skip(1);  // its type: none is known yet
    in.skip(in.u8());
    if (!in.ok()) return false;
  }
  terms.dataPort = in.u16();
  terms.repairPort = in.u16();
  terms.receiverRecords = ifPresent(in.u8() != 0, in);
  terms.orderInformation = in.u8() != 0;
  terms.properties = in.u8() != 0;
  terms.ackRequest = ifPresent(in.u8(), in);
  terms.ackWindow = in.u16();
  terms.ackInterval = ifPresent(static_cast<std::int32_t>(in.u32()), in);
  terms.feedbackMode = ifPresent(in.u8(), in);
  terms.mbuProbe = ifPresent(in.u8(), in);
  terms.mbuDestination = in.u16();
  return true;
}

bool readUnicastInfo(PacketReader& in, ReceivedPacket& packet) {
  StreamTerms& terms = packet.options.terms.emplace();
  terms.unicast = true;
  terms.handshakeStatus = in.u8();
  terms.ackRequest = in.u8();
  terms.ackWindow = in.u16();
  terms.ackInterval = static_cast<std::int32_t>(in.u32());
  terms.mode = in.u8();
  terms.feedbackMode = in.u8();
  in.skip(2);  // the transmitter's repair port, which the GSI holds too
  terms.heartbeatTimeout = static_cast<std::int32_t>(in.u32());
  terms.dataPort = in.u16();
  terms.repairPort = in.u16();
  const std::size_t length = in.u8();
  // ok() is asked first so that a missing length byte, which reads as 0, counts as an option that
  // is too short and not as a bad length.
  if (in.ok() && !isAddressLength(length)) return refuse(packet, PacketFault::destinationLength, length);
  terms.destination = in.bytes(length);
  if (in.remaining() > 0) terms.p2pId = in.bytes(in.u8());
  if (!in.ok()) return false;

  terms.receiverRecords = ifPresent(in.u8() != 0, in);
  terms.properties = in.u8() != 0;
  terms.orderInformation = in.u8() != 0;
  return true;
}

bool readTopicName(Bytes name, ReceivedPacket& packet) {
  if (name.size() > longestTopicName) return refuse(packet, PacketFault::topicNameLength, name.size());
  packet.options.topicName = {reinterpret_cast<const char*>(name.data()), name.size()};
  return true;
}

bool readCheckpoints(PacketReader& in, PacketOptions& options) {
  const std::size_t count = in.u8();
  in.skip(3);
  // An option is at most 255 bytes long, so a count of 21 cannot fit (4 + 21 * 12 = 256); bytes()
  // then fails instead of giving a part.
  options.checkpoints = {in.bytes(count * entryLength<Checkpoint>)};
  return in.ok();
}

bool readControl(PacketReader& in, PacketOptions& options) {
  ReceiverControl& control = options.control.emplace();
  control.sequence.value = in.u32();
  control.suspensionMilli = static_cast<std::int32_t>(in.u32());
  control.requests.bytes = in.bytes(in.u8() * entryLength<ControlRequest>);
  return in.ok();
}

// False when the option cannot hold what its kind and its own lengths ask for.
bool readOption(const Option& option, ReceivedPacket& packet) {
  PacketOptions& options = packet.options;
  PacketReader in(option.data);
  switch (option.type) {
    case VYR_OPT_STREAM_INFO: return readStreamInfo(in, packet);
    case VYR_OPT_UNICAST_INFO: return readUnicastInfo(in, packet);
    case VYR_OPT_TOPIC_NAME: return readTopicName(option.data, packet);
    case VYR_OPT_MSG_CHECKPOINTS: return readCheckpoints(in, options);
    case VYR_OPT_RECEIVER_CONTROL: return readControl(in, options);
    case VYR_OPT_SOURCE_ADDR: options.sourceAddress = option.data; return isAddressLength(option.data.size());
    case PGM_OPT_NAK_LIST:
      options.nakList = {option.data};
      return option.data.size() % entryLength<SequenceNumber> == 0;
    case PGM_OPT_JOIN: options.join = {in.u32()}; break;
    case PGM_OPT_FIN: options.fin = true; break;
    case VYR_OPT_MSG_INFO: options.numbers = {in.u64(), in.u64(), in.u8()}; break;
    case VYR_OPT_FAST_ACK: options.fastAck = in.u8() != 0; break;
    case VYR_OPT_AUTH_MESSAGE: options.authentication = option.data; break;
    case VYR_OPT_TIMESTAMP:
      if ((packet.header.options & optionsCarryTimes) == 0) break;
      // The short form has only the time of sending.
      options.times = {option.length >= timestampOptionLength ? in.f64() : 0, in.f64()};
      break;
    default: break;
  }
  // Types without a case read nothing, so ok() is still true and an unknown option is no fault.
  return in.ok();
}

// Leaves the reader behind the options.
bool readOptions(PacketReader& in, ReceivedPacket& packet) {
  // A copy looks ahead, because the total counts the length option too and the walk below must
  // start at it.
  PacketReader head = in;
  const std::uint8_t firstType = head.u8() & optionTypeBits;
  packet.lastOptionLength = head.u8();
  const std::size_t total = head.u16();
  if (!head.ok() || firstType != PGM_OPT_LENGTH)
    return refuse(packet, PacketFault::noLengthOption, firstType);
  if (packet.lastOptionLength != optionHeadLength) return refuse(packet, PacketFault::option, firstType);

  OptionWalk walk(in.bytes(total));
  Option option;
  std::size_t walked = 0;
  bool sound = true;
  while (sound && walk.next(option)) {
    walked += option.length;
    sound = readOption(option, packet);
  }
  packet.lastOptionLength = option.length;
  // The end mark must fall on the last announced option: with 4 bytes for the length option, 8 for
  // a final join and a total of 16, walked is 12 and the options are refused.
  if (sound && !walk.broken() && walked == total) return true;
  // groupLength let the walk go on, so a failure after it has another cause and replaces it. A
  // fault noted by the failing option itself is kept.
  const bool explained = packet.fault != PacketFault::none && packet.fault != PacketFault::groupLength;
  return explained ? false : refuse(packet, PacketFault::option, option.type);
}

// ---- Packets, from behind their sequence number ----

bool readAddress(PacketReader& in, ReceivedPacket& packet, Bytes& address) {
  const Nla nla = readNla(in);
  address = nla.address;
  if (!in.ok()) return refuse(packet, PacketFault::tooShort);
  return !address.empty() || refuse(packet, PacketFault::family, nla.afi);
}

// The options are read without asking hasOptions(), so an SPM that has none is refused.
bool readSpm(PacketReader& in, ReceivedPacket& packet) {
  packet.trail.value = in.u32();
  packet.lead.value = in.u32();
  return readAddress(in, packet, packet.sourceNla) && readOptions(in, packet);
}

bool readData(PacketReader& in, ReceivedPacket& packet) {
  packet.trail.value = in.u32();
  packet.lead = packet.sequence;
  if (!in.ok()) return refuse(packet, PacketFault::tooShort);
  if (packet.hasOptions() && !readOptions(in, packet)) return false;
  // The payload must be exactly what is left: if the options end at byte 40 and the header says
  // 100, the packet has to be 140 bytes long, and 140 is the detail otherwise.
  if (in.remaining() != packet.header.tsduLength)
    return refuse(packet, PacketFault::length, in.position() + packet.header.tsduLength);
  packet.payload = in.rest();
  return true;
}

bool readNcf(PacketReader& in, ReceivedPacket& packet) {
  Bytes source, group;
  if (!readAddress(in, packet, source) || !readAddress(in, packet, group)) return false;
  return !packet.hasOptions() || readOptions(in, packet);
}

bool readNakOrAck(ReceivedPacket& packet) {
  Feedback feedback;
  // The feedback decoder gets the whole packet, not the reader's position. Of its faults only
  // family keeps its own name; the others become option.
  const FeedbackFault fault = decodeFeedback(packet.bytes, false, feedback);
  packet.lastOptionLength = feedback.refusedOption.length;
  if (fault == FeedbackFault::family) return refuse(packet, PacketFault::family, feedback.refusedAfi);
  if (fault != FeedbackFault::none) return refuse(packet, PacketFault::option, feedback.refusedOption.type);
  if (feedback.nakList) packet.options.nakList = {*feedback.nakList};
  return true;
}

bool readBody(PacketReader& in, ReceivedPacket& packet) {
  switch (packet.header.type) {
    case PacketType::spm: return readSpm(in, packet);
    case PacketType::odata:
    case PacketType::rdata: return readData(in, packet);
    case PacketType::ncf: return readNcf(in, packet);
    case PacketType::nak:
    case PacketType::ack: return readNakOrAck(packet);
  }
  // The switch has no default, so a type outside the listed ones ends here.
  return refuse(packet, PacketFault::type);
}

std::uint64_t streamIdOf(const ReceivedPacket& packet) {
  // A NAK or ACK travels towards the transmitter, so its destination port is the stream's source
  // port, and both directions give the same id.
  const bool fromTransmitter = packet.isSpm() || packet.isData() || packet.header.type == PacketType::ncf;
  std::array<std::uint8_t, 8> id;
  PacketWriter out(id);
  out.bytes(packet.header.gsi);
  out.u16(fromTransmitter ? packet.header.sourcePort : packet.header.destinationPort);
  return std::bit_cast<std::uint64_t>(id);
}

Bytes packetOf(Bytes datagram, Framing framing) {
  return framing == Framing::rawIpv4 ? skipIpv4Header(datagram) : datagram;
}

}  // namespace

template <typename Entry>
std::size_t EntryList<Entry>::size() const {
  return bytes.size() / entryLength<Entry>;
}

template <typename Entry>
Entry EntryList<Entry>::operator[](std::size_t index) const {
  // An index past the end gives an entry of zeros, as the reader then starts out failed.
  PacketReader in(bytes, index * entryLength<Entry>);
  Entry entry;
  readEntry(in, entry);
  return entry;
}

// The members are defined in this file only, so a new entry type needs its length, a readEntry and
// a line here.
template struct EntryList<SequenceNumber>;
template struct EntryList<Checkpoint>;
template struct EntryList<ControlRequest>;

ReceivedPacket decodePacket(Bytes datagram, Framing framing) noexcept {
  ReceivedPacket packet;
  packet.bytes = packetOf(datagram, framing);
  PacketReader in(packet.bytes);
  packet.header = readCommonHeader(in);
  if (!in.ok()) {
    refuse(packet, PacketFault::tooShort);
  } else if (framing != Framing::plain && !checksumIsGood(packet.bytes)) {
    refuse(packet, PacketFault::checksum);
  } else {
    packet.streamId = streamIdOf(packet);
    // A missing sequence number is not caught here: it reads as 0, and the steps that go on with
    // the failed reader refuse the packet.
    packet.sequence.value = in.u32();
    readBody(in, packet);
  }
  return packet;
}

bool carriesTimes(Bytes datagram, Framing framing) noexcept {
  return (PacketReader(packetOf(datagram, framing), optionsByteOffset).u8() & optionsCarryTimes) != 0;
}

}  // namespace kx::twb
