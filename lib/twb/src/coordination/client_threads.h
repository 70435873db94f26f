// The three threads of a client instance. Each ends by itself once the instance is stopping.
#pragma once

#include "lib/twb/src/coordination/records.h"

namespace kx::twb::cm {

// The bodies of two of them, entered without the lock. The first sends what is queued before it ends.
void twbcm_cli_message_transmitter(twbCMClientInstance& client);
void twbcm_cli_message_processor(twbCMClientInstance& client);

// Gives the TaskTimer its tasks, before it starts. False, and logged, when memory runs out.
bool addTimerTasks(twbCMClientInstance& client, Logger logger);

// What the MessageProcessor does with a datagram. It may release the lock. False for one that is dropped
// whole.
bool twbcm_cli_parse_packet(twbCMClientInstance& client, Bytes datagram);

}  // namespace kx::twb::cm
