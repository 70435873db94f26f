// What connects of other threads do with a connection that they do not hold: wait for it, share its socket,
// send a request over it. The record stays until each of them has called rccEndSharingConnect.
#pragma once

#include <cstdint>

#include "lib/client/records/connection_record.h"

namespace kx {

// Another connection of the same conversation class: one to share the socket with, or one whose connect is
// worth waiting for (its ConnectEvent). Both none when there is no such connection.
void rccFindShareableConnection(const RKXC* connection, RKXC** toShare, RKXC** toWaitFor);

// The connection that its queue manager knows by this identifier. None with 2, 6109.
RKXC* rccFindSpiConnection(const unsigned char connectionId[24], std::int32_t* compCode,
                           std::int32_t* reason);

// Whether the connection is one that others may work with just now.
bool isUsableByOthers(const RKXC& connection);

// Counts the caller among those who use a connection that it knows to exist. False when that is not usable.
bool rccBeginSharingConnect(RKXC* connection);
void rccEndSharingConnect(RKXC* connection);

// Waits until nobody uses the connection in this way any more. Nobody may find it meanwhile.
void rccAwaitSharingConnects(RKXC* connection);

// Around the connect of a connection that others may wait for.
void rccStartConnecting(RKXC* connection);
void rccEndConnecting(RKXC* connection, bool established);

}  // namespace kx
