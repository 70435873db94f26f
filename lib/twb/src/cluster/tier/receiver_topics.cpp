/*
 * Takes a topic receiver out of its tier in steps, and answers whether it may go yet. A close
 * marks the topic, clears its packets from the processor queue, lets a leader tell the other
 * members, drops the pending packets once the order processor is idle, and then empties the
 * topic's places in the tier's tables. The steps run under the tier's section, which is given up
 * while a wait sleeps, so what was checked before a wait may no longer hold after it. A step that
 * cannot finish ends in VYR_BUSY, and the next call goes through the steps again.
 */
#include "lib/twb/src/cluster/tier/receiver_topics.h"

#include <thread>

#include "lib/twb/src/cluster/tier/delivery.h"
#include "lib/twb/src/cluster/tier/handles.h"
#include "lib/twb/src/cluster/tier/member_messages.h"
#include "lib/twb/src/cluster/tier/order_info.h"

namespace kx::twb::tier {
namespace {

// Each wait has its own 2500 ms, so one close that waits for both processors can take about 5
// seconds.
constexpr std::uint64_t patienceWithProcessorMilli = 2500;
constexpr unsigned processorPollMilli = 100;
constexpr int triesForSection = 20;

// ---- Closing ----

// The topic is kept: another close may take it out of the table while this one sleeps.
struct Closing {
  PaxtTier& tier;
  TierHold& hold;
  PaxtReceiver& topic;
  // Must stand behind topic, which its initialiser reads. The topic has to be owned by a
  // shared_ptr already, or shared_from_this throws.
  std::shared_ptr<PaxtReceiver> kept = topic.shared_from_this();

  void log(MessageAtLine step) const {
    logStep(tier, step, topic.topicId.load(), topic.name, topic.topicIndex);
  }
  void tell(const LogMessage& message) const {
    vyr_log(tier.logger, message, topic.topicId.load(), topic.name, tier.index, "TierMessageProcessor");
  }

