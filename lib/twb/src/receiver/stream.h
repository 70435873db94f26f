// The record of a stream: what one topic of one transmitter sends, as one receiver sees it.
#pragma once

#include <atomic>
#include <limits>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "lib/twb/src/packets/received_packet.h"
#include "lib/twb/src/receiver/port.h"
#include "lib/twb/src/receiver/reassembly.h"
#include "lib/twb/src/receiver/sequence_window.h"
#include "lib/twb/src/receiver/topic.h"

namespace kx::twb::rx {

inline constexpr std::uint64_t never = std::numeric_limits<std::uint64_t>::max();

// ---- Repair ----

struct vyrNakElement;

// Bits: who else was heard about a missing packet.
inline constexpr std::uint8_t seenNcf = 2, seenNak = 4;

struct NakSlot {
  vyrNakElement* element = nullptr;
  std::uint8_t seen = 0;  // before it had an element

  explicit operator bool() const { return element != nullptr; }
};

// A time-out that follows the times that repairs take.
struct AdaptiveTimeout {
  Relaxed<std::int32_t> milli;
  std::uint64_t sum = 0;
  std::uint32_t samples = 0;

  void sample(std::uint64_t time) {
    sum += time;
    ++samples;
  }
};

// What lies before the window's first number has arrived or is given up.
struct Repair {
  std::optional<VyrSqnWindow<NakSlot>> window;  // on a reliable topic
  Relaxed<std::int32_t> elements;
  SequenceNumber lastExamined;  // each hole up to here has had an element
  SequenceNumber lastNaked;
  AdaptiveTimeout ncfTimeout, dataTimeout;
  std::uint64_t suspendedUntil = 0;  // 0: NAKs are not suspended
  Relaxed<bool> responseMark;        // holes are asked for
  Relaxed<std::uint64_t> lastPass;
  double random = 0;
};

// ---- Acknowledgement ----

enum class AckLevel { none, onReceipt, byApplication };

// A packet that may be acknowledged once the topic has delivered all messages before `nextMessage`.
struct AckPoint {
  SequenceNumber packet;
  std::uint64_t nextMessage = 0;
};

struct Acknowledgement {
  // Constant.
  AckLevel level = AckLevel::none;
  int feedbackMode = VYR_FEEDBACK_NAK;
  bool fast = false;
  bool withheld = false;  // by the topic's ackFeedback

  // Each is the first number that is not covered.
  Relaxed<SequenceNumber> position;  // only moves forward, with or without the stream lock
  Relaxed<SequenceNumber> lastSent;
  Relaxed<SequenceNumber> fastTarget;

  Relaxed<std::int32_t> window;  // packets
  std::int32_t intervalMilli = 0;
  std::uint64_t lastTime = 0;
  bool requested = false;
  double leaveOutFraction = 0;

  AckPoint newestDelivered;
  std::vector<AckPoint> points;
};

// ---- Failover ----

// A stream that can only begin behind a gap first lets the others deliver what they hold of it.
enum class GapAhead { unknown, found, accepted };

// Where a stream of a failover topic begins, or goes on as primary, is a guess until it delivers.
struct Beginning {
  Relaxed<bool> found = true;
  SequenceNumber transmittersTrail{};  // the stream's own may lie ahead of it
  std::optional<SequenceNumber> wentBackTo{};
  GapAhead gap = GapAhead::unknown;
};

// ---- The stream ----

enum class MbuState { none = 0, oneDestination = 1, severalDestinations = 3 };

// Where NAKs, ACKs and responses go.
struct Route {
  PortRef port;
  std::uint64_t connection = 0;  // of a TCP port
  VyrAddr path;                  // the address that the transmitter gives as its own
  std::uint32_t scope = 0;       // of a link-local address
};

// What a packet to the transmitter says of the stream.
struct StreamAddress {
  Gsi gsi{};
  std::uint16_t sourcePort = 0;
  std::uint16_t destinationPort = 0;
  VyrAddr source;
  VyrAddr group;  // of a unicast stream: our own address

