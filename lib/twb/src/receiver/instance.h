// The record of a receiver instance. ARCHITECTURE.md has its threads and the order of its locks.
#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "lib/twb/src/foundation/group_clock.h"
#include "lib/twb/src/foundation/rate_limiter.h"
#include "lib/twb/src/foundation/rw_lock.h"
#include "lib/twb/src/foundation/task_timer.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/receiver/stream.h"

namespace kx::twb {
struct twbCMClient;
}

namespace kx::twb::rx {

enum class InstanceState { beingCreated, running, stopping };

// Derived from the configuration when the instance is created.
struct RxSizes {
  std::int64_t maxMemoryBytes = 0;
  std::int32_t maxPackets = 0;  // the limit of the packet pool, and the size of every window
  std::size_t receiveSize = 0;  // of a datagram
  std::size_t backlogLimit = 0;
};

// ---- Streams ----

// It also guards the list of ports.
struct StreamTable {
  VyrRwLock lock;
  std::vector<StreamRef> inOrder;
  std::unordered_map<std::uint64_t, StreamRef> byId;
  Relaxed<std::int32_t> count;

  std::mutex newStreamLock;  // one new stream is decided on at a time
};

// Stream ids, and the keys of senders, whose packets are dropped at once.
struct RejectedStreams {
  std::mutex lock;  // guards all
  std::unordered_map<std::uint64_t, std::uint64_t> lastHeard;
  std::uint32_t flushes = 0;
};

struct JoinedGroup {
  VyrAddr address;
  std::int32_t interfaceId;  // 0: every port that is not a unicast one
  std::int32_t joins;
};

// ---- Work for the threads ----

struct ReadyPorts {
  std::mutex lock;  // guards the queue, and each port's backlog
  std::condition_variable changed;
  std::vector<PortRef> queue;  // each has a backlog, or nobody receives on it
  int idleThreads = 0;
  std::atomic<bool> deliveryPending{
      false};                       // with UseNoMA: a stream was scheduled from outside; set under the lock
  Relaxed<std::int32_t> receiving;  // threads inside a port's receive
};

struct DeliveryQueue {
  std::mutex lock;  // the delivery lock
  LinkedQueue<vyrRxStream, &vyrRxStream::deliveryLink> streams;
  std::condition_variable scheduled, topicReleased;
  Relaxed<std::int32_t> idleAnnouncers;
  Relaxed<std::int32_t> delivering;
};

// An answer to a unicast handshake.
struct Response {
  std::array<std::uint8_t, 112> bytes;
  std::size_t length;
  PortRef tcpPort;  // null: it goes as a datagram
  std::uint64_t connection;
  SocketAddress destination;
};

struct NakWork {
  std::mutex lock;  // guards the two queues
  std::condition_variable arrived, responseTaken;
  std::deque<Response> responses;
  LinkedQueue<vyrRxStream, &vyrRxStream::feedbackLink> streams;  // whose ACK should not wait for a cycle
  std::atomic<bool> cycleWanted{false};
  std::atomic<bool> heartbeatCheckWanted{false};
};

// What the timer's tasks keep from one run to the next. The lists are empty then, and keep only their room.
struct TimerMemory {
  std::vector<TopicRef> topics;
  std::vector<StreamRef> streams;
  std::uint64_t nextFlowPurge = 0;
};

// ---- Counts ----

struct VyrDiagCounters {
  static constexpr std::size_t capacity = 1024;

  std::mutex lock;  // guards the names
  std::vector<std::string> names;
  std::array<Relaxed<std::int32_t>, capacity> values;
};

struct SocketTotals {
  std::uint64_t receiveCalls = 0, packetsReceived = 0, waits = 0;
  std::array<std::uint64_t, 16> byType{};
};

// Of what has been removed. Under the stream table's lock.
struct RemovedTotals {
  std::uint64_t stored = 0, delivered = 0, messages = 0;
  SocketTotals sockets;
};

// A count, and how fast it grew in the last second.
struct Throughput {
  Counter count;
  std::uint64_t lastReading = 0;  // the TaskTimer's
  Relaxed<std::int32_t> rate;
  Relaxed<std::int32_t> peak;
};

struct InstanceCounters {
  Throughput packets, bytes, feedbackPackets, feedbackBytes, repairsRequested;
  Relaxed<std::uint64_t> ackPackets, packetsLost, nakPasses;
  Relaxed<std::uint64_t> queueWasFull, queueWasEmpty;
  Relaxed<std::int32_t> nakElements;
};

// Only the TaskTimer changes them.
struct Alerts {
  Relaxed<PoolState> memory;
  Relaxed<std::uint64_t> memoryCrisisEnd;  // 0: there is none
  bool nakRate = false;
};

// ---- The instance ----

// Operations that take no API mutex keep the record while they work; its last user frees it.
struct VyrRxInstance : std::enable_shared_from_this<VyrRxInstance> {
  ~VyrRxInstance();

