// The bytes of a topic's packets, as far as they do not depend on messages.
#pragma once

#include <optional>
#include <vector>

#include "lib/twb/src/transmitter/destinations.h"
#include "lib/twb/src/transmitter/packet.h"

namespace kx::twb::tx {

// No topic's ODATA head or SPM is longer.
inline constexpr std::size_t longestPacketHead = 1024;

// Under the topic lock: makes the packer's head anew.
void build_odata_options(vyrTxTopic& topic);
// The number for PGM_OPT_JOIN, if the topic has that option.
std::optional<SequenceNumber> joinNumber(const vyrTxTopic& topic);

// Under the send lock: makes the next SPM in the sender's buffer.
PacketLayout BuildSpmPacket(vyrTxTopic& topic, bool endsStream);

// Confirms a NAK with or without a list.
void buildNcf(const vyrTxTopic& topic, const Feedback& nak, Packet& ncf);

// Makes a packet of an MBU topic fit one of its destinations.
void addressPacket(WritableBytes packet, const PacketLayout& layout, const Destination& destination,
                   bool probe);

}  // namespace kx::twb::tx
