// The end of streams that fell silent, were killed, or whose topic closes; and the telling of their losses.
#pragma once

#include <span>

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// Without any lock held. Gives the time of the next check, which lies in the future.
std::uint64_t checkHeartbeats(VyrRxInstance& instance, std::span<const StreamRef> streams);

// ---- Under the stream lock ----

// The longest silence that is no time-out, in milliseconds. `never` for a stream that may be silent for ever.
std::uint64_t allowedSilence(const RxAdvanced& settings, const vyrRxStream& stream);
bool hasTimedOut(const VyrRxInstance& instance, const vyrRxStream& stream);

// Logs and raises the losses that delivery has counted since the last call. Without any lock held.
void tellLosses(VyrRxInstance& instance, vyrRxStream& stream);

}  // namespace kx::twb::rx
