// The packets that were sent and can be sent again, and the repairs that wait to be sent.
#pragma once

#include <atomic>
#include <mutex>

#include "lib/twb/src/foundation/ring.h"
#include "lib/twb/src/transmitter/packet.h"
#include "lib/twb/src/transmitter/topic_events.h"

namespace kx::twb::tx {

enum class SendState {
  sending = 0,
  throughQueue = 1,  // acknowledgements lag: nothing is sent directly
  suspended = 2,     // no new data until they catch up
};

// Packets enter and leave only under the send lock. So its holder can use one without the history lock.
struct History {
  History(std::size_t capacity, SequenceNumber first)
      : ring(capacity, first), trail(first), lead(first - 1) {}

  std::mutex lock;       // guards what follows; the atomic words are also read without it
  Ring<PacketPtr> ring;  // its running numbers are the sequence numbers
  std::atomic<SequenceNumber> trail;
  std::atomic<SequenceNumber> lead;
  std::atomic<std::int32_t> size{0};
  std::atomic<SendState> state{SendState::sending};

  LinkedQueue<Packet, &Packet::link> repairs;  // packets of the ring
  PacketQueue confirmations;                   // NCFs
  std::atomic<std::int32_t> repairsQueued{0};
  std::atomic<std::int32_t> confirmationsQueued{0};

  std::atomic<std::uint64_t> oldestMessage{1};  // moves only on failover topics
  std::uint64_t gapReportMark = 0;

  std::atomic<std::uint64_t> nextTrim{0};
  std::atomic<std::uint32_t> trimGeneration{0};  // the instance's, when the topic last followed it
};

// ---- With the send lock held ----

// False when the history is full of packets that are not acknowledged, or memory has run out.
bool makeHistoryRoom(vyrTxTopic& topic);
// Raises the lead. A reliable topic takes the packet over, for which it must have room.
void enterWindow(vyrTxTopic& topic, PacketPtr& packet, std::uint64_t now);

// Null when none waits. A repair stays in the history.
Packet* takeRepair(History& history, Askers& askers);
// Queues it once more.
void putRepairBack(History& history, Packet& packet, const Askers& askers);
PacketPtr takeConfirmation(History& history);

// With the history lock too: releases the oldest packets, at most all.
void trim_stream_history(vyrTxTopic& topic, std::size_t count);

// ---- For the Repair threads ----

void queueConfirmation(History& history, PacketPtr ncf);

// True when the packet was queued for repair. `now` is 0 without suppression; `asker` is 0 when all get it.
bool buildSingleRdata(vyrTxTopic& topic, SequenceNumber sequence, double now, DestinationSerial asker);

}  // namespace kx::twb::tx