  // Constant once it runs.
  std::int32_t slot = 0;
  std::string name;
  std::array<std::uint8_t, 8> id{};
  std::string hostName, hostAddress;
  Logger logger = nullptr;
  File logFile;
  RxSizes sizes;
  bool monitored = false;  // by the plug-in
  std::unique_ptr<GroupClock> groupClock;

  RxConfig config;
  RxAdvanced advanced;
  Relaxed<std::int32_t> logLevel;

  std::atomic<InstanceState> state{InstanceState::beingCreated};
  StopFlag stop;
  Relaxed<bool> suspended;

  Relaxed<std::uint64_t> clock;       // milliseconds, by the TaskTimer
  TimeSource time;                    // of latency measurements
  Relaxed<std::int32_t> timedTopics;  // at latency level 2 or more
  Relaxed<std::int32_t> sampleRate;   // packets a second
  Relaxed<std::uint64_t> nextSlowWarning;

  std::unique_ptr<VyrBufferPool> packetPool, nakElementPool, recordPool;
  std::unique_ptr<VyrRateLimiter> repairLimiter, multicastNakLimiter;

  std::unique_ptr<VyrEventAnnouncer> announcer;
  std::mutex listenerLock;  // guards the next
  EventListener monitorListener;
  std::mutex lossReportLock;  // so that no other event of a removal overtakes a loss that is being told

  // Ports and topics change under the API mutex and the stream table's exclusive hold: either lets one read.
  StreamTable streams;
  std::vector<PortRef> ports;
  std::vector<TopicRef> topics;  // by slot, up to the highest that was ever used
  std::mutex topicsLock;         // held too while they change, for those who can take neither
  Relaxed<std::int32_t> portCount, topicCount;
  RemovedTotals removed;

  RejectedStreams rejected;
  std::mutex groupsLock;  // held, with the API mutex, while the groups change: either lets one read
  std::vector<JoinedGroup> groups;

  VyrSocket unicastNaks;
  std::atomic<VyrSocket*> firstMulticastNaks{nullptr};

  ReadyPorts ready;
  DeliveryQueue delivery;
  NakWork nakWork;
  VyrTaskTimer timer;
  TimerMemory timerMemory;

  InstanceCounters counters;
  VyrDiagCounters diagnostics;
  Alerts alerts;

  // These belong to the API mutex.
  std::int32_t nextPortId = 0;
  void* monitorWord = nullptr;
  std::shared_ptr<twbCMClient> coordination;  // may be null; set under the stream table's hold too
  ThreadAttributes threadAttributes;
  VyrThread timerThread, announcerThread, nakThread;
  std::list<VyrThread> packetProcessors, messageAnnouncers;
  Relaxed<std::int32_t> packetProcessorCount, messageAnnouncerCount;

  bool isRawIp() const { return config.basic.Protocol == VYR_PGM_IP; }
  bool logsInDetail() const { return logLevel >= highestLogLevel; }
  BufferHold hold(vyrRxPacket* pooled) const { return BufferHold(pooled, {packetPool.get()}); }
  // The step of the waits that a caller can see.
  std::int64_t baseWaitMilli() const { return advanced.BaseWaitNano / 1000000; }

  // True at most once a second, for all warnings that the application is too slow.
  bool mayWarnOfSlowness() {
    const std::uint64_t now = clock;
    return nextSlowWarning.improve(now + 1000,
                                   [now](std::uint64_t, std::uint64_t next) { return now > next; });
  }
};

using InstanceRef = std::shared_ptr<VyrRxInstance>;

}  // namespace kx::twb::rx
