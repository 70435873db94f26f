// The receiver's operations of vyr.h: the checks that they share, and the step to the file that does the
// work.
#include "lib/twb/include/vyr_receiver.h"
#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/log_config.h"
#include "lib/twb/src/receiver/delivery.h"
#include "lib/twb/src/receiver/groups.h"
#include "lib/twb/src/receiver/hand_over.h"
#include "lib/twb/src/receiver/instance_table.h"
#include "lib/twb/src/receiver/latency.h"
#include "lib/twb/src/receiver/life_cycle.h"
#include "lib/twb/src/receiver/message_filter.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/statistics.h"
#include "lib/twb/src/receiver/topics.h"

using namespace kx::twb;
using namespace kx::twb::rx;

namespace {

// This limit is in seconds and applies to the API lock; the next is in milliseconds and applies to
// a topic's operation lock.
constexpr double apiLockSeconds = 0.5;
constexpr std::int64_t operationLockMilli = 1000;

// The value 0 is not an identifier: it makes traced run the body without an OperationTrace.
enum Identifier {
  untraced = 0,
  initIdentifier = 450,
  createTopicIdentifier = 452,
  closeTopicIdentifier = 454,
  logLevelIdentifier = 456,
  configurationIdentifier = 457,
  statisticsIdentifier = 467,
  topicStatisticsIdentifier = 468,
  stopIdentifier = 470,
  latencyParametersIdentifier = 471,
  latencyInfoIdentifier = 472,
  messageNumberIdentifier = 477,
  membershipIdentifier = 478,
  resetIdentifier = 529,
  resetTopicIdentifier = 530,
};

// With mutexForAWhile the call gives up after apiLockSeconds and returns VYR_BUSY. Operations with
// none run without the API lock and must guard what they touch by other means, such as the topic's
// operation lock.
enum class Locking { mutex, mutexForAWhile, none };

// A name alone gives an untraced operation that holds the API mutex.
struct Operation {
  const char* name;
  Identifier identifier = untraced;
  Locking locking = Locking::mutex;
};

// A call whose handle was good. It keeps the records while it works.
struct Call {
  const char* name;
  int* error;
  // Declared ahead of the two references, so it is destroyed after them: when a call ends, its
  // hold on the topic and the instance is dropped while the API lock is still held. It stays empty
  // under Locking::none.
  ApiHold api{};
  InstanceRef instance{};
  TopicRef topic{};

