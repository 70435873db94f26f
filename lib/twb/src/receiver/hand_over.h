// The last step to the application: a callback, or the queue of an on_data topic; and the way back.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// Hands out the messages in the topic's own packet, which point into the buffer and came in these packets.
void handOver(VyrRxInstance& instance, vyrRxStream& stream, BufferHold buffer, SequenceNumber first,
              SequenceNumber last);

// ---- Records of on_data topics ----

// A copy of the packet that keeps the topic. Waits for memory; null when the instance stops or the topic
// closes.
PacketRecord* makePacketRecord(VyrRxInstance& instance, vyrRxTopic& topic, const vyrPacket& packet);

// Queues the record and calls on_data with `user` where that is due. A record that is still queued is waited
// for; false when the instance stops or the topic closes first.
bool put_msgs_to_app(VyrRxInstance& instance, PacketRecord& record, void* user);

// Acknowledges where that is due, and frees the record with its buffer. Without an instance it only frees.
void return_rx_packet(VyrRxInstance* instance, PacketRecord& record);

// ---- The queue ----

// Null when the time runs out or the topic closes.
PacketRecord* takeFromQueue(vyrRxTopic& topic, std::int32_t waitMilli);

// Releases the oldest packets beyond the topic's limits.
void trim_topic_queue(VyrRxInstance& instance, vyrRxTopic& topic);

// For a closing topic: returns when no taker is inside.
void sendTakersAway(vyrRxTopic& topic);
// Releases every packet, and acknowledges none.
void emptyQueue(VyrRxInstance& instance, vyrRxTopic& topic);

}  // namespace kx::twb::rx
