// The names of what travels: PGM (RFC 3208), our acknowledgement and our options. Fields are big-endian.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace kx::twb {

using Bytes = std::span<const std::uint8_t>;
using WritableBytes = std::span<std::uint8_t>;

inline constexpr std::size_t largestPacket = 65000;

// ---- Common header ----

enum class PacketType : std::uint8_t { spm = 0, odata = 4, rdata = 5, nak = 8, ncf = 10, ack = 11 };
inline constexpr std::uint8_t packetTypeBits = 0x0F;

// Bits of the options byte.
inline constexpr std::uint8_t optionsPresent = 0x01;
inline constexpr std::uint8_t optionsForTheNetwork = 0x02;
inline constexpr std::uint8_t optionsCarryTimes = 0x04;

// Global source identifier: a transmitter's identity address and its repair port.
using Gsi = std::array<std::uint8_t, 6>;

inline constexpr std::size_t commonHeaderLength = 16;
inline constexpr std::size_t dataHeaderLength = 24;  // ODATA and RDATA, up to their options

// Where the fields lie that are set when a packet is finished or sent.
inline constexpr std::size_t destinationPortOffset = 2;
inline constexpr std::size_t packetTypeOffset = 4;
inline constexpr std::size_t optionsByteOffset = 5;
inline constexpr std::size_t checksumOffset = 6;  // the checksum on raw IP, else the packet's length or 0
inline constexpr std::size_t tsduLengthOffset = 14;
inline constexpr std::size_t dataTrailOffset = 20;

// Family of a network-layer address (NLA).
inline constexpr std::uint16_t afiIpv4 = 1;
inline constexpr std::uint16_t afiIpv6 = 2;

// 0 for a family that nobody sends.
constexpr std::size_t addressLengthOfAfi(std::uint16_t afi) {
  return afi == afiIpv4 ? 4 : afi == afiIpv6 ? 16 : 0;
}
constexpr std::uint16_t afiOfAddressLength(std::size_t length) {
  return length == 4 ? afiIpv4 : afiIpv6;
}

// ---- Options ----

// An option is its type, its whole length, two more bytes and its data. Nothing is padded.
enum OptionType : std::uint8_t {
  PGM_OPT_LENGTH = 0x00,
  PGM_OPT_NAK_LIST = 0x02,
  PGM_OPT_JOIN = 0x03,
  PGM_OPT_FIN = 0x0E,
  VYR_OPT_MSG_INFO = 0x20,
  VYR_OPT_STREAM_INFO = 0x21,
  VYR_OPT_TOPIC_NAME = 0x22,
  VYR_OPT_MSG_CHECKPOINTS = 0x23,
  VYR_OPT_SOURCE_ADDR = 0x24,
  VYR_OPT_FAST_ACK = 0x25,
  VYR_OPT_UNICAST_INFO = 0x28,
  VYR_OPT_AUTH_MESSAGE = 0x29,
  VYR_OPT_TIMESTAMP = 0x30,
  VYR_OPT_RECEIVER_REPORT = 0x31,
  VYR_OPT_RECEIVER_CONTROL = 0x32,
};
inline constexpr std::uint8_t optionTypeBits = 0x7F;
inline constexpr std::uint8_t optionEnd = 0x80;  // in the type byte of the last option

inline constexpr std::size_t optionHeadLength = 4;
inline constexpr int mostOptions = 17;  // a reader walks no further
inline constexpr std::size_t mostListedNaks = 62;
inline constexpr std::size_t mostCheckpoints = 6;
inline constexpr std::size_t timestampOptionLength = 20;

// The mode byte of VYR_OPT_STREAM_INFO and VYR_OPT_UNICAST_INFO.
inline constexpr std::uint8_t modeReliabilityBits = 0x1F;
inline constexpr std::uint8_t modeBrisklaneLabel = 0x80;
inline constexpr std::uint8_t modeBrisklaneBitmap = 0x40;
inline constexpr std::uint8_t modeBrisklaneName = 0xC0;
inline constexpr std::uint8_t modeFailoverData = 4;  // stands for every failover reliability in ODATA

// Their ACK-request byte: this bit, or above it the probability, in 127ths, of leaving an ACK out.
inline constexpr std::uint8_t ackRequestNow = 0x01;

// The status byte of VYR_OPT_UNICAST_INFO.
inline constexpr std::uint8_t handshakeInProgress = 1;
inline constexpr std::uint8_t handshakeRejected = 2;
inline constexpr std::uint8_t handshakeAccepted = 3;

inline constexpr std::uint8_t reportMandatoryAcker = 0x01;  // flag of VYR_OPT_RECEIVER_REPORT

// Actions of VYR_OPT_RECEIVER_CONTROL.
inline constexpr std::uint8_t controlSuspendNaks = 1;
inline constexpr std::uint8_t controlExpel = 2;

// ---- Payload of ODATA and RDATA ----

// It begins with the format, a 16-bit message count and the fragment flag.
enum class PayloadFormat : std::uint8_t { plain = 0, brisklane = 10, properties = 11 };
enum class FragmentFlag : std::uint8_t { batch = 0, last = 1, first = 2, middle = 3 };

inline constexpr std::size_t payloadHeadLength = 4;
inline constexpr std::size_t batchedLengthWord = 2;  // before each message of a batch
inline constexpr std::size_t pieceHeadLength = 14;   // first sequence number, total, offset, length
inline constexpr int mostBatchedMessages = 256;

// Bits beside the length of a Brisklane name.
inline constexpr std::uint16_t nameFollows = 0x4000;
inline constexpr std::uint16_t nameInMessage = 0x8000;

inline constexpr std::size_t propertyBlockHeadLength = 8;
inline constexpr std::size_t propertyFixedLength = 14;  // an entry without its name and value

}  // namespace kx::twb
