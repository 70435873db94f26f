/*
 * Enters deliveries into the tier's ring and gives each entry's number back to the deliverer. The
 * ring's own lock guards all of it. When the ring is full, awaitRoom first tries to double it and
 * otherwise sleeps until entries are returned or the tier stops.
 */
#include "lib/twb/src/cluster/tier/acknowledgements.h"

#include <algorithm>

#include "lib/twb/src/cluster/tier/handles.h"

namespace kx::twb::tier {
namespace {

constexpr std::uint64_t betweenWarningsMilli = 10000;

// The limit is tested before the doubling, so the ring can end above it: with a limit of 1000, 512
// entries still become 1024. A failed allocation leaves the old ring as it was, and the caller
// waits instead.
bool grow(PaxtTier& tier) {
  AckRing& ring = tier.acks;
  if (std::ssize(ring.entries) >= tier.settings.PAXTMaxAppMsgAckEntries) return false;
  const std::size_t capacity = 2 * ring.entries.size();
  try {
    std::vector<AckEntry> larger(capacity);
    // Entries keep their numbers and only change places: number 13 goes to 13 & 7 = 5 in a ring of
    // 8. The mask needs a capacity that is a power of two.
    for (SequenceNumber number = ring.tail; number != ring.head(); ++number)
      larger[number.value & (capacity - 1)] = ring.at(number);
    ring.entries = std::move(larger);
  } catch (const std::bad_alloc&) {
    logAllocationFailure(tier.logger, "paxt_add_ack_entry", capacity * sizeof(AckEntry));
    return false;
  }
  vyr_log(tier.logger, says::ackRingGrown, capacity, ring.tail, ring.head());
  return true;
}

void awaitRoom(PaxtTier& tier, std::unique_lock<std::mutex>& hold) {
  AckRing& ring = tier.acks;
  while (ring.size == ring.entries.size() && !tier.stopping() && !grow(tier)) {
    if (const std::uint64_t now = nowMilli(); now >= ring.noWarningBefore) {
      vyr_log(tier.logger, says::acksTooSlow, ring.size, ring.entries.size(), ring.tail, ring.head());
      ring.noWarningBefore = now + betweenWarningsMilli;
    }
    // Gives up the ring's lock while it sleeps. The time limit makes the loop look at stopping()
    // again even if nobody signals.
    ring.returned.wait_for(hold, longestWaitSlice);
  }
}

}  // namespace

int paxt_add_ack_entry(PaxtTier& tier, std::uint16_t topicId, std::uint64_t messageId,
                       std::uint32_t packetSqn, const vyrPacket* packet, void* context,
                       SequenceNumber& sequence) {
  AckRing& ring = tier.acks;
  std::unique_lock hold(ring.lock);
  if (!tier.totalOrder && packet == nullptr) {
    // Without total order only a packet needs an entry. The caller gets the number just before the
    // next entry's.
    sequence = ring.head() - 1;
    return VYR_SUCCESS;
  }
  awaitRoom(tier, hold);
  // Read after the wait, because other threads may have added entries while the lock was given up.
  sequence = ring.head();

  AckEntry entry{context};
  if (packet != nullptr) entry = {context, packet, messageId, packet->first_sqn, packet->last_sqn};
  // awaitRoom also returns when the tier stops, with the ring perhaps still full; writing then
  // would overwrite an entry in use.
  if (tier.stopping()) {
    logStep(tier, says::ackEntryAborted, topicId, messageId, entry.messageId, packetSqn, entry.lastPacketSqn,
            sequence, ring.tail, ring.size, ring.entries.size(), ring.head());
    return VYR_FAILURE;
  }
  ring.at(sequence) = entry;
  ring.largestSize = std::max(ring.largestSize, ++ring.size);
  return VYR_SUCCESS;
}

}  // namespace kx::twb::tier
