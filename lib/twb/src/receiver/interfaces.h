// An instance's network interfaces, and the sockets on them through which NAKs leave.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

inline constexpr int socketNotClosed = 60;  // an error code without a text

// Each of these logs its failure, and gives 0 or a VYR_ERR_ code.

// Makes the interface table from networkInterfaces, or from the texts that the configuration uses.
int build_config_net_ifs(RxConfig& config, Logger logger);

// Finds the local interface of each entry that has none yet.
int build_local_ifis(VyrRxInstance& instance);

// Opens the NAK sockets that are missing.
int build_send_sockets(VyrRxInstance& instance);
int close_nack_sockets(VyrRxInstance& instance);

// For a port that is added later: points it to its interface, which is opened if it is new.
int settleInterfaceOf(VyrRxInstance& instance, vyrPort& port);

}  // namespace kx::twb::rx
