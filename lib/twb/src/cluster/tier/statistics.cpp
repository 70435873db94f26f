/*
 * Reports what a tier and its topic receivers have counted, sets counts and peaks back, and
 * changes how much is logged and measured. Calls that name a tier by index run their body through
 * onTier, which resolves the index, holds the tier's section and logs entry and exit. Calls that
 * name a topic find its tier through tierOf instead. Where locks nest, the order is the tier
 * mutex, the section, then the lock of the acks or of a topic's order info ring.
 */
#include "lib/twb/src/cluster/tier/statistics.h"

#include <cstring>

#include "lib/twb/src/cluster/tier/delivery.h"
#include "lib/twb/src/cluster/tier/handles.h"
#include "lib/twb/src/foundation/log_config.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb::tier {
namespace {

// Inclusive upper bound for changeOwnLevel, kept as a number so that it can be compared with the
// caller's level and logged beside it.
constexpr auto highestLevel = static_cast<std::int32_t>(Level::trace);

// Narrows counts and enumerators to the 32-bit fields of the reports. The cast checks nothing: a
// 64-bit count of 4294967297 would come out as 1.
template <typename Number>
std::uint32_t word(Number number) {
  return static_cast<std::uint32_t>(number);
}

// Runs the body under the tier's section, between the two log lines of a public operation.
template <typename Body>
int onTier(const char* name, const std::uint32_t* tierIndex, int* error, Body body,
           std::source_location place = std::source_location::current()) {
  return runOperation(name, error, [&] {
    if (tierIndex == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
    PaxtTier* tier = paxt_check_instance(*tierIndex, WhenStopping::refuse, error);
    if (tier == nullptr) return VYR_FAILURE;
    TierHold hold(tier->section);
    // The source location is a default argument, so it is taken where onTier is called, and both
    // log lines carry the line of the public operation rather than one in here.
    vyr_log(tier->logger, says::entered, name, place.line(), tier->index);
    const int result = body(*tier);
    // Released before the closing line is logged, so that logging does not lengthen the section.
    // The result has already been taken under it.
    hold.unlock();
    vyr_log(tier->logger, says::left, name, place.line(), result, tier->index);
    return result;
  });
}

// Gives null for a null topic too, so callers need a single check before they touch either the
// topic or its tier.
PaxtTier* tierOf(const PaxtReceiver* topic) {
  return topic != nullptr ? paxt_check_instance(topic->tierIndex, WhenStopping::refuse, nullptr) : nullptr;
}

void describeMember(PaxtTier& tier, vyrTierStatistics& report) {
  // The three names are pointers into the tier's strings, not copies, so they must not be used
  // once those strings change or the tier is gone.
  report.paxtInstanceName = tier.name.c_str();
  report.txInstanceName = tier.transmitterName.c_str();
  report.rxInstanceName = tier.receiverName.c_str();
  report.rx_instance_id = word(tier.receiverInstance);
  report.tx_instance_id = word(tier.transmitterInstance);
  report.num_active_members = word(tier.activeMembers);
  report.num_sync_members = word(tier.synchronisedMembers);
  report.num_topics_r = word(tier.receiverCount);
  report.num_topics_t = word(tier.transmitterCount);
  report.num_ctrl_topics = word(tier.control.topicMap.size());
  report.is_synchronized = tier.ownStatus() == MemberStatus::synchronised;
  report.is_to_leader = tier.isToLeader();
  report.is_sync_leader = tier.isSyncLeader();
  copyText(report.to_leader, tier.to_leader);
  copyText(report.sync_leader, tier.sync_leader);
  // A tier without other members reports singleton whatever role it has stored. With several
  // members an unset role goes out as outOfSync, and otherwise the stored role is reported
  // unchanged.
  report.role = word(!tier.hasSeveralMembers()  ? Role::singleton
                     : tier.role == Role::unset ? Role::outOfSync
                                                : tier.role);
  report.sync_attempts = word(tier.sync.attempts);
}

void describeOrder(const PaxtTier& tier, vyrTierStatistics& report) {
  // Without leader state these four fields keep the zeros that vyrTierGetStatistics wrote
  // beforehand.
  if (const LeaderState* state = tier.leaderState.get()) {
    report.order_info_version = state->version;
    report.order_info_capacity = word(state->records.room());
    report.order_info_size = word(state->records.size());
    report.order_info_max_size = word(state->records.peak());
  }
  report.order_info_msg_sqn = tier.order.message.value;
  report.order_info_last_ack = tier.order.lastAck.value;
  report.order_info_last_conf = tier.order.lastConfirmed.value;
  report.order_info_last_conf_sent = tier.order.lastConfirmedAndSent.value;
  report.order_info_delayed_acks = tier.order.delayedAcks;
}

void describeTraffic(PaxtTier& tier, vyrTierStatistics& report) {
  report.in_band_messages_sent = tier.traffic.inBandSent;
  report.in_band_messages_received = tier.traffic.inBandReceived;
  report.out_of_band_messages_sent = tier.traffic.outOfBandSent;
  report.out_of_band_messages_received = tier.traffic.outOfBandReceived;
  report.further_count = tier.traffic.further;

  // The ack figures have a lock of their own besides the section. Holding it over the four reads
  // makes them belong to the same moment.
  const std::lock_guard hold(tier.acks.lock);
  report.app_msg_ack_tail = tier.acks.tail.value;
  report.app_msg_ack_size = tier.acks.size;
  report.app_msg_ack_max_size = tier.acks.largestSize;
  report.app_msg_ack_capacity = word(tier.acks.entries.size());
}

// 0 or a VYR_ERR_ code.
int changeOwnLevel(PaxtTier& tier, std::int32_t level) {
  if (level < 0 || level > highestLevel) {
    vyr_log(tier.logger, says::logLevelNotValid, level, 0, highestLevel);
    return VYR_ERR_BAD_PARAMETER;
  }
  VyrLogConfig configuration{.instanceName = tier.name, .id = tier.logConfiguration};
  if (vyr_log_get_config(configuration) != LogResult::ok) return VYR_ERR_LOG_NOT_CONFIGURED;
  configuration.level = level;
  if (vyr_log_config_set(configuration, true) != LogResult::ok) return VYR_ERR_LOG_GENERAL;
  // Reached once the log library has taken the new level, so a failure in an earlier step leaves
  // the tier's stored level as it was.
  tier.logLevel = level;
  vyr_log(tier.logger, says::logLevelChanged, level);
  return 0;
}

bool changeLevelsOfLink(const PaxtTier& tier, std::int32_t level) {
  const CoordinatorLink& link = tier.link;
  // Both calls are made before the results are combined, so a failing coordinator does not keep
  // the unicast level from being tried, and each failure gets its own log line.
  const bool coordinator = link.operations->setCoordinatorLogLevel(link.handle, level) == 0;
  if (!coordinator) vyr_log(tier.logger, says::coordinatorLevelNotChanged, level);
  const bool unicast = link.operations->setUnicastLogLevel(link.handle, level) == 0;
  if (!unicast) vyr_log(tier.logger, says::unicastLevelNotChanged, level);
  return coordinator && unicast;
}

}  // namespace

int vyrTierGetStatistics(const std::uint32_t* tierIndex, vyrTierStatistics* report, int* error) {
  if (report == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
  return onTier(__func__, tierIndex, error, [&](PaxtTier& tier) {
    // Cleared first because describeOrder skips fields when there is no leader state; otherwise
    // the caller's old memory would show through.
    std::memset(report, 0, sizeof *report);
    describeMember(tier, *report);
    describeOrder(tier, *report);
    describeTraffic(tier, *report);
    return VYR_SUCCESS;
  });
}

int vyrTierResetStatistics(const std::uint32_t* tierIndex, int* error) {
  // Taken before onTier takes the section and held until the function returns, which keeps the
  // nesting order.
  const ApiHold api = paxt_mutex_lock();
  return onTier(__func__, tierIndex, error, [](PaxtTier& tier) {
    // Peaks and running counts go back; ids such as the last ack describe the present state and
    // are left alone.
    if (tier.leaderState) tier.leaderState->records.resetPeak();
    tier.order.delayedAcks = 0;
    tier.traffic = {};
    const std::lock_guard hold(tier.acks.lock);
    tier.acks.largestSize = 0;
    return VYR_SUCCESS;
  });
}

const vyrTierTopicStatistics* paxtRxGetTierTopicStats(PaxtReceiver* topic) {
  PaxtTier* tier = tierOf(topic);
  if (tier == nullptr) return nullptr;
  const TierHold hold(tier->section);
  // Allocated on the first request and then reused, so topics nobody asks about cost nothing. The
  // nothrow form turns lack of memory into a null result instead of an exception.
  if (!topic->statistics) topic->statistics.reset(new (std::nothrow) vyrTierTopicStatistics{});
  if (!topic->statistics) {
    logAllocationFailure(tier->logger, __func__, sizeof(vyrTierTopicStatistics));
    return nullptr;
  }
  vyrTierTopicStatistics& report = *topic->statistics;
  report.first_msg_id = topic->firstId;
  report.last_msg_id = topic->lastId;
  report.last_delivered_msg_id = topic->lastProcessedId;
  // Counts from the last reset: with 500 delivered at the reset and 620 now, the report says 120.
  report.messages_delivered = topic->delivered - topic->deliveredAtReset;
  report.pending_messages = pendingCount(*topic, hold);

  OrderInfoRing& ring = topic->orderInfo;
  const std::lock_guard ringHold(ring.lock);
  report.order_info_last_ack = ring.lastAck.value;
  report.order_info_size = word(ring.entries.size());
  report.order_info_max_size = word(ring.entries.peak());
  report.order_info_capacity = word(ring.entries.room());
  report.order_info_max_capacity = word(ring.entries.limit());
  return &report;
}

int paxtRxResetTierTopicStats(PaxtReceiver* topic) {
  PaxtTier* tier = tierOf(topic);
  if (tier == nullptr) return VYR_FAILURE;
  const TierHold hold(tier->section);
  // The running total is not zeroed; its present value becomes the base that
  // paxtRxGetTierTopicStats subtracts.
  topic->deliveredAtReset = topic->delivered;
  const std::lock_guard ringHold(topic->orderInfo.lock);
  topic->orderInfo.entries.resetPeak();
  return VYR_SUCCESS;
}

int paxtRxSetLatencyMonLevel(PaxtReceiver* topic, std::int32_t level) {
  // The tier is looked up merely to refuse a null topic or a tier that is stopping.
  if (tierOf(topic) == nullptr) return VYR_FAILURE;
  topic->latencyLevel = level;
  return VYR_SUCCESS;
}

int paxtTierChangeLogLevel(std::uint32_t tierIndex, std::int32_t level, int* error) {
  return onTier(__func__, &tierIndex, error, [&](PaxtTier& tier) {
    // The tier's own level goes first; if it is refused, the libraries behind the link are not
    // touched.
    if (const int code = changeOwnLevel(tier, level)) return fail(error, code);
    if (tier.link.connected() && !changeLevelsOfLink(tier, level)) return fail(error, VYR_ERR_INTERNAL);
    return VYR_SUCCESS;
  });
}

}  // namespace kx::twb::tier
