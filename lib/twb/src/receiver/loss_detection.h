// Finds the holes in a stream's window and asks for what they lack.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// The NAKGenerator's pass over one stream, without any lock held. Gives the time at which the stream's next
// element acts, or `never`.
std::uint64_t process_naks(VyrRxInstance& instance, vyrRxStream& stream);

// ---- Under the stream lock ----

// Moves the NAK window past all that is delivered or behind the trail.
void retireNakElements(VyrRxInstance& instance, vyrRxStream& stream);
// Moves it back, and has the holes from there on asked for.
void askFrom(VyrRxInstance& instance, vyrRxStream& stream, SequenceNumber first);
void releaseNakElements(VyrRxInstance& instance, vyrRxStream& stream);

// An NCF, or another receiver's NAK or ACK, was heard on a data port. False when it is not sound.
bool handle_nak_ncf_packet(VyrRxInstance& instance, vyrRxStream& stream, const ReceivedPacket& packet);

}  // namespace kx::twb::rx