  // The result for a code that is 0 or an error.
  int result(int code) const {
    setError(error, code);
    return code == 0 ? VYR_SUCCESS : VYR_FAILURE;
  }
  // Logs through the instance, so it may be used only while `instance` is set.
  int lacks(const char* parameter) const {
    vyr_log(instance->logger, message::parameterIsNull, parameter, name);
    return result(VYR_ERR_BAD_PARAMETER);
  }
  // The error pointer is handed on to the check, which is why callers return VYR_FAILURE on false
  // without setting a code themselves.
  bool isInitialised(const vyrStructHeader& header, const char* structure) const {
    return checkInitialised(header, structure, name, instance->logger, error);
  }
  // For a change to the whole instance `topic` is empty and a null pointer is passed. Without a
  // coordination client nothing is sent.
  void notifyManager(ConfigChange change) const {
    if (instance->coordination) twbCMNotifyConfigStatChanged(*instance->coordination, change, topic.get());
  }
};

// The outermost layer of the operations that use it. The body runs inside runOperation, and its
// return value passes through the trace if the operation has an identifier.
template <typename Body>
int traced(Operation operation, int* error, Body body) {
  return runOperation(operation.name, error, [&] {
    if (operation.identifier == untraced) return body();
    OperationTrace trace(operation.identifier);
    return trace.result(body());
  });
}

// Turns a handle into a running instance and calls the body with it. The order matters: the
// pointer is checked first, then the lock is taken, and only then is the handle read and looked
// up, so that the lookup reflects what happened while this call waited for the lock.
template <typename Body>
int onInstance(Operation operation, const std::int32_t* handle, int* error, Body body) {
  return traced(operation, error, [&] {
    if (handle == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
    Call call{operation.name, error};
    if (operation.locking == Locking::mutex) call.api = vyr_rx_api_lock();
    if (operation.locking == Locking::mutexForAWhile) call.api = vyr_rx_api_lock_timed(apiLockSeconds);
    // An empty hold is expected under Locking::none; otherwise it means that the lock was not
    // obtained. No error code is set here, so callers have to tell this case by the return value.
    if (operation.locking != Locking::none && !call.api) return VYR_BUSY;
    call.instance = findRunningInstance(*handle);
    if (!call.instance) return fail(error, VYR_ERR_INSTANCE_INVALID);
    const EntryAndExit logged(operation.name);
    // Cleared before the body, so that a body may simply return VYR_SUCCESS. A body that returns
    // VYR_BUSY likewise leaves the code at 0.
    setError(error, 0);
    return body(call);
  });
}

// Adds the topic lookup to onInstance. A null topic handle becomes a null instance handle, which
// onInstance refuses before the lambda could read handle->topic.
template <typename Body>
int onTopic(Operation operation, const vyrRxTopicHandle* handle, int* error, Body body) {
  return onInstance(operation, handle != nullptr ? &handle->instance : nullptr, error, [&](Call& call) {
    const std::int32_t slot = sharedSlot(handle->topic);
    call.topic = findTopic(*call.instance, slot);
    if (call.topic) return body(call);
    vyr_log(call.instance->logger, message::topicUnknown, slot, call.name);
    return call.result(VYR_ERR_TOPIC_INVALID);
  });
}

// Changes what belongs to the topic's operation lock.
template <typename Change>
int betweenDeliveries(const Call& call, Change change) {
  // Waits up to a second for the topic's operation lock. The hold lasts until the return, so the
  // whole change happens under it.
  const OperationHold operation(*call.instance, *call.topic, operationLockMilli, TopicOwner::application);
  if (!operation) {
    vyr_log(call.instance->logger, message::topicBusy, call.topic->name, call.name);
    return VYR_BUSY;
  }
  // Held in addition, and taken after the operation lock. Code that needs both should keep to this
  // order, or two threads could block each other.
  const auto filters = call.topic->holdFilters();
  change(*call.topic);
  return VYR_SUCCESS;
}

int changeMembership(const char* name, const std::int32_t* instance, const char* group, Membership change,
                     int* error) {
  // Joining and leaving share one identifier, so a trace does not tell them apart; the name does.
  return onInstance({name, membershipIdentifier}, instance, error, [&](Call& call) {
    return call.result(vyrRDoJoinLeaveGroup(*call.instance, group, 0, change));
  });
}

}  // namespace

// ---- Instances ----

int vyrRxInit(int32_t* instance, const vyrRConfig* config, vyrLogHandler on_log, void* log_user, int* error) {
  // Comes before the checks, so it takes place even when the call is then refused.
  vyr_log_lib_init();
  return traced({"vyrRxInit", initIdentifier}, error, [&] {
    // There is no instance yet whose logger could be used, so these refusals are reported by the
    // error code alone.
    if (instance == nullptr || config == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
    if (config->header.marker != VYR_STRUCT_MARKER) return fail(error, VYR_ERR_STRUCTURE_INIT);
    Call call{"vyrRxInit", error, vyr_rx_api_lock()};
    return call.result(_vyrR_init_all(call.api, *config, on_log, log_user, *instance));
  });
}

int vyrRxStop(int32_t* instance, int* error) {
  return traced({"vyrRxStop", stopIdentifier}, error, [&] {
    if (instance == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
    Call call{"vyrRxStop", error, vyr_rx_api_lock()};
    // Uses findInstance, where the other operations accept only what findRunningInstance yields.
    call.instance = findInstance(*instance);
    if (!call.instance) return fail(error, VYR_ERR_INSTANCE_INVALID);
    const EntryAndExit logged(call.name);
    return call.result(vyrRStop(call.api, *call.instance, *instance));
  });
}

int vyrRxJoinGroup(const int32_t* instance, const char* group, int* error) {
  return changeMembership("vyrRxJoinGroup", instance, group, Membership::join, error);
}

int vyrRxLeaveGroup(const int32_t* instance, const char* group, int* error) {
  return changeMembership("vyrRxLeaveGroup", instance, group, Membership::leave, error);
}

int vyrRxChangeConfigurationParameters(const int32_t* instance, int32_t count,
                                       const char* const* config_params, int* error) {
  return onInstance(
      {"vyrRxChangeConfigurationParameters", configurationIdentifier}, instance, error, [&](Call& call) {
        if (config_params == nullptr) return call.lacks("config_params");
        const bool allValid =
            changeAtRunTime(call.instance->advanced, config_params, count, call.instance->logger);
        // This and the notice to the manager also happen when allValid is false, since other
        // entries of the same call may have been applied. The caller still gets
        // VYR_ERR_CONFIG_ENTRY.
        followSampleRate(*call.instance);
        call.notifyManager(ConfigChange::parameters);
        return call.result(allValid ? 0 : VYR_ERR_CONFIG_ENTRY);
      });
}

int vyrRxChangeLogLevel(const int32_t* instance, int32_t log_level, int* error) {
  return onInstance({"vyrRxChangeLogLevel", logLevelIdentifier}, instance, error, [&](Call& call) {
    // Both ends of the range are valid: 0 and highestLogLevel itself.
    if (log_level < 0 || log_level > highestLogLevel) {
      vyr_log(call.instance->logger, message::badLogLevel, log_level);
      return call.result(VYR_ERR_BAD_PARAMETER);
    }
    // The present configuration is read first and written back with only the level changed. The
    // instance's own logLevel and the manager follow once the log has accepted it, so after a
    // failure logLevel still has its old value.
    VyrLogConfig configuration{.instanceName = call.instance->name, .id = applicationLog};
    if (vyr_log_get_config(configuration) != LogResult::ok) return call.result(VYR_ERR_LOG_NOT_CONFIGURED);
    configuration.level = log_level;
    if (vyr_log_config_set(configuration, true) != LogResult::ok) return call.result(VYR_ERR_LOG_GENERAL);
    call.instance->logLevel = log_level;
    call.notifyManager(ConfigChange::logLevel);
    return VYR_SUCCESS;
  });
}

// ---- Topics ----

int vyrRxCreateTopic(const int32_t* instance, const vyrRxTopicParameters* topic_params,
                     vyrRxTopicHandle* topic_r, int* error) {
  return onInstance({"vyrRxCreateTopic", createTopicIdentifier}, instance, error, [&](Call& call) {
    if (topic_params == nullptr) return call.lacks("topic_params");
    if (topic_r == nullptr) return call.lacks("topic_r");
    if (!call.isInitialised(topic_params->header, "vyrRxTopicParameters")) return VYR_FAILURE;
    // Written before the topic is created, so it is filled in even if creation fails. Callers must
    // go by the result, not by the handle's contents. Later calls find the instance through this
    // field.
    topic_r->instance = call.instance->slot;
    return call.result(_vyrRCreateTopic(call.api, *call.instance, *topic_params, topic_r->topic));
  });
}

int vyrRxCloseTopic(vyrRxTopicHandle* topic, int* error) {
  return onTopic({"vyrRxCloseTopic", closeTopicIdentifier}, topic, error, [&](Call& call) {
    // A false result becomes VYR_BUSY with the error code at 0, so a caller that looks only at the
    // code would miss it.
    return closeTopic(call.api, *call.instance, *call.topic, topic->topic) ? VYR_SUCCESS : VYR_BUSY;
  });
}

int rx_topic_add_label(const vyrRxTopicHandle* topic, uint32_t label, int* error) {
  // Takes no API lock, because betweenDeliveries guards the labels with the topic's own locks. The
  // same holds for the bitmap tests and flow patterns below.
  return onTopic({"rx_topic_add_label", untraced, Locking::none}, topic, error, [&](Call& call) {
    return betweenDeliveries(call, [&](vyrRxTopic& held) { addLabel(held.labels, label); });
  });
}

int rx_topic_add_bitmap_test(const vyrRxTopicHandle* topic, int32_t byte_index, uint8_t mask, int* error) {
  return onTopic({"rx_topic_add_bitmap_test", untraced, Locking::none}, topic, error, [&](Call& call) {
    // Must come before the cast to std::size_t, which would turn -1 into the largest possible
    // index.
    if (byte_index < 0) return call.result(VYR_ERR_BAD_PARAMETER);
    return betweenDeliveries(call, [&](vyrRxTopic& held) {
      held.bitmapTests.push_back({static_cast<std::size_t>(byte_index), mask});
    });
  });
}

int rx_topic_add_flow_pattern(const vyrRxTopicHandle* topic, const char* pattern, int* error) {
  return onTopic({"rx_topic_add_flow_pattern", untraced, Locking::none}, topic, error, [&](Call& call) {
    if (pattern == nullptr) return call.lacks("pattern");
    return betweenDeliveries(call, [&](vyrRxTopic& held) { addFlowPattern(held.flowFilter, pattern); });
  });
}

int vyr_RxSetMsgSqn(const vyrRxTopicHandle* topic, uint64_t msg_sqn, int* error) {
  return onTopic({"vyr_RxSetMsgSqn", messageNumberIdentifier, Locking::none}, topic, error, [&](Call& call) {
    // Only a failover topic accepts a message number. For others the refusal is logged with the
    // topic's reliability level.
    if (call.topic->isFailover())
      return betweenDeliveries(call, [&](vyrRxTopic& held) { held.nextMessage = msg_sqn; });
    vyr_log(call.instance->logger, message::notAFailoverTopic, call.topic->name,
            call.topic->parameters.reliability_level);
    return call.result(VYR_ERR_BAD_PARAMETER);
  });
}

// ---- Packets and messages ----

int rx_topic_take_packet(const vyrRxTopicHandle* topic, vyrPacket** packet, int32_t wait_milli, int* error) {
  // Done ahead of the handle checks, so that the caller finds null after every failure.
  if (packet != nullptr) *packet = nullptr;
  return onTopic({"rx_topic_take_packet", untraced, Locking::none}, topic, error, [&](Call& call) {
    if (packet == nullptr) return call.lacks("packet");
    if (!call.topic->isQueued()) return call.result(VYR_ERR_BAD_PARAMETER);
    // From here on lacks and isInitialised must not be called, since both log through
    // call.instance. call.topic still keeps the topic alive during the wait.
    call.instance.reset();  // a stop need not wait for this thread to free it
    *packet = takeFromQueue(*call.topic, wait_milli);
    // Null from a topic that is not closing means that the wait brought nothing: the call succeeds
    // with a null packet. A packet that was obtained is handed out with code 0 even if the topic
    // is closing by then.
    return call.result(*packet == nullptr && call.topic->closing ? VYR_ERR_TOPIC_CLOSED : 0);
  });
}

int vyrRxReturnPacket(vyrPacket* packet, int* error) {
  return traced({"vyrRxReturnPacket"}, error, [&] {
    if (packet == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
    setError(error, 0);
    // Valid only for packets that are part of a PacketRecord; a vyrPacket that the application
    // built itself must not be passed in.
    auto& record = static_cast<PacketRecord&>(*packet);
    // The instance may be gone by now, in which case null is passed in its place. A packet without
    // a topicHold is left alone and reported as a success.
    if (record.topicHold) return_rx_packet(record.topicHold->instance.lock().get(), record);
    return VYR_SUCCESS;
  });
}

int vyrRxGetMessageProperties(const vyrMessage* message, int32_t* count, vyrMessageProperty* properties,
                              int32_t length, int* error) {
  // Works on the message alone, without handle, lock or trace. A null `properties` is accepted if
  // length is 0. On a failure *count is not written.
  if (message == nullptr || message->stream_info == nullptr || count == nullptr || length < 0 ||
      (length > 0 && properties == nullptr))
    return fail(error, VYR_ERR_BAD_PARAMETER);
  const bool enabled = message->stream_info->msg_properties_enabled != 0;
  // Checked before the properties are read, so that a header too short for the block's head is
  // refused. With properties disabled the length does not matter and the count is 0.
  if (enabled && message->header_length < propertyBlockHeadLength) return fail(error, VYR_ERR_BAD_PARAMETER);
  *count = enabled ? get_msg_properties(*message, {properties, static_cast<std::size_t>(length)}) : 0;
  setError(error, 0);
  return VYR_SUCCESS;
}

// ---- Statistics ----

int vyrRxGetStatistics(const int32_t* instance, vyrRxStatistics* report, int with_streams, int* error) {
  return onInstance({"vyrRxGetStatistics", statisticsIdentifier}, instance, error, [&](Call& call) {
    if (report == nullptr) return call.lacks("report");
    vyr_RxGetStatistics(*call.instance, *report, with_streams != 0);
    return VYR_SUCCESS;
  });
}

int vyrRxGetTopicStatistics(const vyrRxTopicHandle* topic, vyrRxTopicStatistics* report, int* error) {
  return onTopic({"vyrRxGetTopicStatistics", topicStatisticsIdentifier}, topic, error, [&](Call& call) {
    if (report == nullptr) return call.lacks("report");
    vyr_RxGetTopicStatistics(*call.instance, *call.topic, *report);
    return VYR_SUCCESS;
  });
}

int vyr_RxGetConfigurationStatistics(const int32_t* instance, vyrRConfigStatistics* config, int* error) {
  // Runs untraced but under the API mutex, by the defaults of Operation.
  return onInstance({"vyrRxGetConfigurationStatistics"}, instance, error, [&](Call& call) {
    if (config == nullptr) return call.lacks("config");
    fillConfigurationStatistics(*call.instance, *config);
    return VYR_SUCCESS;
  });
}

int vyrRxResetStatistics(const int32_t* instance, int* error) {
  return onInstance({"vyrRxResetStatistics", resetIdentifier}, instance, error, [&](Call& call) {
    reset_rx_instance_stats(*call.instance);
    return VYR_SUCCESS;
  });
}

int vyrRxResetTopicStatistics(const vyrRxTopicHandle* topic, int* error) {
  return onTopic({"vyrRxResetTopicStatistics", resetTopicIdentifier}, topic, error, [&](Call& call) {
    reset_rx_topic_stats(*call.instance, *call.topic);
    return VYR_SUCCESS;
  });
}

// ---- Latency monitoring ----

int vyrRxSetLatencyMonitoringParams(const vyrRxTopicHandle* topic, const vyrLatencyMonParams* mon_params,
                                    int* error) {
  return onTopic({"vyrRxSetLatencyMonitoringParams", latencyParametersIdentifier}, topic, error,
                 [&](Call& call) {
                   if (mon_params == nullptr) return call.lacks("mon_params");
                   if (!call.isInitialised(mon_params->header, "vyrLatencyMonParams")) return VYR_FAILURE;
                   const int code = setLatencyMonitoring(*call.instance, *call.topic, *mon_params);
                   // The manager hears only of parameters that were accepted. As call.topic is set
                   // here, the notice names the topic.
                   if (code == 0) call.notifyManager(ConfigChange::latencyMonitoring);
                   return call.result(code);
                 });
}

int vyrRxGetLatencyMonitoringParams(const vyrRxTopicHandle* topic, vyrLatencyMonParams* mon_params,
                                    int* error) {
  // Returns VYR_BUSY if the API lock is not free within half a second.
  return onTopic({"vyrRxGetLatencyMonitoringParams", untraced, Locking::mutexForAWhile}, topic, error,
                 [&](Call& call) {
                   if (mon_params == nullptr) return call.lacks("mon_params");
                   TopicLatency& latency = call.topic->latency;
                   const std::lock_guard hold(latency.lock);
                   // Without parameters only monitor_level is written, and the other fields keep
                   // what the caller had in them. So a level of 0 has to be checked before the
                   // rest is read.
                   if (latency.parameters)
                     *mon_params = *latency.parameters;
                   else
                     mon_params->monitor_level = 0;
                   return VYR_SUCCESS;
                 });
}

int vyrRxGetLatencyInfo(const vyrRxTopicHandle* topic, vyrRxLatencyInfo* latency_info, int* error) {
  return onTopic({"vyrRxGetLatencyInfo", latencyInfoIdentifier}, topic, error, [&](Call& call) {
    if (latency_info == nullptr) return call.lacks("latency_info");
    return call.result(
        vyr_RxGetLatencyInfo(*call.instance, *call.topic, *latency_info) ? 0 : VYR_ERR_BAD_PARAMETER);
  });
}

int vyr_RxSetR2ProcTime(const vyrRxTopicHandle* topic, const vyrPacket* packet, int* error) {
  // Needs no API lock; the reference in call.topic keeps the topic alive while the sample is
  // taken.
  return onTopic({"vyr_RxSetR2ProcTime", untraced, Locking::none}, topic, error, [&](Call& call) {
    if (packet == nullptr) return call.lacks("packet");
    // A packet of the late join's own has no buffer of ours.
    const bool ours = (packet->flags & VYR_PACKET_FROM_STORE) == 0;
    // receive_packet is read as a vyrRxPacket only if the flag is absent. A packet from the store
    // gets 0, the value that a buffer also has when it was not sampled.
    const double queuedAt =
        ours ? static_cast<const vyrRxPacket*>(packet->receive_packet)->processingTime : 0;
    sampleProcessing(*call.instance, *call.topic, packet->receive_time, queuedAt);
    return VYR_SUCCESS;
  });
}
