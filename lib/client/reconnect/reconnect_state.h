// The changes of a connection between connected, queued and failed. Each is made with its session mutex held,
// so that marks, outcome and sessions are never seen half changed.
#pragma once

#include <cstdint>

#include "lib/client/records/connection_record.h"

namespace kx {

// A connection that is in a lane leaves its session behind. Its verbs wait from here on.
void markQueued(RKXC* connection, std::uint32_t marks);

// Both take it out of its lane and let its verbs go on: with the new session, or broken for good with the
// old.
void markReconnected(RKXC* connection);
void markFailed(RKXC* connection, std::int32_t reason);

}  // namespace kx
