// Events of the multicast library on their way to the callbacks of a connection.
#pragma once

#include "lib/client/multicast/adapter.h"

namespace kx {

// The event function of every publisher and subscription, whose kind is set. It only leaves a copy for the
// connection's dispatcher.
std::int32_t rmcOnHandleEvent(Work* work, RKXC* connection, const cumEventInfo& event);

}  // namespace kx
