/*
 * Opens IPv4 and IPv6 sockets on a host of the test's network and moves bytes through them, with a
 * limit on each wait for input. SocketAddress translates between an Endpoint and the kernel's form
 * for all the classes here. For TCP only the opening of a socket goes through host.run(); what
 * follows works on the descriptor. A Connection keeps bytes that were read beyond a packet in
 * `unread_`, which its receiving functions share.
 */
#include "tests/twb/harness/sockets.h"

#include <net/if.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cstring>

namespace harness {
namespace {

constexpr std::size_t LargestDatagram = 65536;

// Room for an address of either family, which system calls see through `any`. An empty one has the
// size of the larger kind, so the kernel can fill in either; endpoint() then goes by the family.
struct SocketAddress {
  union {
    sockaddr any;
    sockaddr_in v4;
    sockaddr_in6 v6{};
  };
  socklen_t size = sizeof v6;

  SocketAddress() {}
  SocketAddress(const Endpoint& endpoint, int interface) {
    const Bytes bytes = addressBytes(endpoint.address);
    if (endpoint.isIpv6()) {
      // The last field is the scope, without which a link-local address is ambiguous. IPv4 has no
      // such field, so the interface goes unused there.
      v6 = {AF_INET6, htons(endpoint.port), 0, {}, static_cast<std::uint32_t>(interface)};
      std::memcpy(&v6.sin6_addr, bytes.data(), bytes.size());
    } else {
      v4 = {AF_INET, htons(endpoint.port), {}, {}};
      std::memcpy(&v4.sin_addr, bytes.data(), bytes.size());
      size = sizeof v4;
    }
  }

