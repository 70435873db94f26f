// The one thread that sends to transmitters, and that removes silent streams.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// The thread's body.
void NAKGenerator(VyrRxInstance& instance);

// Has it look at all streams within a millisecond. Cheap enough for every packet.
void requestNakCycle(VyrRxInstance& instance);
void requestHeartbeatCheck(VyrRxInstance& instance);

// Has it look at this stream at once.
void schedule_stream_nak(VyrRxInstance& instance, vyrRxStream& stream);
// For a stream that is marked as removed.
void withdrawFromNakGenerator(VyrRxInstance& instance, vyrRxStream& stream);

void queueResponse(VyrRxInstance& instance, const Response& response);
// Returns when the thread has taken all responses, or the time has passed.
void awaitResponses(VyrRxInstance& instance, std::int64_t milliseconds);

}  // namespace kx::twb::rx
