// One listener for an address: it claims the address's name, and a second one is refused.
#pragma once

#include <cstdint>

#include "lib/client/records/transport_config.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

// Claims the name of the address that the record tells, in place of what the record has claimed before. The
// claim ends with closeListenerEvent or with the process. listenerRunsAlready when another listener has it.
std::int32_t cclCreateListenerEvent(Work* work, TransportConfig* config);
void closeListenerEvent(TransportConfig* config);

}  // namespace kx
