// Creating, finding and closing topics.
#pragma once

#include "lib/twb/src/foundation/api_mutex.h"
#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// ---- With the API mutex, which the first two give up while a plug-in's hook runs ----

// Gives 0 or a VYR_ERR_ code. `slot` is set before the first callback can run.
int _vyrRCreateTopic(ApiHold& api, VyrRxInstance& instance, const vyrRxTopicParameters& given,
                     std::int32_t& slot);

// False while a callback of the topic is at work: the topic then stays, closing. Else `slot` becomes -1.
bool closeTopic(ApiHold& api, VyrRxInstance& instance, vyrRxTopic& topic, std::int32_t& slot);

// Frees a topic of which no callback runs, with its streams.
void close_rx_topic(VyrRxInstance& instance, vyrRxTopic& topic);

// ---- With the stream table's hold, or the API mutex. Closing topics are passed over ----

TopicRef find_topic_by_name(const VyrRxInstance& instance, std::string_view name);
TopicRef find_topic_by_accept(const VyrRxInstance& instance, vyrStreamOffer& offer);

// A thread may wait for packets through the very handle that another one closes.
inline std::atomic_ref<std::int32_t> sharedSlot(const std::int32_t& slot) {
  return std::atomic_ref(const_cast<std::int32_t&>(slot));
}

}  // namespace kx::twb::rx
