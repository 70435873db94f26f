/*
 * Brings packets to the application's callbacks, either on the receiver's call or through the
 * processor queue. Both ways meet in deliverRange, which picks the messages, takes an
 * acknowledgement entry if the application acknowledges, and calls on_packet or on_message. A
 * packet that cannot be queued or delivered goes back marked VYR_PACKET_NO_ACK. The queue's lock
 * guards the packetIsQueued mark when a packet is added.
 */
#include "lib/twb/src/cluster/tier/delivery.h"

#include <cstdlib>
#include <utility>

#include "lib/twb/src/cluster/tier/acknowledgements.h"
#include "lib/twb/src/cluster/tier/handles.h"
#include "lib/twb/src/cluster/tier/order_info.h"

namespace kx::twb::tier {
namespace {

constexpr std::int32_t processingTimeLevel = 2;

// The places of the messages that are to be delivered.
class Chosen {
 public:
  // The id range and, on a topic with a filter, the selection must both agree. For ids 100 to 104,
  // the range 101 to 103 and 102 not selected, the places are 1 and 3. They come out in rising
  // order, which callWithPacket relies on.
  Chosen(const PaxtReceiver& topic, const vyrPacket& packet, const DeliveryRange& range) {
    for (std::size_t place = 0; place < static_cast<std::size_t>(packet.msg_count); ++place) {
      const vyrMessage& message = packet.messages[place];
      const bool selected = range.selection != nullptr ? range.selection->test(place) : message.selected != 0;
      if (message.msg_sqn >= range.firstId && message.msg_sqn <= range.lastId &&
          (selected || !topic.has_filter))
        places_[count_++] = static_cast<std::uint16_t>(place);
    }
  }

  std::span<const std::uint16_t> places() const { return {places_.data(), count_}; }

