// The client configuration: its file, its environment variables, and the blocks that they fill.
#pragma once

#include <cstdint>

#include "lib/client/config/transport_config.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

// Fills a work area's block. "*" reads as a client; a queue-manager name reads on behalf of that queue
// manager.
std::int32_t cprReadClientConfig(Work* work, const char* qmName, ConfigurationBlock* block, RERR* error);
std::int32_t cprReadTransportConfig(Work* work, TransportConfig* config, RERR* error);

}  // namespace kx
