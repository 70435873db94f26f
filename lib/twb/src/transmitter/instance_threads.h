// Starts and ends the threads of an instance.
#pragma once

#include "lib/twb/src/transmitter/instance.h"

namespace kx::twb::tx {

// After a failure the threads that did start still have to be stopped.
bool start_transmitter_threads(VyrTxInstance& instance);

// False when some thread still runs at the end of the wait: it may then be called again. A time-out that is
// shorter than a few seconds does not count. With success the sockets of the threads are closed.
bool stop_transmitter_threads(VyrTxInstance& instance, std::int32_t timeoutMilli);

}  // namespace kx::twb::tx
