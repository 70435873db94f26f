// The records of the load balancer. README.md tells who holds them, and the order of their locks.
#pragma once

#include <condition_variable>
#include <deque>

#include "lib/twb/src/cluster/balancer/load_balancer.h"
#include "lib/twb/src/foundation/ring.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {

using StreamPtr = std::shared_ptr<vyrTxTopic>;
using PartitionMask = std::uint64_t;

inline constexpr std::int32_t mostPartitions = 64;
inline constexpr std::size_t mostCachedBuffers = 32;
inline constexpr std::size_t mostPutBackBuffers = 256;

// ---- Messages ----

// What has become of a message in one partition: one of these, or the index of the destination that got it.
using Placement = std::int16_t;
inline constexpr Placement notSent = -1;
inline constexpr Placement toBeResent = -2;
inline constexpr Placement passed = -3;  // it was broadcast, or the partition had no destination

// Behind it lie a placement for each partition, and the content.
struct VyrLBMessage {
  std::uint64_t number = 0;
  QueueLink<VyrLBMessage> link{};  // of the pending queue, and then of the chain
  VyrBufferPool* pool = nullptr;   // to which it goes back; null for a block of its own
  std::uint32_t length = 0;
  std::uint8_t partitionCount = 0;
  bool sendNow = false;

  // Under the acknowledgement lock.
  bool inHistory = false;
  bool hole = false;  // removed from the history, which has not been compacted yet
  bool acknowledgedByApplication = false;
  // With the automatic policy: the partitions in whose windows it stands, or to which it must go again.
  PartitionMask unacknowledged = 0;

  // The sender's.
  std::span<Placement> placements() { return {reinterpret_cast<Placement*>(this + 1), partitionCount}; }
};

using MessageQueue = LinkedQueue<VyrLBMessage, &VyrLBMessage::link>;

// ---- Destinations and partitions ----

struct WindowEntry {
  SequenceNumber packet{};  // in which the message ends
  std::uint64_t number = 0;
  VyrLBMessage* message = nullptr;  // with the automatic policy only
};

enum class DestinationState { notYetActive = 0, active = 1, inactive = 2, closing = 3, closed = 4 };

struct VyrLBPartitionState;

// A receiver of a load-balanced partition.
struct VyrLBDestination {
  VyrLBPartitionState& partition;

  // Change under the topic lock.
  std::int32_t index = -1;  // until the thread has given it a slot
  std::atomic<DestinationState> state{DestinationState::inactive};
  std::atomic<bool> failed{false};  // it gets nothing until the thread has dealt with its window
  bool removed = false;
  std::int32_t references = 1;
  StreamPtr stream{};       // its inner topic,
  DestinationPtr target{};  // and the one destination of that

  // Under the acknowledgement lock.
  Ring<WindowEntry> window{};  // what was sent and is not acknowledged
  bool unordered = false;      // its message numbers may not rise
  SequenceNumber lastPacket{}, lastAcknowledged{};
};

using BalancedDestinationPtr = std::shared_ptr<VyrLBDestination>;

struct VyrLBPartitionState {
  VyrLBTopic& topic;
  const vyrLBPartition& given;
  std::size_t index;

  // Change under the topic lock; the slots under the pending-queue lock too, whose holder may read them.
  std::vector<BalancedDestinationPtr> slots{};
  std::vector<BalancedDestinationPtr> newcomers{};  // wait for a slot
  StreamPtr broadcast{};
  std::atomic<bool> hasBroadcast{false};  // set after it, for those who read it without the lock
  std::atomic<std::int32_t> destinationCount{0};
  std::int32_t activeCount = 0;
  std::int32_t inactiveCount = 0, closedCount = 0;  // since the last maintenance
  std::uint64_t lastAck = 0;

  std::atomic<std::int32_t> current{-1};  // the slot that gets the next message

  bool isBalanced() const { return given.type == VYR_LB_PART_LOADBALANCED; }
  PartitionMask bit() const { return PartitionMask{1} << index; }
};

// ---- Topics ----

enum class HistoryPolicy {
  none = -1,
  automatic = VYR_LB_HISTCLEAN_AUTOMATIC,
  manual = VYR_LB_HISTCLEAN_MANUAL
};

inline constexpr std::size_t firstHistoryCapacity = 512;

// Sent messages, by rising number. Only the thread changes them.
struct MessageHistory {
  HistoryPolicy policy = HistoryPolicy::none;  // constant, like the next
  std::size_t largestCapacity = 0;

