// The record of a topic, and of the packets that it hands out.
#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "lib/twb/include/vyr_receiver.h"
#include "lib/twb/include/vyr_transmitter.h"
#include "lib/twb/src/foundation/events.h"
#include "lib/twb/src/foundation/histogram.h"
#include "lib/twb/src/packets/message_reader.h"
#include "lib/twb/src/receiver/brisklane.h"
#include "lib/twb/src/receiver/packet_buffer.h"
#include "lib/twb/src/receiver/settings.h"

namespace kx::twb {
struct twbCMTopicMap;
}

namespace kx::twb::rx {

struct SelectorInfoRec;
struct twbDurableSubscription;
struct twbLateJoin;
struct VyrRxInstance;
struct vyrRxStream;
struct vyrRxTopic;
using StreamRef = std::shared_ptr<vyrRxStream>;
using TopicRef = std::shared_ptr<vyrRxTopic>;

// Every vyrPacket that the receiver hands out is one of these.
struct PacketRecord : vyrPacket {
  QueueLink<PacketRecord> link;  // in its topic's queue

  // What it points to lives as long as it does. Both are null in the packet that on_packet is lent, and the
  // stream in one from the message store.
  TopicRef topicHold;
  StreamRef streamHold;
};

// Bits of brisklaneFlags.
inline constexpr int filtersLabels = 1, filtersBitmaps = 4, filtersNames = 8;

constexpr int bkl_mode_from_flags(int flags) {
  if (flags < filtersLabels) return VYR_BKL_MODE_DISABLED;
  return flags < filtersBitmaps    ? VYR_BKL_MODE_LABEL
         : flags == filtersBitmaps ? VYR_BKL_MODE_BITMAP
                                   : VYR_BKL_MODE_NAME;
}

enum class TopicOwner { none = 0, delivery = 1, housekeeping = 2, application = 3, sweep = 4 };

struct TopicEvents {
  std::mutex lock;  // guards all
  EventListener application;
  EventListener monitor;
  bool silenced = false;  // by the close, which then waits for what is under way
  int beingRaised = 0;
  std::condition_variable raised;
};

// Of an on_data topic.
struct TopicQueue {
  std::mutex lock;  // guards all but the last two
  LinkedQueue<PacketRecord, &PacketRecord::link> packets;
  int takers = 0;
  int putSinceTrim = 0;
  std::condition_variable filled, taken;

  Relaxed<std::int32_t> length;
  LossCount trimmed;
};

struct TopicLatency {
  Relaxed<int> level;

  std::mutex lock;  // guards what follows; taken only while the level is above 0
  std::optional<vyrLatencyMonParams> parameters;
  std::unique_ptr<VyrLatencyHistogram> packetQueue, receiveToProcess, appQueueToProcess, sentToReceive;
};

// A destination that topic mapping gave the topic.
struct MapEntry {
  std::string address;
  std::int32_t port = 0;
  std::int32_t repairPort = 0;
  std::optional<PortEntry> portToOpen;  // none from an older manager: both ports must then be open already
  bool joined = false;

  std::int32_t interfaceId() const { return portToOpen ? portToOpen->port.primary_if_id : 0; }
  bool isSharedMemory() const { return portToOpen && portToOpen->port.type == VYR_PORT_TYPE_SHM; }
  bool hasGroup() const { return !portToOpen || portToOpen->port.type == VYR_PORT_TYPE_MULTICAST; }
};

// Three readings of the next message number, one go-back time apart. They belong to the TaskTimer.
struct GoBack {
  std::uint64_t due = 0;
  Relaxed<std::uint64_t> oldest = 1;
  std::uint64_t middle = 1, newest = 1;
  Relaxed<std::uint64_t> position = 1;  // what counts as delivered
};

// Its streams and the packets that the application holds keep the record beyond the close.
struct vyrRxTopic : std::enable_shared_from_this<vyrRxTopic> {
  // Constant once it is created.
  std::weak_ptr<VyrRxInstance> instance;
  std::int32_t instanceSlot = 0;
  std::int32_t slot = 0;
  vyrRxTopicParameters parameters{};
  std::string name;  // empty for a stream set
  std::string objectName;
  int brisklaneFlags = 0;
  bool properties = false;
  bool anyBrisklane = false;  // of its streams
  bool anyProperties = false;
  int ackMode = VYR_RX_FEEDBACK_ON;
  int nakMode = VYR_RX_FEEDBACK_ON;
  vyrOnPacket hook = nullptr;  // takes the packets of an on_data topic before its queue does
  void* hookUser = nullptr;
  bool hasRetrieval = false;  // a late join or a durable subscription

  std::atomic<bool> closing{false};  // set under the delivery lock
  TopicEvents events;

  // The operation lock is this mark. Both words change under the delivery lock.
  Relaxed<TopicOwner> owner;
  Relaxed<int> waiters;

  // These belong to the operation lock.
  Relaxed<std::uint64_t> nextMessage = 1;
  bool hasReceived = false;
  std::mutex filterLock;  // see holdFilters
  LabelList labels;
  std::uint64_t nextLabelSort = 0;
  std::vector<BitmapTest> bitmapTests;
  VyrFlowFilter flowFilter;
  std::shared_ptr<SelectorInfoRec> selector;
  std::vector<vyrMessageProperty> propertyTable;
  std::array<MessageParts, VYR_MAX_PACKET_MESSAGES> parts;  // of the packet that is being delivered
  PacketRecord lent;

  TopicQueue queue;
  TopicLatency latency;
  GoBack goBack;

  Counter messagesReceived, messagesDelivered, packetsDelivered;
  LossCount messageLoss;  // of a failover topic

  // These belong to the API mutex.
  std::shared_ptr<twbCMTopicMap> map;
  std::vector<MapEntry> mapEntries;
  std::mutex storeLock;  // the two objects below are taken away under it as well
  std::shared_ptr<twbDurableSubscription> durable;
  std::shared_ptr<twbLateJoin> lateJoin;

  bool isReliable() const { return parameters.reliability_level != VYR_UNRELIABLE; }
  bool isOrdered() const { return parameters.reliability_level >= VYR_RELIABLE_ORDERED; }
  bool isFailover() const { return parameters.reliability_level == VYR_RELIABLE_FAILOVER; }
  bool isStreamSet() const { return parameters.accept_stream != nullptr; }
  bool isQueued() const { return parameters.on_data != nullptr; }
  bool numbersByStream() const { return !isFailover() && parameters.msg_sqn_policy == VYR_MSG_SQN_BY_STREAM; }
  bool goesBack() const { return isFailover() && parameters.goback_time_milli > 0; }
  bool limitsQueue() const {
    return parameters.max_pending_packets > 0 || parameters.max_queueing_time_milli > 0;
  }
  std::int32_t backtrack() const { return std::max(parameters.stream_join_backtrack, 0); }
  std::uint32_t handleWord() const { return static_cast<std::uint32_t>(slot << 8 | instanceSlot); }

  // A retrieve thread filters stored messages without the operation lock. So on its topic, labels, bitmap
  // tests, flow filter, selector and property table are used under this hold too. Never round a delivery.
  std::unique_lock<std::mutex> holdFilters() {
    return hasRetrieval ? std::unique_lock(filterLock) : std::unique_lock<std::mutex>();
  }
};

}  // namespace kx::twb::rx
