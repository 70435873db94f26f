#include "lib/twb/src/cluster/latejoin/held_entries.h"

#include "lib/twb/src/receiver/message_store.h"

namespace kx::twb::rx {
namespace {

constexpr std::size_t mostHeldPackets = 8192, mostFreeCopies = 4096;

// ---- The pool ----

std::unique_ptr<PacketCopy> entry_get(EntryPool& pool) {
  if (pool.freeCopies.empty()) {
    pool.freeCopies.reserve(mostFreeCopies);  // so that giving one back cannot fail
    return std::make_unique_for_overwrite<PacketCopy>();
  }
  std::unique_ptr<PacketCopy> copy = std::move(pool.freeCopies.back());
  pool.freeCopies.pop_back();
  return copy;
}

void recycle(EntryPool& pool, std::unique_ptr<PacketCopy> copy) {
  copy->packet.streamHold.reset();
  if (pool.freeCopies.size() < mostFreeCopies) pool.freeCopies.push_back(std::move(copy));
}

// ---- Making room ----

template <typename Visit>
void forEachQueue(twbLateJoin& context, Visit visit) {
  visit(context.failoverQueue.held);
  for (twbMsljStream& stream : context.streams) visit(stream.held);
}

void releaseLeadingEvents(twbLateJoin& context, HeldQueue& queue) {
  while (!queue.empty() && queue.front().event) entry_release(context, queue);
}

void mslj_trim_queues(twbLateJoin& context) {
  forEachQueue(context, [&](HeldQueue& queue) {
    for (std::size_t count = queue.size() / 2; count > 0; --count) entry_release(context, queue);
    releaseLeadingEvents(context, queue);
  });
}

void releaseOldestPacket(twbLateJoin& context) {
  HeldQueue* oldest = nullptr;
  forEachQueue(context, [&](HeldQueue& queue) {
    if (!queue.empty() && (oldest == nullptr || queue.front().arrival < oldest->front().arrival))
      oldest = &queue;
  });
  if (oldest != nullptr) releaseFirstPacket(context, *oldest);
}

// ---- Losses ----

// The receiver's event may be a second late, and the store may reach the packets before the hole sooner.
// Packets that a filter has emptied leave gaps in the numbers too, but the receiver counts those as
// delivered.
bool followsALoss(twbLateJoin& context, twbMsljStream& stream, const vyrPacket& live) {
  if (!context.topic.isOrdered()) return false;
  const std::uint64_t delivered = static_cast<const vyrRxStream*>(live.stream)->counters.delivered.total();
  const std::uint64_t mark = context.failover ? context.topic.messageLoss.lost.total()
                                              : static_cast<std::uint32_t>(live.last_sqn - delivered);
  return std::exchange(context.failover ? context.failoverQueue.lossMark : stream.lossMark, mark) != mark;
}

// After a time-out the stream begins anew, wherever it is by then. On a failover topic the message numbers
// tell what is missing.
bool comesBack(const twbLateJoin& context, const HeldQueue& queue, const vyrPacket& live) {
  const auto last =
      std::find_if(queue.rbegin(), queue.rend(), [](const auto& entry) { return !entry.event; });
  return !context.failover && last != queue.rend() &&
         static_cast<const PacketRecord*>(last->packet())->streamHold.get() != live.stream;
}

// ---- Events ----

bool tellsALoss(int type) {
  return type == VYR_PACKET_LOSS || type == VYR_PACKET_LOSS_NACK_EXPIRE || type == VYR_MESSAGE_LOSS;
}

std::unique_ptr<QueuedEvent> copy_held_event(const vyrEvent& event) {
  auto copy = std::make_unique_for_overwrite<QueuedEvent>();
  copy->event = event;
  copy->event.event_params = copy->parameters.data();
  copy->parameters = {};
  for (std::size_t index = 0; index < static_cast<std::size_t>(event.nparams); ++index) {
    // Of a stream's events only VYR_NEW_SOURCE carries a structure, and that one is never held.
    const int size = event_param_size(event.type, index);
    const void* parameter = event.event_params[index];
    copy->parameters[index] =
        size == textParameter ? copy->area.keepText(static_cast<const char*>(parameter))
                              : copy->area.keepBytes(parameter, static_cast<std::size_t>(std::max(size, 0)));
  }
  return copy;
}

}  // namespace

void holdPacket(twbLateJoin& context, twbMsljStream& stream, vyrPacket& live, TakenPacket taken) {
  EntryPool& pool = context.pool;
  HeldQueue& queue = context.queueOf(stream);
  if (followsALoss(context, stream, live) || comesBack(context, queue, live)) releaseAll(context, queue);
  stream.info.has_msg_numbers = live.stream_info->has_msg_numbers;  // which the store does not tell
  stream.needsStore = true;
  if (pool.packetsHeld >= mostHeldPackets) mslj_trim_queues(context);
  if (pool.packetsHeld >= mostHeldPackets) releaseOldestPacket(context);

  twbMsljEntry entry{nullptr, std::move(taken), nullptr, &stream, pool.arrivals++};
  if (!entry.taken) {
    entry.copy = entry_get(pool);
    copy_held_packet(live, *entry.copy, stream.info);
  }
  queue.push_back(std::move(entry));
  ++pool.packetsHeld;
}

void holdEvent(twbLateJoin& context, twbMsljStream& stream, const vyrEvent& event) {
  HeldQueue& queue = context.queueOf(stream);
  if (tellsALoss(event.type)) {
    stream.needsStore = true;
    return releaseAll(context, queue);
  }
  if (!queue.empty()) queue.push_back({nullptr, nullptr, copy_held_event(event), &stream});
}

bool holdsPacketsOf(twbLateJoin& context, twbMsljStream& stream) {
  return std::ranges::any_of(context.queueOf(stream), [&](const twbMsljEntry& entry) {
    return !entry.event && entry.stream == &stream;
  });
}

void entry_release(twbLateJoin& context, HeldQueue& queue) {
  twbMsljEntry entry = std::move(queue.front());
  queue.pop_front();
  if (entry.event) return;
  --context.pool.packetsHeld;
  if (context.isStopped()) return;

  // Also a packet that the store stands in for, or a transmitter might wait for ever.
  if (!entry.copy) return acknowledgeAndReturn(std::move(entry.taken));
  const PacketRecord& packet = entry.copy->packet;
  vyrAckMsgById(packet.instance_handle, packet.streamHold.get(), packet.last_sqn);
  recycle(context.pool, std::move(entry.copy));
}

void releaseFirstPacket(twbLateJoin& context, HeldQueue& queue) {
  entry_release(context, queue);
  releaseLeadingEvents(context, queue);
}

void releaseAll(twbLateJoin& context, HeldQueue& queue) {
  while (!queue.empty()) entry_release(context, queue);
}

void acknowledgeAndReturn(TakenPacket taken) {
  if (taken) vyrRxReturnPacket(taken.release(), nullptr);
}

}  // namespace kx::twb::rx
