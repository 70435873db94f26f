// The public operations, but for those of instance_creation.cpp, instance_stop.cpp and submit.cpp.
#include "lib/twb/src/cluster/balancer/load_balancer.h"
#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/log_config.h"
#include "lib/twb/src/foundation/monitor.h"
#include "lib/twb/src/transmitter/operation_checks.h"
#include "lib/twb/src/transmitter/parameter_check.h"
#include "lib/twb/src/transmitter/statistics.h"
#include "lib/twb/src/transmitter/topic_closing.h"
#include "lib/twb/src/transmitter/topic_creation.h"

using namespace kx::twb;
using namespace kx::twb::tx;

namespace {

enum Identifier {
  traceCloseTopic = 487,
  traceChangeLogLevel = 491,
  traceChangeConfiguration = 492,
  traceGetStatistics = 495,
  traceGetTopicStatistics = 496,
  traceSetLatencyMonitoring = 499,
  traceGetLatencyInfo = 500,
  traceResetStatistics = 531,
  traceResetTopicStatistics = 532,
  traceGetAckStatistics = 534,
};

template <typename Body>
int traced(Identifier identifier, const char* name, int* error, Body&& body) {
  return runOperation(name, error, [&] {
    OperationTrace trace(identifier, name);
    return trace.result(body());
  });
}

// The same under the transmitter API mutex. What only reads or resets reports does without: a callback that
// is waited for may call it.
template <typename Body>
int serialised(Identifier identifier, const char* name, int* error, Body&& body) {
  return traced(identifier, name, error, [&] {
    ApiHold hold = vyr_tx_api_lock();
    return body(hold);
  });
}

template <typename... Arguments>
int refuse(const VyrTxInstance& instance, int* error, const LogMessage& message,
           const Arguments&... arguments) {
  vyr_log(instance.logger(), message, arguments...);
  return fail(error, VYR_ERR_BAD_PARAMETER);
}

void tellManager(VyrTxInstance& instance, ConfigChange change, vyrTxTopic* topic = nullptr) {
  if (twbCMClient* client = instance.coordination) twbCMNotifyConfigStatChanged(*client, change, topic);
}

bool isInitialised(const vyrTxTopicParameters* parameters) {
  if (parameters == nullptr || parameters->header.marker != VYR_STRUCT_MARKER) return false;
  const bool ignoresDestination =
      parameters->transport == VYR_TRANSPORT_MBU || parameters->transport == VYR_TRANSPORT_MBU_LB;
  return ignoresDestination || parameters->destination_info == nullptr ||
         parameters->destination_info->header.marker == VYR_STRUCT_MARKER;
}

void followSampleRate(VyrTxInstance& instance) {
  const std::int32_t rate = instance.settings.LatencyMonSampleRate;
  if (rate > 0 && rate != instance.sampler.sampleRate)
    vyr_log(instance.logger(), says::sampleRateChanged, instance.sampler.sampleRate.exchange(rate), rate);
}

}  // namespace