  std::mutex lock;  // guards what follows
  Ring<VyrLBMessage*> messages;
  std::uint64_t lastEntered = 0;
  std::uint64_t tail = 0;  // the last that left at the old end

  // The application has acknowledged all up to the last, and these beyond it.
  std::uint64_t lastApplicationAck = 0;
  Ring<std::uint64_t> applicationAcks;
  std::condition_variable roomForApplicationAcks;

  std::uint64_t nextWarning = 0;  // the thread's
};

struct PendingMessages {
  std::mutex lock;  // guards what follows
  std::condition_variable room;
  MessageQueue queue;
  // While it is set the thread is the topic's sender; otherwise whoever holds this lock.
  bool threadSends = false;
};

// Events that an inner topic came upon in a submit. The thread raises them when it holds no lock.
struct InnerEvents {
  StreamPtr stream;
  DueEvents events;
};

struct VyrLBTopic {
  VyrLBTopic(VyrLoadBalancer& module, vyrTxTopic& owner) : balancer(module), stream(owner) {}

  // Constant after creation.
  VyrLoadBalancer& balancer;
  vyrTxTopic& stream;
  vyrLBParams given{};
  std::vector<vyrLBPartition> givenPartitions;
  std::deque<VyrLBPartitionState> partitions;

  std::atomic<bool> closing{false};
  std::atomic<bool> releasesSubmitter{false};  // cleared by the one that it releases

  // The submitter's, who holds the lock of `stream`.
  std::array<void*, mostCachedBuffers> cache{};
  std::atomic<std::size_t> cached{0};
  Counter issued, sentDirectly;

  PendingMessages pending;

  // The sender's.
  MessageQueue chain;  // messages that still have to go to some partition
  std::vector<InnerEvents> dueEvents;
  Counter sent;
  std::atomic<std::uint64_t> highestSent{0};  // raised after the message's window entries are made
  std::atomic<std::uint64_t> partialMin{0};   // the lowest number in the chain; 0 for none
  std::atomic<bool> chainUnordered{false};

  MessageHistory history;

  std::mutex lock;                   // the topic lock; the atomic words below change under it
  std::atomic<bool> changed{false};  // the destinations need maintenance
  std::atomic<PartitionMask> withDestinations{0};
  std::atomic<std::uint64_t> lastAck{0};  // every load-balanced partition has acknowledged all up to it
  std::int32_t repairAlerts = 0;
  VyrPollWait lastAckRisen;

  std::mutex ackLock;  // the acknowledgement lock: windows, and the flags and masks of messages

  Logger logger() const { return stream.logger(); }
  bool hasHistory() const { return history.policy != HistoryPolicy::none; }
  bool cleansAutomatically() const { return history.policy == HistoryPolicy::automatic; }
};

// ---- The module ----

// An inner topic that has left its partition. The records stay until no event can name them any more.
struct RetiredTopic {
  StreamPtr outer;
  BalancedDestinationPtr destination;  // null for a broadcast topic
  StreamPtr open;                      // until it has been closed
  std::weak_ptr<vyrTxTopic> inner;
  EventListener listener;
};

struct VyrLoadBalancer {
  explicit VyrLoadBalancer(VyrTxInstance& owner) : instance(owner) {}

  // Constant after creation.
  VyrTxInstance& instance;
  std::unique_ptr<VyrBufferPool> pool;
  // Heap blocks of rising sizes for larger messages, without a limit. The heap itself is slow when one thread
  // allocates and another frees.
  std::array<std::unique_ptr<VyrBufferPool>, 5> heapBlocks;
  std::size_t putBackSize = 0;

  std::atomic<bool> stopping{false};
  VyrPollWait started, work;

  std::mutex listLock;  // guards what follows; the atomic word is also read without it
  std::vector<StreamPtr> newTopics;
  std::int32_t topicCount = 0;
  std::atomic<std::size_t> cacheSize{0};
  StreamPtr blockedOn;  // the inner topic in which the thread waits for room

  // The thread's. Topics are held by their streams, which own them.
  std::vector<StreamPtr> activeTopics, removedTopics;
  std::vector<RetiredTopic> retired;
  std::array<void*, mostPutBackBuffers> putBack{};
  std::atomic<std::size_t> putBackCount{0};
  Counter passes, maintenances;

  VyrThread thread;
};

// The topic sends nothing more.
inline bool isEnding(const VyrLBTopic& topic) {
  return topic.closing || topic.balancer.stopping || !topic.stream.instance.running();
}

}  // namespace kx::twb::tx
