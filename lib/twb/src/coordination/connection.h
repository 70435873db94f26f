// Finding a manager, losing it, and registering the nodes with it.
#pragma once

#include "lib/twb/src/coordination/records.h"

namespace kx::twb::cm {

// Sends the connect of an instance that is disconnected, or else that of each node that is.
void connectWhatIsDisconnected(twbCMClientInstance& client);

// Of a connected instance: sends a heartbeat when one is due, or gives the manager up when it has been
// silent.
void superviseHeartbeat(twbCMClientInstance& client);

// These three may release the lock.
void connectTimedOut(twbCMClientInstance& client, twbCMRequest& connect);
void nodeConnectTimedOut(twbCMNode& node, twbCMRequest& connect);
// The manager has answered that it does not know the node.
void registerAgain(twbCMNode& node);

// A manager of that version has refused the connect. False when the client cannot go down to it.
bool connectWithLowerVersion(twbCMClientInstance& client, twbCMRequest& connect, std::int32_t version);

}  // namespace kx::twb::cm
