// Destinations that are reached over TCP. One without a connection is skipped, and repaired later. One with
// unsent bytes holds the topic's new data back.
#pragma once

#include "lib/twb/src/transmitter/destinations.h"

namespace kx::twb::tx {

// Asks for a connection, and for another, after a pause, whenever it fails or breaks.
void tcpEstConn(vyrTxTopic& topic, Destination& destination, bool again = false);

// Under the destination lock: nothing more is sent to it, and its connection, if any, ends for good.
void closeDestination(Destination& destination);

// ---- With the send lock held ----

// It has a connection on which nothing was sent yet.
bool awaitsFirstPacket(vyrTxTopic& topic, const Destination& destination);
// 0, or the error of a send that broke the connection.
int sendOverTcp(vyrTxTopic& topic, Destination& destination, Bytes packet);
// Goes on with unsent bytes, and lets go of connections that have broken.
void cip_send_pending(vyrTxTopic& topic);
// The destination holds nothing back any more.
void remove_tcp_conn(Destinations& destinations, Destination& destination);

}  // namespace kx::twb::tx
