// The Repair threads: they read NAKs and ACKs, and queue the answers for the FireOut threads.
#pragma once

#include "lib/twb/src/transmitter/instance.h"

namespace kx::twb::tx {

void runRepairThread(VyrTxInstance& instance);
// It also drives the instance's TCP connections.
void runTcpRepairThread(VyrTxInstance& instance);

}  // namespace kx::twb::tx
