// The block in front of a message's data by which the total-order leader tells its order:
//
//   u32 oi_msg_sqn, u32 oi_last_ack, u32 order_info_len, and for each entry u16 topic id, u64 first message
//   id, u32 count
#pragma once

#include "lib/twb/src/cluster/tier/records.h"

namespace kx::twb::tier {

// The block for the topic's next message. It is the topic's own, and valid until the next call: one thread at
// a time writes a block and submits it. 0, or -1 with 117 for a topic that carries no order.
int paxtTierWriteOrderInfo(PaxtTransmitter* topic, const void** block, std::int32_t* length, int* error);

// Moves the entries of the message's block into the topic's ring, and the message's data behind the block.
// False for a damaged one.
bool paxt_process_msg_order_info(PaxtReceiver& topic, vyrMessage& message);

// The same for each message of a packet, if the topic's streams carry blocks. False at the first refusal.
bool readOrderInfo(PaxtReceiver& topic, vyrPacket& packet);

// For a packet from the processor queue, once: reads its blocks and drops what the filter did not select.
// 0, or -1 when a message is refused.
int paxtRxProcessOrderInfo(PaxtReceiver& topic, vyrPacket& packet);

// For a topic that begins anew or is closed.
void forgetOrderInfo(PaxtReceiver& topic);

}  // namespace kx::twb::tier
