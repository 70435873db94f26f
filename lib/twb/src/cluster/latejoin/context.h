// The records of one topic's late join.
#pragma once

#include <atomic>
#include <deque>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "lib/twb/src/cluster/latejoin/late_join.h"
#include "lib/twb/src/cluster/latejoin/packet_copy.h"
#include "lib/twb/src/cluster/latejoin/progress.h"
#include "lib/twb/src/cluster/latejoin/store_access.h"
#include "lib/twb/src/receiver/instance.h"
#include "platform/common/fair_lock.h"

namespace kx::twb::rx {

// ---- What waits for the store to catch up ----

// A live packet of an on_data topic, which whoever has it must return. Letting go acknowledges nothing.
struct GiveBack {
  void operator()(vyrPacket* packet) const {
    packet->flags |= VYR_PACKET_NO_ACK;
    vyrRxReturnPacket(packet, nullptr);
  }
};
using TakenPacket = std::unique_ptr<vyrPacket, GiveBack>;

struct twbMsljStream;

// One of the three is set.
struct twbMsljEntry {
  std::unique_ptr<PacketCopy> copy;
  TakenPacket taken;
  std::unique_ptr<QueuedEvent> event;

  twbMsljStream* stream = nullptr;
  std::uint64_t arrival = 0;  // counts the held packets of all queues

  vyrPacket* packet() const { return copy ? &copy->packet : taken.get(); }
};

// In the order of arrival. The first entry is a packet.
using HeldQueue = std::deque<twbMsljEntry>;

struct EntryPool {
  std::size_t packetsHeld = 0;
  std::uint64_t arrivals = 0;
  std::vector<std::unique_ptr<PacketCopy>> freeCopies;
};

// ---- Streams ----

// A closed stream is no longer waited for: the store has told its end. What still comes of it is wanted.
enum class StreamState { fresh = 1, retrieving = 2, live = 3, closed = 4, rejected = 5 };

// A stream that a start position names, that the receiver has announced, or of which the store has brought a
// message. It stays as long as the context.
struct twbMsljStream {
  vyrStreamInfo info{};  // its texts are the next two; null before the first message
  std::string sourceAddress, topicName;
  std::uint64_t id = 0;
  std::string idText;

  StreamState state = StreamState::fresh;
  bool hasGivenSign = false;   // of life on the network, be it only a heartbeat
  bool isStillStored = false;  // the store has brought something new since it had caught up
  bool needsStore = false;     // packets of it were held or lost, or only the store has brought them so far
  bool announced = false;
  std::shared_ptr<const vyrRxStream> source;  // of its live packets, until it times out
  HeldQueue held;
  std::uint64_t lossMark = 0;  // as of the last held packet; it changes with every live loss
  Progress progress;

  bool hasSpoken() const { return info.topic_name != nullptr; }
  bool isAwaited() const {
    return (state == StreamState::fresh && (hasSpoken() || progress.start)) ||
           state == StreamState::retrieving;
  }
  // The network has never brought anything of it, but the store shows that its transmitter lives.
  bool comesFromStoreAlone() const { return isStillStored && !hasGivenSign; }
  bool isHolding() const { return isAwaited() || state == StreamState::closed; }
};

// The streams of a failover topic share their message numbers, and go live together.
struct FailoverQueue {
  HeldQueue held;
  std::uint64_t lossMark = 0;
  Progress progress;
};

// ---- The context ----

// Exactly one of the two callbacks is set.
struct MessageCallbacks {
  vyrOnMessage on_message = nullptr;
  vyrOnPacket on_packet = nullptr;
  void* user = nullptr;

  // Puts another on_packet in the place of the application's callback.
  static MessageCallbacks takeOver(vyrRxTopicParameters& parameters, vyrOnPacket substitute, void* user) {
    return {std::exchange(parameters.on_message, nullptr), std::exchange(parameters.on_packet, substitute),
            std::exchange(parameters.user, user)};
  }

  // A live packet of an on_data topic is gone afterwards.
  void handOver(vyrPacket& packet) const {
    if (on_packet != nullptr) return on_packet(&packet, user);
    for (const vyrMessage& message : messagesOf(packet))
      if (message.selected != 0) on_message(&message, user);
  }
};

// The stored messages of one packet, collected until something else comes.
struct Assembly {
  twbMsljStream* stream = nullptr;  // null: there is none
  std::int64_t storeTime = 0;
  PacketCopy copy;
  std::optional<std::uint64_t> unwanted;  // the last stream that was found live or rejected, and stays so
};

struct ContextLock : FairLock {
  void lock() {
    if (!tryLock()) lockWithin(-1, false);
  }
};
using ContextHold = std::unique_lock<ContextLock>;

struct twbLateJoin {
  twbLateJoin(VyrRxInstance& ofInstance, vyrRxTopic& ofTopic) : instance(ofInstance), topic(ofTopic) {}
  ~twbLateJoin();

  // Constant once it is started. The topic's record is complete only by then.
  VyrRxInstance& instance;
  vyrRxTopic& topic;
  Logger logger = nullptr;
  std::string topicName;
  std::shared_ptr<StoreAccess> store;
  std::vector<vyrStorePosition> positions;
  MessageCallbacks application;
  EventListener events;
  twbDurableSubscription* durable = nullptr;  // the one that it belongs to, if any
  bool queued = false;                        // the application uses on_data
  bool failover = false;

  std::atomic<bool> mayProceed{false};
  std::atomic<bool> stopped{false};
  VyrThread thread;  // belongs to the API mutex

  // The retrieve thread's own.
  Assembly assembly;
  int ownFailure = 0;  // why a callback ended the retrieval, if it could not take what came

  // The context lock guards what follows, and is held round every call of the application.
  ContextLock lock;
  std::deque<twbMsljStream> streams;
  std::unordered_map<std::uint64_t, twbMsljStream*> streamsById;
  FailoverQueue failoverQueue;
  EntryPool pool;
  // Only the retrieve thread sets these, so it may read them without the lock.
  std::int32_t result = 0;                // of a retrieval that has failed
  std::optional<Deadline> endOfPatience;  // with silent streams; set by the first keep-alive
  bool liveAllowed = true;
  bool retrievalDone = false;

  // At its first keep-alive the store had nothing more. What was sent since has come live too, unless only
  // the store brings the stream.
  bool hadCaughtUp() const { return endOfPatience && ownFailure == 0; }

  // A close or stop that has not got as far as the late join silences it too.
  bool isStopped() const { return stopped || topic.closing || instance.stop.requested(); }
  HeldQueue& queueOf(twbMsljStream& stream) { return failover ? failoverQueue.held : stream.held; }
  Progress& progressOf(twbMsljStream& stream) { return failover ? failoverQueue.progress : stream.progress; }
};

// Makes the context for a store that is open, and puts its callbacks into the parameters.
std::shared_ptr<twbLateJoin> makeContext(VyrRxInstance& instance, vyrRxTopic& topic,
                                         vyrRxTopicParameters& parameters, bool queued,
                                         std::shared_ptr<StoreAccess> store,
                                         std::span<const vyrStorePosition> positions);

}  // namespace kx::twb::rx