  // Sleeps between the tries, without the section. False when the time has run out.
  template <typename Try>
  bool persist(Try attempt) const {
    // The attempt runs at least once, and the time is looked at only after a failure.
    const std::uint64_t deadline = nowMilli() + patienceWithProcessorMilli;
    while (!attempt()) {
      if (nowMilli() >= deadline) return false;
      const Released released(hold);
      sleepMilliseconds(processorPollMilli);
    }
    return true;
  }
};

// False while the processor holds the topic.
bool tryToUnqueue(ProcessorQueue& queue, const PaxtReceiver& topic) {
  const std::lock_guard hold(queue.lock);
  // The flag counts only while the processor runs; after it has ended, a flag left set does not
  // block the close.
  if (queue.running && topic.heldByProcessor) return false;
  // Once round the ring. What is kept takes the room that it has just left, so the push cannot fail.
  for (std::size_t left = queue.items.size(); left > 0; --left) {
    // The number of turns is fixed beforehand, because kept items go back in at the end. Each item
    // is met once and the others keep their order: A, T, B becomes A, B when T is dropped.
    ProcessorItem item = queue.items.pop();
    if (item.packet != nullptr && item.topic.get() == &topic)
      dropPacket(*item.packet);
    else
      std::ignore = queue.items.push(std::move(item));
  }
  return true;
}

bool isRunning(ProcessorQueue& queue) {
  const std::lock_guard hold(queue.lock);
  return queue.running;
}

bool leaveMessageProcessor(const Closing& closing) {
  ProcessorQueue& queue = closing.tier.processorQueue;
  if (isRunning(queue)) closing.log(says::awaitingMessageProcessor);
  if (closing.persist([&] { return tryToUnqueue(queue, closing.topic); })) return true;
  closing.tell(says::heldByMessageProcessor);
  return false;
}

// False until the others are told, and all that they were told of is processed here too.
bool closeForAllMembers(const Closing& closing) {
  PaxtTier& tier = closing.tier;
  PaxtReceiver& topic = closing.topic;
  if (tier.stopping() || !tier.hasSeveralMembers() || !tier.isToLeader() || topic.topicId == noTopicId)
    return true;
  // A topic that is already closed is not announced again when the close is repeated.
  if (topic.state != TopicState::closed && !paxt_send_close_topic_r_msg(tier, closing.hold, topic))
    return false;
  // With pauseOrCloseId 120 and lastProcessedId 118 this is false, and the caller gets VYR_BUSY
  // without a wait.
  return topic.pauseOrCloseId <= topic.lastProcessedId;
}

bool paxt_remove_tier_topic_r(const Closing& closing) {
  PaxtTier& tier = closing.tier;
  PaxtReceiver& topic = closing.topic;
  if (!tier.hasSeveralMembers()) return true;
  logStep(tier, says::removingReceiver, topic.topicId.load(), topic.name);

  OrderProcessor& processor = tier.orderProcessor;
  std::optional<std::uint32_t> loopsAtFirst;
  const bool removed = closing.persist([&] {
    // Holding the lock over both the test and the dropping keeps the processor from becoming busy
    // in between. It is released before persist sleeps.
    const std::lock_guard hold(processor.lock);
    if (!loopsAtFirst) loopsAtFirst = processor.loops;
    if (!processor.busy) dropPendingPackets(tier, closing.hold, topic);
    return !processor.busy;
  });
  if (removed) {
    logStep(tier, says::receiverRemoved, topic.topicId.load(), topic.name);
    return true;
  }
  const std::lock_guard hold(processor.lock);
  // The first try has always filled loopsAtFirst. Two equal loop numbers in this message show a
  // processor that did not move on.
  logStep(tier, says::receiverNotRemoved, topic.topicId.load(), topic.name, *loopsAtFirst, processor.loops,
          processor.eventType);
  return false;
}

void takeOutOfTier(const Closing& closing) {
  PaxtTier& tier = closing.tier;
  PaxtReceiver& topic = closing.topic;
  // The ring holds bare pointers and does not free the packets, so dropPendingPackets must have
  // run before.
  topic.pending.reset();
  forgetOrderInfo(topic);
  topic.streams.clear();
  topic.activeStreams = 0;
  topic.statistics.reset();
  if (topic.countsAsActive()) --tier.activeReceivers;
  if (topic.totalOrderMarker) --tier.totalOrderReceivers;
  closing.tell(says::receiverClosed);
  // noTopicId is 65535, beyond the 4096 places of the map, so a topic without an id skips this.
  if (const std::uint16_t topicId = topic.topicId; topicId < mostTopics) tier.topicIds[topicId] = {};
  // The table's reference goes here; the one in Closing keeps the topic alive until the close
  // returns.
  tier.receivers[topic.topicIndex].reset();
  --tier.receiverCount;
}

// ---- Questions ----

// The hold is false when the section stayed busy.
TierHold trySection(PaxtTier& tier) {
  TierHold hold(tier.section, std::defer_lock);
  // Stops at the first success, as try_lock on a lock already held would throw.
  for (int tries = 0; tries < triesForSection && !hold.try_lock(); ++tries) std::this_thread::yield();
  return hold;
}

// Only the records of the oldest order-information message count.
bool coversLastMessage(const Ring<LeaderRecord>& records, const PaxtReceiver& topic) {
  // The size is tested first, so records[0] is not touched in an empty ring. With sequences 7, 7,
  // 8 only the first two records are looked at.
  for (std::size_t place = 0; place < records.size() && records[place].sequence == records[0].sequence;
       ++place)
    if (records[place].topicId == topic.topicId && records[place].lastId >= topic.lastId) return true;
  return false;
}

}  // namespace

int paxtRxCloseTierTopic(PaxtReceiver& topic, bool force, int* error) {
  PaxtTier* tier =
      paxt_check_instance(topic.tierIndex, force ? WhenStopping::accept : WhenStopping::refuse, error);
  if (tier == nullptr) return VYR_FAILURE;
  TierHold hold(tier->section);
  if (!checkTopicHandle(*tier, hold, topic, error)) return VYR_FAILURE;
  const Closing closing{*tier, hold, topic};
  closing.log(says::closingReceiver);
  // Stays set when the close ends in VYR_BUSY.
  topic.closing = true;

  if (!leaveMessageProcessor(closing) || !closeForAllMembers(closing)) return VYR_BUSY;
  closing.log(says::releasedByMessageProcessor);
  closing.log(says::awaitingOrderProcessor);
  if (!paxt_remove_tier_topic_r(closing)) {
    closing.tell(says::heldByOrderProcessor);
    return VYR_BUSY;
  }
  closing.log(says::releasedByOrderProcessor);
  // Another close may have finished while this one slept. Going on would lower the tier's counters
  // twice.
  if (!checkTopicHandle(*tier, hold, topic, error)) return VYR_FAILURE;
  takeOutOfTier(closing);
  return VYR_SUCCESS;
}

bool paxtRxIsTierTopicReady(const PaxtReceiver& topic) {
  PaxtTier* tier = paxt_check_instance(topic.tierIndex, WhenStopping::accept, nullptr);
  if (tier == nullptr) return true;
  const TierHold hold(tier->section);
  // In these cases there is no leader's close to wait for, so the answer is true.
  if (!checkTopicHandle(*tier, hold, topic, nullptr) || tier->stopping() || !tier->hasSeveralMembers() ||
      tier->ownStatus() != MemberStatus::synchronised || tier->isToLeader())
    return true;
  return topic.state == TopicState::none ||
         (topic.state == TopicState::closed && topic.lastProcessedId >= topic.pauseOrCloseId);
}

std::uint32_t paxtRxGetPendingCount(const PaxtReceiver& topic) {
  PaxtTier* tier = paxt_check_instance(topic.tierIndex, WhenStopping::accept, nullptr);
  if (tier == nullptr) return 0;
  const TierHold hold = trySection(*tier);
  return hold ? pendingCount(topic, hold) : 0;
}

bool paxtRxIsStopping(const PaxtReceiver& topic) {
  PaxtTier* tier = paxt_check_instance(topic.tierIndex, WhenStopping::refuse, nullptr);
  if (tier == nullptr) return false;
  const TierHold hold = trySection(*tier);
  if (!hold) return false;
  // Outside a follower's total order, an empty pending ring is enough. A follower there needs the
  // leader state as well, and without it the answer is false.
  if (topic.topicId == noTopicId || tier->isToLeader() || !tier->totalOrder || !tier->hasSeveralMembers())
    return pendingCount(topic, hold) == 0;
  return tier->leaderState && coversLastMessage(tier->leaderState->records, topic);
}

}  // namespace kx::twb::tier
