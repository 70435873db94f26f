/*
 * Keeps a window of unacknowledged packets for each destination, chooses the destination with the
 * shortest one, and derives lastAck from what the windows and the chain still hold. The sender
 * goes through currentDestination, submits, and calls enterWindow, which also chooses the next
 * destination. Acknowledgements come in through vyrLBProcessAck, empty the windows from the front
 * and raise lastAck. Windows change under the acknowledgement lock and lastAck under the topic
 * lock; where both are needed, the topic lock is taken first.
 */
#include "lib/twb/src/cluster/balancer/windows.h"

namespace kx::twb::tx {
namespace {

// Slots are kept as bytes in the list of ties, so 256 is the most it can tell apart.
constexpr std::size_t mostChosenSlots = 256;
constexpr std::uint64_t tieBreakingBits = 0x3F;

// ---- Under the acknowledgement lock ----

std::size_t windowSizeOf(const VyrLBDestination& destination) {
  return static_cast<std::size_t>(destination.partition.given.window_size);
}

// window_size bounds the entries, and makeRoom comes last to see that the ring itself can take one
// more. enterWindow relies on this when it pushes.
bool hasRoom(VyrLBDestination& destination) {
  return destination.state == DestinationState::active && !destination.failed &&
         destination.stream->accepting && destination.window.size() < windowSizeOf(destination) &&
         destination.window.makeRoom();
}

// True when that freed an entry.
bool releaseAcknowledged(VyrLBDestination& destination) {
  Ring<WindowEntry>& window = destination.window;
  const std::size_t before = window.size();
  // An acknowledgement covers every packet up to its own: with 10, 11 and 12 in the window, 11
  // removes two. Entries without a message only count towards the window.
  while (!window.empty() && window.front().packet.atOrBefore(destination.lastAcknowledged))
    if (VyrLBMessage* message = window.pop().message) message->unacknowledged &= ~destination.partition.bit();
  return window.size() < before;
}

// The window must not be empty. The first entry is the lowest unless a resent message came in
// behind a higher one: 4, 9, 6 gives 4 and stays marked, since 6 follows 9.
std::uint64_t lowestNumberIn(VyrLBDestination& destination) {
  const Ring<WindowEntry>& window = destination.window;
  std::uint64_t lowest = window[0].number;
  if (!std::exchange(destination.unordered, false)) return lowest;
  for (std::size_t i = 1; i < window.size(); ++i) {
    destination.unordered |= window[i].number < window[i - 1].number;
    lowest = std::min(lowest, window[i].number);
  }
  return lowest;
}

// ---- Under the topic lock ----

// A closed destination counts too: what it has not acknowledged is still to be sent to another.
void computePartitionAck(VyrLBPartitionState& partition) {
  const std::lock_guard hold(partition.topic.ackLock);
  // With 20 as the highest sent and windows whose lowest are 15 and 18, the partition's lastAck is
  // 14. With empty windows it is 20.
  std::uint64_t lastAck = partition.topic.highestSent;
  for (const BalancedDestinationPtr& destination : partition.slots)
    if (destination != nullptr && !destination->window.empty())
      lastAck = std::min(lastAck, lowestNumberIn(*destination) - 1);
  partition.lastAck = lastAck;
}

void computeTopicAck(VyrLBTopic& topic) {
  std::uint64_t candidate = topic.highestSent;
  if (const std::uint64_t inChain = topic.partialMin) candidate = std::min(candidate, inChain - 1);
  for (const VyrLBPartitionState& partition : topic.partitions)
    if (partition.isBalanced()) candidate = std::min(candidate, partition.lastAck);
  // lastAck never falls. A resend can bring the candidate down to 9 after 14 was published, and 14
  // then stands.
  if (candidate <= topic.lastAck) return;
  topic.lastAck = candidate;
  poll_wait_signal(topic.lastAckRisen);
}

bool takeAcknowledgement(VyrLBDestination& destination, SequenceNumber last) {
  const std::lock_guard hold(destination.partition.topic.ackLock);
  const DestinationState state = destination.state;
  if (last.before(destination.lastAcknowledged) ||
      (state != DestinationState::active && state != DestinationState::closing))
    return false;
  // Noted even when it frees nothing: the packet may not be in the window yet, and enterWindow
  // then finds it acknowledged.
  destination.lastAcknowledged = last;
  return releaseAcknowledged(destination);
}

}  // namespace

std::int32_t vyrlb_choose_dest(VyrLBPartitionState& partition) {
  std::array<std::uint8_t, mostChosenSlots> tied;
  std::size_t count = 0, least = SIZE_MAX;
  for (std::size_t slot = 0; slot < std::min(partition.slots.size(), mostChosenSlots); ++slot) {
    VyrLBDestination* destination = partition.slots[slot].get();
    // A longer window is skipped, an equal one joins the ties, and a shorter one starts the list
    // again. Lengths 3, 1, 1 leave slots 1 and 2.
    if (destination == nullptr || !hasRoom(*destination) || destination->window.size() > least) continue;
    if (destination->window.size() < least) count = 0;
    least = destination->window.size();
    tied[count++] = static_cast<std::uint8_t>(slot);
  }
  if (count == 0) return -1;
  // The clock spreads the load among equals: with slots 2, 5 and 7 tied at 1000 ms, 1000 & 0x3F is
  // 40, and 40 % 3 picks the second, slot 5.
  return tied[(vyr_tx_clock_ms(partition.topic.stream.instance) & tieBreakingBits) % count];
}

VyrLBDestination* currentDestination(VyrLBPartitionState& partition) {
  const auto inSlot = [&](std::int32_t slot) {
    return slot >= 0 ? partition.slots[static_cast<std::size_t>(slot)].get() : nullptr;
  };
  const std::lock_guard hold(partition.topic.ackLock);
  // It may have failed just as it was chosen.
  if (VyrLBDestination* chosen = inSlot(partition.current); chosen != nullptr && hasRoom(*chosen))
    return chosen;
  return inSlot(partition.current = vyrlb_choose_dest(partition));
}

bool isAlmostFull(VyrLBDestination& destination) {
  const std::lock_guard hold(destination.partition.topic.ackLock);
  // With a window_size of 10 this is true from nine entries on.
  return destination.window.size() + 1 >= windowSizeOf(destination);
}

void enterWindow(VyrLBDestination& destination, VyrLBMessage& message, SequenceNumber packet) {
  VyrLBPartitionState& partition = destination.partition;
  Ring<WindowEntry>& window = destination.window;
  const bool automatic = partition.topic.cleansAutomatically();
  const std::lock_guard hold(partition.topic.ackLock);
  // Set before the entry goes in, because releaseAcknowledged below may clear it at once.
  if (automatic) message.unacknowledged |= partition.bit();
  destination.unordered |= !window.empty() && message.number < window.back().number;
  destination.lastPacket = packet;
  (void)window.push(WindowEntry{packet, message.number, automatic ? &message : nullptr});  // it had room
  releaseAcknowledged(destination);  // the acknowledgement may have been quicker, and does not come again
  // Chosen after the release, so that the lengths compared are the current ones.
  partition.current.store(vyrlb_choose_dest(partition), std::memory_order_relaxed);
}

void emptyWindow(VyrLBDestination& destination) {
  const std::lock_guard hold(destination.partition.topic.ackLock);
  // The messages' unacknowledged bits stay set: dropping the entries does not count as an
  // acknowledgement.
  destination.window = Ring<WindowEntry>(destination.window.limit());
  destination.unordered = false;
}

void computeLastAck(VyrLBTopic& topic) {
  for (VyrLBPartitionState& partition : topic.partitions)
    if (partition.isBalanced()) computePartitionAck(partition);
  computeTopicAck(topic);
}

void vyrLBProcessAck(VyrLBDestination& destination, SequenceNumber last) {
  // Has let go of the acknowledgement lock on return. Taking the topic lock while still holding it
  // would reverse the order used in computePartitionAck and could deadlock.
  if (!takeAcknowledgement(destination, last)) return;
  VyrLBTopic& topic = destination.partition.topic;
  vyrLBWakeThread(topic.balancer);
  const std::lock_guard hold(topic.lock);
  // Only this partition's windows have changed, so the topic's value can use the stored lastAck of
  // the others.
  computePartitionAck(destination.partition);
  computeTopicAck(topic);
}

}  // namespace kx::twb::tx