int vyrTxCreateTopic(const int32_t* instance, const vyrTxTopicParameters* parameters, vyrTxTopicHandle* topic,
                     int* error) {
  return runOperation(__func__, error, [&] {
    if (instance == nullptr || topic == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
    if (isInitialised(parameters)) return vyrT_Create_Topic(*instance, parameters, *topic, nullptr, error);
    *topic = {-1, -1};
    return fail(error, VYR_ERR_STRUCTURE_INIT);
  });
}

int vyrTxCloseTopic(const vyrTxTopicHandle* topic, int32_t linger_milli, int* error) {
  return serialised(traceCloseTopic, __func__, error, [&](ApiHold& hold) {
    const HeldTopic held = topicOfOperation(topic, error);
    if (held.topic == nullptr) return VYR_FAILURE;
    if (!held.topic->accepting) return fail(error, VYR_ERR_TOPIC_CLOSED);
    close_tx_topic(*held.topic, linger_milli);
    if (held.instance->usesMonitor)
      monitorTxCloseTopic(hold, {held.instance->number, held.topic->slot}, held.topic->monitorWord);
    return succeed(error);
  });
}

int vyrTxChangeConfigurationParameters(const int32_t* instance, int32_t count, const char* const* texts,
                                       int* error) {
  return serialised(traceChangeConfiguration, __func__, error, [&](ApiHold&) {
    const std::shared_ptr<VyrTxInstance> held = instanceOfOperation(instance, error);
    if (held == nullptr) return VYR_FAILURE;
    if (count < 1 || texts == nullptr) return refuse(*held, error, says::changeCountNotValid, count);
    int result = succeed(error);
    for (const char* text : std::span(texts, static_cast<std::size_t>(count)))
      if (text != nullptr && !vyr_tx_parse_config_line(text, held->settings))
        result = refuse(*held, error, says::changeRefused, text);
    followSampleRate(*held);
    tellManager(*held, ConfigChange::parameters);
    return result;
  });
}

int vyrTxChangeLogLevel(const int32_t* instance, int32_t level, int* error) {
  return serialised(traceChangeLogLevel, __func__, error, [&](ApiHold&) {
    const std::shared_ptr<VyrTxInstance> held = instanceOfOperation(instance, error);
    if (held == nullptr) return VYR_FAILURE;
    if (!within(level, 0, static_cast<std::int32_t>(Level::trace)))
      return refuse(*held, error, says::logLevelNotValid, level);
    VyrLogConfig config{.instanceName = held->log.name, .id = applicationLog};
    if (vyr_log_get_config(config) != LogResult::ok) return fail(error, VYR_ERR_BAD_PARAMETER);
    config.level = level;
    if (vyr_log_config_set(config, true) != LogResult::ok) return fail(error, VYR_ERR_BAD_PARAMETER);
    held->config.LogLevel = level;
    tellManager(*held, ConfigChange::logLevel);
    return succeed(error);
  });
}

int vyrTxGetStatistics(const int32_t* instance, vyrTxStatistics* report, int with_topics, int* error) {
  return traced(traceGetStatistics, __func__, error,
                [&] { return vyr_TxGetStatistics(instance, report, with_topics != 0, error); });
}

int vyrTxGetTopicStatistics(const vyrTxTopicHandle* topic, vyrTxTopicStatistics* report, int* error) {
  return traced(traceGetTopicStatistics, __func__, error,
                [&] { return vyr_TxGetTopicStatistics(topic, report, error); });
}

int vyrTxGetTopicAckStatistics(const vyrTxTopicHandle* topic, vyrTxTopicAckStatistics* report, int* error) {
  const char* const name = __func__;
  return traced(traceGetAckStatistics, name, error, [&] {
    if (topic == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
    const HeldTopic held = holdTopic(*topic);
    if (held.instance == nullptr) return fail(error, refusalOf(topic->instance));
    if (held.topic == nullptr || !held.topic->accepting) {
      vyr_log(held.instance->logger(), says::topicUnknown, name, topic->slot);
      return fail(error, VYR_ERR_TOPIC_INVALID);
    }
    if (!isGiven(report, "report", name, *held.instance, error)) return VYR_FAILURE;
    fillAckStatistics(*held.topic, *report);
    return succeed(error);
  });
}

int vyrTxResetStatistics(const int32_t* instance, int* error) {
  return traced(traceResetStatistics, __func__, error, [&] {
    const std::shared_ptr<VyrTxInstance> held = instanceOfOperation(instance, error);
    if (held == nullptr) return VYR_FAILURE;
    resetInstanceStatistics(*held);
    return succeed(error);
  });
}

int vyrTxResetTopicStatistics(const vyrTxTopicHandle* topic, int* error) {
  return traced(traceResetTopicStatistics, __func__, error, [&] {
    const HeldTopic held = topicOfOperation(topic, error);
    if (held.topic == nullptr) return VYR_FAILURE;
    reset_tx_topic_stats(*held.topic);
    if (held.topic->balanced != nullptr)
      vyrlb_partitions_apply(*held.topic->balanced, PartitionOperation::resetStatistics, {}, nullptr);
    return succeed(error);
  });
}

int vyrTxSetLatencyMonitoringParams(const vyrTxTopicHandle* topic, const vyrLatencyMonParams* mon_params,
                                    int* error) {
  const char* const name = __func__;
  return serialised(traceSetLatencyMonitoring, name, error, [&](ApiHold&) {
    const HeldTopic held = topicOfOperation(topic, error);
    if (held.topic == nullptr || !isGiven(mon_params, "mon_params", name, *held.instance, error) ||
        !checkInitialised(mon_params->header, "vyrLatencyMonParams", name, held.instance->logger(), error))
      return VYR_FAILURE;
    if (!within(mon_params->monitor_level, 0, monitorPacking)) return fail(error, VYR_ERR_BAD_PARAMETER);

    vyrTxTopic& record = *held.topic;
    const int result =
        record.balanced != nullptr
            ? vyrlb_partitions_apply(*record.balanced, PartitionOperation::setLatencyMonitoring,
                                     {.monitoring = mon_params}, error)
            : set_tx_topic_latency_mon(record, *mon_params, error);
    if (result != VYR_SUCCESS) return result;
    {
      const std::lock_guard hold(record.latency.lock);
      record.latency.parameters = *mon_params;
    }
    tellManager(*held.instance, ConfigChange::latencyMonitoring, &record);
    return succeed(error);
  });
}

int vyrTxGetLatencyMonitoringParams(const vyrTxTopicHandle* topic, vyrLatencyMonParams* mon_params,
                                    int* error) {
  const char* const name = __func__;
  return runOperation(name, error, [&] {
    const HeldTopic held = topicOfOperation(topic, error);
    if (held.topic == nullptr || !isGiven(mon_params, "mon_params", name, *held.instance, error))
      return VYR_FAILURE;
    LatencyMonitor& monitor = held.topic->latency;
    const std::lock_guard hold(monitor.lock);
    if (monitor.parameters)
      *mon_params = *monitor.parameters;
    else
      mon_params->monitor_level = 0;
    return succeed(error);
  });
}

int vyrTxGetLatencyInfo(const vyrTxTopicHandle* topic, vyrTxLatencyInfo* latency_info, int* error) {
  return traced(traceGetLatencyInfo, __func__, error,
                [&] { return vyr_TxGetLatencyInfo(topic, latency_info, error); });
}
