/*
 * Reads and writes the header that packets share, and settles the field at checksumOffset. Sealing
 * and checking are two halves of one rule: a checksum of 0 means that there is none, so a computed
 * 0 has to be sent as something else. Sealing must come last, since a later change to the packet
 * would make the sum wrong.
 */
#include "lib/twb/src/packets/common_header.h"

#include <netinet/in.h>

#include <algorithm>

#include "lib/twb/src/foundation/text.h"

namespace kx::twb {
namespace {

constexpr std::size_t shortestIpv4Header = 20;
constexpr std::uint16_t checksumOfZero = 0xFFFF;

// In host order, because the packet writer puts fields into network order itself.
std::uint16_t checksumOf(Bytes packet) {
  return ntohs(inet_checksum(packet.data(), packet.size()));
}

}  // namespace

CommonHeader readCommonHeader(PacketReader& in) {
  CommonHeader header;
  header.sourcePort = in.u16();
  header.destinationPort = in.u16();
  header.type = static_cast<PacketType>(in.u8() & packetTypeBits);
  header.options = in.u8();
  header.checksum = in.u16();
  std::ranges::copy(in.bytes(header.gsi.size()), header.gsi.begin());
  header.tsduLength = in.u16();
  return header;
}

void writeCommonHeader(PacketWriter& out, const CommonHeader& header) {
  out.u16(header.sourcePort);
  out.u16(header.destinationPort);
  out.u8(static_cast<std::uint8_t>(header.type));
  out.u8(header.options);
  out.u16(header.checksum);
  out.bytes(header.gsi);
  out.u16(header.tsduLength);
}

void sealPacket(WritableBytes packet, Seal seal) {
  // For a checksum the field is first set to 0, because the sum covers the field too and an old
  // value would spoil it.
  PacketWriter(packet, checksumOffset)
      .u16(seal == Seal::length ? static_cast<std::uint16_t>(packet.size()) : 0);
  if (seal != Seal::checksum) return;
  const std::uint16_t sum = checksumOf(packet);
  // In one's complement 0xFFFF also stands for zero, so the receiver's sum still comes out as 0.
  PacketWriter(packet, checksumOffset).u16(sum == 0 ? checksumOfZero : sum);
}

bool checksumIsGood(Bytes packet) {
  return PacketReader(packet, checksumOffset).u16() == 0 || checksumOf(packet) == 0;
}

Bytes skipIpv4Header(Bytes datagram) {
  const std::uint8_t versionAndWords = PacketReader(datagram).u8();
  // The low four bits count 32-bit words: 0x45 gives 5 * 4 = 20 bytes, 0x46 gives 24 with one word
  // of options.
  const std::size_t length = std::size_t{versionAndWords & 0x0Fu} * 4;
  if (versionAndWords >> 4 != 4 || length < shortestIpv4Header) return {};
  return PacketReader(datagram, length).rest();
}

}  // namespace kx::twb
