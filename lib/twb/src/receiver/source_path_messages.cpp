/*
 * Applies one source path message to its stream. Two gates come first: an option fault other than
 * a bad group length kills the stream, and a message whose sequence number is not after the last
 * one taken changes nothing but the duplicate bookkeeping. Then the packet's edges, route, option
 * terms, closing mark, acknowledgement points and control requests are taken in that order, and a
 * stream that is killed by then goes no further. The mode follows, and after it the decisions
 * whether a NAK cycle and a delivery are due.
 */
#include "lib/twb/src/receiver/source_path_messages.h"

#include "lib/twb/src/receiver/acknowledgement.h"
#include "lib/twb/src/receiver/delivery_pass.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/failover.h"
#include "lib/twb/src/receiver/feedback.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/nak_generator.h"
#include "lib/twb/src/receiver/streams.h"

namespace kx::twb::rx {
namespace {

// Duplicates are all counted, but only one in 1024 can reach the log, so a transmitter that
// repeats itself does not flood it.
constexpr std::uint64_t duplicatesPerLoggedOne = 1024;
// Divides what is left of an acknowledgement request after its lowest bit is shifted out: 255
// gives 127 / 127 = 1, and 1 gives 0.
constexpr double leaveOutScale = 127;

bool isSound(const Arrival& arrival, const vyrRxStream& stream) {
  const ReceivedPacket& packet = arrival.packet;
  const Logger logger = arrival.instance.logger;
  if (packet.fault == PacketFault::none) return true;
  if (packet.fault == PacketFault::groupLength) {  // only that option is passed over
    vyr_log(logger, message::badSpmGroupLength, stream.idText, packet.faultDetail);
    return true;
  }
  vyr_log(logger, packet.fault == PacketFault::family ? message::badSpmFamily : message::badSpmOption,
          stream.idText, packet.faultDetail);
  arrival.diagnostics.hit(Mishap::badOption);
  return false;
}

// The first message of a stream is news whatever its number, as there is nothing to compare it
// with. Taking a number here also records it, so a second call with the same packet would return
// false.
bool isNews(const Arrival& arrival, vyrRxStream& stream) {
  const SequenceNumber sequence = arrival.packet.sequence;
  if (!stream.lastSpm || sequence.after(*stream.lastSpm)) {
    stream.lastSpm = sequence;
    return true;
  }
  stream.lastStalePacket = arrival.instance.clock;
  // The count stands first in the condition, so duplicates are counted even where several
  // destinations keep them out of the log.
  if (stream.counters.duplicateSpms.add() % duplicatesPerLoggedOne == 0 &&
      stream.mbu != MbuState::severalDestinations)
    vyr_log(arrival.instance.logger, message::duplicateSpm, stream.idText, *stream.lastSpm, sequence);
  return false;
}

// The loss of a stream's last packets shows nowhere else.
void takeEdges(Arrival& arrival, vyrRxStream& stream) {
  VyrRxInstance& instance = arrival.instance;
  const ReceivedPacket& packet = arrival.packet;
  // The trail is offered on its own, whether or not the lead moves.
  raiseTrail(instance, stream, packet.trail);
  // The lead only moves forward here. With a lead of 100, a message that says 98 leaves it alone,
  // and one that says 103 raises it and can reveal missing packets at the end.
  if (packet.lead.after(stream.lead)) {
    const SequenceNumber old = stream.lead.exchange(packet.lead);
    if (stream.repair.responseMark) requestNakCycle(instance);
    if (!stream.isBackup()) arrival.diagnostics.hit(Mishap::leadAdvancedBySpm);
    if (!stream.isBackup() && instance.logsInDetail())
      vyr_log(instance.logger, message::leadAdvancedBySpm, stream.idText, old, packet.lead);
  }
}

void takePath(const Arrival& arrival, Route& route) {
  const VyrAddr path = VyrAddr::of(arrival.packet.sourceNla.data(), arrival.packet.sourceNla.size());
  // The route is replaced as a whole when the transmitter's address changes. While the address
  // stays the same, the earlier port, connection and scope stay too, even if this packet came in
  // elsewhere.
  if (path != route.path) route = {arrival.port, arrival.buffer->connection, path, arrival.scope()};
}

// ---- Options ----

void takeMbuTerms(const VyrRxInstance& instance, vyrRxStream& stream, const StreamTerms& terms) {
  // Destinations 5, 5, 7 lead from none to one, leave it at one, then lead to several. That last
  // state is final here, so its message is logged once.
  if (stream.mbu == MbuState::none) {
    stream.mbu = MbuState::oneDestination;
  } else if (stream.mbu == MbuState::oneDestination && terms.mbuDestination != stream.mbuDestination) {
    stream.mbu = MbuState::severalDestinations;
    vyr_log(instance.logger, message::severalDestinations, stream.idText);
  }
  stream.mbuDestination = terms.mbuDestination;
  stream.ack.requested |= *terms.mbuProbe != 0;
}

void takeTerms(VyrRxInstance& instance, vyrRxStream& stream, const StreamTerms& terms) {
  Acknowledgement& ack = stream.ack;
  // An option that the message lacks leaves the stream's earlier value in place.
  stream.heartbeatTimeout = terms.heartbeatTimeout.value_or(stream.heartbeatTimeout);
  stream.receiverRecords = terms.receiverRecords.value_or(stream.receiverRecords);
  if (terms.ackRequest) {
    // Or-ed in, so a later message without the bit does not withdraw a request that is still open.
    ack.requested |= (*terms.ackRequest & ackRequestNow) != 0;
    ack.leaveOutFraction = (*terms.ackRequest >> 1) / leaveOutScale;
  }
  if (terms.unicast) ack.window = terms.ackWindow;
  if (terms.ackInterval) ack.intervalMilli = std::max(*terms.ackInterval, 0);
  if (terms.mbuProbe) takeMbuTerms(instance, stream, terms);
  if (terms.handshakeStatus == handshakeInProgress) answerHandshake(instance, stream, handshakeAccepted);
}

void takeFin(VyrRxInstance& instance, vyrRxStream& stream) {
  // The closing mark may come in many messages, but is logged and reported once.
  if (std::exchange(stream.finReceived, true)) return;
  vyr_log(instance.logger, message::closedByTransmitter, stream.idText);
  put_rx_stream_event(instance, stream, VYR_CLOSED_TRANS,
                      {"Stream is closed by transmitter and going to shutdown."});
}

void suspendNaks(VyrRxInstance& instance, vyrRxStream& stream, std::int32_t milliseconds) {
  // A request during a suspension does not lengthen it. The end is at least one tick after the
  // clock, because 0 means that nothing is suspended.
  if (stream.repair.suspendedUntil != 0) return;
  stream.repair.suspendedUntil = instance.clock + std::max(milliseconds, 1);
  vyr_log(instance.logger, message::naksSuspended, stream.idText, milliseconds);
  put_rx_stream_event(instance, stream, VYR_STREAM_SUSPEND_NACK,
                      {"Stream is entering suspend_nacks mode.", instance.id, milliseconds});
}

void expel(VyrRxInstance& instance, vyrRxStream& stream) {
  vyr_log(instance.logger, message::expelled, stream.idText);
  put_rx_stream_event(instance, stream, VYR_STREAM_EXPELLED, {"Stream is being expelled.", instance.id});
  kill_stream(instance, stream, nullptr);
}

void obey(VyrRxInstance& instance, vyrRxStream& stream, const ReceiverControl& control) {
  // Control requests have their own numbering. If three successive messages repeat control number
  // 4, it is obeyed once.
  if (stream.lastControl && !control.sequence.after(*stream.lastControl)) return;
  stream.lastControl = control.sequence;
  // An expulsion kills the stream, and the requests behind it are then dropped.
  for (std::size_t index = 0; index < control.requests.size() && !stream.killed; ++index) {
    const ControlRequest request = control.requests[index];
    if (request.receiver != instance.id) continue;
    if (request.action == controlSuspendNaks) suspendNaks(instance, stream, control.suspensionMilli);
    if (request.action == controlExpel) expel(instance, stream);
  }
}

// ---- Modes ----

std::optional<int> announcedMode(const PacketOptions& options) {
  // The mode given with the numbers option wins over the one in the terms. With neither, the
  // result is empty and the stream keeps its mode.
  if (options.numbers) return options.numbers->reliability;
  if (options.terms && options.terms->mode) return *options.terms->mode & modeReliabilityBits;
  return {};
}

void tellMode(VyrRxInstance& instance, vyrRxStream& stream, int previous) {
  const int mode = stream.mode;
  if (mode == VYR_RELIABLE_FAILOVER_PRIM) {
    stream.counters.failovers.add();
    vyr_log(instance.logger, message::becamePrimary, stream.idText, previous);
    put_rx_stream_event(instance, stream, VYR_RELIABILITY_CHANGED, {"Stream became primary.", mode});
  } else if (stream.isBackup()) {
    vyr_log(instance.logger, message::becameBackup, stream.idText, mode, previous);
    put_rx_stream_event(instance, stream, VYR_RELIABILITY_CHANGED, {"Stream became backup.", mode});
  }
}

void takeMode(VyrRxInstance& instance, vyrRxStream& stream, int mode) {
  if (!stream.topic->isReliable() || mode == stream.mode) return;
  // Runs while the stream still has its old mode, which is replaced only on the next line.
  if (mode == VYR_RELIABLE_FAILOVER_PRIM) becomePrimaryBySpm(instance, stream);
  // The exchange happens before tellMode is entered, so tellMode finds the new mode in the stream
  // and gets the old one as its argument.
  tellMode(instance, stream, stream.mode.exchange(mode));
  // Only a stream that has turned unreliable on a reliable topic gets past this line, and it is
  // killed.
  if (stream.isReliable()) return refresh_stream_response_mark(instance, stream);

  constexpr const char* reason = "Stream is not reliable while topic require reliability.";
  vyr_log(instance.logger, message::noLongerReliable, stream.idText);
  put_rx_stream_event(instance, stream, VYR_RELIABILITY, {reason});
  kill_stream(instance, stream, reason);
}

}  // namespace

void handle_spm_packet(Arrival& arrival, vyrRxStream& stream) {
  VyrRxInstance& instance = arrival.instance;
  const PacketOptions& options = arrival.packet.options;
  if (!isSound(arrival, stream)) return kill_stream(instance, stream, "Bad SPM Packet was received.");
  if (!isNews(arrival, stream)) return;

  takeEdges(arrival, stream);
  takePath(arrival, stream.route);
  if (options.terms) takeTerms(instance, stream, *options.terms);
  if (options.fin) takeFin(instance, stream);
  takeAckPoints(instance, stream, arrival.packet);
  if (options.control) obey(instance, stream, *options.control);
  if (stream.killed) return;
  if (const std::optional<int> mode = announcedMode(options)) takeMode(instance, stream, *mode);
  // Asked after the mode is taken, so a backup that has just become primary no longer follows.
  if (stream.isBackup()) followAsBackup(instance, stream);

  if (packetMayMakeAckDue(stream)) requestNakCycle(instance);
  arrival.deliveryDue = stream.hasData() && hasMoreToDeliver(stream);
}

}  // namespace kx::twb::rx
