// How a PacketProcessor gets its next packet: from a port of its own, or from the ports that it shares.
//
// On a shared port one thread receives into the backlog while the others work it off. Tickets keep the
// packets of a port in their order.
#pragma once

#include "lib/twb/src/receiver/diagnostics.h"

namespace kx::twb::rx {

struct Processor {
  VyrRxInstance& instance;
  Diagnostics diagnostics;
  StopCheck interrupted;
  PortRef ownPort{};  // in dedicated mode
};

// Whether a receive should end although no packet came.
bool interruptsReceive(const VyrRxInstance& instance);

struct Fetched {
  PortRef port;
  BufferHold buffer;  // null when there is none this time
};

// Both also run the deliveries that were scheduled from outside. The first clears `ownPort` when that is
// closed.
Fetched pp_get_packet_dedicated(Processor& processor);
Fetched pp_get_packet_shared(Processor& processor);

// Hands a new port to the PacketProcessors that share theirs.
void offerPort(VyrRxInstance& instance, const PortRef& port);

// Waits until all earlier packets of the port have reached their streams. Every fetched packet must take its
// turn, or the port stands still for ever.
class PortTurn {
 public:
  PortTurn(RxPort& port, std::uint32_t ticket);
  ~PortTurn() { pass(); }

  void pass();

 private:
  RxPort& port_;
  std::unique_lock<std::mutex> hold_;
};

}  // namespace kx::twb::rx
