#include "lib/twb/src/receiver/failover.h"

#include <algorithm>
#include <utility>

#include "lib/twb/src/packets/message_reader.h"
#include "lib/twb/src/receiver/acknowledgement.h"
#include "lib/twb/src/receiver/delivery.h"
#include "lib/twb/src/receiver/delivery_pass.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/heartbeat.h"
#include "lib/twb/src/receiver/loss_detection.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/nak_generator.h"

namespace kx::twb::rx {
namespace {

// ---- The first guess ----

// Below this many packets or messages, a guess of where a message lies is not worth making.
constexpr std::uint64_t worthGuessing = 100;
constexpr std::int32_t marginOfGuess = 64;

// The topic has had messages from another stream, and wants those that follow.
JoinPoint joinRunningTopic(const ReceivedPacket& packet, MessageNumbers numbers, std::uint64_t wanted) {
  if (wanted > numbers.first) return {laterOf(packet.lead, packet.trail), JoinRule::topicIsAhead};
  const std::int32_t history = packet.lead - packet.trail;
  if (wanted <= numbers.oldest || wanted - numbers.oldest <= worthGuessing ||
      std::cmp_less_equal(history, worthGuessing))
    return {packet.trail, JoinRule::wholeHistory};
  const std::uint64_t packets = history * (wanted - numbers.oldest) / (numbers.first - numbers.oldest);
  return {laterOf(packet.trail, packet.trail + static_cast<std::uint32_t>(packets) - marginOfGuess),
          JoinRule::guessedFromNumbers};
}

// ---- The look at the first packet ----

constexpr std::int32_t leastWayBack = 64;

// The first message that can be had whole from this packet on.
std::uint64_t firstWholeMessage(const vyrRxPacket& packet) {
  const std::optional<PayloadHead> head = readPayloadHead(packet.payload);
  const std::optional<Piece> piece = head && head->isPiece ? readPiece(head->rest) : std::nullopt;
  return packet.firstMessage + (piece && piece->offset > 0 ? 1 : 0);
}

bool hasBegun(const vyrRxTopic& topic) {
  return topic.nextMessage != 1 || topic.packetsDelivered.total() != 0;
}

// A topic that has had nothing yet takes whatever comes first.
bool lacksMessagesBefore(const vyrRxTopic& topic, const vyrRxPacket& packet) {
  return hasBegun(topic) && firstWholeMessage(packet) > topic.nextMessage;
}

void noteTrail(vyrRxStream& stream, SequenceNumber trail) {
  stream.beginning.transmittersTrail = laterOf(stream.beginning.transmittersTrail, trail);
}

// Moves the window back, and has what it lacks from there on asked for.
void reopenFrom(VyrRxInstance& instance, vyrRxStream& stream, SequenceNumber start) {
  stream.trail = start;
  stream.window.retreat(std::max(stream.window.first() - start, 0), [&](vyrRxPacket* packet) {
    stream.counters.delivered.add();  // as far as the window's count goes: it will come again
    bpool_put(*instance.packetPool, packet);
  });
  askFrom(instance, stream, start);
}

// False when there is nothing to be had from further back.
bool goBack(VyrRxInstance& instance, vyrRxStream& stream) {
  Beginning& beginning = stream.beginning;
  const SequenceNumber first = stream.window.first(), trail = beginning.transmittersTrail;
  // A transmitter that did not answer the last time will not do so now.
  const bool answers = !beginning.wentBackTo || *beginning.wentBackTo == first;
  if (!answers || !trail.before(first)) return false;

  const SequenceNumber target = laterOf(trail, first - std::max(stream.lead.get() - first, leastWayBack));
  beginning.wentBackTo = target;
  reopenFrom(instance, stream, target);
  return true;
}

// ---- A backup becomes primary ----

// Where a stream that was a backup all along would go on.
SequenceNumber presentOf(const vyrRxStream& stream) {
  return stream.lead.get() + (stream.topic->backtrack() > 0 ? 0 : 1);
}

// Of what the topic lacks, or of the last part of that: the look at the first packet goes back for the rest.
SequenceNumber startOfTheLacked(const vyrRxStream& stream) {
  if (!hasBegun(*stream.topic)) return stream.trail;
  const SequenceNumber had = stream.ack.newestDelivered.packet;
  return laterOf(laterOf(had + 1, stream.beginning.transmittersTrail), presentOf(stream) - leastWayBack);
}

void takeOver(VyrRxInstance& instance, vyrRxStream& stream, SequenceNumber start, const LogMessage& text) {
  // A replaying backup has kept what came, and goes on behind what the topic has had.
  if (stream.mode == VYR_RELIABLE_FAILOVER_BU_RPLY && stream.topic->isFailover()) {
    release_failover_ack_points(instance, stream);
    start = stream.ack.newestDelivered.packet;
  }
  const SequenceNumber old = stream.trail.exchange(start);
  stream.counters.trailMovedByFailover.add(static_cast<std::uint64_t>(old - start));
  stream.failoverStart = instance.clock;
  stream.beginning = {.found = false, .transmittersTrail = stream.beginning.transmittersTrail};
  const AckPoint delivered = stream.ack.newestDelivered;
  vyr_log(instance.logger, text, stream.idText, old, start, delivered.packet, stream.lead.get(),
          stream.announced.oldest, delivered.nextMessage, stream.topic->nextMessage.get(),
          stream.announced.first, stream.mode.get());
}

void becomePrimaryByData(const Arrival& arrival, vyrRxStream& stream) {
  VyrRxInstance& instance = arrival.instance;
  // A topic that has had nothing yet takes all that the stream was joined for.
  const SequenceNumber start = hasBegun(*stream.topic) ? arrival.packet.sequence : stream.trail.get();
  takeOver(instance, stream, start, message::primaryByDataTrail);
  stream.counters.failovers.add();
  vyr_log(instance.logger, message::primaryByData, stream.idText, stream.mode.get());
  stream.mode = VYR_RELIABLE_FAILOVER_PRIM;
  put_rx_stream_event(instance, stream, VYR_RELIABILITY_CHANGED,
                      {"Stream is now primary.", stream.mode.get()});
}

// ---- Points of acknowledgement ----

constexpr std::size_t mostAckPoints = 256;

std::uint64_t deliveredPosition(const vyrRxTopic& topic) {
  return topic.goesBack() ? topic.goBack.position : topic.nextMessage;
}

// False when the point has to wait.
bool ack_position_update(VyrRxInstance& instance, vyrRxStream& stream, AckPoint point) {
  if (point.nextMessage > deliveredPosition(*stream.topic)) return false;
  AckPoint& newest = stream.ack.newestDelivered;
  if (point.nextMessage < newest.nextMessage ||
      (point.nextMessage == newest.nextMessage && !point.packet.after(newest.packet)))
    return true;
  newest = point;
  if (stream.acknowledges() && raiseAckPosition(stream, point.packet + 1) && stream.ack.fast)
    schedule_stream_nak(instance, stream);
  return true;
}

// Leaves points whose message numbers are evenly spread.
void thinOut(std::vector<AckPoint>& points) {
  const std::uint64_t lowest = points.front().nextMessage;
  const double step = static_cast<double>(points.back().nextMessage - lowest) / mostAckPoints;
  std::size_t kept = 1;
  for (std::size_t index = 1; index < points.size(); ++index)
    if (static_cast<double>(points[index].nextMessage - lowest) > static_cast<double>(kept) * step)
      points[kept++] = points[index];
  points.resize(kept);
}

// A point that goes is covered when a later packet is acknowledged.
void reduce(std::vector<AckPoint>& points) {
  std::sort(points.begin(), points.end(),
            [](AckPoint a, AckPoint b) { return a.nextMessage < b.nextMessage; });
  const auto doubles = std::ranges::unique(points, {}, &AckPoint::packet);
  points.erase(doubles.begin(), doubles.end());
  if (points.size() > mostAckPoints) thinOut(points);
  points.pop_back();
}

// ---- The end ----

// The first packet that a stream holds.
struct Held {
  SequenceNumber packet;
  std::uint64_t message;  // the first that it brings
};

std::optional<Held> firstHeld(const vyrRxStream& stream) {
  const VyrSqnWindow<vyrRxPacket*>& window = stream.window;
  const SequenceNumber sequence = window.first() + window.emptyBefore(stream.lead.get() + 1);
  const vyrRxPacket* packet = window.get(sequence);
  if (packet == nullptr) return std::nullopt;
  return Held{sequence, firstWholeMessage(*packet)};
}

// True while the transmitter has something from before that message, or has still to send it. Behind a piece
// of a message it announces the next one, so an equal number may still mean the rest of this one.
bool mayStillSendBefore(std::uint64_t message, const vyrRxStream& stream) {
  const bool keepsNothing = stream.beginning.transmittersTrail.after(stream.lead);
  return keepsNothing ? stream.announced.first <= message : stream.announced.oldest < message;
}

// A silent stream can bring only what it holds.
bool mayBringBefore(std::uint64_t message, const VyrRxInstance& instance, vyrRxStream& stream) {
  const StreamHold hold(stream.lock);
  if (stream.removed || stream.killed) return false;
  if (!hasTimedOut(instance, stream) && mayStillSendBefore(message, stream)) return true;
  const std::optional<Held> held = firstHeld(stream);
  return held && held->message < message;
}

void passHoleBefore(SequenceNumber packet, VyrRxInstance& instance, vyrRxStream& stream) {
  {
    const StreamHold hold(stream.lock);
    stream.trail = laterOf(stream.trail, packet);
    stream.beginning.gap = GapAhead::accepted;
  }
  schedule_stream_delivery(instance, stream);
}

// True while the stream may hand out messages before that one: those that it holds, and those that it has
// gone back for. The holes between the first are passed: without them the successor would end these messages,
// too.
bool handsOutBefore(std::uint64_t message, VyrRxInstance& instance, vyrRxStream& stream) {
  StreamHold hold(stream.lock);
  const Beginning& beginning = stream.beginning;
  if (stream.removed || stream.killed || !stream.isAnnounced) return false;
  if (!beginning.found && beginning.gap == GapAhead::unknown)
    return beginning.wentBackTo && !stream.isBackup() && !hasTimedOut(instance, stream);
  const std::optional<Held> held = firstHeld(stream);
  hold.unlock();
  if (!held || held->message >= message) return false;
  passHoleBefore(held->packet, instance, stream);
  return true;
}

}  // namespace

// ---- Where does a stream begin? ----

std::optional<JoinPoint> joinFailover(const ReceivedPacket& packet, int feedbackMode,
                                      const JoinWishes& wishes) {
  const PacketOptions& options = packet.options;
  if (wishes.nextMessage != 1 && options.numbers)
    return joinRunningTopic(packet, *options.numbers, wishes.nextMessage);
  const bool atPresent = !options.join && feedbackMode == VYR_FEEDBACK_NAK && wishes.backtrack <= 0;
  if (!atPresent || !packet.isSpm()) return std::nullopt;
  return JoinPoint{laterOf(packet.lead + 1, packet.trail), JoinRule::behindLead};
}

void leaveBeginningOpen(vyrRxStream& stream, SequenceNumber trail) {
  stream.beginning = {.found = false, .transmittersTrail = trail};
  // Else the transmitter would drop what may still be wanted.
  Acknowledgement& ack = stream.ack;
  ack.position = ack.lastSent = ack.fastTarget = earlierOf(trail, ack.position);
}

bool findBeginning(VyrRxInstance& instance, vyrRxStream& stream) {
  const StreamHold hold(stream.lock);
  VyrSqnWindow<vyrRxPacket*>& window = stream.window;
  // The topic may have had these by another stream, so they are no losses. Its message numbers will tell.
  const PacketLoss passed = lostAtHead(stream);
  window.advance(passed.unrecoverable + passed.expired);
  const vyrRxPacket* first = window.get(window.first());
  if (first == nullptr) return false;
  GapAhead& gap = stream.beginning.gap;
  if (gap != GapAhead::accepted && lacksMessagesBefore(*stream.topic, *first)) {
    // A backup holds what the topic lacks only from its time as primary, and can wait.
    if (gap == GapAhead::unknown && !stream.isBackup() && !goBack(instance, stream)) {
      gap = GapAhead::found;
      requestHeartbeatCheck(instance);
    }
    return false;
  }
  // Behind its first packet it may have holes from an earlier time as primary.
  if (const SequenceNumber trail = laterOf(stream.beginning.transmittersTrail, window.first());
      trail.before(stream.trail)) {
    stream.trail = trail;
    askFrom(instance, stream, trail);
  }
  stream.beginning.found = true;
  return true;
}

bool letsOthersGoFirst(VyrRxInstance& instance, vyrRxStream& stream, std::span<const StreamRef> streams) {
  StreamHold hold(stream.lock);
  if (stream.removed || stream.beginning.gap != GapAhead::found) return false;
  const std::optional<Held> held = firstHeld(stream);
  hold.unlock();
  if (!held) return false;

  bool waits = false;
  for (const StreamRef& other : streams)
    if (other->topic == stream.topic && other.get() != &stream)
      waits |= handsOutBefore(held->message, instance, *other);
  if (waits) return true;

  hold.lock();
  stream.beginning.gap = GapAhead::accepted;
  hold.unlock();
  schedule_stream_delivery(instance, stream);
  return false;
}

void takeFirstFailoverData(const Arrival& arrival, vyrRxStream& stream) {
  noteTrail(stream, arrival.packet.trail);
  const MessageNumbers& numbers = *arrival.packet.options.numbers;
  vyr_log(arrival.instance.logger, message::firstMessage, stream.idText, numbers.first, numbers.oldest,
          stream.topic->nextMessage.get());
  put_rx_stream_event(arrival.instance, stream, VYR_FIRST_MESSAGE,
                      {"First message was received for stream.", numbers.first});
  if (stream.mode != VYR_RELIABLE_FAILOVER_PRIM) becomePrimaryByData(arrival, stream);
}

void becomePrimaryBySpm(VyrRxInstance& instance, vyrRxStream& stream) {
  if (!stream.isBackup()) return;
  if (stream.topic->isFailover() && stream.announced.first > stream.topic->nextMessage) {
    // Its transmitter may have no more to send, so this is asked for at once.
    const SequenceNumber start = startOfTheLacked(stream);
    takeOver(instance, stream, start, message::sourceChanged);
    if (start.before(stream.window.first())) reopenFrom(instance, stream, start);
  } else if (stream.trail.get() != stream.lead.get() + 1) {
    takeOver(instance, stream, presentOf(stream), message::sourceChanged);
  }
}

// ---- What may it acknowledge? ----

void note_failover_ack_point(VyrRxInstance& instance, vyrRxStream& stream, AckPoint point) {
  if (ack_position_update(instance, stream, point)) return;
  std::vector<AckPoint>& points = stream.ack.points;
  if (points.size() == mostAckPoints) release_failover_ack_points(instance, stream);
  points.push_back(point);
  if (points.size() > mostAckPoints) reduce(points);
}

void release_failover_ack_points(VyrRxInstance& instance, vyrRxStream& stream) {
  std::erase_if(stream.ack.points,
                [&](AckPoint point) { return ack_position_update(instance, stream, point); });
}

void takeAckPoints(VyrRxInstance& instance, vyrRxStream& stream, const ReceivedPacket& spm) {
  // Only on a failover topic do the topic's message numbers say anything of a stream's packets.
  if (!stream.topic->isFailover()) return;
  noteTrail(stream, spm.trail);
  if (const auto& numbers = spm.options.numbers) {
    stream.announced.oldest = std::max(stream.announced.oldest, numbers->oldest);
    stream.announced.first = std::max(stream.announced.first, numbers->first);
    if (stream.isBackup() && spm.lead.atOrAfter(spm.trail)) {
      note_failover_ack_point(instance, stream, {spm.trail - 1, numbers->oldest});
      note_failover_ack_point(instance, stream, {spm.lead, numbers->first});
    }
  }
  if (const auto& checkpoints = spm.options.checkpoints) {
    release_failover_ack_points(instance, stream);
    for (std::size_t index = 0; index < checkpoints->size(); ++index) {
      const Checkpoint checkpoint = (*checkpoints)[index];
      note_failover_ack_point(instance, stream, {checkpoint.packet, checkpoint.message});
    }
  }
}

// A backup sends no data, and its transmitter need keep nothing that the topic got from the primary.
void followAsBackup(VyrRxInstance& instance, vyrRxStream& stream) {
  if (stream.mode == VYR_RELIABLE_FAILOVER_BU && stream.acknowledges()) {
    raiseAckPosition(stream, presentOf(stream));
    if (stream.ack.fast) schedule_stream_nak(instance, stream);
  }
  stream.trail = laterOf(stream.trail, stream.ack.newestDelivered.packet);
}

// ---- When may it go? ----

bool leavesHolesOpen(const RxAdvanced& settings, const vyrRxStream& stream, std::uint64_t now) {
  constexpr std::uint64_t suspicious = 5;  // this part of the time-out
  const std::uint64_t allowed = allowedSilence(settings, stream);
  return stream.topic->isFailover() && allowed != never && now > stream.lastActivity + allowed / suspicious;
}

bool awaitsOthers(VyrRxInstance& instance, vyrRxStream& stream, std::span<const StreamRef> streams) {
  const vyrRxTopic& topic = *stream.topic;
  StreamHold hold(stream.lock);
  if (stream.removed || stream.killed || topic.closing || !hasTimedOut(instance, stream)) return false;
  const std::optional<Held> held = firstHeld(stream);
  hold.unlock();

  const auto othersMayBringBefore = [&](std::uint64_t message) {
    return std::ranges::any_of(streams, [&](const StreamRef& other) {
      return other->topic == stream.topic && other.get() != &stream &&
             mayBringBefore(message, instance, *other);
    });
  };
  if (!held || !othersMayBringBefore(never)) return false;
  // One hole at a time: the others may have what the next one lacks.
  if (held->message <= topic.nextMessage || !othersMayBringBefore(held->message))
    passHoleBefore(held->packet, instance, stream);
  return true;
}

// ---- What does it deliver? ----

void passFailoverGap(VyrRxInstance& instance, vyrRxStream& stream, std::uint64_t first) {
  vyrRxTopic& topic = *stream.topic;
  const std::uint64_t expected = topic.nextMessage;
  if (first <= expected) return;
  topic.nextMessage = first;
  if (!topic.hasReceived) return;

  const std::uint64_t lost = first - expected;
  const bool atOnce = instance.advanced.tellsLossAtOnce();
  topic.messageLoss.add(lost, atOnce);
  vyr_log(instance.logger, message::numberAboveExpected, first, expected, topic.name);
  vyr_log(instance.logger, message::messageGap, topic.name, lost, first, expected);
  if (atOnce)
    put_rx_stream_event(instance, stream, VYR_MESSAGE_LOSS, {"Unrecoverable message loss.", eventCount(lost)},
                        Urgency::atOnce);
}

std::size_t duplicatesAmong(const vyrRxTopic& topic, std::uint64_t first, std::size_t count) {
  if (topic.goesBack() || first >= topic.nextMessage) return 0;
  return std::min<std::uint64_t>(topic.nextMessage - first, count);
}

void noteDuplicatePacket(VyrRxInstance& instance, vyrRxStream& stream, AckPoint point) {
  const StreamHold hold(stream.lock);
  note_failover_ack_point(instance, stream, point);
}

void logFirstAfterFailover(const VyrRxInstance& instance, vyrRxStream& stream) {
  if (const std::uint64_t start = stream.failoverStart.exchange(0); start != 0)
    vyr_log(instance.logger, message::firstAfterFailover, stream.idText, instance.clock - start);
}

}  // namespace kx::twb::rx
