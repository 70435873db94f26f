// The receiver's decoder. It turns a datagram into a checked record before any stream is touched.
#pragma once

#include <optional>
#include <string_view>

#include "lib/twb/src/foundation/sequence_number.h"
#include "lib/twb/src/packets/common_header.h"

namespace kx::twb {

// What VYR_OPT_STREAM_INFO or VYR_OPT_UNICAST_INFO says. An option may end before any of the optional fields.
struct StreamTerms {
  bool unicast = false;
  Bytes destination;  // the group, or the receiver's own address
  std::optional<std::uint8_t> mode;
  std::optional<std::int32_t> heartbeatTimeout;
  std::uint16_t dataPort = 0;
  std::uint16_t repairPort = 0;
  std::optional<bool> receiverRecords;
  bool orderInformation = false;
  bool properties = false;
  std::optional<std::uint8_t> ackRequest;
  std::uint16_t ackWindow = 0;
  std::optional<std::int32_t> ackInterval;
  std::optional<std::uint8_t> feedbackMode;
  std::optional<std::uint8_t> mbuProbe;  // only an MBU stream has it
  std::uint16_t mbuDestination = 0;
  int handshakeStatus = -1;
  Bytes p2pId;
};

struct MessageNumbers {
  std::uint64_t oldest = 0;  // that the transmitter still holds
  std::uint64_t first = 0;   // of this packet; in an SPM, the next to be sent
  std::uint8_t reliability = 0;
};

struct Checkpoint {
  SequenceNumber packet;
  std::uint64_t message = 0;
};

struct ControlRequest {
  std::uint8_t action = 0;
  std::array<std::uint8_t, 8> receiver{};
};

struct PacketTimes {
  double submitted = 0;
  double sent = 0;
};

// Entries of one size, which are read when they are asked for.
template <typename Entry>
struct EntryList {
  Bytes bytes;

  std::size_t size() const;
  Entry operator[](std::size_t index) const;
};

struct ReceiverControl {
  SequenceNumber sequence;
  std::int32_t suspensionMilli = 0;
  EntryList<ControlRequest> requests;
};

struct PacketOptions {
  std::optional<StreamTerms> terms;
  std::string_view topicName;
  std::optional<SequenceNumber> join;
  bool fin = false;
  std::optional<MessageNumbers> numbers;
  std::optional<EntryList<Checkpoint>> checkpoints;
  Bytes sourceAddress;
  std::optional<bool> fastAck;
  Bytes authentication;
  std::optional<PacketTimes> times;  // of a packet that the transmitter sampled
  std::optional<ReceiverControl> control;
  std::optional<EntryList<SequenceNumber>> nakList;
};

enum class PacketFault {
  none,
  tooShort,  // for its IP header or its fixed part
  checksum,
  type,
  family,             // detail: the AFI
  noLengthOption,     // detail: the type of the first option
  topicNameLength,    // detail: that length
  groupLength,        // likewise; the other options are sound and were read
  destinationLength,  // likewise
  option,             // detail: its type
  length,             // detail: the length that the header gives the packet
};

inline constexpr std::size_t longestTopicName = 250;

// Its spans point into the datagram. The header holds unless the fault is tooShort.
struct ReceivedPacket {
  Bytes bytes;  // without an IP header
  PacketFault fault = PacketFault::none;
  std::size_t faultDetail = 0;
  std::uint8_t lastOptionLength = 0;

  CommonHeader header;
  std::uint64_t streamId = 0;  // in memory: the GSI, then the stream's source port as it travels
  SequenceNumber sequence;
  SequenceNumber trail;
  SequenceNumber lead;  // of a data packet: its own number
  Bytes sourceNla;      // of an SPM
  PacketOptions options;
  Bytes payload;

  bool isSpm() const { return header.type == PacketType::spm; }
  bool isOdata() const { return header.type == PacketType::odata; }
  bool isRdata() const { return header.type == PacketType::rdata; }
  bool isData() const { return isOdata() || isRdata(); }
  bool isFromReceiver() const { return header.type == PacketType::nak || header.type == PacketType::ack; }
  bool hasOptions() const { return (header.options & optionsPresent) != 0; }
};

// How a datagram arrived.
enum class Framing { plain, rawIpv4, rawIpv6 };

ReceivedPacket decodePacket(Bytes datagram, Framing framing) noexcept;

// Whether the transmitter sampled the packet for latency. Nothing else of it is checked.
bool carriesTimes(Bytes datagram, Framing framing) noexcept;

}  // namespace kx::twb
