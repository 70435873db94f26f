#include "lib/twb/src/receiver/topics.h"

#include <ranges>

#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/monitor.h"
#include "lib/twb/src/receiver/delivery.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/hand_over.h"
#include "lib/twb/src/receiver/latency.h"
#include "lib/twb/src/receiver/message_store.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/streams.h"
#include "lib/twb/src/receiver/topic_mapping.h"

namespace kx::twb::rx {
namespace {

constexpr std::int64_t stepsForEvents = 25;
constexpr std::int32_t retrievalStopMilli = 1000, deliveryEndMilli = 500;

// From now on no stream is accepted for the topic, and no pass begins on it.
void markClosing(VyrRxInstance& instance, vyrRxTopic& topic) {
  const std::lock_guard hold(instance.delivery.lock);
  topic.closing = true;
}

// The operation lock is never given back.
bool awaitCallbacks(VyrRxInstance& instance, vyrRxTopic& topic) {
  return silenceTopic(instance, topic, stepsForEvents * instance.baseWaitMilli()) &&
         stopRetrieval(topic, retrievalStopMilli) &&
         tp_lock(instance, topic, deliveryEndMilli, TopicOwner::application);
}

void removeWithStreams(VyrRxInstance& instance, const vyrRxTopic& topic) {
  const RwHold table(instance.streams.lock, RwHold::exclusive);
  const std::vector<StreamRef>& streams = instance.streams.inOrder;
  for (std::size_t index = streams.size(); index-- > 0;) {
    if (streams[index]->topic.get() != &topic) continue;
    const StreamRef stream = streams[index];
    withdraw_stream_from_delivery_queue(instance, *stream);
    remove_stream_from_instance(instance, *stream);
    free_stream(instance, *stream);
    instance.counters.packetsLost.add(stream->counters.unrecoverable.unlogged.exchange(0) +
                                      stream->counters.expired.unlogged.exchange(0));
  }
  const std::lock_guard hold(instance.topicsLock);
  instance.topics[topic.slot].reset();
}

}  // namespace

bool closeTopic(ApiHold& api, VyrRxInstance& instance, vyrRxTopic& topic, std::int32_t& slot) {
  markClosing(instance, topic);
  sendTakersAway(topic);
  if (!awaitCallbacks(instance, topic)) {
    vyr_log(instance.logger, message::topicBusy, topic.name, "vyrRxCloseTopic");
    return false;
  }
  // Wakes a consumer that waits for it.
  if (topic.isQueued()) topic.parameters.on_data(topic.parameters.user);
  // Which may have stopped the instance, and the topic with it.
  if (instance.topics[topic.slot].get() != &topic) return true;

  if (instance.coordination) twbCMNotifyCloseVyrRxTopic(*instance.coordination, topic);
  close_rx_topic(instance, topic);
  sharedSlot(slot) = -1;
  if (instance.monitored) monitorRxCloseTopic(api, {instance.slot, topic.slot}, topic.events.monitor.user);
  return true;
}

void close_rx_topic(VyrRxInstance& instance, vyrRxTopic& topic) {
  markClosing(instance, topic);
  sendTakersAway(topic);
  freeRetrieval(topic);
  removeWithStreams(instance, topic);
  emptyQueue(instance, topic);
  endLatencyMonitoring(instance, topic);
  vyr_log(instance.logger, message::topicClosed, topic.name);
  removeTopicMap(instance, topic);
}

TopicRef find_topic_by_name(const VyrRxInstance& instance, std::string_view name) {
  for (const TopicRef& topic : instance.topics | std::views::reverse)
    if (topic && !topic->closing && !topic->isStreamSet() && topic->name == name) return topic;
  return nullptr;
}

TopicRef find_topic_by_accept(const VyrRxInstance& instance, vyrStreamOffer& offer) {
  for (const TopicRef& topic : instance.topics | std::views::reverse) {
    if (!topic || topic->closing || !topic->isStreamSet()) continue;
    offer.user = nullptr;
    if (topic->parameters.accept_stream(&offer, topic->parameters.accept_user) != 0) return topic;
  }
  return nullptr;
}

}  // namespace kx::twb::rx
