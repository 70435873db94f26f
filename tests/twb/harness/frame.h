// An Ethernet frame as the wire saw it.
#pragma once

#include "tests/twb/harness/packet.h"
#include "tests/twb/harness/system.h"

namespace harness {

struct Frame {
  Clock::time_point time{};
  int from = 0;  // the host that sent it
  Bytes bytes{};

  // Of an IP packet
  bool ipv6 = false;
  int protocol = -1;
  std::string source{}, destination{};
  int hopLimit = 0;
  bool routerAlert = false;
  std::uint16_t sourcePort = 0, destinationPort = 0;  // UDP
  std::size_t payloadOffset = 0;                      // behind the IP header, and behind that of UDP

  // Whatever UDP or raw IP carries counts as PGM when it is long enough to have a sequence number,
  // but for the packets of a coordination manager and its clients.
  bool isPgm = false;
  Type type{};
  std::uint32_t sequence = 0;
  Bytes stream{};  // its ports and GSI

  bool is(Type wanted) const { return isPgm && type == wanted; }
  std::string_view payload() const { return std::string_view(bytes).substr(payloadOffset); }
  Packet packet() const { return decode(payload()); }
};

Frame readFrame(Bytes bytes, int from);

// A capture file that tcpdump reads.
void writeCapture(const std::vector<Frame>& frames, const std::string& path);

}  // namespace harness
