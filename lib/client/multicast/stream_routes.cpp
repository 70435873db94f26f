/*
 * Finds the open topics that want what a stream brings, and remembers them for each stream in
 * TopicsOfStreams. topicsOfStream fills that map when a stream is first asked for; adding or
 * removing a topic empties it, so that the lists are made anew. StreamsMutex guards the map, and
 * StreamsSeen lets removeTopicIfUnused notice streams that turn up while it asks the library
 * without the mutex.
 */
#include "lib/client/multicast/stream_routes.h"

#include <algorithm>
#include <new>

#include "base/src/topics/wildcards.h"

namespace kx {
namespace {

bool isSubscribedTo(const cumRxInstance& instance, std::string_view streamName) {
  return std::ranges::any_of(instance.OpenTopics, [&](const auto& topic) {
    return !topic->Subscribers.empty() && wantsStream(*topic, streamName);
  });
}

// When in doubt it does.
bool feedsOthers(const cumTopic& owner) {
  const cumRxInstance& instance = *owner.Instance;
  const auto isIdle = [](const auto& topic) { return topic->Subscribers.empty(); };
  if (!owner.IsCreated || std::ranges::all_of(instance.OpenTopics, isIdle)) return false;
  vyrRxTopicStatistics report{};
  std::vector<vyrRStreamStats> streams;
  // An error from the library counts as yes, so the topic is kept. The owner itself has no
  // subscribers when removeTopicIfUnused asks, so a match here is another topic.
  return readTopicStatistics(owner, &report, &streams) != 0 ||
         std::ranges::any_of(streams, [&](const vyrRStreamStats& stream) {
           return isSubscribedTo(instance, stream.topic_name);
         });
}

}  // namespace

bool wantsStream(const cumTopic& topic, std::string_view streamName) {
  return topic.TopicString == streamName ||
         (topic.HasWildcard && ktpMatchFilter(streamName, topic.TopicString, topic.WildcardScheme));
}

std::shared_ptr<const TopicList> topicsOfStream(cumTopic* owner, std::uint64_t stream, const char* name) {
  cumRxInstance& instance = *owner->Instance;
  const std::lock_guard hold(instance.StreamsMutex);
  if (owner->IsClosing) return nullptr;
  // Puts in an empty entry that is filled below. Null means not looked for yet; a stream that
  // nobody wants gets an empty list and is not searched for again.
  std::shared_ptr<const TopicList>& known = instance.TopicsOfStreams[stream];
  if (known != nullptr) return known;

  TopicList topics;
  for (const auto& topic : instance.OpenTopics)
    if (wantsStream(*topic, name)) topics.push_back(topic);
  ++owner->StreamsSeen;
  return known = std::make_shared<const TopicList>(std::move(topics));
}

void forgetStream(cumRxInstance* instance, std::uint64_t stream) {
  const std::lock_guard hold(instance->StreamsMutex);
  instance->TopicsOfStreams.erase(stream);
}

void addOpenTopic(std::shared_ptr<cumTopic> topic) {
  cumRxInstance& instance = *topic->Instance;
  const std::lock_guard hold(instance.StreamsMutex);
  instance.OpenTopics.push_back(std::move(topic));
  instance.TopicsOfStreams.clear();
}

// The library is asked without the mutex. A stream that has begun to deliver meanwhile makes it ask again;
// one that has not comes to another topic with its next packet.
bool removeTopicIfUnused(cumTopic* topic) {
  if (!topic->Subscribers.empty()) return false;
  cumRxInstance& instance = *topic->Instance;
  std::unique_lock hold(instance.StreamsMutex);
  for (std::uint64_t seen = topic->StreamsSeen;; seen = topic->StreamsSeen) {
    hold.unlock();
    if (feedsOthers(*topic)) return false;
    hold.lock();
    if (seen == topic->StreamsSeen) break;
  }
  // Set under the same lock as the last comparison, so that no stream of this topic can get a list
  // in between.
  topic->IsClosing = true;
  instance.TopicsOfStreams.clear();
  std::erase_if(instance.OpenTopics, [topic](const auto& open) { return open.get() == topic; });
  return true;
}

int readTopicStatistics(const cumTopic& topic, vyrRxTopicStatistics* report,
                        std::vector<vyrRStreamStats>* streams) try {
  *report = {};
  do {
    // The first pass has no room and only learns the number. With 3 streams the second has room
    // for 3; if a fourth has come by then, there is another pass.
    streams->resize(static_cast<std::size_t>(report->num_streams));
    report->streams = streams->data();
    report->streams_capacity = report->num_streams;
    if (int error = 0; vyrRxGetTopicStatistics(&topic.Handle, report, &error) != VYR_SUCCESS) return error;
  } while (report->num_streams > report->streams_capacity);
  streams->resize(static_cast<std::size_t>(report->streams_written));
  return 0;
} catch (const std::bad_alloc&) {
  return VYR_ERR_MEMORY;
}

}  // namespace kx
