#include "lib/twb/src/transmitter/repair.h"

#include "lib/twb/src/cluster/balancer/load_balancer.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/network/tcp/handler.h"
#include "lib/twb/src/transmitter/fireout.h"
#include "lib/twb/src/transmitter/handshake.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/packet_building.h"
#include "lib/twb/src/transmitter/rate_control.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t longestDump = 512;

struct Arrival {
  std::array<std::uint8_t, largestPacket> buffer;
  std::size_t length = 0;
  SocketAddress sender;
  std::int32_t protocol = VYR_PGM_UDP;  // by which it came
};

// ---- Repairs ----

void paceRepairs(VyrTxInstance& instance) {
  const std::int32_t rate = instance.settings.RdataRateLimit;
  if (rate == 0) return;
  const std::lock_guard hold(instance.repairPacerLock);
  if (std::exchange(instance.repairPacerRate, rate) != rate) pacer_set_rate(instance.repairPacer, 1e6 / rate);
  pacer_spin(instance.repairPacer, [&instance] { return instance.stop.requested(); });
}

// The control pool has a limit, so NAKs that come faster than NCFs can leave only lose their confirmation.
void confirm(vyrTxTopic& topic, const Feedback& nak, double now, DestinationSerial asker) {
  if (now != 0) {
    if (now <= topic.noNcfBefore) return;
    topic.noNcfBefore = now + topic.instance.settings.repairSuppressionSeconds();
  }
  PacketPtr ncf = takePacket(*topic.instance.memory.control);
  if (ncf == nullptr)
    return vyr_log(topic.logger(), nak.nakList ? says::noListNcf : says::noSingleNcf, topic.streamIdText);
  buildNcf(topic, nak, *ncf);
  ncf->askers.add(asker);
  queueConfirmation(topic.history, std::move(ncf));
  schedule_tx_topic_fireout(topic);
}

// The number in a NAK's header is a request; that in an ACK's is not.
void build_rdata_for_nak(vyrTxTopic& topic, const Feedback& feedback, double now, DestinationSerial asker) {
  const auto repair = [&](SequenceNumber sequence) {
    if (!buildSingleRdata(topic, sequence, now, repairsGoToAll(topic) ? 0 : asker)) return;
    schedule_tx_topic_fireout(topic);
    paceRepairs(topic.instance);
  };
  if (feedback.header.type == PacketType::nak) repair(feedback.sequence);
  for (PacketReader list(feedback.nakList.value_or(Bytes{})); list.remaining() > 0;)
    repair(SequenceNumber{list.u32()});
}

void logRequest(const vyrTxTopic& topic, const Feedback& feedback, const SocketAddress& sender) {
  const bool isNak = feedback.header.type == PacketType::nak;
  if (!vyr_log_is_enabled(topic.logger(), says::singleNakReceived) || (!isNak && !feedback.nakList)) return;
  const std::string from = vyrInetNtop(sender).address;
  if (!feedback.nakList) return vyr_log(topic.logger(), says::singleNakReceived, from, feedback.sequence);
  vyr_log(topic.logger(), says::nakListReceived, from, feedback.nakList->size() / 4 + isNak,
          isNak ? feedback.sequence.value : PacketReader(*feedback.nakList).u32());
}

void serveRepairRequest(vyrTxTopic& topic, const Feedback& feedback, DestinationSerial asker) {
  const double now = topic.instance.settings.RepairSuppressionMicro > 0 ? vyr_time_now() : 0;
  if (feedback.header.type == PacketType::nak) {
    confirm(topic, feedback, now, asker);
    lengthenBatchTimeForNak(topic, feedback.nakList.has_value());
  }
  build_rdata_for_nak(topic, feedback, now, asker);
}

// ---- One packet ----

// True when more is acknowledged than before.
bool serveAcknowledgement(vyrTxTopic& topic, const Feedback& ack, std::uint64_t now) {
  ++topic.counters.acks;
  if (!topic.acknowledged() || !takeAcknowledgement(topic, ack, now)) return false;
  schedule_tx_topic_fireout(topic);
  return true;
}

void serveFeedback(vyrTxTopic& topic, const Feedback& feedback, const Arrival& arrival, DueEvents& events) {
  const std::uint64_t now = vyr_tx_clock_ms(topic.instance);
  const std::lock_guard hold(topic.repairLock);
  // The number in a handshake response is the receiver's choice, and no acknowledgement.
  const bool isResponse = topic.inHandshake() && feedback.handshakeStatus;
  if (topic.isUnicast() && feedback.handshakeStatus)
    process_unicast_info(topic, *feedback.handshakeStatus, events);

  DestinationSerial asker = 0;
  if (topic.isMbu()) {
    const DestinationPtr sender = hearDestination(topic, feedback, arrival.protocol, now, events);
    if (sender == nullptr) return;
    asker = sender->serial;
  }
  const bool advanced =
      feedback.header.type == PacketType::ack && !isResponse && serveAcknowledgement(topic, feedback, now);
  if (!topic.reliable) return;
  if (feedback.report && topic.feedback == VYR_FEEDBACK_WAIT1_ACK)
    tx_note_receiver_report(topic, feedback.report->receiver, now);
  // Who acknowledges has accepted, though its response was lost.
  if (advanced && topic.inHandshake()) process_unicast_info(topic, handshakeAccepted, events);
  serveRepairRequest(topic, feedback, asker);
  logRequest(topic, feedback, arrival.sender);
}

