// The check of what a node is created from. Called without any lock: it may ask a name server.
#pragma once

#include "lib/twb/src/coordination/records.h"

namespace kx::twb::cm {

// Logs every fault. Gives 0 or an error code, and on success the manager's addresses, resolved.
int twbcm_cli_check_config(const twbCMClientConfig& config, std::vector<Server>& servers);

// Null when there is none, or the parameters are too old to have one.
twbCMPort* localPortOf(const twbCMParameters& parameters);
PortRange localPortRange(const twbCMPort* port);

}  // namespace kx::twb::cm
