#pragma once

#include "lib/twb/src/receiver/diagnostics.h"

namespace kx::twb::rx {

// A packet on its way through a PacketProcessor.
struct Arrival {
  VyrRxInstance& instance;
  const Diagnostics& diagnostics;
  const PortRef& port;
  BufferHold buffer;  // null once a stream has taken it
  const ReceivedPacket& packet;
  bool deliveryDue = false;

  // The scope with which its sender's link-local addresses are reached.
  std::uint32_t scope() const {
    return buffer->source.scope() != 0 ? buffer->source.scope() : port->interface->local.front().index;
  }

  // For the log; empty unless that is detailed.
  std::string dump(const char* title) const {
    constexpr std::size_t dumpedBytes = 128;
    if (!traceIsOn() || !instance.logsInDetail()) return {};
    return dump_buffer(title, packet.bytes.data(), std::min(packet.bytes.size(), dumpedBytes), logTextSize);
  }
};

}  // namespace kx::twb::rx
