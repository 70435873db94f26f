// The packets of the multicast protocol, read and written by hand. Addresses are texts.
#pragma once

#include <optional>
#include <vector>

#include "tests/twb/harness/bytes.h"

namespace harness {

inline constexpr int PgmProtocol = 113;

enum class Type : std::uint8_t { spm = 0, odata = 4, rdata = 5, nak = 8, ncf = 10, ack = 11 };

// What the packet travels in, which decides what its checksum field holds.
enum class Carrier { udp, rawIp, tcp };

enum class OptionType : std::uint8_t {
  length = 0x00,
  nakList = 0x02,
  join = 0x03,
  fin = 0x0E,
  messageInfo = 0x20,
  streamInfo = 0x21,
  topicName = 0x22,
  checkpoints = 0x23,
  sourceAddress = 0x24,
  fastAck = 0x25,
  unicastInfo = 0x28,
  authentication = 0x29,
  timestamp = 0x30,
  receiverReport = 0x31,
  receiverControl = 0x32,
};

// Bits of the options byte.
inline constexpr std::uint8_t OptionsPresent = 0x01;
inline constexpr std::uint8_t OptionsForNetwork = 0x02;
inline constexpr std::uint8_t OptionsCarryTimes = 0x04;

// options.h makes and reads the data of each type.
struct Option {
  OptionType type{};
  Bytes data{};            // from its byte 4
  std::uint16_t word = 0;  // its bytes 2 and 3

  bool operator==(const Option&) const = default;
};

struct Packet {
  std::uint16_t sourcePort = 0;
  std::uint16_t destinationPort = 0;
  Type type = Type::odata;
  // `decode` fills this in. Where it is absent `encode` writes what the type and the options ask for.
  std::optional<std::uint8_t> optionsByte{};
  std::uint16_t checksum = 0;  // as it was read; `encode` makes its own
  Bytes gsi = Bytes(6, '\0');

  std::uint32_t sequence = 0;
  std::uint32_t trail = 0;          // SPM and data
  std::uint32_t lead = 0;           // SPM
  std::string source{};             // SPM, NAK, NCF and ACK
  std::string group{};              // NAK, NCF and ACK
  std::uint16_t destinationId = 0;  // NAK and ACK

  std::vector<Option> options{};  // in their order, without the one that gives their length
  Bytes payload{};

  bool isData() const { return type == Type::odata || type == Type::rdata; }
  bool has(OptionType wanted) const;
  const Option& option(OptionType wanted) const;  // throws when it is absent
  void set(const Option& option);                 // in place of the one of its type, else at the end
  void remove(OptionType unwanted);
  std::vector<OptionType> optionTypes() const;

  // Where NAKs and ACKs go: the end of the GSI.
  std::uint16_t repairPort() const;
  // The numbers that a NAK, NCF or ACK is about: its own, unless it is an ACK, and those of its list.
  std::vector<std::uint32_t> requested() const;
};

Bytes encode(const Packet& packet, Carrier carrier = Carrier::udp);

// Strict: every length, the end mark and the reserved fields must be right. The checksum field is not looked
// at.
Packet decode(std::string_view bytes);

// The same, and the field must hold what the carrier asks for.
Packet decodeChecked(std::string_view bytes, Carrier carrier);

// Writes the checksum field anew, for bytes that were changed after `encode`.
void seal(Bytes& packet, Carrier carrier);
bool hasRightChecksum(std::string_view packet);

// Cuts the first whole packet off the bytes of a TCP stream.
std::optional<Bytes> takePacket(Bytes& stream);

}  // namespace harness
