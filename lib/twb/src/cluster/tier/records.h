// The records of a tier and of its topics. Whoever hosts a tier makes and fills them: see README.md.
#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <limits>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "lib/twb/include/vyr.h"
#include "lib/twb/src/foundation/events.h"
#include "lib/twb/src/foundation/poll_wait.h"
#include "lib/twb/src/foundation/ring.h"
#include "lib/twb/src/foundation/task_timer.h"
#include "lib/twb/src/receiver/settings.h"

namespace kx::twb::cm {
struct twbCMClientHandle;
}

namespace kx::twb::tier {

inline constexpr std::uint32_t mostTiers = 10;
inline constexpr std::uint32_t mostTopics = 4096;    // of each side, and of the topic-id map
inline constexpr std::uint32_t intraTierTopics = 2;  // the first receivers of the table
inline constexpr std::uint16_t noTopicId = 65535;
inline constexpr std::size_t longestTopicName = 250;
inline constexpr std::size_t withoutLimit = std::numeric_limits<std::int32_t>::max();

// ---- Topic receivers ----

enum class TopicState : std::uint32_t {
  none = 0,
  starting = 1,  // counts as active
  active = 2,
  paused = 3,
  restarted = 4,  // waits to be resumed by the tier
  closed = 5,
  leftOut = 6,  // of the synchronisation state
};

struct TierStream {
  std::uint64_t id = 0;               // its eight bytes as they travel
  std::uint64_t removalDeadline = 0;  // milliseconds; of an inactive stream
  bool active = false;
  bool closed = false;  // by its source
};

// So many consecutive messages of a topic come next in the total order.
struct OrderEntry {
  SequenceNumber sequence;  // of the block that brought it
  std::uint16_t topicId = noTopicId;
  std::uint64_t firstId = 0;
  std::uint32_t count = 0;
};

struct OrderInfoRing {
  std::mutex lock;  // guards both
  Ring<OrderEntry> entries;
  SequenceNumber lastAck;
};

// Packets that wait for their place in the total order. Those of the intra-tier topics are the tier's own:
// from its pool when they have VYR_PACKET_POOLED, else from malloc.
struct PendingPackets {
  std::mutex lock;
  Ring<vyrPacket*> packets{withoutLimit};
};

struct PaxtReceiver : std::enable_shared_from_this<PaxtReceiver> {
  // Set before the check. The handle is the one that vyrRxCreateTopic fills.
  std::uint32_t tierIndex = 0;
  std::uint32_t topicIndex = 0;
  vyrRxTopicHandle handle{-1, -1};

  // Constant after the check.
  std::string name;
  bool totalOrderMarker = false;
  bool has_filter = false;
  EventListener onEvent;
  vyrOnMessage on_message = nullptr;
  vyrOnPacket on_packet = nullptr;
  vyrOnTierMsgLoss on_tier_msg_loss = nullptr;
  void* user = nullptr;

  // Under the tier's section; the atomic words are also read without it.
  std::atomic<std::uint16_t> topicId{noTopicId};
  std::atomic<bool> has_ordering_info{false};
  std::atomic<bool> closing{false};
  std::atomic<std::int32_t> latencyLevel{0};
  TopicState state = TopicState::none;
  std::vector<TierStream> streams;
  std::int32_t activeStreams = 0;
  bool hasFirstMessage = false;
  std::uint64_t firstId = 0, lastId = 0, lastProcessedId = 0;
  std::uint64_t pauseOrCloseId = 0;
  std::uint64_t lastOrderedId = 0;  // as order information has told
  std::vector<std::uint32_t> memberValues;
  std::uint32_t restarts = 0;
  std::uint64_t deliveredAtReset = 0;
  std::unique_ptr<PendingPackets> pending;  // with several members
  std::unique_ptr<vyrTierTopicStatistics> statistics;

  bool heldByProcessor = false;  // under the lock of the processor queue
  std::atomic<std::uint64_t> delivered{0};
  OrderInfoRing orderInfo;

