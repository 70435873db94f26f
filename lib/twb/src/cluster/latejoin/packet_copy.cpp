/*
 * Builds packets that own their bytes, in steps that must keep their order: beginCopy resets the
 * record, appendMessage gathers header and data in one buffer, and finishCopy sets the data
 * pointers once that buffer has stopped growing. copy_held_packet takes a live packet through all
 * three.
 */
#include "lib/twb/src/cluster/latejoin/packet_copy.h"

#include "lib/twb/src/receiver/stream.h"

namespace kx::twb::rx {

void beginCopy(PacketCopy& copy, vyrRxTopic& topic, const vyrStreamInfo& info, SequenceNumber first) {
  // Field by field: most of the message records are not in use, and are not touched.
  vyrPacket& packet = copy.packet;
  packet.expiry_time = 0;
  packet.receive_packet = nullptr;
  packet.stream = &topic;
  packet.stream_info = &info;
  packet.instance_handle = topic.handleWord();
  packet.flags = VYR_PACKET_FROM_STORE | VYR_PACKET_NO_STREAM;
  packet.first_sqn = packet.last_sqn = first.value;
  packet.msg_count = 0;
  packet.receive_time = packet.submit_time = 0;
  copy.bytes.clear();
}

void appendMessage(PacketCopy& copy, const vyrMessage& message) {
  const auto* data = static_cast<const std::uint8_t*>(message.data);
  copy.bytes.insert(copy.bytes.end(), data - message.header_length, data + message.length);
  // Counted only after the bytes are in, so a failed insert leaves msg_count as it was. Until
  // finishCopy the record still points at the source's data.
  vyrMessage& record = copy.packet.messages[copy.packet.msg_count++];
  record = message;
  record.stream_info = copy.packet.stream_info;
}

void finishCopy(PacketCopy& copy) {
  copy.bytes.reserve(1);  // an empty message has an address too
  const std::uint8_t* place = copy.bytes.data();
  for (vyrMessage& record : messagesOf(copy.packet)) {
    // With headers of 4 bytes and data of 10 and 6, the two data pointers get the offsets 4 and
    // 18.
    record.data = place + record.header_length;
    place += record.header_length + record.length;
  }
}

void copy_held_packet(vyrPacket& live, PacketCopy& copy, const vyrStreamInfo& info) {
  vyrRxStream& stream = *static_cast<vyrRxStream*>(live.stream);
  beginCopy(copy, *stream.topic, info, {live.first_sqn});
  for (const vyrMessage& message : messagesOf(live)) appendMessage(copy, message);
  finishCopy(copy);
  copy.packet.last_sqn = live.last_sqn;
  copy.packet.receive_time = live.receive_time;
  copy.packet.submit_time = live.submit_time;
  copy.packet.streamHold = stream.shared_from_this();
  // Comes last, since copying can fail: the live packet is then still unmarked.
  live.flags |= VYR_PACKET_NO_ACK;
}

}  // namespace kx::twb::rx
