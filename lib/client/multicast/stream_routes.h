// Which topics of a receiver get what a stream brings.
#pragma once

#include <string_view>

#include "lib/client/multicast/receiver_records.h"

namespace kx {

bool wantsStream(const cumTopic& topic, std::string_view streamName);

// ---- On the library's threads ----

// The open topics that want a stream of the owner. Null once the owner is being closed.
std::shared_ptr<const TopicList> topicsOfStream(cumTopic* owner, std::uint64_t stream, const char* name);
// Its topics are looked for anew if something still comes.
void forgetStream(cumRxInstance* instance, std::uint64_t stream);

// ---- With the receiver-list mutex ----

void addOpenTopic(std::shared_ptr<cumTopic> topic);
// Takes a topic without subscribers out of the open ones, unless it owns a stream that somebody is subscribed
// to. From then on nothing of its streams is delivered.
bool removeTopicIfUnused(cumTopic* topic);

// The counters of a topic and of each of its streams. 0, or the library's error code.
int readTopicStatistics(const cumTopic& topic, vyrRxTopicStatistics* report,
                        std::vector<vyrRStreamStats>* streams);

}  // namespace kx
