/*
 * Keeps an instance's streams findable, ends them, and remembers which senders are turned away.
 * The table holds a stream by id and in order of entry, with a count beside them, and entering or
 * removing one changes all three under the exclusive hold. An end comes in steps: kill_stream
 * marks the stream and asks for a heartbeat check, remove_stream_from_instance takes it out of the
 * table, and free_stream gives back what it holds. The rejected list has its own lock and keeps
 * the time each key was last heard, from which expireRejections works.
 */
#include "lib/twb/src/receiver/streams.h"

#include <cstring>

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/feedback.h"
#include "lib/twb/src/receiver/loss_detection.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/nak_generator.h"

namespace kx::twb::rx {
namespace {

void releasePackets(VyrRxInstance& instance, vyrRxStream& stream) {
  while (vyrRxPacket* buffer = stream.unordered.pop()) bpool_put(*instance.packetPool, buffer);
  // Only for an ordered topic do the window's buffers go back to the pool here; otherwise its
  // slots are just cleared.
  stream.window.clear([&](vyrRxPacket* buffer) {
    if (stream.topic->isOrdered()) bpool_put(*instance.packetPool, buffer);
  });
}

}  // namespace

StreamRef find_stream(VyrRxInstance& instance, std::uint64_t id) {
  const RwHold table(instance.streams.lock, RwHold::shared);
  const auto found = instance.streams.byId.find(id);
  // The reference is copied under the hold, so the object stays alive for the caller even if it is
  // removed from the table right after.
  return found != instance.streams.byId.end() ? found->second : nullptr;
}

void stream_hash_add(VyrRxInstance& instance, const StreamRef& stream) {
  StreamTable& table = instance.streams;
  // Room first, so that the stream is in both or in neither.
  if (table.inOrder.size() == table.inOrder.capacity()) table.inOrder.reserve(2 * table.inOrder.size() + 1);
  // The id must not be in the table yet: emplace would keep the old entry while the list and the
  // count took the new one. check_new_stream makes sure of it under newStreamLock.
  table.byId.emplace(stream->id, stream);
  table.inOrder.push_back(stream);
  table.count.add();
}

void remove_stream_from_instance(VyrRxInstance& instance, const vyrRxStream& stream) {
  // The stream's totals are carried over to the instance, so that they are not lost with the
  // stream.
  instance.removed.stored += stream.counters.stored.total();
  instance.removed.delivered += stream.counters.delivered.total();
  instance.removed.messages += stream.counters.messagesReceived.total();

  StreamTable& table = instance.streams;
  table.byId.erase(stream.id);
  // The table's last reference goes here, so the caller needs one of its own to hand the stream to
  // free_stream.
  std::erase_if(table.inOrder, [&](const StreamRef& other) { return other.get() == &stream; });
  table.count.add(-1);
}

void free_stream(VyrRxInstance& instance, vyrRxStream& stream) {
  withdrawFromNakGenerator(instance, stream);
  const StreamHold hold(stream.lock);
  releasePackets(instance, stream);
  releaseNakElements(instance, stream);
  discardUnfinished(instance, stream, [](const Reassembly&) { return true; });
  // The port is given up only after this answer, as the stream's route leads through it.
  if (stream.unicast && !instance.stop.requested()) answerHandshake(instance, stream, handshakeRejected);
  stream.route.port.reset();
}

void kill_stream(VyrRxInstance& instance, vyrRxStream& stream, const char* reason) {
  if (reason != nullptr) put_rx_stream_event(instance, stream, VYR_STREAM_ERROR, {reason});
  // Has to be set before the refresh, which reads it and so takes the stream out of the NAK work.
  stream.killed = true;
  refresh_stream_response_mark(instance, stream);
  requestHeartbeatCheck(instance);
}

void refresh_stream_response_mark(VyrRxInstance& instance, vyrRxStream& stream) {
  const bool alive = stream.isReliable() && !stream.isBackup() && !stream.killed && !stream.groupLeft;
  // Before its first data packet a plain stream does not know where it begins.
  const bool knowsItsStart =
      stream.hasData() || stream.acknowledges() || stream.lateJoin || stream.topic->isFailover();
  const bool marked = alive && knowsItsStart;
  // The exchange gives the former value, so a cycle is requested only when the mark goes from
  // false to true.
  if (!stream.repair.responseMark.exchange(marked) && marked) requestNakCycle(instance);
}

bool raiseTrail(const VyrRxInstance& instance, vyrRxStream& stream, SequenceNumber trail) {
  if (!trail.after(stream.trail)) return false;
  stream.trail = trail;
  // With 100 as the window's first packet, a new trail of 105 gives true, while one of 100 is
  // stored but has passed nothing.
  const bool passed = stream.hasData() && stream.window.first().before(trail);
  if (passed && stream.isReliable())
    vyr_log(instance.logger, message::trailBeyondTail, stream.idText, trail, stream.window.first());
  return passed;
}

void giveRepairsUp(vyrRxStream& stream) {
  // With a lead of 500 the trail becomes 501, past the last known packet; a trail already at 510
  // stays.
  stream.trail = laterOf(stream.trail, stream.lead.get() + 1);
  stream.beginning.transmittersTrail = stream.trail;
  stream.beginning.gap = GapAhead::accepted;
}

void logDiscarded(const VyrRxInstance& instance, const vyrRxStream& stream, const Reassembly& unfinished) {
  vyr_log(instance.logger, message::incompleteMessageThrown, stream.idText, unfinished.firstPacket,
          unfinished.firstPacket, unfinished.total, unfinished.bytes, unfinished.pieces);
}

std::string streamIdText(std::uint64_t id) {
  return to_hex_string(&id, sizeof id);
}

// ---- Rejected streams ----

std::uint64_t sourceKeyOf(const SocketAddress& sender) {
  const VyrAddr address = sender.address();
  // The key has four bytes of address, two of port and two that stay zero. An address that is not
  // IPv4 goes in as a 32-bit hash to fit the same layout.
  std::array<std::uint8_t, 8> key{};
  PacketWriter out(key);
  if (address.length == ipv4Length)
    out.bytes(address.bytes.data(), ipv4Length);
  else
    out.u32(fnv1a_hash(address.bytes.data(), address.length));
  out.u16(sender.port());
  return std::bit_cast<std::uint64_t>(key);
}

bool isRejected(VyrRxInstance& instance, std::uint64_t key) {
  const std::lock_guard hold(instance.rejected.lock);
  const auto found = instance.rejected.lastHeard.find(key);
  if (found == instance.rejected.lastHeard.end()) return false;
  found->second = instance.clock;
  return true;
}

void reject_stream(VyrRxInstance& instance, std::uint64_t key, std::optional<std::uint32_t> flushes) try {
  const std::lock_guard hold(instance.rejected.lock);
  if (flushes && flushes != instance.rejected.flushes) return;
  instance.rejected.lastHeard[key] = instance.clock;
  if (traceIsOn()) vyr_log(instance.logger, message::streamRejected, streamIdText(key));
} catch (const std::bad_alloc&) {
  // The rejection is then lost, and the stream's next packet is simply judged again.
  logAllocationFailure(instance.logger, "reject_stream");
}

std::uint32_t rejectionFlushes(VyrRxInstance& instance) {
  const std::lock_guard hold(instance.rejected.lock);
  return instance.rejected.flushes;
}

void flush_rejected_streams(VyrRxInstance& instance, const char* caller) {
  const std::lock_guard hold(instance.rejected.lock);
  // Raised under the same lock that covers the clearing, so reject_stream cannot see one without
  // the other.
  ++instance.rejected.flushes;
  instance.rejected.lastHeard.clear();
  vyr_log(instance.logger, message::rejectionsFlushed, caller);
}

void expireRejections(VyrRxInstance& instance, std::uint64_t now) {
  const std::uint64_t timeout = instance.advanced.RejectedStreamTimeout;
  // A timeout of 0 keeps rejections until the list is flushed.
  if (timeout == 0) return;
  const std::lock_guard hold(instance.rejected.lock);
  std::erase_if(instance.rejected.lastHeard, [&](const auto& entry) {
    // Heard at 1000 with a timeout of 500, an entry still stands at 1500 and goes at 1501. Adding,
    // rather than subtracting from now, avoids a wrap when the entry is newer than now.
    const bool expired = entry.second + timeout < now;
    if (expired && traceIsOn()) vyr_log(instance.logger, message::rejectionEnded, streamIdText(entry.first));
    return expired;
  });
}

std::int32_t rejectedCount(VyrRxInstance& instance) {
  const std::lock_guard hold(instance.rejected.lock);
  return eventCount(instance.rejected.lastHeard.size());
}

}  // namespace kx::twb::rx
