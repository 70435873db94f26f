/*
 * Takes the destinations of a load-balanced topic from newcomer to slot, back into use after a
 * failure, and out again when they close. vyrLBOnDestinationClosed only records the new state and
 * wakes the balancer thread; applyDestinationChanges later does the moves under the topic lock,
 * taking the pending-queue lock inside it wherever slots change. A removed destination leaves its
 * inner topic in the balancer's `retired` list. disposeOfRetiredTopics closes those topics and
 * drops an entry once the topic is gone and its events are delivered.
 */
#include "lib/twb/src/cluster/balancer/destinations.h"

#include "lib/twb/src/cluster/balancer/history.h"
#include "lib/twb/src/cluster/balancer/messages.h"
#include "lib/twb/src/cluster/balancer/windows.h"
#include "lib/twb/src/foundation/api_mutex.h"
#include "lib/twb/src/transmitter/topic_closing.h"

namespace kx::twb::tx {
namespace {

constexpr std::size_t slotsAddedAtOnce = 8;

// ---- Under the topic lock and the pending-queue lock ----

void vyrlb_add_destrec(VyrLBPartitionState& partition, const BalancedDestinationPtr& destination) {
  // Takes the first empty slot, so an index is used again after a removal. A first destination
  // grows the list from 0 to 8 and gets index 0; the ninth grows it to 16. Unused slots are null,
  // and loops must skip them.
  std::vector<BalancedDestinationPtr>& slots = partition.slots;
  const auto slot = static_cast<std::size_t>(std::ranges::find(slots, nullptr) - slots.begin());
  if (slot == slots.size()) slots.resize(slot + slotsAddedAtOnce);
  slots[slot] = destination;
  destination->index = static_cast<std::int32_t>(slot);
}

// The stream is stored twice: `open` owns it until it is closed, `inner` only tells when it has
// gone. The listener is noted now because the stream cannot be asked later.
void retire(VyrLBTopic& topic, StreamPtr& stream, const BalancedDestinationPtr& destination) {
  const EventListener listener{stream->given().on_event, stream->given().event_user};
  topic.balancer.retired.push_back({stream->parent, destination, stream, stream, listener});
  stream = nullptr;
}

// The argument is the list entry itself and ends up null; the retired entry keeps the record
// alive. `removed` makes a late close notice return without counting again.
void vyrlb_remove_dest(BalancedDestinationPtr& destination) {
  retire(destination->partition.topic, destination->stream, destination);
  setState(*destination, DestinationState::closed);
  emptyWindow(*destination);
  destination->removed = true;
  destination->target = nullptr;
  destination = nullptr;
}

// ---- Under the topic lock ----

void admitNewcomers(VyrLBPartitionState& partition) {
  const std::lock_guard hold(partition.topic.pending.lock);
  for (auto& waiting = partition.newcomers; !waiting.empty(); waiting.erase(waiting.begin()))
    vyrlb_add_destrec(partition, waiting.front());
}

// It may be active again by now. The lock keeps out a direct send that chose it before it failed.
void relieve(BalancedDestinationPtr& destination) {
  VyrLBTopic& topic = destination->partition.topic;
  // Requeueing for other destinations comes before the window is emptied. A destination that only
  // failed then keeps its slot and starts with an empty window; a closed one is removed.
  if (topic.hasHistory()) vyrlb_hist2pq(*destination);
  const std::lock_guard hold(topic.pending.lock);
  if (destination->state == DestinationState::closed) return vyrlb_remove_dest(destination);
  emptyWindow(*destination);
  destination->failed = false;
}

void relieveFailedAndClosed(VyrLBPartitionState& partition) {
  if (partition.inactiveCount == 0 && partition.closedCount == 0) return;
  if (partition.topic.hasHistory()) vyrlb_clear_history(partition.topic, SIZE_MAX);
  for (BalancedDestinationPtr& destination : partition.slots)
    if (destination != nullptr && (destination->failed || destination->state == DestinationState::closed))
      relieve(destination);
  partition.inactiveCount = partition.closedCount = 0;
}

// ---- Without a lock ----

// The mutex is only tried: its holder may be waiting for this thread to end.
void closeRetiredTopics(VyrLoadBalancer& balancer) {
  // If the mutex is not free, the entries keep their `open` pointer and a later call tries again.
  const ApiHold api = vyr_tx_api_lock_timed(0);
  if (!api || !balancer.instance.running()) return;
  for (RetiredTopic& retired : balancer.retired) {
    if (retired.open != nullptr && retired.open->accepting) close_tx_topic(*retired.open, 0);
    retired.open = nullptr;
  }
}

}  // namespace

ShownDestination::ShownDestination(const VyrLBDestination& destination)
    : partitionId(destination.partition.given.partition_id), index(destination.index) {
  if (destination.target == nullptr) return;
  address = destination.target->given.value.dest_address;
  port = destination.target->address.dataPort;
}

void setState(VyrLBDestination& destination, DestinationState state) {
  VyrLBPartitionState& partition = destination.partition;
  // Exchanging yields the old state, so the count moves only on a real change: active to closed
  // adds 0 - 1, active to active adds 0.
  const bool wasActive = destination.state.exchange(state) == DestinationState::active;
  partition.activeCount += (state == DestinationState::active) - wasActive;
  if (state != DestinationState::active && partition.current == destination.index) partition.current = -1;
}

void vyrLBOnDestinationClosed(VyrLBDestination& destination) {
  VyrLBPartitionState& partition = destination.partition;
  VyrLBTopic& topic = partition.topic;
  const std::lock_guard hold(topic.lock);
  if (destination.removed) return;
  const ShownDestination shown(destination);
  // Only a closing destination may become closed, so a repeated notice cannot lower
  // destinationCount twice.
  if (destination.state != DestinationState::closing)
    return vyr_log(topic.logger(), says::balancer::notClosing, shown.address, shown.port, shown.partitionId,
                   shown.index, destination.state.load(), topic.stream.streamIdText);

  setState(destination, DestinationState::closed);
  if (--partition.destinationCount == 0) topic.withDestinations &= ~partition.bit();
  // Both counts only announce work; the slot and inner topic stay until applyDestinationChanges
  // runs.
  ++partition.inactiveCount;
  ++partition.closedCount;
  topic.changed = true;
  vyrLBWakeThread(topic.balancer);

  const std::lock_guard window(topic.ackLock);
  vyr_log(topic.logger(), says::balancer::destinationClosed, __LINE__, shown.address, shown.port,
          shown.partitionId, shown.index, destination.lastPacket, destination.lastAcknowledged,
          topic.stream.streamIdText, partition.destinationCount.load(), partition.activeCount);
}

void applyDestinationChanges(VyrLBTopic& topic) {
  const std::lock_guard hold(topic.lock);
  for (VyrLBPartitionState& partition : topic.partitions) {
    admitNewcomers(partition);
    relieveFailedAndClosed(partition);
  }
  computeLastAck(topic);
  // Cleared under the lock that also covers setting it, so no change made meanwhile is lost.
  topic.changed = false;
}

// Newcomers without a slot are retired as well. The count is zeroed here because vyrlb_remove_dest
// leaves it alone.
void removeAllDestinations(VyrLBTopic& topic) {
  const std::lock_guard hold(topic.lock);
  const std::lock_guard slots(topic.pending.lock);
  for (VyrLBPartitionState& partition : topic.partitions) {
    for (auto* list : {&partition.slots, &partition.newcomers}) {
      for (BalancedDestinationPtr& destination : *list)
        if (destination != nullptr) vyrlb_remove_dest(destination);
      list->clear();
    }
    if (partition.broadcast != nullptr) retire(topic, partition.broadcast, nullptr);
    partition.destinationCount = 0;
  }
  topic.withDestinations = 0;
}

// Must be called repeatedly: an entry stays until its inner topic has expired and its last event
// is out.
void disposeOfRetiredTopics(VyrLoadBalancer& balancer) {
  if (std::ranges::any_of(balancer.retired,
                          [](const RetiredTopic& retired) { return retired.open != nullptr; }))
    closeRetiredTopics(balancer);
  // In this order: as long as the inner topic exists, it may queue an event.
  std::erase_if(balancer.retired, [&](const RetiredTopic& retired) {
    return retired.inner.expired() && !ea_events_pending(*balancer.instance.announcer, retired.listener);
  });
}

}  // namespace kx::twb::tx
