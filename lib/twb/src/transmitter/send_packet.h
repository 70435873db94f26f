// The last step of every packet: tokens, the fields that are set at the last moment, and the socket.
#pragma once

#include "lib/twb/src/transmitter/instance.h"
#include "lib/twb/src/transmitter/packet.h"
#include "lib/twb/src/transmitter/topic_events.h"

namespace kx::twb::tx {

struct Outgoing {
  PacketType type;
  WritableBytes bytes;
  PacketLayout layout;
  Packet* data = nullptr;          // of ODATA and RDATA
  const Askers* askers = nullptr;  // of RDATA and NCF
};

// With the send lock held. False when the one destination of a topic could not be sent to; the failures of an
// MBU topic are only events.
bool send_single_packet(vyrTxTopic& topic, SocketSet& sockets, const Outgoing& packet, DueEvents& events);

}  // namespace kx::twb::tx
