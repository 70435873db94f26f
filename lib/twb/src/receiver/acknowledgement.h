// How far a stream is acknowledged, and when the transmitter is told.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// The application is done with a packet. Counts on streams with app_level_ack only. Takes no stream lock.
void acknowledgeThrough(VyrRxInstance& instance, vyrRxStream& stream, SequenceNumber last);

// Moves the position forward, never back. True when it moved.
bool raiseAckPosition(vyrRxStream& stream, SequenceNumber position);

// ---- Under the stream lock ----

// The number that an ACK would carry now.
SequenceNumber numberToAcknowledge(const vyrRxStream& stream);

// Whether the packet that just came is a reason for the NAKGenerator to look at the stream before its next
// cycle.
bool packetMayMakeAckDue(const vyrRxStream& stream);

// `spoken`: a NAK or ACK of the stream went out in this pass already.
bool ack_due(vyrRxStream& stream, bool spoken, std::uint64_t now);

}  // namespace kx::twb::rx
