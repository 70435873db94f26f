// Closed packets that wait for the FireOut thread. Its limit is what holds submitters back.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>

#include "lib/twb/src/transmitter/packet.h"

namespace kx::twb::tx {

struct vyrTxTopic;

struct PendingQueue {
  std::mutex lock;  // guards what follows; the atomic words are also read without it
  std::condition_variable room;
  PacketQueue packets;
  std::atomic<std::int32_t> size{0};
  std::atomic<bool> submitterWaits{false};  // at most one does, since it keeps the topic lock
  bool woken = false;
};

// Never waits.
void appendPending(PendingQueue& queue, PacketPtr packet);
// Null when there is none. Lets a waiting submitter go on once half the limit is free.
PacketPtr takePending(PendingQueue& queue, std::int32_t limit);
void dropPending(PendingQueue& queue);

enum class RoomWait { room, woken, closed };

// Waits while the queue holds more than the topic's share.
RoomWait wait_for_pending_room(vyrTxTopic& topic);
// Makes a waiting submitter look whether its topic is closed.
void notifySubmitter(PendingQueue& queue);
// Breaks off the wait for room that is under way, or else the next one.
void wakeup_tx_topic(vyrTxTopic& topic);

}  // namespace kx::twb::tx
