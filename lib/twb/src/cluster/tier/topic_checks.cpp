/*
 * Checks the parameters of a new tier topic, copies them into its record, enters the record in the
 * tier's table and rewrites the parameters for the ordinary topic. Rules are checked on a local
 * copy. A receiver's record is filled before the section is taken, and its name, its map entry and
 * its slot are then checked under it; a transmitter holds the section from the name check to the
 * entry. The caller's parameters are changed last, after the last step that can refuse, which is
 * how a refusal leaves them as they were.
 */
#include "lib/twb/src/cluster/tier/topic_checks.h"

#include <cstring>

#include "lib/twb/src/cluster/tier/delivery.h"
#include "lib/twb/src/cluster/tier/handles.h"
#include "lib/twb/src/cluster/tier/streams.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/receiver/structure_defaults.h"
#include "lib/twb/src/transmitter/structure_defaults.h"

namespace kx::twb::tier {
namespace {

constexpr std::size_t orderEntryMemory = 20;  // what an entry counts against the ordering memory
constexpr std::size_t firstStreamCapacity = 8;
constexpr std::size_t firstOrderingBufferSize = 1024;

// Logs every rule that is broken.
struct Rules {
  const PaxtTier& tier;
  // Turns false at the first broken rule and stays false, while later rules are still tried and
  // logged.
  bool kept = true;

