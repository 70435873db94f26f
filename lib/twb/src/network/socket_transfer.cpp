// Sending and receiving packets.
#include <poll.h>

#include <array>
#include <cstring>
#include <memory_resource>
#include <thread>
#include <vector>

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/network/socket_calls.h"
#include "lib/twb/src/network/sockets.h"

namespace kx::twb {
namespace {

// Function identifiers in the trace.
constexpr int traceRecvPacket = 481;
constexpr int traceRecvFrom = 483;
constexpr int traceSendPacket = 515;
constexpr int traceSendTo = 517;
constexpr int traceRecvPacketMS = 525;

// Bounds each poll, so a loop that waits gets back to its closing or stop check within about one
// slice, even if no packet comes.
constexpr int waitSliceMilli = static_cast<int>(longestWaitSlice.count());

// A busy family or socket lets the next go first after so many packets.
constexpr std::uint32_t packetsInATurn = 32;

// Relaxed order is enough, as the counter guards no other data.
void count(std::atomic<std::uint32_t>& counter) {
  counter.fetch_add(1, std::memory_order_relaxed);
}

bool isClosing(const VyrSocket& socket) {
  return socket.closing.load(std::memory_order_relaxed);
}

void tracePacket(int direction, const void* packet, std::size_t length) {
  // Only the first tracedPacketBytes of a longer packet reach the trace.
  if (traceIsOn())
    xtr_comm2(direction, packet, std::min(length, tracedPacketBytes), nullptr, nullptr, nullptr);
}

// ---- Sending ----

// 0 or an errno value.
int vyr_sendto(int descriptor, const SocketAddress& destination, const void* packet, std::size_t length) {
  const FunctionTrace trace(componentCommunications, traceSendTo);
  // MSG_DONTWAIT turns a full buffer into EAGAIN, so that sendDatagram can look at the closing
  // flag between attempts. MSG_NOSIGNAL gives an errno value where a signal could end the process.
  if (sendto(descriptor, packet, length, MSG_DONTWAIT | MSG_NOSIGNAL, &destination.any,
             destination.length()) < 0)
    return errno;
  tracePacket(segmentSent, packet, length);
  return 0;
}

void waitForRoom(int descriptor, int shortage) {
  // A full queue of the interface does not show in poll.
  if (shortage == ENOBUFS) std::this_thread::sleep_for(std::chrono::microseconds(100));
  // The result of poll does not matter: after room, a timeout or an error alike, the caller tries
  // sendto again and learns the state from that.
  pollfd wanted{descriptor, POLLOUT, 0};
  poll(&wanted, 1, waitSliceMilli);
}

// Gives -1 whatever the code, so that a sender can return the call directly.
int sendFailure(const SocketAddress& destination, int code, NetworkError& error) {
  const AddressText text = vyrInetNtop(destination);
  socketFailure(error, code, "vyrSendPacket",
                formatted("sendto (i=%d, dst=%s|%s) failed with", destination.family() == AF_INET6,
                          text.address.c_str(), text.port.c_str()));
  return -1;
}

int sendDatagram(VyrSocket& socket, const SocketAddress& destination, const void* packet, std::size_t length,
                 NetworkError& error) {
  // A copy, because the port may be cleared for the call while an error message should still show
  // the caller's destination.
  SocketAddress target = destination;
  // A raw IPv6 socket on Linux takes the port field for a protocol number and rejects one that
  // does not match its own.
  if (socket.carrier == Carrier::rawIp) target.setPort(0);
  const int descriptor = socket.side(target.family()).descriptor.get();
  for (int code; (code = vyr_sendto(descriptor, target, packet, length)) != 0;) {
    // These three codes are passing conditions and lead to another attempt; any other ends the
    // send.
    if (code != EAGAIN && code != ENOBUFS && code != EINTR) return sendFailure(destination, code, error);
    // Looked at only after a failed attempt, so a closing socket still sends whatever finds room
    // at once. Leaving here gives the full length although the packet was dropped.
    if (isClosing(socket)) break;
    waitForRoom(descriptor, code);
  }
  return static_cast<int>(length);
}

int sendToSegment(VyrSocket& socket, const SocketAddress& destination, const void* packet, std::size_t length,
                  NetworkError& error) {
  // The callback lets a write that waits for space notice that the socket is closing.
  const int result = SHM_write(*destination.region, packet, length, [&socket] { return isClosing(socket); });
  if (result >= 0) return result;
  // The reason is worked out afterwards from the state of the segment and the socket, and the
  // first match wins: an unusable segment hides a packet that is too large, and both hide closing.
  // ETIMEDOUT is what remains.
  return sendFailure(destination,
                     SHM_is_unusable(*destination.region)     ? ENOTRECOVERABLE
                     : !SHM_fits(*destination.region, length) ? EMSGSIZE
                     : isClosing(socket)                      ? ECANCELED
                                                              : ETIMEDOUT,
                     error);
}

// ---- Receiving ----

// Where a packet goes.
struct Target {
  // Belongs to the caller and is cleared by each vyr_recvfrom, even one that finds nothing. It
  // means something only together with a positive length.
  SocketAddress& source;
  void* buffer;
  std::size_t size;
};

// Asks the kernel for the socket's source filter of the group, which fails with EADDRNOTAVAIL when
// the socket is not a member. Unicast packets pass without a system call.
bool isForThisSocket(int descriptor, const in6_pktinfo& arrival) {
  if (!IN6_IS_ADDR_MULTICAST(&arrival.ipi6_addr)) return true;
  const SocketAddress group(VyrAddr::of(&arrival.ipi6_addr, ipv6Length), 0);
  // Zeroed, so the number of sources is 0 and the kernel has no list to copy back. Only success or
  // failure is of interest.
  group_filter membership{};
  // Membership is held per interface: the same group joined on another interface does not count.
  membership.gf_interface = arrival.ipi6_ifindex;
  std::memcpy(&membership.gf_group, &group.ipv6, sizeof group.ipv6);
  socklen_t length = sizeof membership;
  // Any other error keeps the packet, since it does not prove that the group was not joined.
  return getsockopt(descriptor, IPPROTO_IPV6, MCAST_MSFILTER, &membership, &length) == 0 ||
         errno != EADDRNOTAVAIL;
}

// A raw IPv6 socket hears the groups of the whole host, whatever its options say. A packet for one that it
// has not joined itself counts as empty.
ssize_t receiveRawIpv6(int descriptor, const Target& target) {
  // Room for just one in6_pktinfo note, aligned because the CMSG macros read it as a cmsghdr.
  alignas(cmsghdr) std::array<char, CMSG_SPACE(sizeof(in6_pktinfo))> control;
  iovec area{target.buffer, target.size};
  msghdr message{&target.source.any, sizeof target.source.ipv6, &area, 1, control.data(), control.size(), 0};
  const ssize_t length = recvmsg(descriptor, &message, MSG_DONTWAIT);
  // After a failed recvmsg the control area holds nothing valid, so it is examined only when bytes
  // arrived.
  const cmsghdr* note = length > 0 ? CMSG_FIRSTHDR(&message) : nullptr;
  if (note == nullptr || note->cmsg_type != IPV6_PKTINFO) return length;
  in6_pktinfo arrival;
  // Copied out, because the data behind a control header need not be aligned for the structure.
  std::memcpy(&arrival, CMSG_DATA(note), sizeof arrival);
  return isForThisSocket(descriptor, arrival) ? length : 0;
}

// The length, 0 when no packet is there, or an errno value negated.
int vyr_recvfrom(int descriptor, bool rawIpv6, const Target& target) {
  const FunctionTrace trace(componentCommunications, traceRecvFrom);
  target.source = {};
  // The larger of the two address sizes, so it serves both families.
  socklen_t addressLength = sizeof target.source.ipv6;
  const ssize_t length = rawIpv6 ? receiveRawIpv6(descriptor, target)
                                 : recvfrom(descriptor, target.buffer, target.size, MSG_DONTWAIT,
                                            &target.source.any, &addressLength);
  // An empty datagram, a foreign group's packet and an empty queue all end as 0; callers cannot
  // tell them apart and simply look again.
  if (length < 0) return errno == EAGAIN || errno == EINTR ? 0 : -errno;
  if (length > 0) tracePacket(segmentReceived, target.buffer, static_cast<std::size_t>(length));
  return static_cast<int>(length);
}

// What one look at each descriptor has found.
struct Look {
  int length = 0;
  bool failure = false;  // of any descriptor
  bool idle = false;     // some descriptor works, and had no packet
};

// Tries each open family once without waiting and stops at the first packet. It only adds to look,
// so receiveFromAny can gather the state of many sockets in one record.
void lookForPacket(VyrSocket& socket, const Target& target, const char* operation, NetworkError& error,
                   Look& look) {
  for (const bool ipv6 : {socket.ipv6First, !socket.ipv6First}) {
    const int family = ipv6 ? AF_INET6 : AF_INET;
    const Descriptor& descriptor = socket.side(family).descriptor;
    // A side that is not open leaves no mark, neither idle nor failure.
    if (!descriptor) continue;
    count(socket.receiveCalls);
    const int result = vyr_recvfrom(descriptor.get(), ipv6 && socket.carrier == Carrier::rawIp, target);
    if (result > 0) {
      const bool turnIsOver = ++socket.packetsReceived % packetsInATurn == 0;
      // The family that delivered stays first until its turn is over. If the 32nd packet came over
      // IPv4, ipv6 is false and turnIsOver true, so IPv6 goes first next; after the 31st, IPv4
      // would have stayed.
      socket.ipv6First = ipv6 != turnIsOver;
      look.length = result;
      return;
    }
    (result == 0 ? look.idle : look.failure) = true;
    // The loop goes on after a failure, as the other family may still deliver. Callers check the
    // length first and then return that packet.
    if (result < 0)
      error.set(-result, formatted("SockMgm(%s):  recvfrom for socket %d %d failed with error %d", operation,
                                   descriptor.get(), familyNumber(family), -result));
  }
}

// Waits for one slice. False when the wait itself fails.
bool waitForPacket(std::span<VyrSocket* const> sockets, const char* operation, NetworkError& error) {
  // Enough for 32 entries of 8 bytes, that is 16 sockets with both families. Beyond that the
  // memory resource turns to the heap.
  std::array<std::byte, 256> onTheStack;
  std::pmr::monotonic_buffer_resource memory(onTheStack.data(), onTheStack.size());
  std::pmr::vector<pollfd> wanted(&memory);
  // Reserved in one step, because a monotonic resource does not reuse the blocks a growing vector
  // leaves behind.
  wanted.reserve(2 * sockets.size());
  for (VyrSocket* socket : sockets) {
    count(socket->waits);
    for (const auto* side : {&socket->ipv4, &socket->ipv6})
      if (side->descriptor) wanted.push_back({side->descriptor.get(), POLLIN, 0});
  }
  // A timeout or a signal also gives true, so true means look again, not that a packet is there.
  return poll(wanted.data(), wanted.size(), waitSliceMilli) >= 0 || errno == EINTR ||
         socketFailure(error, errno, operation, "select failed with");
}

int receiveDatagram(VyrSocket& socket, const Target& target, const StopCheck& stop, NetworkError& error) {
  constexpr const char* operation = "vyrRecvPacket";
  PollSpin spin(socket.poll);
  // Looks repeatedly without sleeping while the spin allows it, then polls between looks. Once
  // spinning has ended, it does not resume within this call.
  for (bool spinning = true;;) {
    Look look;
    lookForPacket(socket, target, operation, error, look);
    if (look.length > 0) {
      // Empty looks while spinning count as a single wait. Once polling has begun, waitForPacket
      // does the counting, so nothing is added here.
      if (spinning && spin.emptyLooks() > 0) count(socket.waits);
      return look.length;
    }
    // Stricter than receiveFromAny: one failing family ends the call even if the other is merely
    // idle.
    if (look.failure) return -1;
    // Comes after the look, so a packet already queued is still delivered when the socket is
    // closing.
    if (isClosing(socket) || mustStop(stop)) return 0;
    spinning = spinning && spin.again();
    if (!spinning && !waitForPacket(std::array{&socket}, operation, error)) return -1;
  }
}

int receiveFromSegment(VyrSocket& socket, const Target& target, const StopCheck& stop, NetworkError& error) {
  VyrShmRegion& region = *socket.region;
  const StopCheck stopOrClosing = [&socket, &stop] { return isClosing(socket) || mustStop(stop); };
  const SegmentWait wait{socket.poll, stopOrClosing};
  const int length = SHM_read(region, target.buffer, target.size, &wait);
  target.source = SocketAddress(region);
  count(socket.receiveCalls);
  // Stored, not added: the segment supplies the value, and this only mirrors it after each read.
  socket.waits.store(SHM_waits(region), std::memory_order_relaxed);
  if (length > 0) count(socket.packetsReceived);
  // The reported length may exceed the buffer: 1500 bytes read into room for 1400 give 1400.
  if (length >= 0) return static_cast<int>(std::min(static_cast<std::size_t>(length), target.size));
  socketFailure(error, ENOTRECOVERABLE, "vyrRecvPacket", "read from shared memory failed with");
  return -1;
}

// Moves the starting point on by one for every 32 packets received in total. With two sockets, 70
// packets give 70 / 32 = 2 and index 0; 96 give 3 and index 1. The span must not be empty, as its
// size is the divisor.
std::size_t firstInTurn(std::span<VyrSocket* const> sockets) {
  std::uint32_t packets = 0;
  for (const VyrSocket* socket : sockets) packets += socket->packetsReceived;
  return packets / packetsInATurn % sockets.size();
}

int receiveFromAny(std::span<VyrSocket* const> sockets, const Target& target, const StopCheck& stop,
                   NetworkError& error, VyrSocket** receivedOn) {
  constexpr const char* operation = "vyrRecvPacketMS";
  const std::size_t first = firstInTurn(sockets);
  for (;;) {
    // One record for the whole round, so that idle tells whether any descriptor on any socket
    // still works.
    Look look;
    for (std::size_t i = 0; i < sockets.size(); ++i) {
      // Goes round from the starting index: with three sockets and first 2, the order is 2, 0, 1.
      VyrSocket* const socket = sockets[(first + i) % sockets.size()];
      lookForPacket(*socket, target, operation, error, look);
      if (look.length == 0) continue;
      if (receivedOn != nullptr) *receivedOn = socket;
      return look.length;
    }
    if (!look.idle) return -1;
    if (mustStop(stop)) return 0;
    // A failed poll does not end the call; the short sleep keeps the loop from running hot until
    // the next look.
    if (!waitForPacket(sockets, operation, error)) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

}  // namespace

int vyrSendPacket(VyrSocket& socket, const SocketAddress& destination, const void* packet, std::size_t length,
                  NetworkError& error) {
  FunctionTrace trace(componentCommunications, traceSendPacket);
  // The destination picks the path, not the socket, so one socket can send to segments and to
  // network addresses.
  return trace.result(destination.region != nullptr
                          ? sendToSegment(socket, destination, packet, length, error)
                          : sendDatagram(socket, destination, packet, length, error));
}

int vyrRecvPacket(VyrSocket& socket, SocketAddress& source, void* buffer, std::size_t size,
                  const StopCheck& stop, NetworkError& error) {
  FunctionTrace trace(componentCommunications, traceRecvPacket);
  const Target target{source, buffer, size};
  // Here the socket's own region decides, as a reader is attached to one segment.
  return trace.result(socket.region != nullptr ? receiveFromSegment(socket, target, stop, error)
                                               : receiveDatagram(socket, target, stop, error));
}

int vyrRecvPacketMS(std::span<VyrSocket* const> sockets, SocketAddress& source, void* buffer,
                    std::size_t size, const StopCheck& stop, NetworkError& error, VyrSocket** receivedOn) {
  FunctionTrace trace(componentCommunications, traceRecvPacketMS);
  return trace.result(receiveFromAny(sockets, {source, buffer, size}, stop, error, receivedOn));
}

}  // namespace kx::twb
