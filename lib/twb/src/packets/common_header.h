// The 16 bytes that every packet begins with, and what stands in front of them on raw IP.
#pragma once

#include "lib/twb/src/packets/packet_reader.h"
#include "lib/twb/src/packets/packet_writer.h"

namespace kx::twb {

// NAK and ACK carry the two ports the other way round.
struct CommonHeader {
  std::uint16_t sourcePort = 0;
  std::uint16_t destinationPort = 0;
  PacketType type{};  // whatever the low four bits held
  std::uint8_t options = 0;
  std::uint16_t checksum = 0;
  Gsi gsi{};
  std::uint16_t tsduLength = 0;
};

CommonHeader readCommonHeader(PacketReader& in);
void writeCommonHeader(PacketWriter& out, const CommonHeader& header);

// What bytes 6 and 7 hold.
enum class Seal { checksum, length, none };

// The last write into a packet before it is sent.
void sealPacket(WritableBytes packet, Seal seal);
// A packet whose checksum field is 0 was sent without one, and passes.
bool checksumIsGood(Bytes packet);

// What follows the header that a raw IPv4 socket delivers. Empty when that header is not sound.
Bytes skipIpv4Header(Bytes datagram);

}  // namespace kx::twb
