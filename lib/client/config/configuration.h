// The client configuration: its file, its environment variables, and the blocks that they fill.
#pragma once

#include <cstdint>

#include "lib/client/records/transport_config.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

// Fills a work area's block, once. "*" reads as a client; a queue-manager name reads on behalf of that queue
// manager. Errors of single lines are pending afterwards and are the result, too; the block is complete all
// the same.
std::int32_t cprReadClientConfig(Work* work, const char* qmName, ConfigurationBlock* block, RERR* error);

// Adds the settings of the transport that the record names.
std::int32_t cprReadTransportConfig(Work* work, TransportConfig* config, RERR* error);

// The ReconDelay text as it stands in the file, or null.
const char* cprReconnectDelays();

}  // namespace kx