  bool countsAsActive() const { return state == TopicState::starting || state == TopicState::active; }
};

// ---- Topic transmitters ----

inline constexpr std::size_t checkpointBufferSize = 4096;
using CheckpointBuffer = std::array<std::uint8_t, checkpointBufferSize>;

struct Checkpoint {
  std::uint64_t messageId = 0;
  std::uint16_t checksum = 0;
};

// How far a topic has carried the leader's ring.
struct OrderIterator {
  SequenceNumber sequence;  // of the last record written
  SequenceNumber next;      // the running number behind it
};

struct PaxtTransmitter {
  // Set before the check. A topic with a checkpoint buffer takes part in checkpoints.
  std::uint32_t tierIndex = 0;
  std::uint32_t topicIndex = 0;
  std::size_t regionStart = 0;
  std::size_t regionLength = 0;  // 0: as much as the buffer holds
  std::unique_ptr<CheckpointBuffer> checkpointBuffer;

  // Constant after the check.
  std::string name;
  bool hasFilter = false;
  bool orders = false;
  std::int32_t transport = 0, reliability = 0;  // as requested
  EventListener onEvent;

  // Under the tier's section, as is the checkpoint buffer.
  vyrTxTopicHandle handle{-1, -1};
  Checkpoint local, ofLeader;
  std::uint32_t checkpoints = 0, passed = 0, failed = 0;
  std::vector<std::uint8_t> orderingBuffer;
  std::optional<OrderIterator> iterator;
};

// ---- Members ----

enum class MemberStatus : std::uint32_t {
  none = 0,  // no coordinator instance
  outOfSync = 1,
  mapRequested = 2,
  mapReceived = 3,
  syncRequested = 4,
  stateSent = 5,
  acknowledging = 6,  // on the fast control channel
  attemptFailed = 8,
  synchronised = 9,
};

enum class Role : std::uint32_t {
  unset = 0,
  singleton = 1,
  synchronised = 2,
  outOfSync = 3,
  failed = 4,  // for good
  ended = 5,
};

enum class LeaderStatus : std::uint32_t { none = 0, follower = 1, becomingLeader = 2, leader = 3 };

// Why a member is out of sync: `hac_error` in a TIER_MSG_ERROR.
enum class SyncFailure : std::uint16_t { fatal = 1, receiverMissing = 2, messagesMissing = 7 };

struct Member {
  vyrTierMember description{};
  MemberStatus status = MemberStatus::none;
};

struct RoleChange {
  Role newRole = Role::unset;
  Role oldRole = Role::unset;
  std::uint32_t activeMembers = 0;
  std::uint32_t synchronisedMembers = 0;
  bool recoveryTimedOut = false;
  const vyrTierMember* to_leader = nullptr;
};

struct TierStatus {
  Role role;
  std::uint32_t members;
};

// They run without the tier's section.
struct MemberCallbacks {
  void (*onSyncFailure)(SyncFailure reason, void* user) = nullptr;
  void* syncFailureUser = nullptr;
  void (*onRoleChange)(const RoleChange* change, void* user) = nullptr;
  void (*onTierStatus)(const TierStatus* status, void* user) = nullptr;
  void* roleUser = nullptr;  // of the last two
};

struct Synchronisation {
  std::int32_t attemptLimit = 5;
  std::int32_t retryDelayMilli = 1000;
  bool lastLeaderMayReturn = false;  // else the only synchronised member fails for good when it falls out

  std::int32_t attempts = 0;
  std::uint32_t retriesScheduled = 0;  // never reset
  std::uint64_t startedAt = 0;         // milliseconds; 0 while none runs
  std::uint64_t messagesReceived = 0, bytesReceived = 0;
  std::optional<std::size_t> memberServed;  // whom this member is bringing into step
  bool recoveryTimedOut = false;
  bool restartWanted = false;
};

// ---- The coordinator link and the arbitrator ----

// What a coordinator library supplies. Each answers 0 for success, and is called under the tier's section.
struct LinkOperations {
  using Plain = int (*)(void* link);

  Plain terminate;
  Plain unused1, unused2, unused3;
  Plain leaveSynchronisation;
  Plain unused5;
  int (*sendCheckpoint)(void* link, const void* message, std::int32_t length, std::int32_t flags);
  int (*sendToAll)(void* link, const void* message, std::int32_t length);
  int (*sendToMember)(void* link, const char* member, const void* message, std::int32_t length);
  Plain unused9;
  int (*setUnicastLogLevel)(void* link, std::int32_t level);
  int (*setCoordinatorLogLevel)(void* link, std::int32_t level);
};

enum class LinkState : std::uint32_t { none = 0, connected = 1, terminated = 2 };

struct CoordinatorLink {
  LinkState state = LinkState::none;
  const LinkOperations* operations = nullptr;  // set unless the state is none
  void* handle = nullptr;
  std::uint32_t view_num = 0;

