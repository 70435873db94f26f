#include "tests/twb/harness/scripted_peer.h"

namespace harness {
namespace {

bool isFromTransmitter(const Packet& packet) {
  return packet.type != Type::nak && packet.type != Type::ack;
}

}  // namespace

ScriptedPeer::ScriptedPeer(const Host& host, Carrier carrier, const Endpoint& where, int tcpReceiveBuffer)
    : carrier_(carrier), where_(where), ownAddress_(host.address(where.isIpv6())) {
  const Endpoint local{where.isIpv6() ? "::" : "0.0.0.0", where.port};
  if (carrier == Carrier::tcp) {
    listener_.emplace(host, local, tcpReceiveBuffer);
    return;
  }
  socket_.emplace(host, carrier, local);
  if (where.isGroup()) socket_->join(where.address);
}

std::optional<Bytes> ScriptedPeer::receive(Clock::time_point deadline) {
  if (socket_) {
    std::optional<Datagram> datagram = socket_->receive(until(deadline));
    if (!datagram) return std::nullopt;
    transmitter_ = datagram->from.address;
    return std::move(datagram->bytes);
  }
  for (;; hangUp()) {
    if (!connection_) connection_ = listener_->accept(until(deadline));
    if (!connection_) return std::nullopt;
    std::optional<Bytes> bytes = connection_->receivePacket(until(deadline));
    if (bytes || !connection_->hasEnded()) return bytes;
  }
}

bool ScriptedPeer::readOne(Clock::time_point deadline) {
  for (;;) {
    const std::optional<Bytes> bytes = receive(deadline);
    if (!bytes) return false;
    Packet packet = decodeChecked(*bytes, carrier_);
    if (!isFromTransmitter(packet)) continue;

    if (!socket_ && packet.type == Type::spm) transmitter_ = packet.source;
    if (transmitter_.empty()) transmitter_ = addressText(packet.gsi.substr(0, 4));
    if (packet.has(OptionType::streamInfo)) destinationId_ = streamInfoOf(packet).destinationId.value_or(0);
    heard_.push_back(std::move(packet));
    return true;
  }
}

std::optional<Packet> ScriptedPeer::next(const PacketTest& wanted, Duration limit) {
  const auto deadline = Clock::now() + limit;
  while (readOne(deadline)) {
    if (wanted(heard_.back())) return heard_.back();
  }
  return std::nullopt;
}

std::optional<Packet> ScriptedPeer::next(Type type, Duration limit) {
  return next([&](const Packet& packet) { return packet.type == type; }, limit);
}

std::optional<Packet> ScriptedPeer::next(Type type, std::uint32_t sequence, Duration limit) {
  return next([&](const Packet& packet) { return packet.type == type && packet.sequence == sequence; },
              limit);
}

const std::vector<Message>& ScriptedPeer::messages(std::size_t count, Duration limit) {
  const auto deadline = Clock::now() + limit;
  do {
    for (; assembled_ < heard_.size(); ++assembled_) {
      const Packet& packet = heard_[assembled_];
      if (packet.gsi == heard_[0].gsi && packet.sourcePort == heard_[0].sourcePort) assembler_.add(packet);
    }
  } while (assembler_.messages().size() < count && readOne(deadline));
  return assembler_.messages();
}

Packet ScriptedPeer::answer(Type type, std::uint32_t sequence) const {
  if (heard_.empty()) throw std::logic_error("the peer has heard no stream to answer");
  const Packet& last = heard_.back();
  return {.sourcePort = last.destinationPort,
          .destinationPort = last.sourcePort,
          .type = type,
          .gsi = last.gsi,
          .sequence = sequence,
          .source = transmitter_,
          .group = where_.address,
          .destinationId = destinationId_};
}

Packet ScriptedPeer::nak(const std::vector<std::uint32_t>& sequences) const {
  Packet packet = answer(Type::nak, sequences.at(0));
  if (sequences.size() > 1) packet.set(nakListOption({sequences.begin() + 1, sequences.end()}));
  return packet;
}

Packet ScriptedPeer::ack(std::uint32_t sequence, const std::vector<Option>& options) const {
  Packet packet = answer(Type::ack, sequence);
  packet.options = options;
  return packet;
}

Packet ScriptedPeer::response(Handshake status, std::uint32_t sequence) const {
  return ack(sequence, {responseOption({status, ownAddress_})});
}

void ScriptedPeer::sendBytes(const Bytes& bytes) {
  if (socket_) return socket_->send({transmitter_, heard_.at(heard_.size() - 1).repairPort()}, bytes);
  connection().send(bytes);
}

Connection& ScriptedPeer::connection() {
  if (!connection_) connection_ = listener_.value().accept();
  return connection_.value();
}

}  // namespace harness
