// The record of a transmitter instance, and the table in which operations find it.
#pragma once

#include <array>
#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "lib/twb/src/foundation/buffer_pool.h"
#include "lib/twb/src/foundation/clocks.h"
#include "lib/twb/src/foundation/events.h"
#include "lib/twb/src/foundation/group_clock.h"
#include "lib/twb/src/foundation/pacing.h"
#include "lib/twb/src/foundation/task_timer.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/foundation/token_bucket.h"
#include "lib/twb/src/network/sockets.h"
#include "lib/twb/src/packets/packet_format.h"
#include "lib/twb/src/transmitter/counters.h"
#include "lib/twb/src/transmitter/settings.h"
#include "lib/twb/src/transmitter/stream_id_file.h"

namespace kx::twb {
struct twbCMClient;
}

namespace kx::twb::tx {

struct vyrTxTopic;
struct VyrLoadBalancer;

inline constexpr std::int32_t mostInstances = 10;
inline constexpr const char* buildIdentifier = "CVERSION_ID (PRIVATE_BUILD)";

// The configurations of an instance's log.
inline constexpr std::uint32_t applicationLog = 5;
inline constexpr std::uint32_t fileLog = 6;
inline constexpr std::uint32_t monitorLog = 7;

struct InstanceLog {
  ~InstanceLog();
  // Frees the name for another instance.
  void removeConfigurations();

  std::string name;
  Logger logger = nullptr;
  std::vector<std::uint32_t> configurations;
  File file;
};

struct LocalInterface {
  std::int32_t id = 0;
  std::int32_t protocol = 0;
  std::string text;  // as it was configured
  VyrIfInfo info;

  const VyrAddr& address(int family) const { return family == AF_INET6 ? info.bestIpv6() : info.ipv4; }
};

// A send socket for each interface.
using SocketSet = std::deque<VyrSocket>;

// A topic's place in a FireOut queue.
struct Scheduled {
  std::atomic<bool> queued{false};  // set and cleared under the queue's lock, like the rest
  QueueLink<Scheduled> link;
  std::shared_ptr<vyrTxTopic> topic;  // keeps the topic while it is queued
};

struct FireOutQueue {
  ~FireOutQueue();

  std::mutex lock;
  LinkedQueue<Scheduled, &Scheduled::link> topics;
};

struct FireOutThread {
  std::size_t index = 0;
  VyrPollWait work;
  SocketSet dataSockets;
  SocketSet repairSockets;  // on raw IP with router alert
  Counter loops, waits;
  VyrThread thread;
};

struct RepairThread {
  Counter loops, served;
  VyrThread thread;
};

// The packet pool, and how much of it the histories may keep when it runs short.
struct PacketMemory {
  std::int32_t bufferSize = 0;
  std::int32_t MaxPacketsAllowed = 0;
  std::int32_t MinHistoryPackets = 0;
  std::int32_t MaxPendingPackets = 0;
  std::int32_t cleaningMark = 0;
  std::unique_ptr<VyrBufferPool> packets;
  std::unique_ptr<VyrBufferPool> control;  // NCFs

  std::atomic<std::int32_t> MaxPendingStreamPackets{1};  // each topic's share
  std::atomic<PoolState> alert{PoolState::normal};
  std::atomic<std::int64_t> reservedHistory{0};  // by topics with VYR_HISTORY_MINIMAL_LIMIT

  std::mutex trimLock;  // held to change what follows
  std::atomic<std::int32_t> HistorySizePackets{0};
  std::atomic<std::int32_t> trimCount{-1};  // what a topic may keep; negative while memory is not short
  std::atomic<std::uint32_t> trimGeneration{0};
};

struct TopicTable {
  std::mutex lock;  // guards the two containers, which change only under the transmitter API mutex
  std::vector<std::shared_ptr<vyrTxTopic>> slots;  // up to the highest that was ever used
  std::unordered_map<std::uint16_t, std::int32_t> slotOfPort;
  std::atomic<std::int32_t> count{0};
  std::atomic<std::uint16_t> nextDestinationId{1};

  // Under the transmitter API mutex.
  std::int32_t nextSlot = 0;
  std::optional<std::uint16_t> lastSourcePort;
  SequenceNumber firstSequence{1};  // of new topics
  std::unique_ptr<VyrUidTable> streamIds;
};

struct InstanceCounters {
  std::mutex lock;  // guards the totals; held while a topic is marked closed
  Totals ofClosedTopics;
  Totals baseline;

  std::atomic<std::int32_t> packetRate{0}, rateKbps{0}, maximalPacketRate{0}, maximalRateKbps{0};
  std::atomic<std::int32_t> bucketRateKbps{0};

  // The Monitor thread's.
  std::uint64_t naksAtLastLook = 0, naksAtLastRate = 0, repairsAtLastSecond = 0;
  bool repairAlert = false;
};

// Decides which packets are timed, for all topics together.
struct LatencySampler {
  std::atomic<std::int32_t> sampleRate{0};
  std::atomic<std::int64_t> credit{0};

