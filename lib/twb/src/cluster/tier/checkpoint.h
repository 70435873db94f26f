// Whether the members really submit the same data: now and then each sums up a message, and the followers
// compare their checksum with the leader's. All of these take the tier's section themselves.
#pragma once

#include "lib/twb/src/cluster/tier/records.h"

namespace kx::twb::tier {

// After the submit of a message whose id is a multiple of the transmitter's message-count period. The data
// are the buffer, or else the message's. 0, or -1 when the test does not apply.
int paxtTierCheckpointTest(PaxtTransmitter* topic, const vyrTxMessage* message, const void* buffer,
                           std::int32_t length, std::uint64_t messageId);

void paxt_send_cp_topic_t_msg(std::uint32_t tierIndex, const PaxtTransmitter& topic);

// Does nothing until both checkpoints are of the same message. A difference raises
// VYR_TIER_CHECKPOINT_FAILED.
void paxt_compare_cp_topic_t(std::uint32_t tierIndex, PaxtTransmitter& topic);

// A round number of messages, at least 100.
std::uint32_t checkpointIntervalInMessages(double messagesPerSecond, std::int32_t intervalMilli);

}  // namespace kx::twb::tier
