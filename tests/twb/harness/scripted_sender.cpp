/*
 * Builds the packets of one PGM stream from fields that a test may change, and sends them as
 * datagrams or over a TCP connection. The functions that make packets read those fields when they
 * are called, so a change shows in later packets and leaves earlier ones alone. odata() moves the
 * lead and keeps what it made; rdata() and repair() draw on that store, and forgetBefore() trims
 * it. A packet counts as part of the stream once it is made, so a test can play a loss by not
 * sending it.
 */
#include "tests/twb/harness/scripted_sender.h"

#include <atomic>

namespace harness {
namespace {

constexpr std::uint8_t ReliabilityBits = 0x07;

// Raw IP has no port that would tell the senders of a host apart.
std::uint16_t inventedPort() {
  // Atomic, so that senders made on several threads still get different numbers; they repeat only
  // after 65536 calls.
  static std::atomic<std::uint16_t> next{20000};
  return next++;
}

}  // namespace

ScriptedSender::ScriptedSender(const Host& host, Carrier carrier, const Endpoint& to, std::string topicName)
    : topic(std::move(topicName)),
      unicast(!to.isGroup()),
      carrier_(carrier),
      to_(to),
      ownAddress_(host.address(to.isIpv6())),
      socket_(host, carrier, {to.isIpv6() ? "::" : "0.0.0.0"}) {
  const std::uint16_t repairPort = carrier == Carrier::rawIp ? inventedPort() : socket_.port();
  // The IPv4 address serves for an IPv6 stream too, which keeps the GSI at 4 + 2 = 6 bytes.
  gsi = addressBytes(host.ipv4()) + u16(repairPort);
  info.destination = to.address;
  info.dataPort = info.destinationRepairPort = to.port;
  info.transmitterRepairPort = repairPort;
  // The UDP socket stays open beside the connection, since its port is what makes the GSI differ
  // from that of other senders.
  if (carrier == Carrier::tcp) connection_.emplace(host, to);
}

Packet ScriptedSender::header(Type type, std::uint32_t sequence) const {
  return {.sourcePort = sourcePort,
          .destinationPort = to_.port,
          .type = type,
          .gsi = gsi,
          .sequence = sequence,
          .trail = trail,
          .lead = lead,
          .source = ownAddress_,
          .group = to_.address};
}

std::vector<Option> ScriptedSender::options(Type type, bool fin) const {
  std::vector<Option> all;
  if (messageInfo) {
    // With `first` at 5, an SPM says 5 between messages and 6 while the parts of message 5 are
    // still being made.
    all.push_back(messageInfoOption({.oldest = messageInfo->oldest,
                                     .first = messageInfo->first + (type == Type::spm && withinMessage_),
                                     .reliability = messageInfo->reliability}));
  }
  if (join) all.push_back(joinOption(*join));
  if (fin) all.push_back(finOption());

  StreamInfo told = info;
  if (type == Type::odata) {
    // Once a unicast stream is accepted, its data packets leave out the stream's description and
    // topic; SPMs go on carrying both.
    if (unicast && info.status == Handshake::accepted) return all;
    told.ackRequest = 0;
    // Only the copy is lowered, so SPMs still tell the full mode. A reliability up to Failover
    // passes unchanged.
    if ((told.mode & ReliabilityBits) > mode::Failover) told.mode = (told.mode & mode::Name) | mode::Failover;
  }
  all.push_back(unicast ? unicastInfoOption(told) : streamInfoOption(told));
  all.push_back(topicNameOption(topic));
  return all;
}

Packet ScriptedSender::spm(bool fin) {
  Packet packet = header(Type::spm, ++spmSequence);
  packet.options = options(Type::spm, fin);
  return packet;
}

Packet ScriptedSender::odata(const Payload& payload) {
  ++lead;
  // With lead 7 the trail becomes 8, an empty window. This has to come before header(), which
  // copies both.
  if ((info.mode & ReliabilityBits) == mode::Unreliable) trail = lead + 1;
  Packet packet = header(Type::odata, lead);
  // Made before the two updates below, so that the packet names its own first message. A batch of
  // three then raises `first` by 3.
  packet.options = options(Type::odata, false);
  packet.payload = encode(payload);
  withinMessage_ = payload.part > Part::last;
  if (messageInfo && payload.part <= Part::last) messageInfo->first += payload.contents.size();
  return history_[lead] = packet;
}

Packet ScriptedSender::batch(const std::vector<Bytes>& contents) {
  return odata({format, Part::batch, contents});
}

std::vector<Packet> ScriptedSender::pieces(const Bytes& content, std::size_t pieceSize) {
  std::vector<Packet> packets;
  // The pieces are told the number that odata() will give to the first of them.
  for (const Payload& piece : splitMessage(content, pieceSize, lead + 1, format))
    packets.push_back(odata(piece));
  return packets;
}

Packet ScriptedSender::rdata(std::uint32_t sequence) const {
  // Throws for a number that was never made or has been forgotten. The lead and the options stay
  // as they were at first; only type and trail are renewed.
  Packet packet = history_.at(sequence);
  packet.type = Type::rdata;
  packet.trail = trail;
  return packet;
}

Packet ScriptedSender::ncf(const std::vector<std::uint32_t>& sequences) const {
  // The header holds the first number and the option the others: 5, 7, 9 gives 5 and the list 7,
  // 9. An empty list throws.
  Packet packet = header(Type::ncf, sequences.at(0));
  if (sequences.size() > 1) packet.set(nakListOption({sequences.begin() + 1, sequences.end()}));
  return packet;
}

Packet ScriptedSender::foreignNak(const std::vector<std::uint32_t>& sequences) const {
  Packet packet = ncf(sequences);
  packet.type = Type::nak;
  std::swap(packet.sourcePort, packet.destinationPort);
  return packet;
}

void ScriptedSender::send(const std::vector<Packet>& packets) {
  for (const Packet& packet : packets) send(packet);
}

void ScriptedSender::sendBytes(const Bytes& bytes) {
  if (!connection_) return socket_.send(to_, bytes);
  connection_->send(bytes);
}

std::optional<Bytes> ScriptedSender::receive(Duration limit) {
  if (connection_) return connection_->receivePacket(limit);
  std::optional<Datagram> datagram = socket_.receive(limit);
  return datagram ? std::optional(std::move(datagram->bytes)) : std::nullopt;
}

std::optional<Packet> ScriptedSender::next(const PacketTest& wanted, Duration limit) {
  const auto deadline = Clock::now() + limit;
  while (std::optional<Bytes> bytes = receive(until(deadline))) {
    Packet packet = decodeChecked(*bytes, carrier_);
    const bool isAnswer = packet.type == Type::nak || packet.type == Type::ack;
    // `wanted` is asked last, so it sees only NAKs and ACKs that bear this stream's GSI.
    if (!isAnswer || packet.gsi != gsi || !wanted(packet)) continue;
    lastBytes_ = std::move(*bytes);
    return packet;
  }
  return std::nullopt;
}

std::optional<Packet> ScriptedSender::next(Type type, Duration limit) {
  return next([&](const Packet& packet) { return packet.type == type; }, limit);
}

void ScriptedSender::forgetBefore(std::uint32_t sequence) {
  trail = sequence;
  // The packet with that number itself stays.
  history_.erase(history_.begin(), history_.lower_bound(sequence));
  if (messageInfo)
    messageInfo->oldest =
        history_.empty() ? messageInfo->first : messageInfoOf(history_.begin()->second).first;
}

void ScriptedSender::repair(const Packet& request) {
  const std::vector<std::uint32_t> sequences = request.requested();
  if (!sequences.empty()) send(ncf(sequences));
  // A number that is no longer kept has been confirmed all the same, but rdata() would throw for
  // it.
  for (const std::uint32_t sequence : sequences)
    if (history_.contains(sequence)) send(rdata(sequence));
}

}  // namespace harness
