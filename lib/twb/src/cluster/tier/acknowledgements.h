// The ring of deliveries that the application has yet to acknowledge. Taking entries out is the host's part.
#pragma once

#include "lib/twb/src/cluster/tier/records.h"

namespace kx::twb::tier {

// Gives the entry's number in `sequence`. Waits while the ring is full and may not grow: call it without the
// tier's section. 0, or -1 when the tier is being stopped.
int paxt_add_ack_entry(PaxtTier& tier, std::uint16_t topicId, std::uint64_t messageId,
                       std::uint32_t packetSqn, const vyrPacket* packet, void* context,
                       SequenceNumber& sequence);

}  // namespace kx::twb::tier
