// The record of a topic: one stream of numbered packets. Its parts have a header and a lock each.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "lib/twb/src/transmitter/acknowledgements.h"
#include "lib/twb/src/transmitter/counters.h"
#include "lib/twb/src/transmitter/destinations.h"
#include "lib/twb/src/transmitter/heartbeat.h"
#include "lib/twb/src/transmitter/history.h"
#include "lib/twb/src/transmitter/instance.h"
#include "lib/twb/src/transmitter/latency.h"
#include "lib/twb/src/transmitter/packer.h"
#include "lib/twb/src/transmitter/pending_queue.h"
#include "lib/twb/src/transmitter/stream_end.h"

namespace kx::twb {
struct twbCMTopicMap;
}

namespace kx::twb::tx {

struct VyrLBTopic;
struct VyrLBDestination;

// The parameters that can be changed while threads read them. 0 is "no limit".
struct TopicLimits {
  std::atomic<std::int32_t> historySize{0};
  std::atomic<std::int32_t> historyTime{0};
  std::atomic<std::int32_t> maxAckRetries{0};
  std::atomic<std::int64_t> unackedPackets{0};
  std::atomic<bool> applicationBatches{false};
  std::atomic<bool> leftOutOfSnapshot{false};
};

// A place in the stream from which a failover receiver can count messages.
struct Checkpoint {
  SequenceNumber sequence;
  std::uint64_t nextMessage;
};

// Whoever holds the send lock is the topic's sender: its FireOut thread, or a submitter that sends directly.
struct Sender {
  std::mutex lock;
  std::atomic<bool> fireOutWaits{false};  // for that lock; submitters let it go first
  std::optional<Deadline> restsUntil;     // after a failure; the FireOut thread's

  std::uint64_t nextMessage = 1;  // behind the lead, also where that is only a piece
  // Behind the last packet that was sent, or could not be. The lead rises before a packet waits for its
  // tokens.
  std::atomic<std::uint64_t> firstUnsentMessage{1};
  std::vector<Checkpoint> checkpoints;
  std::vector<std::uint8_t> spm;
  std::atomic<std::uint32_t> spmSequence{0};
  std::atomic<std::int32_t> spmLength{0};
  StreamEnd end;
};

enum class Handshake : std::int8_t { inProgress = 0, established = 1, rejected = -1 };

struct vyrTxTopic : std::enable_shared_from_this<vyrTxTopic> {
  vyrTxTopic(VyrTxInstance& owner, SequenceNumber first, std::size_t historyCapacity, std::uint64_t now)
      : instance(owner),
        firstSequence(first),
        createdAt(now),
        packer(first),
        history(historyCapacity, first),
        acks(first, now),
        heartbeat(now) {}

  // Constant after creation.
  VyrTxInstance& instance;
  const SequenceNumber firstSequence;
  const std::uint64_t createdAt;
  std::int32_t slot = 0;
  std::uint16_t sourcePort = 0;
  std::array<std::uint8_t, 8> streamId{};
  std::string streamIdText, name, displayName;
  StreamAddress address;  // only the lengths, where destinations come later
  std::int32_t feedback = VYR_FEEDBACK_NAK;
  std::int32_t ackWindow = 0;
  std::int64_t payloadCapacity = 1;  // of a piece, with the options that the topic began with
  bool reliable = false;
  bool failover = false;
  bool historyLimitsAreLowerBounds = false;
  bool createdWithHistoryTime = false;
  std::shared_ptr<VyrLBTopic> balanced;                   // the load balancer takes this topic's messages
  std::shared_ptr<vyrTxTopic> parent;                     // the load balancer made this topic for that one,
  std::shared_ptr<VyrLBDestination> balancedDestination;  // and wants its acknowledgements
  std::shared_ptr<twbCMTopicMap> map;
  bool destinationComesLater = false;  // so a packet is addressed only when it is sent

  // Threads read only those fields that no change touches; the others are in `limits`.
  OwnedTopicParameters parameters;
  TopicLimits limits;
  std::atomic<std::int32_t> reliability{0};
  std::atomic<std::int32_t> requestedReliability{0};
  std::atomic<std::int32_t> protocols{0};

  // The four marks of its end, and what is still possible behind each. The last is that its slot is empty:
  // then only events come that were queued before, and holders of the record go on.
  std::atomic<bool> accepting{false};  // false: no submit and no new event; it sends, repairs, has statistics
  std::atomic<std::uint64_t> closeDeadline{UINT64_MAX};  // passed: the same, until the Monitor thread sees it
  std::atomic<bool> closed{false};  // true: nothing is sent; it has statistics of its own
  void* monitorWord = nullptr;      // under the transmitter API mutex
  SecondListener monitorListener;

  Packer packer;
  PendingQueue pending;
  Scheduled scheduled;
  Sender sender;
  History history;
  Acknowledgements acks;
  Heartbeat heartbeat;
  Destinations destinations;
  LatencyMonitor latency;
  TopicCounters counters;

  std::mutex repairLock;  // held while one NAK or ACK is served; the next two change under it
  double noNcfBefore = 0;
  std::atomic<Handshake> handshake{Handshake::inProgress};
  bool handshakeTimedOut = false;  // the SPM thread's

  const vyrTxTopicParameters& given() const { return parameters.value; }
  Logger logger() const { return instance.logger(); }
  bool isMbu() const { return given().transport == VYR_TRANSPORT_MBU; }
  bool isUnicast() const { return given().transport == VYR_TRANSPORT_UDP_UNICAST; }
  bool isBalanced() const { return given().transport == VYR_TRANSPORT_MBU_LB; }
  // Its receivers cannot tell from a packet's sender where NAKs go.
  bool namesItsSource() const { return isMbu() || given().transport == VYR_TRANSPORT_SHM; }
  bool acknowledged() const { return feedback != VYR_FEEDBACK_NAK; }
  bool inHandshake() const { return isUnicast() && handshake == Handshake::inProgress; }
  bool suspended() const { return history.state == SendState::suspended; }
  // The transmitter's own threads have work with it.
  bool isServed() const { return !closed && !isBalanced(); }

  // A backup keeps its data for repair, and sends none of it.
  bool isBackup() const {
    const std::int32_t now = reliability;
    return now == VYR_RELIABLE_FAILOVER_BU || now == VYR_RELIABLE_FAILOVER_BU_RPLY;
  }
  // A batch that is not full stays open, unless the topic is closing.
  bool holdsBatches() const { return limits.applicationBatches && accepting; }
  bool sendsDirectly() const {
    return given().use_direct_send != 0 && !limits.applicationBatches && history.state == SendState::sending;
  }
};

}  // namespace kx::twb::tx