  std::uint16_t repairPort() const { return static_cast<std::uint16_t>(gsi[4] << 8 | gsi[5]); }
};

struct StreamCounters {
  Counter stored, delivered, dropped, duplicates, outOfOrder;  // packets
  Counter repairsReceived, repairsWasted;
  Counter messagesReceived, messagesDelivered, bytesReceived;
  Counter naksCreated, feedbackPackets, repairsRequested;
  Counter failovers, trailMovedByFailover;
  LossCount unrecoverable;  // the transmitter no longer had them, or their content was given up
  LossCount expired;        // the receiver stopped asking

  // For the snapshot report.
  Relaxed<std::uint64_t> timesScheduled, passes, duplicateSpms, retries;
  Relaxed<std::uint64_t> repaired, passedByTrail;
  Relaxed<std::uint64_t> endedByRetries, endedByNcfRetries, endedByDataRetries, endedByGap, endedByTime;
};

// Whoever works on a stream, and each packet of it that the application holds, keeps the record.
struct vyrRxStream : std::enable_shared_from_this<vyrRxStream> {
  vyrRxStream(std::uint32_t windowSize, SequenceNumber joinPoint) : window(windowSize, joinPoint) {}

  // Constant once it is in the table.
  std::uint64_t id = 0;
  std::string idText, sourceText, groupText, topicName;
  TopicRef topic;
  vyrStreamInfo info{};
  StreamAddress address;
  MessageLayout layout;
  bool unicast = false;
  bool lateJoin = false;

  // The stream lock guards all from here to the next heading. Relaxed words may be read without it.
  std::mutex lock;
  std::atomic<bool> removed{false};  // set under the delivery lock too
  bool killed = false;
  bool groupLeft = false;
  bool finReceived = false;
  bool receiverRecords = false;
  Relaxed<int> mode;  // the transmitter's reliability; 0 on an unreliable topic
  MbuState mbu = MbuState::none;
  std::uint16_t mbuDestination = 0;

  std::int32_t heartbeatTimeout = 0;
  Relaxed<std::uint64_t> lastActivity;
  std::uint64_t lastStalePacket = 0;

  Relaxed<SequenceNumber> trail;  // the oldest that can still be repaired
  Relaxed<SequenceNumber> lead;
  std::optional<SequenceNumber> lastSpm, lastControl;
  MessageNumbers announced;
  Relaxed<std::size_t> dataOffset;  // 0 until the first data packet
  Relaxed<std::uint64_t> failoverStart;

  // On an unordered topic a filled slot is only a mark: the packet is the queue's, or delivered already.
  VyrSqnWindow<vyrRxPacket*> window;
  PacketQueue unordered;

  Route route;
  Repair repair;
  Acknowledgement ack;
  Beginning beginning;

  // ---- Under the delivery lock ----
  QueueLink<vyrRxStream> deliveryLink;
  Relaxed<bool> isAnnounced;
  bool beingDelivered = false;

  // ---- Under the NAKGenerator's lock ----
  QueueLink<vyrRxStream> feedbackLink;

  // ---- Under the topic's operation lock, and outside a delivery under the stream lock too ----
  FragmentQueue fragments;
  Relaxed<std::size_t> unfinishedMessages;
  std::uint64_t nextMessage = 1;
  Relaxed<std::uint64_t> lastDelivery;

  StreamCounters counters;

  bool isReliable() const { return mode != VYR_UNRELIABLE; }
  bool isBackup() const { return mode == VYR_RELIABLE_FAILOVER_BU || mode == VYR_RELIABLE_FAILOVER_BU_RPLY; }
  bool hasData() const { return dataOffset != 0; }
  bool acknowledges() const { return ack.level != AckLevel::none; }
};

using StreamHold = std::unique_lock<std::mutex>;

}  // namespace kx::twb::rx
