// A transmitter that does only what its test says: the other end for tests of the receiver. It also plays
// what the library's transmitter never sends.
#pragma once

#include "tests/twb/harness/scripted_peer.h"

namespace harness {

class ScriptedSender {
 public:
  // One stream to a group or to a receiver's address. Over TCP it connects at once. Each sender has a repair
  // port of its own, and so its own GSI.
  ScriptedSender(const Host& host, Carrier carrier, const Endpoint& to, std::string topicName);

  // What the next packets say. A test changes these at any time.
  std::string topic;
  StreamInfo info;
  bool unicast;  // with the option of unicast streams; at first, unless `to` is a group
  Bytes gsi;
  std::uint16_t sourcePort = 7001;
  std::uint32_t trail = 1, lead = 0;
  std::uint32_t spmSequence = 0;      // the last one used
  std::optional<std::uint32_t> join;  // late join
  // Its `first` goes up with the messages that are packed. Within one, an SPM names the next.
  std::optional<MessageInfo> messageInfo;
  Format format = Format::plain;

  // These make packets and send nothing. Data packets get the number behind the lead, and are kept.
  Packet spm(bool fin = false);
  Packet odata(const Payload& payload);
  Packet batch(const std::vector<Bytes>& contents);
  std::vector<Packet> pieces(const Bytes& content, std::size_t pieceSize);
  Packet rdata(std::uint32_t sequence) const;
  Packet ncf(const std::vector<std::uint32_t>& sequences) const;
  // The NAK that another receiver of the stream would send.
  Packet foreignNak(const std::vector<std::uint32_t>& sequences) const;

  void send(const Packet& packet) { sendBytes(encode(packet, carrier_)); }
  void send(const std::vector<Packet>& packets);
  void sendBytes(const Bytes& bytes);

  // The next packet of that kind that a receiver sent to this stream. Those before it are passed over. One
  // that breaks the format, or whose checksum field is wrong for the carrier, throws.
  std::optional<Packet> next(const PacketTest& wanted, Duration limit = Patience);
  std::optional<Packet> next(Type type, Duration limit = Patience);
  // The packet that `next` gave, as it travelled.
  const Bytes& lastBytes() const { return lastBytes_; }

  // Drops the packets before that number, as a transmitter may once they are acknowledged.
  void forgetBefore(std::uint32_t sequence);

  // Confirms a NAK, or the list of an ACK, and repairs what it asks for, unless it was dropped.
  void repair(const Packet& request);

  Connection& connection() { return connection_.value(); }

 private:
  Packet header(Type type, std::uint32_t sequence) const;
  std::vector<Option> options(Type type, bool fin) const;
  std::optional<Bytes> receive(Duration limit);

  Carrier carrier_;
  Endpoint to_;
  std::string ownAddress_;
  DatagramSocket socket_;
  std::optional<Connection> connection_;
  std::map<std::uint32_t, Packet> history_;
  bool withinMessage_ = false;
  Bytes lastBytes_;
};

}  // namespace harness
