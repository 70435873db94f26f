// The three levels of the receive side: a receiver for each data port, its topics, and their subscribers.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "lib/client/multicast/receivers.h"
#include "platform/common/thread_context.h"
#include "platform/utilities/property_block.h"
#include "vyr.h"

namespace kx {

struct cumRxInstance;
struct cumTopic;

struct cumSubscriber {
  cumEventFunction OnEvent;
  cumMessageFunction OnMessage;
  RMOH* Handle;
  RKXC* Connection;
  cumTopic* Topic;
};

struct cumTopic {
  ~cumTopic() { xcsFreeMemFn(0, 0, 0, Properties.Data); }

  // Never change.
  cumRxInstance* Instance = nullptr;
  std::string TopicString;
  std::string GroupAddress;
  std::int32_t WildcardScheme = 0;
  bool HasWildcard = false;
  MCPROP PropertyControl = MCPROP::all;

  // Changed with the receiver-list mutex, and only while nobody is subscribed.
  vyrRxTopicHandle Handle{};
  bool IsJoined = false;
  bool IsCreated = false;

  // With the instance's StreamsMutex.
  std::uint64_t StreamsSeen = 0;  // grows with each stream that the library gives to this topic
  bool IsClosing = false;         // its streams go to nobody

  // With Mutex. The subscribers change only with the receiver-list mutex as well; the newest is the first.
  std::mutex Mutex;
  std::list<cumSubscriber> Subscribers;
  PropertyArea Properties;  // of the message that is being delivered
  std::vector<vyrMessageProperty> Records;

  // With the statistics mutex.
  std::uint32_t Generation = 0;
  cumRxTopicSummary Summary;
};

using TopicList = std::vector<std::shared_ptr<cumTopic>>;

struct cumRxInstance {
  std::int32_t DataPort = 0;
  std::int32_t Handle = -1;
  bool IsStarted = false;
  TopicList ParkedTopics;  // that the library would not close, and may still name

  // The library gives a stream to one topic only, and from there it goes to all that want it. The open topics
  // change with the receiver-list mutex and StreamsMutex together.
  std::mutex StreamsMutex;
  TopicList OpenTopics;
  std::unordered_map<std::uint64_t, std::shared_ptr<const TopicList>> TopicsOfStreams;
};

}  // namespace kx
