// One endpoint: an IPv4 descriptor, an IPv6 descriptor or both; or a shared-memory segment; or a TCP handler.
//
// Any number of threads may send on it. One at a time receives, except over TCP.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "lib/twb/include/vyr_common.h"
#include "lib/twb/src/foundation/descriptor.h"
#include "lib/twb/src/foundation/poll_wait.h"
#include "lib/twb/src/foundation/threads.h"
#include "lib/twb/src/network/addresses.h"
#include "lib/twb/src/network/interfaces.h"
#include "lib/twb/src/network/shared_memory/segment.h"

namespace kx::twb {

struct VyrTcpHandler;

inline constexpr int ipProtocolPgm = 113;

// PGM inside UDP, or directly inside IP. Raw IPv4 packets arrive with their IP header, raw IPv6 ones without.
enum class Carrier { udp, rawIp, tcp, sharedMemory };

struct VyrSocket {
  struct Side {
    Descriptor descriptor;
    std::int32_t bufferSize = 0;  // in effect; of a segment its size, in ipv4
  };

  // Set at creation.
  Carrier carrier = Carrier::udp;
  int ipVersion = 0;
  std::uint16_t port = 0;  // bound, host order
  Side ipv4, ipv6;
  std::shared_ptr<VyrShmRegion> region;
  std::shared_ptr<VyrTcpHandler> tcp;

  // The owner may set it before the first receive.
  VyrPollTimer poll{.spinCount = 1};

  // Set by the owner to end a receive, which then gives 0. A send that would wait then reports success.
  std::atomic<bool> closing{false};

  std::atomic<std::uint32_t> receiveCalls{0};
  std::atomic<std::uint32_t> packetsReceived{0};
  std::atomic<std::uint32_t> waits{0};

  bool ipv6First = false;  // the families take turns; belongs to the receiving thread

  Side& side(int family) { return family == AF_INET6 ? ipv6 : ipv4; }
  bool isOpenFor(int family) const {
    return static_cast<bool>((family == AF_INET6 ? ipv6 : ipv4).descriptor);
  }
};

// ---- Creating and closing ----

struct RecvSocketSettings {
  int ipVersion = VYR_IPver_IPv4;
  Carrier carrier = Carrier::udp;        // or rawIp
  bool multicast = false;                // binds to lowPort on any address, which other sockets may share
  VyrAddr bindIpv4{}, bindIpv6{};        // none: any address
  const VyrIfInfo* interface = nullptr;  // gives a link-local bind address its scope
  std::int64_t bufferSize = 0;           // 0: the system's
  int multicastLoop = -1;                // below 0: the system's
  // A unicast socket takes the first free port of a range. Equal ports are no range, and 0 is then any port.
  int lowPort = 0, highPort = 0;
  int excludedPort = 0;  // of a range
  bool randomStart = false;
};

struct SendSocketSettings {
  int ipVersion = VYR_IPver_IPv4;
  Carrier carrier = Carrier::udp;  // or rawIp
  bool multicast = false;          // sets the loop, the outgoing interface and the hop limit
  VyrAddr bindIpv4{}, bindIpv6{};  // none: not bound
  const VyrIfInfo* interface = nullptr;
  std::int64_t bufferSize = 0;  // 0: the system's
  std::int64_t minimumBufferSize = 0;
  int multicastLoop = -1;  // below 0: the system's
  int hopLimit = 1;
  bool routerAlert = false;  // IPv4 only
};

// Each fills an empty record, and leaves it empty when it fails. No settings are kept.
bool vyrCreateRecvSocket(VyrSocket& socket, const RecvSocketSettings& settings, NetworkError& error);
bool vyrCreateSendSocket(VyrSocket& socket, const SendSocketSettings& settings, NetworkError& error);
// Attaches to a segment as a reader, whatever the role in the settings. The code is a VYR_ERR_ code.
bool vyrCreateRecvSocket(VyrSocket& socket, SegmentSettings settings, Logger logger, NetworkError& error);

// Call it when no thread uses the descriptors or the TCP handler any more; the record's destructor closes
// too. A segment only has its reader woken, and goes with the record.
bool vyrCloseSocket(VyrSocket& socket, NetworkError& error);

// ---- Groups ----

// Both do nothing for an address that is no group, and pass over interfaces without its family. A join fails
// when it fails on any interface, a leave only when it fails on the last.
bool vyrJoinGroup(VyrSocket& socket, const VyrAddr& group, std::span<const VyrIfInfo> interfaces,
                  NetworkError& error);
bool vyrLeaveGroup(VyrSocket& socket, const VyrAddr& group, std::span<const VyrIfInfo> interfaces,
                   NetworkError& error);

// ---- Packets ----

// Gives the length, or -1. Waits for room in the socket's buffer until the socket is closing. A destination
// that is a segment needs no open socket; over raw IP a destination's port is left out.
int vyrSendPacket(VyrSocket& socket, const SocketAddress& destination, const void* packet, std::size_t length,
                  NetworkError& error);

// Waits for a packet and gives its length, cut to the buffer. 0 when stopped or closing, -1 after a failure.
// Empty datagrams are skipped.
int vyrRecvPacket(VyrSocket& socket, SocketAddress& source, void* buffer, std::size_t size,
                  const StopCheck& stop, NetworkError& error);
// The same over several datagram sockets. It fails only when every descriptor does.
int vyrRecvPacketMS(std::span<VyrSocket* const> sockets, SocketAddress& source, void* buffer,
                    std::size_t size, const StopCheck& stop, NetworkError& error,
                    VyrSocket** receivedOn = nullptr);

}  // namespace kx::twb