void logFault(Logger logger, FeedbackFault fault, const Feedback& feedback, Bytes packet) {
  if (!traceIsOn()) return;
  const CommonHeader& header = feedback.header;
  const std::string stream =
      to_hex_string(header.gsi.data(), header.gsi.size()) + formatted("%04x", header.destinationPort);
  switch (fault) {
    case FeedbackFault::type:
      return vyr_log(logger, says::badPacketType, header.type, packet.size(),
                     dump_buffer("RepairThread", packet.data(), packet.size(), longestDump));
    case FeedbackFault::checksum: return vyr_log(logger, says::badChecksum, header.checksum);
    case FeedbackFault::family: return vyr_log(logger, says::badFamily, feedback.refusedAfi, stream);
    case FeedbackFault::option:
      return vyr_log(logger, says::badOption, feedback.refusedOption.type, feedback.refusedOption.length,
                     stream);
    case FeedbackFault::none: return;
  }
}

void serveArrival(VyrTxInstance& instance, const Arrival& arrival, RepairThread& thread) {
  const bool raw = arrival.protocol == VYR_PGM_IP;
  Bytes packet = std::span(arrival.buffer).first(arrival.length);
  if (raw && arrival.sender.family() != AF_INET6) packet = skipIpv4Header(packet);
  Feedback feedback;
  if (const FeedbackFault fault = decodeFeedback(packet, raw, feedback); fault != FeedbackFault::none)
    return logFault(instance.logger(), fault, feedback, packet);

  const std::shared_ptr<vyrTxTopic> topic = findTopicByPort(instance, feedback.header.destinationPort);
  if (topic == nullptr || feedback.header.gsi != instance.gsi)
    return vyr_log(instance.logger(), says::streamUnknown);
  if (!topic->isServed()) return;
  ++thread.served;
  DueEvents events;
  const SequenceNumber before = topic->acks.next;
  serveFeedback(*topic, feedback, arrival, events);
  if (const SequenceNumber next = topic->acks.next; topic->balancedDestination != nullptr && next != before)
    vyrLBProcessAck(*topic->balancedDestination, next - 1);
  raiseEvents(*topic, events);
}

// ---- The threads ----

// `receive` fills in all of the arrival but its length, and answers as vyrRecvPacket does.
template <typename Receive>
void repairLoop(VyrTxInstance& instance, RepairThread& thread, const char* name, Receive&& receive) {
  vyr_log(instance.logger(), says::threadRunning, name, currentThreadId(), currentSystemThreadId());
  Arrival arrival;
  while (!instance.stop.requested()) {
    ++thread.loops;
    int length = 0;
    runPass(name, [&] {
      NetworkError error;
      length = receive(arrival, error);
      if (length < 0) vyr_log(instance.logger(), says::receiveFailed, length, error.code, error.text);
      if (length <= 0) return;
      arrival.length = static_cast<std::size_t>(length);
      serveArrival(instance, arrival, thread);
    });
    if (length <= 0) instance.stop.sleep(10ms);
  }
  vyr_log(instance.logger(), says::threadStopped, name, currentThreadId());
}

}  // namespace

void runRepairThread(VyrTxInstance& instance) {
  // Readers of shared memory answer by UDP, also to an instance on raw IP.
  VyrSocket* const both[] = {&instance.udpRepairSocket, &instance.rawRepairSocket};
  const auto sockets = std::span(both).first(instance.onRawIp() ? 2 : 1);
  const StopCheck stop = [&instance] { return instance.stop.requested(); };
  repairLoop(instance, instance.repair, "RepairThread", [&](Arrival& arrival, NetworkError& error) {
    VyrSocket* socket = nullptr;
    const int length = vyrRecvPacketMS(sockets, arrival.sender, arrival.buffer.data(), arrival.buffer.size(),
                                       stop, error, &socket);
    arrival.protocol = socket == &instance.rawRepairSocket ? VYR_PGM_IP : VYR_PGM_UDP;
    return length;
  });
}

void runTcpRepairThread(VyrTxInstance& instance) {
  repairLoop(instance, instance.tcpRepair, "TcpThread", [&](Arrival& arrival, NetworkError&) {
    arrival.protocol = VYR_TCP;
    return tcp_fetch_packet(instance.tcpSocket, arrival.sender, arrival.buffer.data(), arrival.buffer.size());
  });
}

}  // namespace kx::twb::tx
