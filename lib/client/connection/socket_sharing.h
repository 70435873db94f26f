// Connections of one conversation class share a socket, as long as it has room.
#pragma once

#include <mutex>

#include "lib/client/records/connection_record.h"

namespace kx {

struct ChannelDefinition;

// Held from the look for room on a shared socket until a new one can be joined, so that connects at the same
// time do not each open a socket.
using SharingTurn = std::unique_lock<std::mutex>;

// Gives the connection's session a conversation on a socket that is open already. Without one it stays
// without a conversation, and the turn may be held afterwards. 0, or a failure code.
std::int32_t joinSharedSocket(Work* work, RKXC* connection, const ChannelDefinition& definition,
                              SharingTurn* turn);

// Lets others join the socket that the connection's session has just opened, if its partner agreed to that.
void offerSocket(Work* work, RKXC* connection);

}  // namespace kx