  template <typename... Arguments>
  bool require(bool condition, const LogMessage& refusal, const Arguments&... arguments) {
    // The result is that of this one rule, so a caller can stop where the following rules depend
    // on it.
    if (!condition) vyr_log(tier.logger, refusal, arguments...);
    kept = kept && condition;
    return condition;
  }
};

// The structure of an older caller is shorter.
template <typename Parameters>
Parameters whole(const Parameters& given, std::size_t size) {
  // Fields beyond the given size stay zero, so the rules can read them for any caller. The size
  // must not exceed that of Parameters.
  Parameters parameters{};
  std::memcpy(&parameters, &given, size);
  return parameters;
}

// Null when the name is free.
template <typename Table>
auto holderOfName(const Table& table, std::size_t from, std::string_view name) -> decltype(table[0].get()) {
  // Receivers start the search at intraTierTopics, so the tier's own topics do not count as
  // holders of a name; transmitters start at 0.
  for (const auto& topic : std::span(table).subspan(from))
    if (topic && topic->name == name) return topic.get();
  return nullptr;
}

template <typename Table>
bool isFreeSlot(const Table& table, std::uint32_t topicIndex) {
  // The range is tested first, since the index is used on the table right after.
  return topicIndex < mostTopics && !table[topicIndex];
}

// ---- Receivers ----

bool queuesPackets(const PaxtTier& tier) {
  // Only a singleton without application acknowledgements delivers directly. The rule for on_data
  // and the choice of callbacks in rewrite both rest on this answer and must agree.
  return !tier.singleton || tier.applicationAcks;
}

void checkFilters(Rules& rules, const vyrRxTopicParameters& given) {
  // A selector needs the enabled mode, while the other filters are refused only in the disabled
  // one. In a mode that is neither, the selector alone is refused.
  const std::int32_t mode = rules.tier.msg_filter_mode;
  rules.require(given.msg_selector == nullptr || mode == VYR_TIER_MSG_FILTER_ENABLE,
                says::selectorNotAllowed);
  if (mode != VYR_TIER_MSG_FILTER_DISABLE) return;
  rules.require(given.brisk_lane_mode == VYR_BKL_MODE_DISABLED, says::brisklaneNotAllowed);
  rules.require(given.enable_msg_properties == 0, says::propertiesNotAllowed);
  rules.require(given.filter_by_stream_mode == VYR_FILTER_BY_STREAM_NONE, says::filterByStreamNotAllowed);
}

bool keepsRules(const PaxtTier& tier, const vyrRxTopicParameters& given) {
  Rules rules{tier};
  const std::string_view name = textOf(given.topic_name);
  // A name that is empty or too long ends the check at once; the rules after it are tried
  // together, so one call logs all that are broken.
  if (!rules.require(!name.empty(), says::nameIsEmpty, "topic_name") ||
      !rules.require(name.size() <= longestTopicName, says::nameTooLong, name, name.size(), longestTopicName))
    return false;

  // Exactly one of the three must be set. None gives 0 and breaks the first rule on the count, two
  // give 2 and break the second.
  const int callbacks =
      (given.on_message != nullptr) + (given.on_packet != nullptr) + (given.on_data != nullptr);
  // When packets are queued, rewrite needs on_data for queueWaitingPackets, so the application
  // cannot have it.
  rules.require(given.on_data == nullptr || !queuesPackets(tier), says::onDataNotAllowed);
  rules.require(callbacks >= 1, says::noCallback);
  rules.require(callbacks <= 1, says::severalCallbacks);
  if (!tier.singleton) checkFilters(rules, given);
  rules.require(given.mslj_pos_size <= 0 || !tier.hasSeveralMembers(), says::lateJoinNotAllowed);
  rules.require(given.reliability_level == VYR_RELIABLE_TIER, says::receiverReliabilityNotValid,
                given.reliability_level);
  rules.require(given.on_tier_msg_loss == nullptr || tier.totalOrder, says::lossCallbackNotAllowed);
  return rules.kept;
}

// The record is not in the tier's table yet, so it is filled without the section. If enter refuses
// it afterwards, it stays filled but not entered.
void fill(const PaxtTier& tier, PaxtReceiver& topic, const vyrRxTopicParameters& given) {
  // Outside the enabled mode a tier that is no singleton gets has_filter false, whatever the
  // parameters ask for. The value is later compared with the leader's map.
  const bool mayFilter = tier.msg_filter_mode == VYR_TIER_MSG_FILTER_ENABLE || tier.singleton;
  topic.name = textOf(given.topic_name);
  topic.totalOrderMarker = given.total_order != 0;
  topic.has_filter =
      mayFilter && (given.brisk_lane_mode != VYR_BKL_MODE_DISABLED || given.enable_msg_properties != 0 ||
                    given.filter_by_stream_mode != VYR_FILTER_BY_STREAM_NONE);
  topic.onEvent = {given.on_event, given.event_user};
  topic.on_message = given.on_message;
  topic.on_packet = given.on_packet;
  topic.on_tier_msg_loss = given.on_tier_msg_loss;
  topic.user = given.user;
  topic.memberValues.resize(tier.members.size());
  if (tier.hasSeveralMembers()) {
    topic.pending = std::make_unique<PendingPackets>();
    logStep(tier, says::pendingQueueMade, topic.name);
  }
  // The ring's length follows from the memory allowed: 1,000,000 gives 50,000 entries, and a
  // remainder below 20 is lost.
  topic.orderInfo.entries = Ring<OrderEntry>(tier.orderingMemory / orderEntryMemory);
  topic.streams.reserve(firstStreamCapacity);
}

// 0 or a VYR_ERR_ code.
int enter(PaxtTier& tier, const std::shared_ptr<PaxtReceiver>& topic) {
  // All checks come before the first change to the tier, so a refusal leaves the table and the
  // counts as they were.
  const TierHold hold(tier.section);
  if (const PaxtReceiver* other = holderOfName(tier.receivers, intraTierTopics, topic->name)) {
    vyr_log(tier.logger, says::receiverNameInUse, topic->name, other->topicIndex);
    return VYR_ERR_BAD_PARAMETER;
  }
  const TopicIdEntry* entry = findTopicId(tier, hold, topic->name);
  const bool hasLossCallback = topic->on_tier_msg_loss != nullptr;
  topic->topicId = entry != nullptr ? entry->topicId : noTopicId;
  // A topic that the leader's map already names must have the same filter and loss callback
  // settings as there. One that the map does not name passes with noTopicId.
  if (entry != nullptr &&
      (entry->has_filter != topic->has_filter || entry->hasLossCallback != hasLossCallback)) {
    vyr_log(tier.logger, says::differsFromLeader, tier.ownName(), topic->name, topic->has_filter,
            entry->has_filter, hasLossCallback, entry->hasLossCallback, tier.sync_leader);
    return VYR_ERR_BAD_PARAMETER;
  }
  if (!isFreeSlot(tier.receivers, topic->topicIndex)) {
    vyr_log(tier.logger, says::receiverHandleNotValid, topic->topicIndex, tier.index);
    return VYR_ERR_TOPIC_INVALID;
  }
  tier.receivers[topic->topicIndex] = topic;
  ++tier.receiverCount;
  if (topic->totalOrderMarker) ++tier.totalOrderReceivers;
  return 0;
}

// The application's callbacks are in the record by now, so its on_message is cleared here. Events
// go through onTopicEvent in every case, with the record as their user word.
void rewrite(const PaxtTier& tier, ReceiverHandle& handle, vyrRxTopicParameters& parameters) {
  parameters.reliability_level = VYR_RELIABLE_FAILOVER;
  parameters.on_event = onTopicEvent;
  parameters.event_user = handle.record.get();
  parameters.on_message = nullptr;
  handle.keepsOnData = parameters.on_data != nullptr;
  // Returns before user is replaced, because the application's own on_data must be called with its
  // own user word.
  if (handle.keepsOnData) return;
  // One of the two is set and the other is null: queueWaitingPackets takes over on_data when
  // packets are queued, deliverDirectly takes over on_packet when they are not.
  parameters.on_data = queuesPackets(tier) ? queueWaitingPackets : nullptr;
  parameters.on_packet = queuesPackets(tier) ? nullptr : deliverDirectly;
  parameters.user = handle.record.get();
}

// ---- Transmitters ----

bool keepsRules(const PaxtTier& tier, const TierHold&, const vyrTxTopicParameters& given,
                std::string_view name) {
  // The unnamed hold in the signature makes the caller show that it has the section, which the
  // search for the name needs.
  Rules rules{tier};
  rules.require(given.reliability == VYR_RELIABLE_TIER || given.reliability == VYR_RELIABLE_TIER_DUPLEX,
                says::transmitterReliabilityNotValid, "reliability", given.reliability, VYR_RELIABLE_TIER,
                "VYR_RELIABLE_TIER", VYR_RELIABLE_TIER_DUPLEX, "VYR_RELIABLE_TIER_DUPLEX");
  rules.require(given.transport >= VYR_TRANSPORT_MULTICAST && given.transport <= VYR_TRANSPORT_SHM,
                says::transportNotValid, "transport", given.transport, VYR_TRANSPORT_MULTICAST,
                "VYR_TRANSPORT_MULTICAST", VYR_TRANSPORT_UDP_UNICAST, "VYR_TRANSPORT_UNICAST",
                VYR_TRANSPORT_MBU, "VYR_TRANSPORT_MBU", VYR_TRANSPORT_SHM, "VYR_TRANSPORT_SHM");
  if (const PaxtTransmitter* other = holderOfName(tier.transmitters, 0, name))
    rules.require(false, says::transmitterNameInUse, name, other->topicIndex);
  return rules.kept;
}

// Reads the topic's hasFilter, so that must be set before the call. A filtered topic carries no
// order unless the tier's filter mode is the enabled one, even when total order is on.
bool carriesOrder(const PaxtTier& tier, const PaxtTransmitter& topic) {
  return tier.hasSeveralMembers() && tier.totalOrder &&
         (!tier.ordersOnlyWithLeaderState || tier.leaderStateFlag) &&
         (!topic.hasFilter || tier.msg_filter_mode == VYR_TIER_MSG_FILTER_ENABLE);
}

// Running out of memory is caught here and becomes false, so the caller can answer VYR_ERR_MEMORY
// before the topic is entered.
bool makeOrderingBuffer(const PaxtTier& tier, PaxtTransmitter& topic) try {
  topic.orderingBuffer.resize(firstOrderingBufferSize);
  return true;
} catch (const std::bad_alloc&) {
  logAllocationFailure(tier.logger, "vyrTierCreateTxTopic", firstOrderingBufferSize);
  return false;
}

}  // namespace

int paxtRxCheckTierTopicParams(ReceiverHandle& handle, vyrRxTopicParameters& parameters, int* error) {
  return runOperation(__func__, error, [&] {
    if (!handle.record) return fail(error, VYR_ERR_BAD_PARAMETER);
    PaxtTier* tier = paxt_check_instance(handle.record->tierIndex, WhenStopping::accept, error);
    if (tier == nullptr) return VYR_FAILURE;
    const auto given = whole(parameters, rxTopicParametersSize(parameters.header.api_version));
    if (!keepsRules(*tier, given)) return fail(error, VYR_ERR_BAD_PARAMETER);

    // The order matters: enter compares what fill has put into the record, and rewrite replaces
    // the callbacks that fill has read.
    fill(*tier, *handle.record, given);
    if (const int code = enter(*tier, handle.record)) return fail(error, code);
    rewrite(*tier, handle, parameters);
    return VYR_SUCCESS;
  });
}

int paxtTxCheckTierTopicParams(TransmitterHandle& handle, vyrTxTopicParameters& parameters, int* error) {
  return runOperation(__func__, error, [&] {
    if (!handle.record) return fail(error, VYR_ERR_BAD_PARAMETER);
    PaxtTransmitter& topic = *handle.record;
    PaxtTier* tier = paxt_check_instance(topic.tierIndex, WhenStopping::accept, error);
    if (tier == nullptr) return VYR_FAILURE;
    const auto given = whole(parameters, txTopicParametersSize(parameters.header.api_version));
    // A name that is too long is cut here, while a receiver's is refused. The search for a
    // duplicate uses the cut name, so two names that differ only beyond the limit collide.
    const std::string_view name = textOf(given.topic_name).substr(0, longestTopicName);

    // Held until the entry is made, so that two threads cannot both find the same name or slot
    // free.
    const TierHold hold(tier->section);
    if (!keepsRules(*tier, hold, given, name)) return fail(error, VYR_ERR_BAD_PARAMETER);
    if (!isFreeSlot(tier->transmitters, topic.topicIndex)) {
      vyr_log(tier->logger, says::transmitterHandleNotValid, topic.topicIndex, tier->index);
      return fail(error, VYR_ERR_TOPIC_INVALID);
    }
    topic.name = name;
    topic.hasFilter = given.tier_filter != 0;
    topic.transport = given.transport;
    topic.reliability = given.reliability;
    topic.onEvent = {given.on_event, given.event_user};
    handle.orders = topic.orders = carriesOrder(*tier, topic);
    if (topic.orders && !makeOrderingBuffer(*tier, topic)) return fail(error, VYR_ERR_MEMORY);

    tier->transmitters[topic.topicIndex] = handle.record;
    ++tier->transmitterCount;
    // Undone by paxtTxCloseTierTopic, which goes by the same buffer.
    if (topic.checkpointBuffer) ++tier->checkpointTransmitters;
    // A follower with VYR_RELIABLE_TIER starts as the backup. A follower with
    // VYR_RELIABLE_TIER_DUPLEX, or a member with another leader status, starts as the primary.
    const bool isBackup =
        tier->toLeaderStatus == LeaderStatus::follower && given.reliability == VYR_RELIABLE_TIER;
    parameters.reliability = isBackup ? VYR_RELIABLE_FAILOVER_BU_RPLY : VYR_RELIABLE_FAILOVER_PRIM;
    return VYR_SUCCESS;
  });
}

}  // namespace kx::twb::tier
