// Starting and stopping an instance's threads. With the API mutex, or in the stop that is under way.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// False, with the reason logged, when one could not be started. The others then still run.
bool start_receiver_threads(VyrRxInstance& instance);
bool startPacketProcessor(VyrRxInstance& instance, const PortRef& ownPort);

// False when a thread is still at work at the deadline, or is the caller. It may be repeated.
bool stop_receiver_threads(VyrRxInstance& instance, Deadline deadline);

}  // namespace kx::twb::rx
