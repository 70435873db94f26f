// A packet whose messages lie in a buffer of the late join's own: stored ones, or live ones that are held.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "lib/twb/src/receiver/topic.h"

namespace kx::twb::rx {

struct PacketCopy {
  PacketRecord packet;  // without a topicHold, so the application's return of it does nothing
  std::vector<std::uint8_t> bytes;
};

inline std::span<vyrMessage> messagesOf(vyrPacket& packet) {
  return {packet.messages, static_cast<std::size_t>(packet.msg_count)};
}
// Of a packet that has messages.
inline std::uint64_t firstMessageOf(const vyrPacket& packet) {
  return packet.messages[0].msg_sqn;
}
inline std::uint64_t lastMessageOf(const vyrPacket& packet) {
  return packet.messages[packet.msg_count - 1].msg_sqn;
}

// Empties the copy, which keeps its buffer.
void beginCopy(PacketCopy& copy, vyrRxTopic& topic, const vyrStreamInfo& info, SequenceNumber first);
// Header and data. The packet must have room for another record.
void appendMessage(PacketCopy& copy, const vyrMessage& message);
// Points the records at their data, which no longer moves.
void finishCopy(PacketCopy& copy);

// The copy keeps the receiver's stream, and takes over the duty to acknowledge.
void copy_held_packet(vyrPacket& live, PacketCopy& copy, const vyrStreamInfo& info);

template <typename Condition>
void removeMessages(vyrPacket& packet, Condition goes) {
  const auto removed = std::ranges::remove_if(messagesOf(packet), goes);
  packet.msg_count -= static_cast<std::int32_t>(removed.size());
}

}  // namespace kx::twb::rx