  bool connected() const { return state == LinkState::connected; }
};

struct ArbitratorAgent {
  int (*giveUp)(void* argument) = nullptr;  // 0 for success
  void* argument = nullptr;
  const cm::twbCMClientHandle* managerNode = nullptr;  // when set, the manager is asked instead
};

enum class ArbitratorRun : std::uint32_t { none = 0, running = 1, stopping = 2 };
enum class ArbitratorState : std::uint32_t {
  none = 0,
  requesting = 1,
  holding = 2,
  released = 3,
  failed = 4
};

struct Arbitrator {
  std::optional<ArbitratorAgent> agent;  // constant
  std::atomic<ArbitratorRun> run{ArbitratorRun::none};

  std::mutex section;  // never taken under the tier's
  ArbitratorState state = ArbitratorState::none;
};

// ---- Control topics ----

struct ChannelAddress {
  std::uint16_t length = 0;
  std::array<std::uint8_t, 16> bytes{};
};

struct FastControlChannel {
  vyrTxTopicHandle topic{-1, -1};
  std::int32_t ackers = 0;

  // What the topic-id map query tells the leader of it.
  std::array<std::uint8_t, 8> streamId{};
  std::array<std::uint32_t, 2> values{};
  std::uint16_t port = 0;
  std::array<std::uint32_t, 2> endpointValues{};
  std::array<ChannelAddress, 2> addresses{};

  // Of what other members send on theirs.
  std::uint64_t lastReceivedId = 0;
  bool needsReset = false;
};

enum ControlSlot : std::size_t { unicastIpv4Slot = 0, unicastIpv6Slot = 1, controlSlots = 10 };

struct ControlTopics {
  std::optional<FastControlChannel> fastChannel;
  bool sendsState = false;
  std::array<std::optional<vyrTxTopicHandle>, controlSlots> transmitters;
  std::vector<vyrRxTopicHandle> topicMap;  // those that the member listens to
  std::uint32_t multicastPort = 0;
  std::optional<std::uint32_t> mbuTopicPort;  // none without an MBU control topic
  std::vector<std::uint8_t> stateBuffer = std::vector<std::uint8_t>(256);
};

// ---- Order ----

struct TopicIdEntry {
  std::uint16_t topicId = noTopicId;  // else its own place in the map
  std::int32_t receiverIndex = -1;
  bool has_filter = false;
  bool hasLossCallback = false;
  std::string name{};

  bool inUse() const { return topicId < mostTopics; }
};

struct LeaderRecord {
  SequenceNumber sequence;
  std::uint16_t topicId = noTopicId;  // an empty record
  std::uint64_t firstId = 0, lastId = 0;
  std::optional<std::uint32_t> explicitCount{};
  bool sent = false;
};

// The order that the total-order leader has decided, or a follower's copy of it.
struct LeaderState {
  Ring<LeaderRecord> records{withoutLimit};
  std::uint32_t version = 0;
  std::array<std::uint64_t, mostTopics> lastOrderedId{};  // by topic id
};

struct OrderNumbers {
  SequenceNumber message{};
  SequenceNumber lastAck{};
  SequenceNumber lastAckWithLeaderState{};
  SequenceNumber lastConfirmed{}, lastConfirmedAndSent{};
  std::uint32_t delayedAcks = 0;
};

// ---- Delivery ----

struct AckEntry {
  void* context = nullptr;
  const vyrPacket* packet = nullptr;  // only names it: it goes back to the receiver after its delivery
  std::uint64_t messageId = 0;
  std::uint32_t firstPacketSqn = 0, lastPacketSqn = 0;
};

// Deliveries that the application has not acknowledged yet.
struct AckRing {
  std::mutex lock;  // guards all
  std::condition_variable returned;
  std::vector<AckEntry> entries = std::vector<AckEntry>(64);  // a power of two
  SequenceNumber tail;
  std::uint32_t size = 0, largestSize = 0;
  std::uint64_t noWarningBefore = 0;

