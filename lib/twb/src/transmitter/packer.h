// Turns messages into numbered ODATA packets: small ones are batched, large ones cut into pieces.
#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "lib/twb/src/transmitter/packet.h"
#include "lib/twb/src/transmitter/topic_events.h"

namespace kx::twb::tx {

struct MessageContent;

struct Packer {
  explicit Packer(SequenceNumber first) : lastSequence(first - 1) {}

  // The topic lock. A submitter keeps it while it waits for room, so all others only try it.
  std::mutex lock;  // guards what follows; the atomic words are also read without it

  // What every ODATA begins with: header and options.
  std::vector<std::uint8_t> head;
  PacketLayout layout;
  std::atomic<bool> rebuildHead{false};  // set by any thread

  PacketPtr open;  // the batch that is being filled
  std::atomic<int> openMessages{0};
  std::atomic<SequenceNumber> lastSequence;  // given out
  std::atomic<std::uint64_t> nextMessage{1};

  // A batch that is not full waits so long after the last one; 0: not at all. Several threads pull at it.
  std::atomic<double> batchTime{0};
  std::atomic<double> nextFlush{0};
};

// Bytes of a message in each of its pieces but the last.
std::int64_t pieceCapacity(std::int32_t packetSize, std::size_t headLength);

// ---- With the topic lock held ----

struct PackRequest {
  const MessageContent& content;
  DueEvents& events;
  bool fastAck = false;
  bool mayWait = true;
  std::uint32_t pacingRate = 0;
};

// Both give 0 or an error code.
int checkRoomWithoutWaiting(vyrTxTopic& topic, const PackRequest& request);
// `last` is the sequence number of the packet in which the message ends.
int addMessage(vyrTxTopic& topic, const PackRequest& request, SequenceNumber& last);

// Closes the open packet, if there is one, and appends it to the pending queue. Never waits.
void submit_to_pending_queue(vyrTxTopic& topic);

// ---- For the FireOut thread ----

// False while the batch must wait for its time, or for a submitter to give the topic lock back.
bool close_batch_if_due(vyrTxTopic& topic, double now);

}  // namespace kx::twb::tx