  // Under the transmitter API mutex: what was measured, and for which clock.
  std::int32_t affordableRate = 0;
  vyrGetTime measuredClock = nullptr;

  std::mutex lock;  // guards what follows
  std::int32_t tickerRate = 0;
  VyrRateTicker ticker;
};

// A listener that the monitor plug-in sets while events may already be raised.
class SecondListener {
 public:
  void set(EventListener listener) {
    user_ = listener.user;
    callback_ = listener.callback;
  }
  EventListener get() const {
    const vyrEventHandler callback = callback_;
    return {callback, user_};
  }

 private:
  std::atomic<vyrEventHandler> callback_{nullptr};
  std::atomic<void*> user_{nullptr};
};

enum class InstanceState { notRunning, running, stopping };

// Members go in the reverse of this order: threads before topics, topics before pools, the log last.
struct VyrTxInstance {
  std::int32_t number = 0;
  std::atomic<InstanceState> state{InstanceState::notRunning};
  bool beingStopped = false;  // under the transmitter API mutex, which the stop gives up while it waits
  InstanceLog log;
  vyrTConfig config{};  // after creation it points to nothing of the caller's
  AdvancedSettings settings;

  // Constant after creation.
  std::vector<LocalInterface> interfaces;
  std::int32_t protocols = 0;  // of all interfaces together
  std::uint16_t repairPort = 0;
  Gsi gsi{};
  std::array<std::uint8_t, 8> identity{};  // the GSI and a hash of the start time
  std::string ipv4Text, ipv6Text, networkDescription, osDescription;
  std::string clockCluster, streamIdPath;
  bool usesMonitor = false;

  std::atomic<std::uint64_t> clock{0};  // milliseconds, in steps of one timer cycle
  std::unique_ptr<GroupClock> groupClock;
  TimeSource time;  // of latency samples
  LatencySampler sampler;
  InstanceCounters counters;
  std::atomic<std::uint32_t> messageCountPeriod{1000000};  // between two checkpoints of a tier's topic

  std::unique_ptr<VyrEventAnnouncer> announcer;
  SecondListener monitorListener;
  void* monitorWord = nullptr;

  std::atomic<VyrLoadBalancer*> loadBalancer{nullptr};
  std::atomic<twbCMClient*> coordination{nullptr};  // for threads that run before it is made
  std::shared_ptr<twbCMClient> coordinationOwner;

  PacketMemory memory;
  std::unique_ptr<VyrTokenBucket> bucket;
  std::atomic<double> nextFlush{0};  // when any topic may next close a batch
  std::mutex repairPacerLock;        // guards the next two
  VyrPacer repairPacer;
  std::int32_t repairPacerRate = 0;

  VyrSocket udpRepairSocket, rawRepairSocket, tcpSocket;
  SocketSet directSockets;

  TopicTable topics;
  std::deque<FireOutQueue> fireOutQueues;

  StopFlag stop;
  VyrPollWait spmWait;
  Counter spmLoops;
  VyrTaskTimer timer;
  std::deque<FireOutThread> fireOut;
  RepairThread repair, tcpRepair;
  VyrThread spmThread, monitorThread, announcerThread;

  Logger logger() const { return log.logger; }
  bool running() const { return state == InstanceState::running; }  // also while a stop drains it
  bool onRawIp() const { return config.Protocol == VYR_PGM_IP; }
  bool usesTcp() const { return (protocols & VYR_TCP) != 0; }
  const std::string& localAddressText() const { return interfaces.front().info.ipv4 ? ipv4Text : ipv6Text; }
};

inline std::uint64_t vyr_tx_clock_ms(const VyrTxInstance& instance) {
  return instance.clock.load(std::memory_order_relaxed);
}

void put_tx_instance_event(VyrTxInstance& instance, int type, EventParameters parameters);

// ---- Finding. No API mutex is needed: whoever holds a record keeps it ----

std::shared_ptr<VyrTxInstance> findInstance(std::int32_t number);
// What an operation answers when the instance does not run.
int refusalOf(std::int32_t number);
// Enters an instance, or with null takes it out. Under the transmitter API mutex.
void setInstance(std::int32_t number, std::shared_ptr<VyrTxInstance> instance);

// Hold the instance for as long as the topic.
std::shared_ptr<vyrTxTopic> findTopic(VyrTxInstance& instance, std::int32_t slot);
std::shared_ptr<vyrTxTopic> findTopicByPort(VyrTxInstance& instance, std::uint16_t sourcePort);
std::int32_t topicSlotCount(VyrTxInstance& instance);

// In slot order, without a lock held.
template <typename Visit>
void forEachTopic(VyrTxInstance& instance, Visit&& visit) {
  for (std::int32_t slot = 0, end = topicSlotCount(instance); slot < end; ++slot)
    if (const std::shared_ptr<vyrTxTopic> topic = findTopic(instance, slot)) visit(*topic);
}

struct HeldTopic {
  std::shared_ptr<VyrTxInstance> instance;  // null unless it runs
  std::shared_ptr<vyrTxTopic> topic;
};
HeldTopic holdTopic(const vyrTxTopicHandle& handle);

}  // namespace kx::twb::tx
