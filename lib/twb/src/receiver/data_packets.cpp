/*
 * Takes one data packet into its stream. A malformed packet ends the stream; the first good one
 * settles where the stream's trail and window begin. The packet is then stored, found to be a
 * duplicate or dropped, and this fate steers the counters, the request for repairs or
 * acknowledgements, and whether delivery is due. The order of the steps matters: the lateness
 * check needs the lead from before this packet, and storing hands the buffer over to the stream.
 */
#include "lib/twb/src/receiver/data_packets.h"

#include "lib/twb/src/receiver/acknowledgement.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/failover.h"
#include "lib/twb/src/receiver/latency.h"
#include "lib/twb/src/receiver/loss_detection.h"
#include "lib/twb/src/receiver/message_store.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/nak_generator.h"
#include "lib/twb/src/receiver/streams.h"

namespace kx::twb::rx {
namespace {

constexpr std::uint64_t staleMemoryMilli = 60000;
constexpr std::int32_t shortagesPerLoggedOne = 1000;

// ---- Packets that end their stream. Each check gives the reason, or null ----

const char* checkForm(const Arrival& arrival, const vyrRxStream& stream) {
  const ReceivedPacket& packet = arrival.packet;
  const Logger logger = arrival.instance.logger;
  const bool first = !stream.hasData();
  // The two length faults come before the general test below, which would otherwise swallow their
  // more precise reasons.
  if (packet.fault == PacketFault::noLengthOption) {
    vyr_log(logger, first ? message::firstDataLacksLength : message::dataLacksLength, stream.idText,
            PGM_OPT_LENGTH, packet.faultDetail);
    return first ? "Bad Packet: No PGM_OPT_LENGTH option found for Data packet"
                 : "Bad Packet; No PGM_OPT_LENGTH option found for Data packet.";
  }
  if (packet.fault == PacketFault::length) {
    vyr_log(logger, message::wrongPacketLength, stream.idText, packet.bytes.size(), packet.faultDetail);
    return "Bad Packet; Wrong packet length.";
  }
  // Options are compulsory only on the first packet; a later one without them is not refused here.
  if (packet.fault != PacketFault::none || (first && !packet.hasOptions())) {
    vyr_log(logger, message::badDataPacket, stream.idText, Hex(packet.header.options), packet.faultDetail);
    return "Bad Packet.";
  }
  // On a failover topic this holds for each data packet, not just the first.
  if (stream.topic->isFailover() && !packet.options.numbers) {
    vyr_log(logger, message::dataLacksMessageInfo, stream.idText);
    return "Bad Packet: No VYR_OPT_MSG_INFO found for VYR_RELIABLE_FAILOVER topic.";
  }
  return nullptr;
}

PayloadFormat formatOf(MessageLayout layout) {
  // Properties take precedence: a layout with both properties and a Brisklane mode counts as
  // properties.
  if (layout.properties) return PayloadFormat::properties;
  return layout.brisklaneMode != VYR_BKL_MODE_DISABLED ? PayloadFormat::brisklane : PayloadFormat::plain;
}

const char* checkFirst(const Arrival& arrival, const vyrRxStream& stream) {
  const ReceivedPacket& packet = arrival.packet;
  const Logger logger = arrival.instance.logger;
  // A stream set up for fast acknowledgement must show the option on its first packet. Later
  // packets may lack it, and followUp then reads it as not asking.
  if (stream.ack.fast && !packet.options.fastAck) {
    vyr_log(logger, message::dataLacksFastAck, stream.idText);
    return "Bad Packet: No VYR_OPT_FAST_ACK found for fast_ack_notification stream.";
  }
  // A payload too short for its head is counted as lost when it is delivered.
  const std::optional<PayloadHead> head = readPayloadHead(packet.payload);
  if (!head || head->format == formatOf(stream.layout)) return nullptr;

  const auto expected = static_cast<std::int32_t>(formatOf(stream.layout)),
             received = static_cast<std::int32_t>(head->format);
  vyr_log(logger, message::wrongFormat, stream.idText, expected, received);
  // The event goes out before the reason is returned, and so before the caller ends the stream.
  put_rx_stream_event(arrival.instance, stream, VYR_VERSION_CONFLICT,
                      {"Version conflict.", expected, received});
  vyr_log(logger, message::wrongFormatDump, stream.idText, expected, received,
          arrival.dump("Version conflict"));
  return "Bad Packet: Version Conflict.";
}

// ---- The first data packet ----

void handle_first_data_packet(const Arrival& arrival, vyrRxStream& stream) {
  noteStreamWithData(stream);
  const SequenceNumber sequence = arrival.packet.sequence;
  // A failover topic chooses its own start. Otherwise a late joiner or an acknowledging stream
  // keeps its older trail, because it still wants the earlier data.
  if (stream.topic->isFailover()) {
    takeFirstFailoverData(arrival, stream);
  } else if (!stream.lateJoin && !stream.acknowledges() && stream.trail.get().before(sequence)) {
    vyr_log(arrival.instance.logger, message::trailAtFirstData, stream.idText, stream.trail.get(), sequence);
    // With the trail at 90 and a first packet of 100, the trail becomes 100. The window then moves
    // up to the earlier of the two, so it never passes the packet about to be stored, and the
    // lower limit of 0 keeps it from moving back.
    stream.trail = sequence;
  }
  // What the trail has passed by now was never owed, so it is not left for delivery to count.
  stream.window.advance(std::max(earlierOf(stream.trail, sequence) - stream.window.first(), 0));
  retireNakElements(arrival.instance, stream);
}

void noteDataOffset(const Arrival& arrival, vyrRxStream& stream) {
  // The offset counts from 1: a packet of 1500 bytes with a payload of 1400 gives 101. It is thus
  // never 0, which stands for an offset not noted yet.
  const std::size_t offset = arrival.packet.bytes.size() - arrival.packet.payload.size() + 1;
  if (offset == stream.dataOffset) return;
  // The exchange gives the old value in the same step. If that was 0, this is the first offset,
  // and the response mark is refreshed instead of a change being logged.
  if (const std::size_t old = stream.dataOffset.exchange(offset); old != 0)
    vyr_log(arrival.instance.logger, message::dataOffsetChanged, stream.idText, old, offset);
  else
    refresh_stream_response_mark(arrival.instance, stream);
}

// ---- Storing ----

void noteOldOdata(const Arrival& arrival, vyrRxStream& stream) {
  const VyrRxInstance& instance = arrival.instance;
  const SequenceNumber sequence = arrival.packet.sequence, lead = stream.lead;
  // A packet equal to the lead counts as old only once something has been stored.
  if (sequence.after(lead) || (sequence == lead && stream.counters.stored.total() == 0)) return;
  stream.counters.outOfOrder.add();
  const bool first = arrival.diagnostics.hit(Mishap::oldOdata) == 0;
  // The stale mark is set by countUnstored, which runs after this method, so it always comes from
  // an earlier packet. A duplicate at 100000 counts until 160000.
  const bool staleLately =
      stream.lastStalePacket != 0 && instance.clock <= stream.lastStalePacket + staleMemoryMilli;
  // An old packet soon after a duplicate is taken as a sign of several destinations. The state
  // changes here, so this message replaces the ordinary one just once per change.
  if (stream.mbu == MbuState::oneDestination && staleLately) {
    stream.mbu = MbuState::severalDestinations;
    vyr_log(instance.logger, message::severalDestinations, stream.idText);
  } else {
    vyr_log(instance.logger, first ? message::firstOldOdata : message::oldOdata, stream.idText, sequence,
            lead);
  }
}

// The last buffers are kept for the packets that the streams' deliveries wait for.
bool poolHasRoomFor(const Arrival& arrival, const vyrRxStream& stream) {
  VyrRxInstance& instance = arrival.instance;
  const PoolCounts pool = bpool_counts(*instance.packetPool);
  // Widened to 64 bits first, so that the multiplication cannot overflow.
  const std::int64_t threeQuarters = std::int64_t{pool.limit} * 3 / 4;
  const std::int64_t reserve =
      std::max<std::int64_t>(2 * std::int64_t{instance.streams.count}, instance.portCount);
  // With a limit of 1000, 10 streams and 4 ports, the reserve is 20, and any packet passes up to
  // 980 buffers in use. In a small pool the three quarters decide: a limit of 40 with the same
  // reserve admits up to 30, not 20.
  if (pool.inUse <= threeQuarters || pool.inUse <= pool.limit - reserve) return true;

  const SequenceNumber sequence = arrival.packet.sequence;
  // The window's first packet and the next one are awaited, as is anything older, which store then
  // sorts out. These may exceed the limit by the reserve, up to 1020 in the example above, but
  // only while the record pool is at most at the same three quarters.
  const bool awaited = !sequence.after(stream.window.first() + 1);
  if (awaited && pool.inUse <= pool.limit + reserve &&
      bpool_counts(*instance.recordPool).inUse <= threeQuarters)
    return true;
  // The hit is the first operand, so that a shortage is counted even when the log is not detailed.
  if (arrival.diagnostics.hit(Mishap::poolShortage) % shortagesPerLoggedOne == 0 && instance.logsInDetail())
    vyr_log(instance.logger, message::poolShortage, stream.idText, pool.inUse, pool.limit, reserve, sequence,
            stream.window.first());
  return false;
}

void keepForDelivery(Arrival& arrival, vyrRxStream& stream, vyrRxPacket*& slot) {
  const PacketOptions& options = arrival.packet.options;
  // From here on the stream holds the buffer and arrival.buffer is null, so nothing after this may
  // go through the arrival to reach it.
  vyrRxPacket& buffer = *arrival.buffer.release();
  buffer.sequence = arrival.packet.sequence;
  buffer.payload = arrival.packet.payload;
  buffer.numbered = options.numbers.has_value();
  if (buffer.numbered) buffer.firstMessage = options.numbers->first;
  if (!stream.topic->isQueued()) noteProcessingTime(arrival.instance, *stream.topic, buffer);

  // The filled slot marks the sequence as received: store takes a later copy for a duplicate.
  slot = &buffer;
  // On an unordered topic the same buffer is in the window and in this queue at once.
  if (!stream.topic->isOrdered()) stream.unordered.push(buffer);
  stream.counters.stored.add();
}

void noteOutsideWindow(const Arrival& arrival, const vyrRxStream& stream, WindowPlace place) {
  VyrRxInstance& instance = arrival.instance;
  const VyrSqnWindow<vyrRxPacket*>& window = stream.window;
  const bool left = place == WindowPlace::left;
  arrival.diagnostics.hit(left ? Mishap::leftOfWindow : Mishap::rightOfWindow);
  // Copies left of the window are expected with several destinations, so they are counted but not
  // logged.
  if (instance.logsInDetail() && !(left && stream.mbu == MbuState::severalDestinations))
    vyr_log(instance.logger, left ? message::leftOfWindow : message::rightOfWindow, window.first(),
            arrival.packet.sequence, window.last(), stream.idText);
  // The window is full on the right although its first packet is there, so delivery is held up by
  // the application and not by a loss.
  if (!left && window.get(window.first()) != nullptr && instance.mayWarnOfSlowness())
    vyr_log(instance.logger, message::applicationTooSlow, stream.idText);
}

// Only a stored packet gives up its buffer. A duplicate is already held or passed by the window,
// while a dropped one may still be needed.
enum class Fate { stored, duplicate, dropped };

Fate store(Arrival& arrival, vyrRxStream& stream) {
  const SequenceNumber sequence = arrival.packet.sequence;
  // The pool is asked before the window, so during a shortage even a duplicate can be reported as
  // dropped.
  if (!poolHasRoomFor(arrival, stream)) return Fate::dropped;
  if (const WindowPlace place = stream.window.place(sequence); place != WindowPlace::inside) {
    noteOutsideWindow(arrival, stream, place);
    return place == WindowPlace::left ? Fate::duplicate : Fate::dropped;
  }
  vyrRxPacket** slot = stream.window.slot(sequence);
  // A null slot means that the window could not provide a place, whereas a slot that holds null is
  // free.
  if (slot == nullptr) {
    arrival.diagnostics.hit(Mishap::notStored);
    vyr_log(arrival.instance.logger, message::packetNotStored, stream.idText, VYR_ERR_MEMORY,
            stream.window.first(), sequence, stream.window.last());
    return Fate::dropped;
  }
  if (*slot != nullptr) return Fate::duplicate;
  keepForDelivery(arrival, stream, *slot);
  return Fate::stored;
}

void countUnstored(const Arrival& arrival, vyrRxStream& stream, Fate fate) {
  (fate == Fate::duplicate ? stream.counters.duplicates : stream.counters.dropped).add();
  // A repair is wasted whether it was a duplicate or dropped.
  if (arrival.packet.isRdata()) stream.counters.repairsWasted.add();
  if (arrival.packet.isOdata() && fate == Fate::duplicate) stream.lastStalePacket = arrival.instance.clock;
}

// Raises the lead, and wakes the NAKGenerator for a new hole or an ACK that should not wait.
void followUp(const Arrival& arrival, vyrRxStream& stream, Fate fate) {
  const SequenceNumber sequence = arrival.packet.sequence;
  // Measured before the lead moves. With the lead at 100, packet 103 gives 3, so 101 and 102 are
  // missing.
  const std::int32_t ahead = sequence - stream.lead.get();
  if (ahead > 0) stream.lead = sequence;

  const bool asksForAck =
      stream.ack.fast && arrival.packet.options.fastAck.value_or(false) && fate == Fate::stored;
  // The target is the next sequence expected, so packet 100 asks for 101. Taking the later one
  // keeps a late packet from lowering it.
  if (asksForAck) stream.ack.fastTarget = laterOf(stream.ack.fastTarget, sequence + 1);
  // Even the very next packet leaves a hole if it was not stored, since the lead has already moved
  // past it.
  const bool leavesHole = ahead > 1 || (ahead > 0 && fate != Fate::stored);
  // An acknowledgement on receipt schedules this stream directly. Otherwise a hole wakes the
  // generator only if the stream has a response mark, without which it asks for no repairs here.
  if (asksForAck && stream.ack.level == AckLevel::onReceipt)
    schedule_stream_nak(arrival.instance, stream);
  else if ((leavesHole && stream.repair.responseMark) || packetMayMakeAckDue(stream))
    requestNakCycle(arrival.instance);
}

}  // namespace

void process_data_packet(Arrival& arrival, vyrRxStream& stream) {
  const ReceivedPacket& packet = arrival.packet;
  const bool first = !stream.hasData();
  // A repair for somebody else says nothing of where the stream stands.
  if (first && packet.isRdata() && !stream.repair.responseMark) return;
  const char* fault = checkForm(arrival, stream);
  if (fault == nullptr && first) fault = checkFirst(arrival, stream);
  // Returning here leaves deliveryDue false.
  if (fault != nullptr) return kill_stream(arrival.instance, stream, fault);

  if (first) handle_first_data_packet(arrival, stream);
  noteDataOffset(arrival, stream);
  // This must precede store, which may take the buffer out of the arrival.
  if (packet.options.times) sampleTransit(*stream.topic, *arrival.buffer, *packet.options.times);
  if (packet.isRdata()) stream.counters.repairsReceived.add();
  // This must precede store and followUp, as it compares with the old lead and the old stale mark.
  if (packet.isOdata()) noteOldOdata(arrival, stream);

  const Fate fate = store(arrival, stream);
  if (fate != Fate::stored) countUnstored(arrival, stream, fate);
  followUp(arrival, stream, fate);
  const bool trailPassed = raiseTrail(arrival.instance, stream, packet.trail);
  // A duplicate alone changes nothing for delivery, so it makes delivery due only if its trail
  // moved the stream's own.
  arrival.deliveryDue = trailPassed || fate != Fate::duplicate;
}

}  // namespace kx::twb::rx
