// Creating and closing sockets, joining and leaving groups.
#include <netinet/in.h>

#include <array>
#include <mutex>

#include "lib/twb/src/foundation/clocks.h"
#include "lib/twb/src/network/socket_calls.h"
#include "lib/twb/src/network/sockets.h"
#include "lib/twb/src/network/tcp/handler.h"

namespace kx::twb {
namespace {

constexpr int highestPort = 65535;

// The order in which the two sides of a socket are set up.
constexpr int families[] = {AF_INET6, AF_INET};

// One creation under way.
struct Setup {
  // References only, so a Setup must not outlive the call that made it. The steps write
  // descriptors, port and errors straight into the caller's objects.
  VyrSocket& socket;
  const char* operation;
  NetworkError& error;

  // Reads errno, so it must come directly after the failed call. Where a text has to be formatted
  // first, the steps save errno and go to socketFailure themselves. Gives false, so that a step
  // can end in "|| setup.failed(...)".
  bool failed(std::string_view what) const { return socketFailure(error, errno, operation, what); }
};

int versionOf(int family) {
  return family == AF_INET6 ? 6 : 4;
}

int levelOf(int family) {
  return family == AF_INET6 ? IPPROTO_IPV6 : IPPROTO_IP;
}

void closeSides(VyrSocket& socket) {
  socket.ipv4 = {};
  socket.ipv6 = {};
  socket.port = 0;
}

// Closes all when the sides that are open do not satisfy the IP version.
bool keepIfEnough(VyrSocket& socket) {
  // VYR_IPver_BOTH needs both sides. Any other version is content with one, so under VYR_IPver_ANY
  // a host without IPv6 still gets a socket with its IPv4 side.
  const bool ipv4 = socket.isOpenFor(AF_INET), ipv6 = socket.isOpenFor(AF_INET6);
  if (socket.ipVersion == VYR_IPver_BOTH ? ipv4 && ipv6 : ipv4 || ipv6) return true;
  closeSides(socket);
  return false;
}

// Gives no result: when it fails the side stays closed, the reason goes into the error and
// keepIfEnough judges afterwards. The error may therefore be filled in although the creation as a
// whole succeeds.
void openSide(const Setup& setup, int family) {
  const bool raw = setup.socket.carrier == Carrier::rawIp;
  const int type = raw ? SOCK_RAW : SOCK_DGRAM;
  const int protocol = raw ? ipProtocolPgm : int{IPPROTO_UDP};
  // Both flags are part of the creation, so there is no moment in which a program started by
  // another thread could inherit the descriptor.
  Descriptor opened(socket(family, type | SOCK_CLOEXEC | SOCK_NONBLOCK, protocol));
  if (!opened) {
    // Kept at once, because formatting the text may change errno.
    const int code = errno;
    socketFailure(setup.error, code, setup.operation,
                  formatted("socket creation failed for af=%s type=%d proto=%d with",
                            family == AF_INET6 ? "AF_INET6" : "AF_INET", type, protocol));
    return;
  }
  // A raw socket carries one family anyway, and refuses the option.
  if (family == AF_INET6 && !raw && !setOption(opened, IPPROTO_IPV6, IPV6_V6ONLY, 1))
    setup.failed("setsockopt (IPV6_V6ONLY) failed with");

  // Else it would hear every group that anyone on the host has joined.
  if (!setOption(opened, levelOf(family), family == AF_INET6 ? IPV6_MULTICAST_ALL : IP_MULTICAST_ALL, 0)) {
    setup.failed(family == AF_INET6 ? "setsockopt (IPV6_MULTICAST_ALL) failed with"
                                    : "setsockopt (IP_MULTICAST_ALL) failed with");
    return;
  }
  // The socket gets the descriptor only here, so the returns above leave its side untouched.
  setup.socket.side(family).descriptor = std::move(opened);
}

bool vyr_open_socket_fds(const Setup& setup) {
  const int version = setup.socket.ipVersion;
  // IPv4 goes first because VYR_IPver_BOTH cannot succeed without it; if it fails, IPv6 is not
  // even tried. VYR_IPver_ANY tries IPv6 whatever came of IPv4.
  if (version != VYR_IPver_IPv6) openSide(setup, AF_INET);
  if (version == VYR_IPver_IPv6 || version == VYR_IPver_ANY ||
      (version == VYR_IPver_BOTH && setup.socket.isOpenFor(AF_INET)))
    openSide(setup, AF_INET6);
  return keepIfEnough(setup.socket);
}

// A side whose step fails is closed, and the IP version decides about the whole.
template <typename Step>
bool setUpSides(VyrSocket& socket, Step step) {
  // Sides that are not open are passed over, so a step can count on having a descriptor.
  for (const int family : families)
    if (socket.isOpenFor(family) && !step(family)) socket.side(family) = {};
  return keepIfEnough(socket);
}

template <typename Settings>
SocketAddress bindAddress(const Settings& settings, int family, int port) {
  const VyrAddr& given = family == AF_INET6 ? settings.bindIpv6 : settings.bindIpv4;
  // A link-local address means something only on its own link, so the bind must name the interface
  // as its scope. With any other address the scope stays 0.
  const bool scoped = settings.interface != nullptr && given && given == settings.interface->linkLocal;
  return {given ? given : anyAddress(family), static_cast<std::uint16_t>(port),
          scoped ? settings.interface->index : 0};
}

bool setMulticastLoop(const Setup& setup, int family, int loop) {
  const Descriptor& descriptor = setup.socket.side(family).descriptor;
  // A negative value leaves the system's setting alone. Otherwise 0 turns the loop off and
  // anything else turns it on: 5 is passed on as 1.
  if (loop < 0) return true;
  if (family == AF_INET6)
    return setOption(descriptor, IPPROTO_IPV6, IPV6_MULTICAST_LOOP, int{loop != 0}) ||
           setup.failed("setsockopt (IPV6_MULTICAST_LOOP) failed with");
  return setOption(descriptor, IPPROTO_IP, IP_MULTICAST_LOOP, int{loop != 0}) ||
         setup.failed("setsockopt (IP_MULTICAST_LOOP) failed with");
}

bool sizeBuffer(const Setup& setup, int family, int option, std::int64_t size, std::int64_t minimum) {
  VyrSocket::Side& side = setup.socket.side(family);
  // Without a wished size the system's own is kept if it reaches the minimum. With size 0 and
  // minimum 65536, a buffer of 100000 is left alone, while one of 32768 leads to a request for
  // 65536. A wish below the minimum is raised to it.
  if (size > 0 || bufferSizeInEffect(side.descriptor, option) < minimum)
    setBufferSize(side.descriptor, option, std::max(size, minimum));
  // Read back, because the system may have granted less than was asked without reporting an error.
  // What is recorded, and compared with the minimum, is the size really in effect.
  side.bufferSize = bufferSizeInEffect(side.descriptor, option);
  return side.bufferSize >= minimum ||
         setup.error.set(0, formatted("SockMgm(%s):  Failed to set socket buffer size!", setup.operation));
}

// ---- Receive sockets ----

int randomBelow(int count) {
  // One state for the whole process, so threads that create sockets at the same time must take
  // turns with it.
  static constinit std::mutex lock;
  static constinit double state = 0;
  const std::lock_guard hold(lock);
  return static_cast<int>(vyr_random(state) * count);
}

bool hasPortRange(const RecvSocketSettings& settings) {
  // Equal ports are no range, and go to bindSinglePort. vyrCreateRecvSocket and setUpReceiveSide
  // both ask this and must get the same answer: the sockets of a range are already bound when
  // their sides are set up, and cannot be bound a second time.
  return !settings.multicast && settings.lowPort >= 1 && settings.lowPort < settings.highPort &&
         settings.highPort <= highestPort;
}

// Opens the descriptors, and binds them all to one port.
bool bindInRange(const Setup& setup, const RecvSocketSettings& settings) {
  // Both ends count: 5000 to 5009 are 10 ports. With a start of 7 the search runs from 5007 to
  // 5009 and goes on at 5000, so each port comes up once.
  const int count = settings.highPort - settings.lowPort + 1;
  const int start = settings.randomStart ? randomBelow(count) : 0;
  // A range has at least two ports and only one can be excluded, so at least one bind is tried and
  // a failure at the end has a real error to report.
  int failedFamily = AF_INET, lastError = 0;
  for (int tried = 0; tried < count; ++tried) {
    const int port = settings.lowPort + (start + tried) % count;
    if (port == settings.excludedPort) continue;
    // Each port gets new descriptors. When IPv6 was bound and IPv4 then failed, the IPv6 socket
    // could not be moved to another port.
    if (!vyr_open_socket_fds(setup)) return false;

    const auto binds = [&](int family) {
      const Descriptor& descriptor = setup.socket.side(family).descriptor;
      // A family without a descriptor counts as bound. Of the open ones all must get the port:
      // here one failure rules out the port, not just the side.
      if (!descriptor || bindTo(descriptor, bindAddress(settings, family, port))) return true;
      lastError = errno;
      failedFamily = family;
      return false;
    };
    if (std::ranges::all_of(families, binds)) {
      setup.socket.port = static_cast<std::uint16_t>(port);
      return true;
    }
    closeSides(setup.socket);
  }
  return socketFailure(setup.error, lastError, setup.operation,
                       formatted("ipv%d bind failed for all ports (%d-%d), last", versionOf(failedFamily),
                                 settings.lowPort, settings.highPort));
}

// A socket whose ports are neither a range nor one port stays unbound.
bool bindSinglePort(const Setup& setup, const RecvSocketSettings& settings, int family) {
  const int port = settings.lowPort;
  // Multicast looks at the low port only. For unicast both must be equal, and 0 for both lets the
  // system choose.
  if (port < 0 || port > highestPort || (!settings.multicast && port != settings.highPort)) return true;
  const Descriptor& descriptor = setup.socket.side(family).descriptor;
  // Multicast binds to the any address: on Linux a socket bound to an interface's own address
  // would not receive packets sent to a group.
  SocketAddress address = settings.multicast
                              ? SocketAddress(anyAddress(family), static_cast<std::uint16_t>(port))
                              : bindAddress(settings, family, port);
  if (!bindTo(descriptor, address)) {
    const int code = errno;
    return socketFailure(setup.error, code, setup.operation,
                         formatted("ipv%d bind to port %d failed with", versionOf(family), port));
  }
  // The system has chosen the port during the bind, so it must be asked which one. Raw IP sockets
  // have no ports to ask for.
  if (port == 0 && setup.socket.carrier == Carrier::udp) readLocalAddress(descriptor, address);
  setup.socket.port = address.port();
  return true;
}

bool setUpReceiveSide(const Setup& setup, const RecvSocketSettings& settings, int family) {
  // The receive must see each packet's group: IPV6_MULTICAST_ALL does nothing for a raw socket.
  if (family == AF_INET6 && settings.carrier == Carrier::rawIp &&
      !setOption(setup.socket.ipv6.descriptor, IPPROTO_IPV6, IPV6_RECVPKTINFO, 1))
    return setup.failed("setsockopt (IPV6_RECVPKTINFO) failed with");
  if (settings.multicast) {
    if (!setMulticastLoop(setup, family, settings.multicastLoop)) return false;
    // Lets several sockets of the host share the group's port. It must be set before the bind
    // below to have any effect on it.
    if (!setOption(setup.socket.side(family).descriptor, SOL_SOCKET, SO_REUSEADDR, 1))
      return setup.failed("setsockopt (SO_REUSEADDR) failed with");
  }
  // The minimum of 0 means that a small receive buffer is accepted; sizeBuffer then just records
  // what is in effect.
  return (hasPortRange(settings) || bindSinglePort(setup, settings, family)) &&
         sizeBuffer(setup, family, SO_RCVBUF, settings.bufferSize, 0);
}

// ---- Send sockets ----

bool setOutgoingInterface(const Setup& setup, int family, const VyrIfInfo& interface) {
  const Descriptor& descriptor = setup.socket.side(family).descriptor;
  // An interface without an index, or for IPv4 without an address, is no failure: the system's
  // choice of the outgoing interface stands.
  if (family == AF_INET6)
    return interface.index == 0 || setOption(descriptor, IPPROTO_IPV6, IPV6_MULTICAST_IF, interface.index) ||
           setup.failed("setsockopt (IPV6_MULTICAST_IF) failed with");
  return !interface.ipv4 ||
         setOption(descriptor, IPPROTO_IP, IP_MULTICAST_IF, SocketAddress(interface.ipv4, 0).ipv4.sin_addr) ||
         setup.failed("setsockopt (IP_MULTICAST_IF) failed with");
}

bool setHopLimit(const Setup& setup, int family, int hops) {
  const Descriptor& descriptor = setup.socket.side(family).descriptor;
  // The option types differ: IPv6 takes an int and may be given -1 for the system's default, while
  // IPv4 gets a single byte.
  if (family == AF_INET6
          ? setOption(descriptor, IPPROTO_IPV6, IPV6_MULTICAST_HOPS, hops)
          : setOption(descriptor, IPPROTO_IP, IP_MULTICAST_TTL, static_cast<std::uint8_t>(hops)))
    return true;
  const int code = errno;
  return socketFailure(setup.error, code, setup.operation,
                       formatted("setsockopt (%s, ttl=%d) failed with",
                                 family == AF_INET6 ? "IPV6_MULTICAST_HOPS" : "IP_MULTICAST_TTL", hops));
}

bool setUpSendSide(const Setup& setup, const SendSocketSettings& settings, int family) {
  constexpr std::array<std::uint8_t, 4> routerAlert{0x94, 0x04, 0x00, 0x00};  // RFC 2113
  const Descriptor& descriptor = setup.socket.side(family).descriptor;

  // Without a given address the socket stays unbound and the system picks the source when sending.
  // With one, port 0 leaves just the port to the system.
  if ((family == AF_INET6 ? settings.bindIpv6 : settings.bindIpv4) &&
      !bindTo(descriptor, bindAddress(settings, family, 0)))
    return setup.failed(family == AF_INET6 ? "ipv6 bind failed with" : "ipv4 bind failed with");
  if (settings.multicast) {
    if (!setMulticastLoop(setup, family, settings.multicastLoop)) return false;
    if (settings.interface != nullptr && !setOutgoingInterface(setup, family, *settings.interface))
      return false;
    if (!setHopLimit(setup, family, settings.hopLimit)) return false;
  }
  if (settings.routerAlert && family == AF_INET &&
      !setOption(descriptor, IPPROTO_IP, IP_OPTIONS, routerAlert))
    return setup.failed("Failed to set route alert option,");
  // Every raw socket gets a copy of every packet, and nobody reads this one.
  if (setup.socket.carrier == Carrier::rawIp) setBufferSize(descriptor, SO_RCVBUF, 1);
  return sizeBuffer(setup, family, SO_SNDBUF, settings.bufferSize, settings.minimumBufferSize);
}

// ---- Groups ----

enum class Membership { join, leave };

// 0 or an errno value.
int changeMembership(VyrSocket& socket, const VyrAddr& group, const VyrIfInfo& interface, Membership change) {
  const bool join = change == Membership::join;
  const SocketAddress address(group, 0);
  bool changed;
  if (group.family() == AF_INET6) {
    const ipv6_mreq request{address.ipv6.sin6_addr, interface.index};
    changed =
        setOption(socket.ipv6.descriptor, IPPROTO_IPV6, join ? IPV6_JOIN_GROUP : IPV6_LEAVE_GROUP, request);
  } else {
    // Linux goes by the index when it is not 0, and by the interface's address otherwise.
    const ip_mreqn request{address.ipv4.sin_addr, SocketAddress(interface.ipv4, 0).ipv4.sin_addr,
                           static_cast<int>(interface.index)};
    changed =
        setOption(socket.ipv4.descriptor, IPPROTO_IP, join ? IP_ADD_MEMBERSHIP : IP_DROP_MEMBERSHIP, request);
  }
  return changed ? 0 : errno;
}

}  // namespace

bool vyrCreateRecvSocket(VyrSocket& socket, const RecvSocketSettings& settings, NetworkError& error) {
  // Carrier and version must be in place before any descriptor is opened: openSide and
  // keepIfEnough read them from the socket.
  socket.carrier = settings.carrier;
  socket.ipVersion = settings.ipVersion;
  const Setup setup{socket, "vyrCreateRecvSocket", error};
  return (hasPortRange(settings) ? bindInRange(setup, settings) : vyr_open_socket_fds(setup)) &&
         setUpSides(socket, [&](int family) { return setUpReceiveSide(setup, settings, family); });
}

bool vyrCreateSendSocket(VyrSocket& socket, const SendSocketSettings& settings, NetworkError& error) {
  socket.carrier = settings.carrier;
  socket.ipVersion = settings.ipVersion;
  const Setup setup{socket, "vyrCreateSendSocket", error};
  return vyr_open_socket_fds(setup) &&
         setUpSides(socket, [&](int family) { return setUpSendSide(setup, settings, family); });
}

bool vyrCreateRecvSocket(VyrSocket& socket, SegmentSettings settings, Logger logger, NetworkError& error) {
  // The settings are a copy, so this does not reach the caller's.
  settings.reader = true;
  socket.carrier = Carrier::sharedMemory;
  socket.region = SHM_alloc(settings, logger, &error.code);
  if (socket.region == nullptr)
    return error.set(error.code,
                     formatted("SockMgm(vyrCreateRecvSocket): failed to connect to shared memory |%s|.",
                               settings.name != nullptr ? settings.name : "(null)"));
  // There is no descriptor here, so the segment's size is recorded where an IPv4 socket would have
  // its buffer size.
  socket.ipv4.bufferSize = static_cast<std::int32_t>(SHM_size(*socket.region));
  return true;
}

bool vyrCloseSocket(VyrSocket& socket, NetworkError& error) {
  if (socket.tcp != nullptr) vyrCloseSocketTcp(socket);
  // This ends waits on the region, but the socket keeps its pointer; the attachment lasts until
  // the last owner lets go.
  if (socket.region != nullptr) SHM_close(*socket.region);
  bool closed = true;
  // A failure does not end the loop, so the other side is closed too.
  for (const int family : families)
    if (!socket.side(family).descriptor.close())
      closed = socketFailure(error, errno, "vyrCloseSocket", "CloseSocket failed with");
  return closed;
}

bool vyrJoinGroup(VyrSocket& socket, const VyrAddr& group, std::span<const VyrIfInfo> interfaces,
                  NetworkError& error) {
  if (!is_multicast_addr(group)) return true;
  int lastError = 0;
  // A failed interface does not stop the others, and groups already joined stay joined when the
  // result is false. With no suitable interface nothing is joined and the result is true.
  for (const VyrIfInfo& interface : interfaces) {
    if (!interface.has(group.family())) continue;
    if (const int code = changeMembership(socket, group, interface, Membership::join); code != 0)
      lastError = code;
  }
  return lastError == 0 || socketFailure(error, lastError, "vyrJoinGroup", "JoinGroup failed with");
}

bool vyrLeaveGroup(VyrSocket& socket, const VyrAddr& group, std::span<const VyrIfInfo> interfaces,
                   NetworkError& error) {
  if (!is_multicast_addr(group)) return true;
  int lastResult = 0;
  for (const VyrIfInfo& interface : interfaces)
    if (interface.has(group.family()))
      lastResult = changeMembership(socket, group, interface, Membership::leave);
  return lastResult == 0 || socketFailure(error, lastResult, "vyrLeaveGroup", "LeaveGroup failed with");
}

}  // namespace kx::twb
