// Connections of one conversation class share a socket, as long as it has room.
#pragma once

#include <cstdint>

#include "lib/client/records/connection_record.h"
#include "lib/client/sharing/shared_connections.h"

namespace kx {

struct ChannelDefinition;

// Milliseconds that a connect waits for another one of its class.
std::int32_t longestWaitForOthers();

// The socket of another connection of the class, which may have to finish its connect first; none when there
// is no such connection.
SocketToJoin findSocketToJoin(const RKXC& connection);

// Gives the connection's session a conversation on this socket, or on another one of the class. Where there
// is no room it stays without a conversation. 0, or a failure code.
std::int32_t joinSocket(Work* work, RKXC* connection, const ChannelDefinition& definition,
                        const SocketToJoin& socket);

// Lets others join the socket that the connection's session has just opened, if its partner agreed to that.
void offerSocket(Work* work, RKXC* connection);

}  // namespace kx