  Endpoint endpoint() const {
    if (any.sa_family == AF_INET) {
      return {addressText({reinterpret_cast<const char*>(&v4.sin_addr), 4}), ntohs(v4.sin_port)};
    }
    return {addressText({reinterpret_cast<const char*>(&v6.sin6_addr), 16}), ntohs(v6.sin6_port)};
  }
};

template <typename Value>
void setOption(const Descriptor& socket, int level, int name, const Value& value) {
  // The kernel is told the size of Value, so a flag has to be passed as an int, not as a bool.
  checked(setsockopt(socket.get(), level, name, &value, sizeof value), "setsockopt");
}

Descriptor openSocket(bool ipv6, int type, int protocol = 0) {
  return Descriptor(checked(socket(ipv6 ? AF_INET6 : AF_INET, type | SOCK_CLOEXEC, protocol), "socket"));
}

Descriptor openSocket(const Host& host, bool ipv6, int type) {
  // A Linux socket stays in the network namespace where it was opened, so callers can bind and
  // connect it from outside.
  return host.run([&] { return openSocket(ipv6, type); });
}

void bindTo(const Descriptor& socket, const Endpoint& local, int interface) {
  // With port 0 the option would let two sockets be given the same port.
  if (local.port != 0) setOption(socket, SOL_SOCKET, SO_REUSEADDR, 1);
  // Keeps "::" from claiming the port for IPv4 as well. It has to be set before bind().
  if (local.isIpv6()) setOption(socket, IPPROTO_IPV6, IPV6_V6ONLY, 1);
  const SocketAddress address(local, interface);
  checked(bind(socket.get(), &address.any, address.size), "bind");
}

std::uint16_t portOf(const Descriptor& socket) {
  SocketAddress address;
  checked(getsockname(socket.get(), &address.any, &address.size), "getsockname");
  return address.endpoint().port;
}

}  // namespace

bool Endpoint::isGroup() const {
  const std::uint8_t first = addressBytes(address)[0];
  // 239 is 0xEF, and 0xEF >> 4 is 0xE, so the IPv4 test holds for 224 to 239.
  return isIpv6() ? first == 0xFF : first >> 4 == 0xE;
}

// Here the whole construction runs on the host, since if_nametoindex() looks the name up in the
// network of the calling thread.
DatagramSocket::DatagramSocket(const Host& host, Carrier carrier, const Endpoint& local)
    : DatagramSocket(host.run([&] { return DatagramSocket(carrier, local); })) {}

DatagramSocket::DatagramSocket(Carrier carrier, const Endpoint& local)
    : raw_(carrier == Carrier::rawIp),
      ipv6_(local.isIpv6()),
      interface_(static_cast<int>(if_nametoindex(HostInterface))) {
  socket_ = raw_ ? openSocket(ipv6_, SOCK_RAW, PgmProtocol) : openSocket(ipv6_, SOCK_DGRAM);
  enlargeReceiveBuffer(socket_.get());
  if (ipv6_) {
    // By default Linux also delivers groups that other sockets of the host have joined.
    setOption(socket_, IPPROTO_IPV6, IPV6_MULTICAST_ALL, 0);
    setOption(socket_, IPPROTO_IPV6, IPV6_MULTICAST_LOOP, 0);
    setOption(socket_, IPPROTO_IPV6, IPV6_MULTICAST_IF, interface_);
  } else {
    setOption(socket_, IPPROTO_IP, IP_MULTICAST_ALL, 0);
    setOption(socket_, IPPROTO_IP, IP_MULTICAST_LOOP, 0);
  }
  // A raw socket stays unbound and takes the protocol's packets for any address of the host;
  // `local` only chooses its IP version.
  if (!raw_) bindTo(socket_, local, interface_);
}

std::uint16_t DatagramSocket::port() const {
  return raw_ ? 0 : portOf(socket_);
}

void DatagramSocket::join(const std::string& group) {
  const SocketAddress address({group}, interface_);
  if (ipv6_) {
    setOption(socket_, IPPROTO_IPV6, IPV6_JOIN_GROUP,
              ipv6_mreq{address.v6.sin6_addr, address.v6.sin6_scope_id});
  } else {
    setOption(socket_, IPPROTO_IP, IP_ADD_MEMBERSHIP, ip_mreqn{address.v4.sin_addr, {}, interface_});
  }
}

void DatagramSocket::send(const Endpoint& to, std::string_view bytes) {
  // Linux reads the port of a raw IPv6 destination as a protocol number and refuses a wrong one,
  // so it is left at 0.
  const SocketAddress address(raw_ ? Endpoint{to.address} : to, interface_);
  checked(sendto(socket_.get(), bytes.data(), bytes.size(), 0, &address.any, address.size), "sendto");
}

std::optional<Datagram> DatagramSocket::receive(Duration limit) {
  if (!readableBefore(socket_.get(), Clock::now() + limit)) return std::nullopt;
  char buffer[LargestDatagram];
  SocketAddress from;
  Reader in(
      {buffer, static_cast<std::size_t>(checked(
                   recvfrom(socket_.get(), buffer, sizeof buffer, 0, &from.any, &from.size), "recvfrom"))});
  // Raw IPv4 delivers the IP header too, raw IPv6 does not. The low four bits count words of 4
  // bytes: 0x45 gives 5 * 4 = 20 bytes to skip.
  if (raw_ && !ipv6_) in.take((buffer[0] & 0x0F) * 4);
  return Datagram{Bytes(in.rest()), from.endpoint()};
}

Connection::Connection(const Host& host, const Endpoint& to) {
  const SocketAddress address(to, host.interfaceIndex());
  const bool connected = eventually([&] {
    // Each try takes a new socket, because the state of one whose connect() failed is not
    // specified. The assignment closes the last one.
    socket_ = openSocket(host, to.isIpv6(), SOCK_STREAM);
    return connect(socket_.get(), &address.any, address.size) == 0;
  });
  if (!connected) throw std::runtime_error("nobody listens at " + to.address);
  // Small packets leave at once instead of waiting until earlier bytes are acknowledged.
  setOption(socket_, IPPROTO_TCP, TCP_NODELAY, 1);
}

Connection::Connection(Descriptor socket) : socket_(std::move(socket)) {
  setOption(socket_, IPPROTO_TCP, TCP_NODELAY, 1);
}

bool Connection::send(std::string_view bytes) {
  while (!bytes.empty()) {
    // Without the flag, writing to a closed connection would raise SIGPIPE and end the program.
    // The kernel may take only part of the bytes; the loop sends the rest.
    const ssize_t sent = ::send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (sent < 0 && errno != EINTR) return false;
    if (sent > 0) bytes.remove_prefix(sent);
  }
  return true;
}

std::optional<Bytes> Connection::receive(Duration limit) {
  // What receivePacket() left over comes first, even after the connection has ended.
  if (!unread_.empty()) return std::exchange(unread_, {});
  if (ended_ || !readableBefore(socket_.get(), Clock::now() + limit)) return std::nullopt;
  char buffer[LargestDatagram];
  const ssize_t count = recv(socket_.get(), buffer, sizeof buffer, 0);
  if (count > 0) return Bytes(buffer, count);
  // An orderly end and an error both count as the end. A wait that runs out returns above and
  // leaves the flag alone, which is how callers tell the two apart.
  ended_ = true;
  return std::nullopt;
}

std::optional<Bytes> Connection::receivePacket(Duration limit) {
  const auto deadline = Clock::now() + limit;
  // Taken out before the loop, or receive() would hand the same bytes over again.
  Bytes stream = std::exchange(unread_, {});
  std::optional<Bytes> packet;
  while (!(packet = takePacket(stream))) {
    const std::optional<Bytes> more = receive(until(deadline));
    if (!more) break;
    stream += *more;
  }
  // Whatever follows the packet, or a part of one when the limit struck, is kept for the next
  // call.
  unread_ = std::move(stream);
  return packet;
}

bool Connection::waitUntilEnded(Duration limit) {
  // The clock is looked at as well, since receive() still reads waiting bytes after the deadline,
  // and a peer that never pauses would hold the loop.
  const auto deadline = Clock::now() + limit;
  while (receive(until(deadline)) && Clock::now() < deadline) continue;
  return ended_;
}

Listener::Listener(const Host& host, const Endpoint& local, int receiveBuffer)
    : socket_(openSocket(host, local.isIpv6(), SOCK_STREAM)) {
  // Set before listen(), as accepted connections inherit the size.
  if (receiveBuffer > 0) setOption(socket_, SOL_SOCKET, SO_RCVBUF, receiveBuffer);
  bindTo(socket_, local, host.interfaceIndex());
  checked(listen(socket_.get(), SOMAXCONN), "listen");
}

std::uint16_t Listener::port() const {
  return portOf(socket_);
}

std::optional<Connection> Listener::accept(Duration limit) {
  if (!readableBefore(socket_.get(), Clock::now() + limit)) return std::nullopt;
  return Connection(Descriptor(checked(accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC), "accept")));
}

}  // namespace harness
