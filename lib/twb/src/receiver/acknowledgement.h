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

// A stream of a failover topic acknowledges a packet whose messages came by another stream once the topic has
// delivered them. Until then it keeps such points, at most 256.
void note_failover_ack_point(VyrRxInstance& instance, vyrRxStream& stream, AckPoint point);
void release_failover_ack_points(VyrRxInstance& instance, vyrRxStream& stream);

}  // namespace kx::twb::rx
