// Stands in for what a tier lacks: its start and stop, its coordinator library, its processor threads, and a
// transmitter and a receiver that are bound to it. It answers nothing and orders nothing.
#pragma once

#include <gtest/gtest.h>

#include <thread>

#include "lib/twb/src/cluster/tier/handles.h"
#include "lib/twb/src/cluster/tier/topic_checks.h"
#include "tests/twb/captured_log.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/joint/ends.h"

namespace tiers {

using namespace joint;
using namespace kx::twb::tier;
using kx::twb::CapturedLog;
using kx::twb::SequenceNumber;

// How often a message stands in the log.
inline int logged(CapturedLog& log, int number) {
  return log.count("Vyr." + std::to_string(number) + " ");
}

// ---- The coordinator link ----

enum Slot {
  Terminate = 0,
  LeaveSynchronisation = 4,
  SendCheckpoint = 6,
  SendToAll = 7,
  SendToMember = 8,
  UnicastLogLevel = 10,
  CoordinatorLogLevel = 11
};

struct LinkCall {
  int slot;
  Bytes message{};
  std::string member{};
  int number = 0;  // the level, or the flags

  bool operator==(const LinkCall&) const = default;
};
using LinkCalls = std::vector<LinkCall>;
std::ostream& operator<<(std::ostream& out, const LinkCall& call);

class RecordingLink {
 public:
  CoordinatorLink connected();

  // With 0 the slot works again.
  void fail(Slot slot, int code);
  // Those since the last time.
  LinkCalls take();

  int note(LinkCall call);

 private:
  std::mutex mutex_;
  LinkCalls calls_;
  std::map<int, int> results_;
};

// ---- The tier ----

using TierChange = Change<PaxtTier>;

// Members "anna" and "bert", both synchronised; anna leads in both roles.
void asLeader(PaxtTier& tier);
void asFollower(PaxtTier& tier);
void asSingleton(PaxtTier& tier);

class TierHost {
 public:
  explicit TierHost(const TierChange& kind, const TierChange& change = nullptr, std::uint32_t index = 0);
  ~TierHost();

  // Under the tier's section.
  template <typename Function>
  auto with(Function function) {
    TierHold hold(tier.section);
    if constexpr (std::is_invocable_v<Function, TierHold&>)
      return function(hold);
    else
      return function();
  }
  MemberStatus status() {
    return with([&] { return tier.ownStatus(); });
  }
  vyrTierStatistics statistics();

  // One thread for both processors. It delivers packets as they come, each with its return.
  void startProcessor();
  std::size_t queued();
  // What the application does with a message's ack_sqn: releases the entries before it.
  void acknowledge(std::uint32_t sequence);
  void beginStop();

  RecordingLink link;

 private:
  const std::unique_ptr<PaxtTier> record_ = std::make_unique<PaxtTier>();

 public:
  PaxtTier& tier = *record_;

 private:
  void runProcessor();
  void process(PaxtReceiver& topic, vyrPacket& packet);

  std::jthread timer_, announcer_, processor_;
};

// ---- Its topics ----

// What a tier's event said.
struct TierEvent {
  int type;
  std::string topic, text;
  std::vector<std::uint64_t> numbers;

  bool operator==(const TierEvent&) const = default;
};

class TierEvents : public Events {
 public:
  static void note(const vyrEvent* event, void* events);
  std::vector<TierEvent> ofTheTier() const;

 private:
  mutable std::mutex mutex_;
  std::vector<TierEvent> events_;
};

struct TierDelivery {
  Bytes data;
  std::uint64_t number;
  std::uint32_t ack_sqn;
  std::int32_t properties;
};

struct InboxOptions {
  std::string name = TopicName;
  std::uint32_t index = intraTierTopics;
  std::uint16_t topicId = noTopicId;  // as the leader's map would have it
  Callback callback = Callback::onMessage;
  bool streamsCarryOrder = false;
  Change<vyrRxTopicParameters> change = nullptr;
};

// An active tier topic receiver that keeps what it is given. Without a receiver it is a record only.
class TierInbox {
 public:
  TierInbox(TierHost& host, Receiver* receiver, const InboxOptions& options = {});
  ~TierInbox();

  // An event of the receiver about that stream.
  void raise(int type, std::uint64_t streamId);
  int close();

  TopicState state();
  std::vector<TierDelivery> deliveries() const;
  std::vector<Bytes> data() const;
  std::vector<std::uint64_t> numbers() const;
  bool waitFor(std::size_t messages) const;
  vyrTierTopicStatistics statistics();

 private:
  TierHost& host_;
  const std::shared_ptr<PaxtReceiver> record_ = std::make_shared<PaxtReceiver>();

 public:
  PaxtReceiver& topic = *record_;
  TierEvents events;
  Gate gate;
  bool streamsCarryOrder;

 private:
  static void onEvent(const vyrEvent* event, void* inbox);
  static void onMessage(const vyrMessage* message, void* inbox);
  static void onPacket(vyrPacket* packet, void* inbox);
  static void onData(void* inbox);

  kx::twb::EventListener tiersHandler_;
  mutable std::mutex mutex_;
  std::vector<TierDelivery> deliveries_;
};

// A tier topic transmitter that takes part in checkpoints. Without a transmitter it is a record only.
class TierOutlet {
 public:
  TierOutlet(TierHost& host, Transmitter* transmitter, const Change<vyrTxTopicParameters>& change = nullptr,
             std::uint32_t index = 0);
  ~TierOutlet();

  void submit(const Bytes& data, const Change<vyrTxMessage>& change = nullptr);
  void submit(const std::vector<Bytes>& messages);
  // The block that the next message would begin with.
  Bytes orderInfo();

 private:
  TransmitterHandle handle_{std::make_shared<PaxtTransmitter>()};
  std::optional<Outlet> outlet_;

 public:
  PaxtTransmitter& topic = *handle_.record;
  TierEvents events;
  std::int32_t reliability = 0;  // with which it sends

 private:
  TierHost& host_;
};

}  // namespace tiers