  SequenceNumber head() const { return tail + size; }
  AckEntry& at(SequenceNumber number) { return entries[number.value & (entries.size() - 1)]; }
};

// In the flags of a packet while it stands in the processor queue. Whoever takes it out clears it.
inline constexpr std::uint32_t packetIsQueued = 0x8000;

// A packet of a topic, or without one whatever else the host has for its processor.
struct ProcessorItem {
  vyrPacket* packet = nullptr;
  std::shared_ptr<PaxtReceiver> topic;
};

// Of the TierMessageProcessor thread.
struct ProcessorQueue {
  std::mutex lock;  // guards all
  std::condition_variable filled;
  Ring<ProcessorItem> items{withoutLimit};
  bool running = false;
};

// What the TotalOrderProcessor thread shows of itself.
struct OrderProcessor {
  std::mutex lock;  // guards all
  bool busy = false;
  std::uint32_t loops = 0;
  std::int32_t eventType = 0;
};

// ---- The tier ----

struct TrafficCounters {
  std::uint64_t inBandSent = 0, inBandReceived = 0, outOfBandSent = 0, outOfBandReceived = 0;
  std::uint32_t further = 0;
};

enum class TierState : std::uint32_t { running = 1, stopping = 2 };

struct PaxtTier {
  // Constant once it stands in the table.
  std::uint32_t index = 0;
  std::string name, transmitterName, receiverName;
  std::int32_t receiverInstance = -1, transmitterInstance = -1;
  Logger logger = nullptr;
  std::uint32_t logConfiguration = 0;  // its id, under the tier's name
  rx::TierSettings settings;
  bool singleton = false;
  bool totalOrder = false;
  bool ordersOnlyWithLeaderState = false;
  bool signalsLeaderEvent = false;
  bool applicationAcks = false;
  std::int32_t msg_filter_mode = VYR_TIER_MSG_FILTER_DISABLE;
  std::size_t orderingMemory = 1 << 20;  // bytes, of each order-information ring and ordering buffer
  std::uint16_t queryValue = 0;
  MemberCallbacks callbacks;
  std::vector<Member> members = std::vector<Member>(1);  // their statuses belong to the section
  std::size_t ownIndex = 0;
  std::unique_ptr<VyrBufferPool> intraTierPool;

  std::atomic<TierState> state{TierState::running};

  std::mutex section;  // guards what follows, up to the parts with a lock of their own
  std::int32_t logLevel = 0;
  std::array<std::shared_ptr<PaxtReceiver>, mostTopics> receivers;
  std::array<std::shared_ptr<PaxtTransmitter>, mostTopics> transmitters;
  std::int32_t receiverCount = 0, activeReceivers = 0, totalOrderReceivers = 0;
  std::int32_t transmitterCount = 0, checkpointTransmitters = 0;
  std::array<TopicIdEntry, mostTopics> topicIds;

  Role role = Role::unset;
  LeaderStatus toLeaderStatus = LeaderStatus::none, syncLeaderStatus = LeaderStatus::none;
  std::string to_leader, sync_leader;
  std::int32_t activeMembers = 0, synchronisedMembers = 0;
  Synchronisation sync;
  CoordinatorLink link;
  ControlTopics control;

  bool leaderStateFlag = false;
  std::unique_ptr<LeaderState> leaderState;
  OrderNumbers order;
  TrafficCounters traffic;
  double messageRate = 0;                // a second
  std::uint32_t checkpointInterval = 0;  // in messages, as it was last sent

  Arbitrator arbitrator;
  AckRing acks;
  ProcessorQueue processorQueue;
  OrderProcessor orderProcessor;
  VyrPollWait wakeUp, leaderEvent;
  VyrTaskTimer timer;
  VyrEventAnnouncer announcer{16, 1024};

  bool stopping() const { return state == TierState::stopping; }
  bool hasSeveralMembers() const { return members.size() > 1; }
  const char* ownName() const { return members[ownIndex].description.member_name; }
  MemberStatus& ownStatus() { return members[ownIndex].status; }
  bool isToLeader() const { return toLeaderStatus == LeaderStatus::leader; }
  bool isOrBecomesToLeader() const { return isToLeader() || toLeaderStatus == LeaderStatus::becomingLeader; }
  bool isSyncLeader() const { return syncLeaderStatus == LeaderStatus::leader; }
};

// A hold of a tier's section. A function that takes it as constant keeps it throughout; the others may give
// it up for a while.
using TierHold = std::unique_lock<std::mutex>;

}  // namespace kx::twb::tier
