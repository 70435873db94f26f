#include "lib/twb/src/transmitter/topic_changes.h"

#include <algorithm>

#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/api_mutex.h"
#include "lib/twb/src/transmitter/fireout.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/parameter_check.h"
#include "lib/twb/src/transmitter/structure_defaults.h"
#include "lib/twb/src/transmitter/topic_check.h"
#include "lib/twb/src/transmitter/topic_creation.h"

namespace kx::twb::tx {
namespace {

using Parameters = vyrTxTopicParameters;

struct Changeable {
  const char* name;
  std::int32_t Parameters::*field;
  std::int32_t minimum = 0;
};

constexpr Changeable changeables[] = {
    {"num_ackers", &Parameters::num_ackers, 1},
    {"num_mandatory_ackers", &Parameters::num_mandatory_ackers},
    {"heartbeat_interval_milli", &Parameters::heartbeat_interval_milli},
    {"max_ack_retries", &Parameters::max_ack_retries},
    {"history_size_packets", &Parameters::history_size_packets},
    {"history_time_milli", &Parameters::history_time_milli},
    {"app_controlled_batch", &Parameters::app_controlled_batch},
    {"logging_control", &Parameters::logging_control},
    {"unacked_data_kbytes", &Parameters::unacked_data_kbytes},
};

bool changes(std::int32_t value) {
  return value != VYR_VALUE_UNCHANGED;
}

bool checkRequest(const vyrTxTopic& topic, const Parameters& request) {
  const VyrTxInstance& instance = topic.instance;
  ParameterCheck check(topic.logger(), {});
  for (const auto& [name, field, minimum] : changeables) {
    const std::int32_t value = request.*field;
    if (!changes(value)) continue;
    check.require(value >= minimum, says::changeBelowMinimum, topic.name, value, name, minimum);
    if (check.passed()) vyr_log(topic.logger(), says::changeRequested, name, value, topic.name);
  }
  if (request.history_time_milli > 0)
    check.require(topic.createdWithHistoryTime, says::historyTimeNotChanged, topic.name,
                  request.history_time_milli);
  if (const std::int64_t growth = std::int64_t{request.history_size_packets} - topic.limits.historySize;
      growth > 0 && topic.historyLimitsAreLowerBounds)
    check.require(instance.memory.reservedHistory + growth <= reservableHistory(instance),
                  says::historySizeNotChanged, topic.name, request.history_size_packets,
                  reservableHistory(instance));
  check.require(request.logging_control <= 1, says::topicNotOneOfTwo, "logging_control",
                request.logging_control, "0", "1");
  const std::int32_t unacked = request.unacked_data_kbytes,
                     mostUnacked = instance.config.MaxMemoryAllowedKBytes / 2;
  check.require(
      unacked <= mostUnacked && unackedPacketLimit(topic, unacked) < instance.memory.MaxPacketsAllowed,
      says::unackedDataNotValid, "unacked_data_kbytes", unacked, 0, "vyrTConfig.MaxMemoryAllowedKBytes/2",
      mostUnacked);
  return check.passed();
}

void applyRequest(vyrTxTopic& topic, const Parameters& request) {
  VyrTxInstance& instance = topic.instance;
  TopicLimits& limits = topic.limits;
  if (changes(request.heartbeat_interval_milli)) {
    setHeartbeatInterval(topic.heartbeat, request.heartbeat_interval_milli,
                         instance.settings.InterHeartbeatMinMilli);
    poll_wait_signal(instance.spmWait);
  }
  if (changes(request.history_size_packets)) {
    const std::int32_t before = limits.historySize.exchange(request.history_size_packets);
    if (topic.historyLimitsAreLowerBounds)
      instance.memory.reservedHistory += request.history_size_packets - before;
  }
  if (changes(request.max_ack_retries)) limits.maxAckRetries = request.max_ack_retries;
  if (changes(request.history_time_milli)) limits.historyTime = request.history_time_milli;
  if (changes(request.app_controlled_batch)) limits.applicationBatches = request.app_controlled_batch != 0;
  if (changes(request.logging_control)) limits.leftOutOfSnapshot = request.logging_control != 0;
  if (changes(request.unacked_data_kbytes))
    limits.unackedPackets = unackedPacketLimit(topic, request.unacked_data_kbytes);
  for (const Changeable& changeable : changeables)
    if (changes(request.*changeable.field))
      topic.parameters.value.*changeable.field = request.*changeable.field;
}

}  // namespace

int vyrTxChangeTopicParameters(vyrTxTopic& topic, const Parameters* parameters, int* error) {
  if (parameters == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
  Parameters request = inCurrentLayout(parameters);
  if (request.header.api_version < versionWithMoreTopicChanges)
    request.logging_control = request.unacked_data_kbytes = VYR_VALUE_UNCHANGED;

  const ApiHold hold = vyr_tx_api_lock();
  if (!checkRequest(topic, request)) {
    vyr_log(topic.logger(), says::nothingChanged, topic.name);
    return fail(error, VYR_ERR_BAD_PARAMETER);
  }
  if (!tx_apply_acker_change(topic, request.num_ackers, request.num_mandatory_ackers)) {
    vyr_log(topic.logger(), says::ackersNotChanged, topic.name, request.num_ackers,
            request.num_mandatory_ackers);
    return fail(error, VYR_ERR_BAD_PARAMETER);
  }
  applyRequest(topic, request);
  if (twbCMClient* client = topic.instance.coordination)
    twbCMNotifyConfigStatChanged(*client, ConfigChange::topicParameters, &topic);
  vyr_log(topic.logger(), says::topicChanged, topic.name);
  return VYR_SUCCESS;
}

int set_tx_topic_nackers(const vyrTxTopicHandle& handle, std::int32_t ackers, int* error) {
  const HeldTopic held = holdTopic(handle);
  if (held.topic == nullptr || !held.topic->accepting) return fail(error, VYR_ERR_TOPIC_INVALID);
  const bool wasOff = held.topic->acks.ackersOff.exchange(ackers == 0);
  if (tx_apply_acker_change(*held.topic, std::max(ackers, 1), VYR_VALUE_UNCHANGED)) return VYR_SUCCESS;
  held.topic->acks.ackersOff = wasOff;
  return fail(error, VYR_ERR_BAD_PARAMETER);
}

int request_tx_topic_reliability(vyrTxTopic& topic, std::int32_t reliability, int* error) {
  if (!topic.failover || !within(reliability, VYR_RELIABLE_FAILOVER_PRIM, VYR_RELIABLE_FAILOVER_BU_RPLY))
    return fail(error, VYR_ERR_BAD_PARAMETER);
  topic.requestedReliability = reliability;
  schedule_tx_topic_fireout(topic);
  return VYR_SUCCESS;
}

}  // namespace kx::twb::tx