 private:
  // Left uninitialised; only the first count_ places hold values.
  std::array<std::uint16_t, VYR_MAX_PACKET_MESSAGES> places_;
  std::size_t count_ = 0;
};
using Places = std::span<const std::uint16_t>;

// False when the tier is being stopped.
bool stampForAcknowledgement(PaxtTier& tier, const PaxtReceiver& topic, vyrPacket& packet, Places places,
                             const DeliveryRange& range) {
  // The entry is taken before the callback, so that the application already sees the numbers. This
  // may wait for room in the ring.
  SequenceNumber entry;
  if (paxt_add_ack_entry(tier, topic.topicId, packet.messages[places.front()].msg_sqn, packet.last_sqn,
                         range.returnsPacket ? &packet : nullptr, range.context, entry) != VYR_SUCCESS)
    return false;
  for (const std::size_t place : places) packet.messages[place].ack_sqn = entry.value;
  // The last message of a returned packet gets the number after the entry's. With entry 40 and
  // three chosen messages the numbers are 40, 40 and 41.
  if (range.returnsPacket) ++packet.messages[places.back()].ack_sqn;
  return true;
}

// Counts a message once its callback is over. The relaxed order is enough for a mere counter.
void callWithMessages(PaxtReceiver& topic, const vyrPacket& packet, Places places) {
  for (const std::size_t place : places) {
    topic.on_message(&packet.messages[place], topic.user);
    topic.delivered.fetch_add(1, std::memory_order_relaxed);
  }
}

// For the time of the call the packet holds only the chosen messages.
void callWithPacket(PaxtReceiver& topic, vyrPacket& packet, Places places) {
  const std::int32_t count = packet.msg_count;
  const bool narrows = std::ssize(places) != count;
  // Swaps the chosen messages to the front: for A B C D E and places 1 and 3 this gives B D C A E,
  // of which the callback sees two. No place is smaller than its target, so a message already
  // moved is not disturbed.
  if (narrows)
    for (std::size_t to = 0; to < places.size(); ++to)
      std::swap(packet.messages[to], packet.messages[places[to]]);
  packet.msg_count = static_cast<std::int32_t>(places.size());
  topic.delivered.fetch_add(places.size(), std::memory_order_relaxed);

  topic.on_packet(&packet, topic.user);

  // Count and order are put back for later ranges, which find messages by place. The swaps must be
  // undone last first: B D C A E, then B A C D E, then A B C D E.
  packet.msg_count = count;
  if (narrows)
    for (std::size_t to = places.size(); to-- > 0;)
      std::swap(packet.messages[to], packet.messages[places[to]]);
}

// False when the tier is being stopped.
bool deliver(PaxtTier& tier, PaxtReceiver& topic, vyrPacket& packet, const DeliveryRange& range) {
  const Chosen chosen(topic, packet, range);
  const Places places = chosen.places();
  // Nothing chosen still counts as delivered, but takes no entry and makes no call.
  if (places.empty()) return true;
  if (tier.applicationAcks && !stampForAcknowledgement(tier, topic, packet, places, range)) return false;
  if (topic.latencyLevel >= processingTimeLevel) vyr_RxSetR2ProcTime(&topic.handle, &packet, nullptr);
  if (topic.on_packet != nullptr)
    callWithPacket(topic, packet, places);
  else
    callWithMessages(topic, packet, places);
  return true;
}

// False when the packet stays the caller's.
bool append(PaxtTier& tier, vyrPacket& packet, PaxtReceiver& topic) {
  ProcessorQueue& queue = tier.processorQueue;
  const std::lock_guard hold(queue.lock);
  // Signalling before the push is fine, as the woken thread needs this lock before it can look at
  // the queue.
  queue.filled.notify_one();
  // A packet that already stands in the queue is not added twice.
  if ((packet.flags & packetIsQueued) != 0) return true;
  // The close has emptied the queue of this topic's packets, or is about to.
  if (topic.closing) return false;
  // The shared pointer keeps the topic alive for as long as the item is queued.
  if (!queue.items.push(ProcessorItem{&packet, topic.shared_from_this()})) {
    vyr_log(tier.logger, says::packetNotQueued, topic.name, queue.items.size());
    return false;
  }
  packet.flags |= packetIsQueued;
  return true;
}

}  // namespace

// The default range covers all ids and does not return the packet, so it is not handed back here.
void deliverDirectly(vyrPacket* packet, void* user) {
  auto& topic = *static_cast<PaxtReceiver*>(user);
  if (readOrderInfo(topic, *packet)) deliverRange(topic, *packet, {});
}

void queueWaitingPackets(void* user) {
  auto& topic = *static_cast<PaxtReceiver*>(user);
  vyrPacket* packet = nullptr;
  while (rx_topic_take_packet(&topic.handle, &packet, 0, nullptr) == VYR_SUCCESS && packet != nullptr)
    queuePacket(*packet, topic);
}

// Takes charge of the packet: it ends up in the queue or is dropped, also when the tier is gone.
void queuePacket(vyrPacket& packet, PaxtReceiver& topic) {
  PaxtTier* tier = paxt_check_instance(topic.tierIndex, WhenStopping::accept, nullptr);
  if (tier == nullptr || !append(*tier, packet, topic)) dropPacket(packet);
}

void deliverRange(PaxtReceiver& topic, vyrPacket& packet, const DeliveryRange& range) {
  PaxtTier* tier = paxt_check_instance(topic.tierIndex, WhenStopping::accept, nullptr);
  const bool delivered = tier != nullptr && deliver(*tier, topic, packet, range);
  if (!range.returnsPacket) return;
  // Without a tier `delivered` is false, so the pointer is not read. Only a delivered packet whose
  // application acknowledges goes back without the mark.
  if (!delivered || !tier->applicationAcks) packet.flags |= VYR_PACKET_NO_ACK;
  vyrRxReturnPacket(&packet, nullptr);
}

// Clears the queued mark as well, since append takes a marked packet for one that is already in
// the queue.
void dropPacket(vyrPacket& packet) {
  packet.flags = (packet.flags & ~packetIsQueued) | VYR_PACKET_NO_ACK;
  vyrRxReturnPacket(&packet, nullptr);
}

// Locks the pending list inside the tier's section; taking the two in the other order elsewhere
// could deadlock.
std::int64_t dropPendingPackets(PaxtTier& tier, const TierHold&, PaxtReceiver& topic) {
  if (!topic.pending) return 0;
  const std::lock_guard hold(topic.pending->lock);
  std::int64_t messages = 0;
  while (!topic.pending->packets.empty()) {
    vyrPacket* packet = topic.pending->packets.pop();
    // Counted first, because the packet may not be read after it is given away.
    messages += packet->msg_count;
    // Packets of the intra-tier topics, whose index is below intraTierTopics, did not come from
    // the receiver: pooled ones go to the tier's pool, others to the heap.
    if (topic.topicIndex >= intraTierTopics)
      dropPacket(*packet);
    else if ((packet->flags & VYR_PACKET_POOLED) != 0)
      bpool_put(*tier.intraTierPool, packet);
    else
      std::free(packet);
  }
  return messages;
}

std::uint32_t pendingCount(const PaxtReceiver& topic, const TierHold&) {
  if (!topic.pending) return 0;
  const std::lock_guard hold(topic.pending->lock);
  return static_cast<std::uint32_t>(topic.pending->packets.size());
}

}  // namespace kx::twb::tier
