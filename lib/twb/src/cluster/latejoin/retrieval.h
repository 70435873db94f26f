// The retrieve thread, and what the store calls on it.
#pragma once

#include "lib/twb/src/cluster/latejoin/context.h"

namespace kx::twb::rx {

// The thread's body. When it returns, retrieval is done or the context has stopped.
void retrieveThread(twbLateJoin& context);

}  // namespace kx::twb::rx
