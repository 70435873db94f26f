/*
 * Creates a topic: copies the caller's parameters into a new record, takes the record through a
 * fixed chain of steps, and enters it in the instance's table. Until that entry the record is
 * private, so a failing step needs only its retrieval and topic map undone. The steps hand results
 * on through the record, which makes their order part of the design. After the entry, the
 * retrieval is let go on, and the coordination client and the monitor are told where there are
 * any.
 */
#include <cstring>

#include "lib/twb/src/cluster/selector/selector.h"
#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/monitor.h"
#include "lib/twb/src/receiver/message_store.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/print_outs.h"
#include "lib/twb/src/receiver/streams.h"
#include "lib/twb/src/receiver/structure_defaults.h"
#include "lib/twb/src/receiver/topic_mapping.h"
#include "lib/twb/src/receiver/topics.h"

namespace kx::twb::rx {
namespace {

constexpr int createIdentifier = 480;
constexpr std::size_t firstPropertyRecords = 64;

// ---- The check of the parameters ----

template <typename... Arguments>
bool refuse(const VyrRxInstance& instance, const LogMessage& text, const Arguments&... arguments) {
  // Gives false whatever it logs, so that a check can log and fail in one return.
  vyr_log(instance.logger, text, arguments...);
  return false;
}

bool isOneOf(std::int32_t value, std::initializer_list<std::int32_t> valid) {
  return std::ranges::find(valid, value) != valid.end();
}

// A stream set needs a name only to have it mapped.
bool checkName(const VyrRxInstance& instance, const vyrRxTopicParameters& parameters) {
  // Runs after the topic map is resolved, so it judges the name that the manager may have put in.
  // The new topic is not in the table yet and cannot be taken for its own double.
  const std::string_view name = textOf(parameters.topic_name);
  if (parameters.accept_stream != nullptr && parameters.tmap_level == TWBCM_TMAP_DISABLED) return true;
  if (name.size() > longestTopicName)
    return refuse(instance, message::topicNameTooLong, name, name.size(), longestTopicName);
  if (parameters.accept_stream != nullptr && name.empty()) return refuse(instance, message::mappingNeedsName);
  const TopicRef other = find_topic_by_name(instance, name);
  return !other || refuse(instance, message::topicExists, name, other->slot);
}

// The callback that is set decides how packets are delivered, so none is refused just as two or
// three are: on_message with on_data adds up to 2.
bool hasOneCallback(Logger logger, const vyrRxTopicParameters& parameters) {
  if ((parameters.on_message != nullptr) + (parameters.on_packet != nullptr) +
          (parameters.on_data != nullptr) ==
      1)
    return true;
  vyr_log(logger, message::notOneCallback, textOf(parameters.topic_name), addressOf(parameters.on_message),
          addressOf(parameters.on_packet), addressOf(parameters.on_data));
  return false;
}

bool checkModes(const VyrRxInstance& instance, const vyrRxTopicParameters& parameters) {
  const std::string_view name = textOf(parameters.topic_name);
  const std::int32_t reliability = parameters.reliability_level;
  if (reliability == VYR_UNRELIABLE && parameters.stream_join_backtrack > 0)
    return refuse(instance, message::backtrackUnreliable);
  if (!isOneOf(reliability,
               {VYR_UNRELIABLE, VYR_RELIABLE_NOT_ORDERED, VYR_RELIABLE_ORDERED, VYR_RELIABLE_FAILOVER}))
    return refuse(instance, message::badReliability, name, reliability);
  if (!hasOneCallback(instance.logger, parameters)) return false;
  // deriveModes uses this value as an array index, so a value outside the range must not get past
  // here.
  if (parameters.brisk_lane_mode < VYR_BKL_MODE_DISABLED || parameters.brisk_lane_mode > VYR_BKL_MODE_NAME)
    return refuse(instance, message::badBrisklaneMode, name, parameters.brisk_lane_mode);
  if (!isOneOf(parameters.filter_by_stream_mode, {VYR_FILTER_BY_STREAM_NONE, VYR_FILTER_BY_STREAM_BKL,
                                                  VYR_FILTER_BY_STREAM_PROPERTIES, VYR_FILTER_BY_STREAM_ALL}))
    return refuse(instance, message::badFilterByStreamMode, name, parameters.filter_by_stream_mode);
  // A failover topic never numbers by stream, whatever the policy says, so its policy is not
  // checked.
  if (reliability != VYR_RELIABLE_FAILOVER &&
      !isOneOf(parameters.msg_sqn_policy, {VYR_MSG_SQN_BY_TOPIC, VYR_MSG_SQN_BY_STREAM}))
    return refuse(instance, message::badNumberingPolicy, name, parameters.msg_sqn_policy);
  return isOneOf(parameters.logging_control, {0, 1}) ||
         refuse(instance, message::badLoggingControl, name, parameters.logging_control);
}

// ---- The steps. Each gives 0 or a VYR_ERR_ code ----

int check_rx_topic_params(VyrRxInstance& instance, vyrRxTopic& topic) {
  // Printed before the checks, so that the log also shows parameters that are refused.
  print_rx_topic_params(topic.parameters, instance.logger);
  return checkName(instance, topic.parameters) && checkModes(instance, topic.parameters)
             ? VYR_SUCCESS
             : VYR_ERR_BAD_PARAMETER;
}

// Appends while the table is below the limit, and only then reuses the first free slot. With a
// limit of 3, a table of 2 gives slot 2; a table of 3 whose slot 1 is free gives 1; one with none
// free gives 3, which is refused. The slot is only chosen here, and enterInTable fills it, so the
// table must not change in between.
int chooseSlot(VyrRxInstance& instance, vyrRxTopic& topic) {
  const std::vector<TopicRef>& topics = instance.topics;
  const std::int32_t limit = instance.advanced.MaxTopicsPerInstance;
  const auto place = std::ssize(topics) < limit ? topics.end() : std::ranges::find(topics, nullptr);
  topic.slot = static_cast<std::int32_t>(place - topics.begin());
  if (topic.slot < limit) return VYR_SUCCESS;
  vyr_log(instance.logger, message::tooManyTopics, textOf(topic.parameters.topic_name), limit);
  return VYR_ERR_INTERNAL_LIMIT;
}

int giveNames(VyrRxInstance& instance, vyrRxTopic& topic) {
  vyrRxTopicParameters& parameters = topic.parameters;
  if (!topic.isStreamSet()) topic.name = textOf(parameters.topic_name);
  // Made before the map is resolved, so a default name keeps the topic name that the caller gave.
  // Topic 3 of instance 0 becomes name#0.3, or StreamSet#0.3 for a stream set.
  topic.objectName = parameters.object_name != nullptr
                         ? parameters.object_name
                         : formatted("%s#%d.%d", topic.isStreamSet() ? "StreamSet" : topic.name.c_str(),
                                     instance.slot, topic.slot);
  // The parameters must point to the record's own string, as the caller's need not outlive the
  // call.
  parameters.object_name = topic.objectName.c_str();
  return VYR_SUCCESS;
}

// The topic's choice wins unless it is the default. Whatever is then not plainly off counts as on,
// so a default on both sides means on.
int feedbackModeOf(std::int32_t ofTopic, std::int32_t ofInstance) {
  const std::int32_t value = ofTopic == VYR_RX_FEEDBACK_DEFAULT ? ofInstance : ofTopic;
  return value == VYR_RX_FEEDBACK_OFF ? VYR_RX_FEEDBACK_OFF : VYR_RX_FEEDBACK_ON;
}

int deriveModes(VyrRxInstance& instance, vyrRxTopic& topic) {
  // Indexed by the Brisklane mode, which checkModes has limited to these four.
  constexpr int flagOfMode[] = {0, filtersLabels, filtersBitmaps, filtersNames};
  const vyrRxTopicParameters& parameters = topic.parameters;
  const std::int32_t byStream = parameters.filter_by_stream_mode;
  topic.anyBrisklane = byStream == VYR_FILTER_BY_STREAM_BKL || byStream == VYR_FILTER_BY_STREAM_ALL;
  topic.anyProperties = byStream == VYR_FILTER_BY_STREAM_PROPERTIES || byStream == VYR_FILTER_BY_STREAM_ALL;
  // A stream may then use whichever kind of filter it likes, so all three bits are set: 1 + 4 + 8
  // = 13, which bkl_mode_from_flags reports as the name mode.
  topic.brisklaneFlags = topic.anyBrisklane ? filtersLabels | filtersBitmaps | filtersNames
                                            : flagOfMode[parameters.brisk_lane_mode];
  topic.properties = parameters.enable_msg_properties != 0 || topic.anyProperties;
  topic.flowFilter.hash = parameters.flow_hash;
  topic.ackMode = feedbackModeOf(parameters.ackFeedback, instance.config.basic.ackFeedback);
  topic.nakMode = feedbackModeOf(parameters.nackFeedback, instance.config.basic.nackFeedback);
  topic.events.application = {parameters.on_event, parameters.event_user};
  return VYR_SUCCESS;
}

int compileSelector(VyrRxInstance& instance, vyrRxTopic& topic) {
  const vyrMsgSelector* selector = topic.parameters.msg_selector;
  if (selector == nullptr) return VYR_SUCCESS;
  // Set by deriveModes, which must therefore run first. A selector works on message properties, so
  // without them it is an error and is not ignored.
  if (!topic.properties) {
    vyr_log(instance.logger, message::selectorNeedsProperties, topic.name);
    return VYR_ERR_BAD_PARAMETER;
  }
  char reason[512];
  topic.selector = MsgSelCreate(selector, reason);
  if (!topic.selector) {
    vyr_log(instance.logger, message::badSelector, topic.name, reason, selector->selector,
            selector->app_filters_length, addressOf(selector->all_props_filter));
    return VYR_ERR_BAD_PARAMETER;
  }
  // Sized only for a topic with a selector; without one the table stays empty.
  topic.propertyTable.resize(firstPropertyRecords);
  return VYR_SUCCESS;
}

// So that nothing can fail once the retrieval runs.
int makeRoomInTable(VyrRxInstance& instance, vyrRxTopic&) {
  // With room to spare, the later emplace_back in enterInTable cannot reallocate and so cannot run
  // out of memory. A full table of 8 grows to room for 17, and the added 1 lets an empty one grow
  // too. Growing moves the entries, hence both locks, in the same order as in enterInTable.
  if (instance.topics.size() < instance.topics.capacity()) return VYR_SUCCESS;
  const RwHold table(instance.streams.lock, RwHold::exclusive);
  const std::lock_guard hold(instance.topicsLock);
  instance.topics.reserve(2 * instance.topics.size() + 1);
  return VYR_SUCCESS;
}

int build(VyrRxInstance& instance, vyrRxTopic& topic) try {
  // The order matters. The manager is told the slot, and may change the name, so the slot comes
  // before the map and the checks after it. The checks protect deriveModes, which in turn settles
  // the properties for compileSelector. Starting the retrieval is last, when no other step can
  // fail. The first code that is not 0 ends the chain, and the caller cleans up.
  for (const auto step : {chooseSlot, giveNames, resolveTopicMap, check_rx_topic_params, createRetrieval,
                          deriveModes, compileSelector, applyTopicMap, makeRoomInTable, startRetrieval})
    if (const int code = step(instance, topic)) return code;
  return VYR_SUCCESS;
} catch (const std::bad_alloc&) {
  logAllocationFailure(instance.logger, "_vyrRCreateTopic");
  return VYR_ERR_MEMORY;
}

// ---- Round them ----

TopicRef makeRecord(VyrRxInstance& instance, const vyrRxTopicParameters& given) {
  const auto topic = std::make_shared<vyrRxTopic>();
  topic->instance = instance.weak_from_this();
  topic->instanceSlot = instance.slot;
  // A caller of an older version has a shorter structure, so only its own part is read. The fields
  // beyond it keep the zeros that the record began with.
  std::memcpy(&topic->parameters, &given, rxTopicParametersSize(given.header.api_version));
  // The caller may have filled the whole array; later code reads it as a terminated string.
  topic->parameters.topic_name[sizeof given.topic_name - 1] = '\0';
  return topic;
}

void enterInTable(VyrRxInstance& instance, const TopicRef& topic) {
  const RwHold table(instance.streams.lock, RwHold::exclusive);
  {
    const std::lock_guard hold(instance.topicsLock);
    // The slot is either one past the end or a free one within the table, so at most one entry is
    // added.
    if (topic->slot == std::ssize(instance.topics)) instance.topics.emplace_back();
    instance.topics[topic->slot] = topic;
  }
  // Counts slots, free ones included, and not open topics.
  instance.topicCount = static_cast<std::int32_t>(instance.topics.size());
  flush_rejected_streams(instance, "vyrRxCreateTopic");
}

// The plug-in may put its own listener into the copy. The topic may be closed while the hook runs.
void showToMonitor(ApiHold& api, vyrRxTopic& topic) {
  // The application's listener is taken out of the copy, so whatever stands there after the hook
  // is the plug-in's. The event lock is taken only afterwards and is not held while foreign code
  // runs.
  vyrRxTopicParameters copy = topic.parameters;
  copy.on_event = nullptr;
  copy.event_user = nullptr;
  monitorCreateTopic(api, copy, {topic.instanceSlot, topic.slot});
  const std::lock_guard hold(topic.events.lock);
  topic.events.monitor = {copy.on_event, copy.event_user};
}

}  // namespace

int _vyrRCreateTopic(ApiHold& api, VyrRxInstance& instance, const vyrRxTopicParameters& given,
                     std::int32_t& slot) {
  const OperationTrace trace(createIdentifier);
  // Stays -1 if the creation fails.
  sharedSlot(slot) = -1;
  const TopicRef topic = makeRecord(instance, given);
  // The cleanup is the same whichever step failed, so it must cope with a retrieval or map that
  // was never made. The record itself goes with its last reference.
  if (const int code = build(instance, *topic)) {
    freeRetrieval(*topic);
    removeTopicMap(instance, *topic);
    return code;
  }
  printCreatedTopic(*topic, instance.logger);
  // Written before the topic enters the table, because from then on other threads can find it and
  // the application may already need its number.
  sharedSlot(slot) = topic->slot;
  enterInTable(instance, topic);
  letRetrievalProceed(*topic);
  if (instance.coordination) twbCMNotifyCreateVyrRxTopic(*instance.coordination, *topic);
  // Comes last, since the topic may be gone from the table afterwards; the local reference keeps
  // the record alive until the return.
  if (instance.monitored) showToMonitor(api, *topic);
  return VYR_SUCCESS;
}

}  // namespace kx::twb::rx
