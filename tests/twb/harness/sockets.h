// Plain sockets on a host, for the other end of what a test tries.
#pragma once

#include "tests/twb/harness/host.h"
#include "tests/twb/harness/packet.h"

namespace harness {

// An address with a colon is one of IPv6. "0.0.0.0" and "::" stand for all addresses of the host.
struct Endpoint {
  std::string address{};
  std::uint16_t port = 0;

  bool isIpv6() const { return address.find(':') != std::string::npos; }
  bool isGroup() const;
};

struct Datagram {
  Bytes bytes;  // without an IP header
  Endpoint from;
};

// UDP, or raw IP with the protocol of PGM, which has no ports. It hears no group that it has not joined, and
// not its own packets.
class DatagramSocket {
 public:
  DatagramSocket(const Host& host, Carrier carrier, const Endpoint& local);
  DatagramSocket(Carrier carrier, const Endpoint& local);  // on the host that the caller is on

  std::uint16_t port() const;
  int descriptor() const { return socket_.get(); }

  void join(const std::string& group);
  void send(const Endpoint& to, std::string_view bytes);
  std::optional<Datagram> receive(Duration limit = Patience);

 private:
  Descriptor socket_;
  bool raw_, ipv6_;
  int interface_;
};

class Connection {
 public:
  // Tries until the other side listens.
  Connection(const Host& host, const Endpoint& to);
  explicit Connection(Descriptor socket);

  int descriptor() const { return socket_.get(); }

  // False when the other side has gone.
  bool send(std::string_view bytes);
  // What has arrived, at least a byte. Nothing when the limit is reached or the other side has gone.
  std::optional<Bytes> receive(Duration limit = Patience);
  std::optional<Bytes> receivePacket(Duration limit = Patience);
  // Discards what still comes.
  bool waitUntilEnded(Duration limit = Patience);
  bool hasEnded() const { return ended_; }

 private:
  Descriptor socket_;
  Bytes unread_;
  bool ended_ = false;
};

class Listener {
 public:
  // A small receive buffer soon stalls a sender whose bytes are not read; 0 leaves it to the system.
  Listener(const Host& host, const Endpoint& local, int receiveBuffer = 0);

  std::uint16_t port() const;
  int descriptor() const { return socket_.get(); }

  std::optional<Connection> accept(Duration limit = Patience);

 private:
  Descriptor socket_;
};

}  // namespace harness
