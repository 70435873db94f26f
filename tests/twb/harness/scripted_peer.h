// A receiver that does only what its test says: the other end for tests of the transmitter.
#pragma once

#include <deque>

#include "tests/twb/harness/payload.h"
#include "tests/twb/harness/sockets.h"

namespace harness {

using PacketTest = std::function<bool(const Packet&)>;

// It reads only while a test waits in one of its functions; until then packets lie in its socket. A packet
// that breaks the format, or whose checksum field is wrong for the carrier, throws.
class ScriptedPeer {
 public:
  // `where` is the topic's destination: a group, which it joins, or the host's own address. Over TCP it
  // listens there, with that receive buffer, and takes a new connection when the last has ended.
  ScriptedPeer(const Host& host, Carrier carrier, const Endpoint& where, int tcpReceiveBuffer = 0);

  // The next packet of that kind. Those before it are passed over.
  std::optional<Packet> next(const PacketTest& wanted, Duration limit = Patience);
  std::optional<Packet> next(Type type, Duration limit = Patience);
  std::optional<Packet> next(Type type, std::uint32_t sequence, Duration limit = Patience);
  // Every packet that it has read, those passed over too.
  const std::deque<Packet>& heard() const { return heard_; }

  // The messages of the first stream that it heard, from that stream's beginning. Reads until there are that
  // many, or the limit is reached. The stream begins with packet 1 unless `beginAt` said otherwise.
  const std::vector<Message>& messages(std::size_t count, Duration limit = Patience);
  void beginAt(std::uint32_t firstSequence) { assembler_ = Assembler(firstSequence); }

  // Answers to the stream of the last packet that was read, to be changed or sent as they are.
  Packet nak(const std::vector<std::uint32_t>& sequences) const;
  Packet ack(std::uint32_t sequence, const std::vector<Option>& options = {}) const;
  Packet response(Handshake status, std::uint32_t sequence) const;

  // To that stream's transmitter: its repair port, its raw socket, or the connection.
  void send(const Packet& packet) { sendBytes(encode(packet, carrier_)); }
  void sendBytes(const Bytes& bytes);

  // Over TCP: the present connection, for which it waits, and its end.
  Connection& connection();
  void hangUp() { connection_.reset(); }

 private:
  std::optional<Bytes> receive(Clock::time_point deadline);
  bool readOne(Clock::time_point deadline);
  Packet answer(Type type, std::uint32_t sequence) const;

  Carrier carrier_;
  Endpoint where_;
  std::string ownAddress_;
  std::optional<DatagramSocket> socket_;
  std::optional<Listener> listener_;
  std::optional<Connection> connection_;

  std::deque<Packet> heard_;
  Assembler assembler_;
  std::size_t assembled_ = 0;  // packets of `heard_`
  std::string transmitter_;    // its address
  std::uint16_t destinationId_ = 0;
};

}  // namespace harness
