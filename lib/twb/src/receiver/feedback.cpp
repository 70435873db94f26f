#include "lib/twb/src/receiver/feedback.h"

#include <algorithm>

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/network/tcp/handler.h"
#include "lib/twb/src/receiver/acknowledgement.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/nak_generator.h"

namespace kx::twb::rx {
namespace {

constexpr std::size_t longestFeedback = 512;
constexpr std::size_t unusedResponseBytes = 19;  // between the status and the address of its option
constexpr int copiesOfRejection = 3;             // nothing asks for it again, as SPMs do for an acceptance
constexpr std::uint64_t naksPerLoggedOne = 2000;

// Lets the system find the next hop before more is sent there, and keeps copies apart.
constexpr std::chrono::milliseconds pause{1};

// ---- Packets ----

Bytes bytesOf(const VyrAddr& address) {
  return Bytes(address.bytes).first(address ? address.length : ipv4Length);
}

void writeFixedPart(PacketWriter& out, PacketType type, bool withOptions, const StreamAddress& stream,
                    SequenceNumber sequence, std::uint16_t mbuDestination = 0) {
  const std::uint8_t options = withOptions ? optionsPresent | optionsForTheNetwork : 0;
  writeCommonHeader(out, {.sourcePort = stream.destinationPort,
                          .destinationPort = stream.sourcePort,
                          .type = type,
                          .options = options,
                          .gsi = stream.gsi});
  out.u32(sequence.value);
  out.nla(bytesOf(stream.source), mbuDestination);
  out.nla(bytesOf(stream.group));
}

Bytes sealed(const VyrRxInstance& instance, const PacketWriter& out) {
  sealPacket(out.written(), instance.isRawIp() ? Seal::checksum : Seal::length);
  return out.written();
}

void writeReport(PacketWriter& out, VyrRxInstance& instance, const vyrRxTopic& topic) {
  const PoolCounts pool = bpool_counts(*instance.packetPool);
  out.bytes(instance.id);
  out.u8(static_cast<std::uint8_t>(std::min<std::int64_t>(std::int64_t{pool.inUse} * 100 / pool.limit, 100)));
  out.u8(topic.parameters.mandatory_acker != 0 ? reportMandatoryAcker : 0);
}

// A NAK has its first request as its number; an ACK lists them all.
void writeFeedback(PacketWriter& out, VyrRxInstance& instance, const vyrRxStream& stream, PacketType type,
                   SequenceNumber number, std::span<const SequenceNumber> requests) {
  const bool withReport =
      stream.ack.feedbackMode == VYR_FEEDBACK_WAIT1_ACK || (stream.receiverRecords && !requests.empty());
  const std::span listed = requests.subspan(type == PacketType::nak ? 1 : 0);
  writeFixedPart(out, type, withReport || !listed.empty(), stream.address, number, stream.mbuDestination);
  if (!withReport && listed.empty()) return;

  OptionWriter options(out);
  if (!listed.empty()) options.begin(PGM_OPT_NAK_LIST);
  for (const SequenceNumber request : listed) out.u32(request.value);
  if (withReport) {
    options.begin(VYR_OPT_RECEIVER_REPORT);
    writeReport(out, instance, *stream.topic);
  }
  options.finish();
}

// ---- Routes ----

SocketAddress targetAt(const VyrAddr& address, const StreamAddress& stream, const Route& route) {
  return {address, stream.repairPort(), is_ipv6_linklocal(address) ? route.scope : 0};
}

// Datagrams may come from another address than the transmitter gives as its own. Then both are answered.
bool answersBoth(const StreamAddress& stream, const Route& route) {
  return route.port->socket.carrier == Carrier::udp && route.path != stream.source;
}

VyrSocket* select_mcast_nak_route(const VyrRxInstance& instance, const vyrRxStream& stream,
                                  const Route& route) {
  if (stream.unicast || !is_multicast_addr(stream.address.group)) return nullptr;
  VyrSocket* ofArrival = route.port->interface->multicastNaks.get();
  return ofArrival != nullptr ? ofArrival : instance.firstMulticastNaks.load();
}

// Null when it has gone, or the port has.
TcpConnection connectionOf(RxPort& port, std::uint64_t number) {
  const std::lock_guard hold(port.closeLock);
  return port.socket.closing ? nullptr : tcp_find_connection(port.socket, number);
}

SendResult resultOf(VyrTcpConn& connection, TcpSendResult::Outcome outcome) {
  if (outcome == TcpSendResult::failed) tcp_invalidate(connection);
  if (outcome == TcpSendResult::sent) return SendResult::sent;
  return outcome == TcpSendResult::failed ? SendResult::failed : SendResult::pending;
}

SendResult tcp_send_pending(VyrTcpConn& connection) {
  return resultOf(connection, vyr_send(connection).outcome);
}

SendResult send_nak_tcp(const TcpConnection& connection, Bytes packet) {
  if (!connection) return SendResult::failed;
  if (const SendResult earlier = tcp_send_pending(*connection); earlier != SendResult::sent) return earlier;
  const TcpSendResult::Outcome outcome = tcp_send_packet(*connection, packet.data(), packet.size()).outcome;
  // A packet that is begun is the connection's to finish.
  return outcome == TcpSendResult::pending ? SendResult::sent : resultOf(*connection, outcome);
}

// ---- Sending, without the stream lock ----

struct Outgoing {
  VyrRxInstance& instance;
  const vyrRxStream& stream;
  Route route;
  Bytes packet;
  SequenceNumber number;
  std::span<const SequenceNumber> requests;
};

void logSent(const Outgoing& outgoing, const SocketAddress& target) {
  const VyrRxInstance& instance = outgoing.instance;
  const bool sampled = instance.counters.feedbackPackets.count.total() % naksPerLoggedOne == 1;
  if (!traceIsOn() || !(sampled || instance.logsInDetail())) return;
  const AddressText to = vyrInetNtop(target);
  if (outgoing.requests.empty())
    vyr_log(instance.logger, message::ackSent, outgoing.number, to.address, to.port, outgoing.stream.idText);
  else
    vyr_log(instance.logger, sampled ? message::nakSent : message::nakSentInDetail, outgoing.requests.size(),
            outgoing.requests.front(), outgoing.requests.back(), to.address, to.port, outgoing.stream.idText);
}

bool sendDatagram(const Outgoing& outgoing, VyrSocket& socket, const SocketAddress& target,
                  const LogMessage& failure) {
  NetworkError error;
  if (vyrSendPacket(socket, target, outgoing.packet.data(), outgoing.packet.size(), error) >= 0) {
    logSent(outgoing, target);
    return true;
  }
  const AddressText to = vyrInetNtop(target);
  vyr_log(outgoing.instance.logger, failure, to.address, to.port, outgoing.stream.idText, error.code,
          error.text, outgoing.requests.size());
  return false;
}

SendResult sendToTransmitter(const Outgoing& outgoing) {
  const StreamAddress& address = outgoing.stream.address;
  const Route& route = outgoing.route;
  if (route.port->isTcp()) {
    const SendResult result = send_nak_tcp(connectionOf(*route.port, route.connection), outgoing.packet);
    if (result == SendResult::failed)
      vyr_log(outgoing.instance.logger, message::tcpNakSendFailed, outgoing.stream.idText);
    return result;
  }
  const auto sendTo = [&](const VyrAddr& host) {
    return sendDatagram(outgoing, outgoing.instance.unicastNaks, targetAt(host, address, route),
                        message::nakSendFailed);
  };
  bool reached = sendTo(route.path);
  if (answersBoth(address, route)) reached |= sendTo(address.source);
  return reached ? SendResult::sent : SendResult::failed;
}

// The other receivers then hold their own NAKs back.
bool sendToGroup(const Outgoing& outgoing) {
  VyrRxInstance& instance = outgoing.instance;
  VyrSocket* socket = select_mcast_nak_route(instance, outgoing.stream, outgoing.route);
  if (socket == nullptr ||
      (instance.multicastNakLimiter && !rate_limiter_take(*instance.multicastNakLimiter, 1, false)))
    return true;
  const StreamAddress& address = outgoing.stream.address;
  return sendDatagram(outgoing, *socket, {address.group, address.destinationPort},
                      message::multicastNakSendFailed);
}

void count(const Outgoing& outgoing, StreamCounters& ofStream) {
  InstanceCounters& ofInstance = outgoing.instance.counters;
  ofInstance.feedbackPackets.count.add();
  ofInstance.feedbackBytes.count.add(outgoing.packet.size());
  ofInstance.repairsRequested.count.add(outgoing.requests.size());
  if (outgoing.requests.empty()) ofInstance.ackPackets.add();
  ofStream.feedbackPackets.add();
  ofStream.repairsRequested.add(outgoing.requests.size());
}

SendResult transmit(const Outgoing& outgoing, PacketType type, StreamCounters& counters) {
  VyrRxInstance& instance = outgoing.instance;
  if (instance.repairLimiter && !outgoing.requests.empty() &&
      !rate_limiter_take(*instance.repairLimiter, static_cast<double>(outgoing.requests.size()), true))
    return SendResult::failed;

  const SendResult result = sendToTransmitter(outgoing);
  if (result != SendResult::sent) return result;
  count(outgoing, counters);
  const bool groupReached = type != PacketType::nak || sendToGroup(outgoing);
  if (counters.feedbackPackets.total() == 1) instance.stop.sleep(pause);
  return groupReached ? SendResult::sent : SendResult::failed;
}

// The transmitter of a large group asks that only some of its receivers acknowledge.
bool leavesAckOut(vyrRxStream& stream) {
  const double fraction = stream.ack.leaveOutFraction;
  return stream.topic->parameters.mandatory_acker == 0 && fraction > 0 &&
         vyr_random(stream.repair.random) <= fraction;
}

void submitResponseTo(const VyrAddr& host, VyrRxInstance& instance, std::uint8_t status,
                      const StreamAddress& stream, const Route& route, SequenceNumber sequence) try {
  const bool accepts = status == handshakeAccepted;
  vyr_log(instance.logger, accepts ? message::acceptingStream : message::rejectingStream);
  Response response{
      {}, 0, route.port->isTcp() ? route.port : nullptr, route.connection, targetAt(host, stream, route)};
  PacketWriter out(response.bytes);
  writeFixedPart(out, PacketType::ack, true, stream, sequence);
  OptionWriter options(out);
  options.begin(VYR_OPT_UNICAST_INFO);
  out.u8(status);
  out.zeros(unusedResponseBytes);
  out.u8(static_cast<std::uint8_t>(bytesOf(stream.group).size()));
  out.bytes(bytesOf(stream.group));
  options.finish();
  response.length = sealed(instance, out).size();
  for (int copy = 0; copy < (accepts ? 1 : copiesOfRejection); ++copy) queueResponse(instance, response);
} catch (const std::bad_alloc&) {
  logAllocationFailure(instance.logger, "submitResponsePack", sizeof(Response));
}

}  // namespace

SendResult send_naks(VyrRxInstance& instance, vyrRxStream& stream, StreamHold& hold,
                     std::span<SequenceNumber> list) {
  if (!stream.route.port) return SendResult::failed;
  const bool naksOnly = stream.ack.withheld || (!stream.acknowledges() && !list.empty());
  if (naksOnly && list.empty()) return SendResult::sent;
  std::sort(list.begin(), list.end(), [](SequenceNumber a, SequenceNumber b) { return a.before(b); });

  const PacketType type = naksOnly ? PacketType::nak : PacketType::ack;
  const SequenceNumber number = naksOnly ? list.front() : numberToAcknowledge(stream);
  if (list.empty() && leavesAckOut(stream)) {
    stream.ack.lastSent = number;
    return SendResult::sent;
  }
  std::array<std::uint8_t, longestFeedback> bytes;
  PacketWriter out(bytes);
  writeFeedback(out, instance, stream, type, number, list);
  const Outgoing outgoing{instance, stream, stream.route, sealed(instance, out), number, list};

  hold.unlock();
  const SendResult result = transmit(outgoing, type, stream.counters);
  hold.lock();
  if (type == PacketType::ack && result == SendResult::sent) {
    stream.ack.lastSent = number;
    stream.ack.lastTime = instance.clock;
  }
  return result;
}

void continueTcpSend(const Route& route) {
  if (!route.port || !route.port->isTcp()) return;
  if (const TcpConnection connection = connectionOf(*route.port, route.connection))
    tcp_send_pending(*connection);
}

void submitResponsePack(VyrRxInstance& instance, std::uint8_t status, const StreamAddress& stream,
                        const Route& route, SequenceNumber sequence) {
  submitResponseTo(stream.source, instance, status, stream, route, sequence);
}

void answerHandshake(VyrRxInstance& instance, const vyrRxStream& stream, std::uint8_t status) {
  if (!stream.route.port) return;
  // A transmitter that has its answer already takes another one for an acknowledgement.
  const SequenceNumber number =
      stream.acknowledges() ? earlierOf(stream.trail, stream.ack.position) : stream.trail.get();
  submitResponsePack(instance, status, stream.address, stream.route, number);
  if (status == handshakeAccepted && answersBoth(stream.address, stream.route))
    submitResponseTo(stream.route.path, instance, status, stream.address, stream.route, number);
}

void sendResponse(VyrRxInstance& instance, const Response& response) {
  if (response.tcpPort) {
    const TcpConnection connection = connectionOf(*response.tcpPort, response.connection);
    const bool sent =
        send_nak_tcp(connection, Bytes(response.bytes).first(response.length)) == SendResult::sent;
    vyr_log(instance.logger, sent ? message::tcpResponseSent : message::tcpResponseSendFailed,
            connection ? connection->text.c_str() : "Unknown TCP connection");
  } else {
    NetworkError error;
    const bool sent = vyrSendPacket(instance.unicastNaks, response.destination, response.bytes.data(),
                                    response.length, error) >= 0;
    const AddressText to = traceIsOn() ? vyrInetNtop(response.destination) : AddressText{};
    vyr_log(instance.logger, sent ? message::responseSent : message::responseSendFailed, to.address, to.port,
            "", error.code, error.text);
  }
  instance.stop.sleep(pause);
}

}  // namespace kx::twb::rx
