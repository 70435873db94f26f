/*
 * Finds tiers, topics and members for the other operations, and holds the process-wide tier mutex.
 * Tiers are looked up in an atomic table without a lock, while the topic lookups ask for a
 * TierHold to show that the section is held. A refused tier or topic handle sets an error code.
 */
#include "lib/twb/src/cluster/tier/handles.h"

#include <algorithm>

#include "lib/twb/src/foundation/clocks.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb::tier {
namespace {

// A timed wait creates no mutex, so the first user of either kind does.
ApiMutex& tierMutex() {
  static constinit ApiMutex mutex;
  static std::once_flag created;
  // Callers that arrive together wait here until the first has locked and unlocked the mutex once.
  std::call_once(created, [] { const ApiHold first(mutex); });
  return mutex;
}

// Compares the address as well as the index, so a record whose place was emptied or given to
// another topic is refused. The index is tested first, as it may lie outside the table.
template <typename Table, typename Topic>
bool checkEntered(const PaxtTier& tier, const Table& table, const Topic& topic, const LogMessage& refusal,
                  int* error) {
  if (topic.topicIndex < mostTopics && table[topic.topicIndex].get() == &topic) return true;
  vyr_log(tier.logger, refusal, topic.topicIndex, tier.index);
  setError(error, VYR_ERR_TOPIC_INVALID);
  return false;
}

}  // namespace

constinit std::array<std::atomic<PaxtTier*>, mostTiers> tierInstances{};

PaxtTier* paxt_check_instance(std::uint32_t tierIndex, WhenStopping stopping, int* error) {
  // An index out of range is treated like an empty place.
  PaxtTier* tier = tierIndex < mostTiers ? tierInstances[tierIndex].load() : nullptr;
  if (tier == nullptr) {
    setError(error, VYR_ERR_INSTANCE_INVALID);
    return nullptr;
  }
  if (stopping == WhenStopping::accept || !tier->stopping()) return tier;
  logStep(*tier, says::tierIsStopping);
  setError(error, VYR_ERR_INSTANCE_CLOSED);
  return nullptr;
}

bool checkTopicHandle(const PaxtTier& tier, const TierHold&, const PaxtReceiver& topic, int* error) {
  return checkEntered(tier, tier.receivers, topic, says::receiverHandleNotValid, error);
}

bool checkTopicHandle(const PaxtTier& tier, const TierHold&, const PaxtTransmitter& topic, int* error) {
  return checkEntered(tier, tier.transmitters, topic, says::transmitterHandleNotValid, error);
}

const TopicIdEntry* findTopicId(const PaxtTier& tier, const TierHold&, std::string_view topicName) {
  const auto entry = std::ranges::find_if(
      tier.topicIds, [&](const TopicIdEntry& one) { return one.inUse() && one.name == topicName; });
  // Points into the tier's own table, so it may be used only while the section is held.
  return entry != tier.topicIds.end() ? &*entry : nullptr;
}

Member* findMember(PaxtTier& tier, std::string_view name) {
  const auto member = std::ranges::find_if(
      tier.members, [&](const Member& one) { return textOf(one.description.member_name) == name; });
  return member != tier.members.end() ? &*member : nullptr;
}

ApiHold paxt_mutex_lock() {
  return ApiHold(tierMutex());
}

ApiHold paxt_mutex_timed_lock(double seconds) {
  ApiMutex& mutex = tierMutex();
  // On a timeout the hold owns nothing, so the caller must test it before relying on the mutex.
  return mutex.lockWithin(seconds) ? ApiHold(mutex, std::adopt_lock) : ApiHold(mutex, std::defer_lock);
}

std::uint64_t nowMilli() {
  // The cast cuts off fractions and the 1 keeps the result above 0: 0.0004 s gives 1 and 2.5 s
  // gives 2501. Differences between two times are not affected.
  return static_cast<std::uint64_t>(vyr_time_now() * 1000) + 1;
}

vyrEvent tierEvent(int type, std::string_view topicName) {
  vyrEvent event{};
  event.type = type;
  copyText(event.topic_name, topicName);
  return event;
}

}  // namespace kx::twb::tier
