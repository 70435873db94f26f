#include "lib/twb/src/transmitter/pending_queue.h"

#include <utility>

#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

// Whether a submitter that finds no room must give up.
RoomWait wait_congested_stream(vyrTxTopic& topic, std::int32_t limit) {
  if (topic.closed) {
    vyr_log(topic.logger(), says::waitClosed, topic.name, topic.streamIdText);
    return RoomWait::closed;
  }
  if (!std::exchange(topic.pending.woken, false)) return RoomWait::room;
  vyr_log(topic.logger(), says::waitSignalled, topic.streamIdText, topic.pending.size.load(), limit);
  return RoomWait::woken;
}

}  // namespace

void appendPending(PendingQueue& queue, PacketPtr packet) {
  const std::lock_guard hold(queue.lock);
  queue.packets.push(std::move(packet));
  ++queue.size;
}

PacketPtr takePending(PendingQueue& queue, std::int32_t limit) {
  const std::lock_guard hold(queue.lock);
  PacketPtr packet = queue.packets.pop();
  if (packet != nullptr && --queue.size <= limit / 2 && queue.submitterWaits) queue.room.notify_one();
  return packet;
}

void dropPending(PendingQueue& queue) {
  const std::lock_guard hold(queue.lock);
  queue.packets.clear();
  queue.size = 0;
}

RoomWait wait_for_pending_room(vyrTxTopic& topic) {
  PendingQueue& queue = topic.pending;
  const std::atomic<std::int32_t>& limit = topic.instance.memory.MaxPendingStreamPackets;
  if (queue.size <= limit && !topic.closed) return RoomWait::room;

  std::unique_lock hold(queue.lock);
  while (queue.size > limit || topic.closed) {
    if (const RoomWait end = wait_congested_stream(topic, limit); end != RoomWait::room) return end;
    queue.submitterWaits = true;
    queue.room.wait(hold);
    queue.submitterWaits = false;
  }
  return RoomWait::room;
}

void notifySubmitter(PendingQueue& queue) {
  const std::lock_guard hold(queue.lock);
  queue.room.notify_one();
}

void wakeup_tx_topic(vyrTxTopic& topic) {
  const std::lock_guard hold(topic.pending.lock);
  topic.pending.woken = true;
  topic.pending.room.notify_one();
}

}  // namespace kx::twb::tx
