/*
 * Opens and closes subscriptions on three levels: a receiver for a data port, a topic for a topic
 * string on it, and the subscribers of that topic. An open walks down the levels and makes what is
 * missing. A close, and an open that fails, first take the subscriber out and then end what is
 * left without users, topics before their receiver. The receiver-list mutex is held over the whole
 * of this, and a topic's own mutex is taken inside it, so the two must not be taken the other way
 * round.
 */
#include "lib/client/multicast/receivers.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <new>
#include <utility>

#include "base/src/topics/wildcards.h"
#include "lib/client/multicast/reception.h"
#include "lib/client/multicast/stream_routes.h"
#include "platform/common/synchronisation.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::size_t mostReceivers = 10;
// Counted for each receiver by itself. A further subscriber of a topic that is already open needs
// no new place.
constexpr std::size_t mostOpenTopics = 4096;

// No thread of the library takes it. An instance is deleted only when its threads have ended.
constinit std::mutex receiverListMutex;
// A null entry is a free place.
constinit std::array<cumRxInstance*, mostReceivers> instances{};

// Each step gives 0 or the error code of the library.
int errorOf(int result, int error) {
  // A failure for which the library left no code becomes the general error, so that no caller
  // takes it for success.
  if (result == VYR_SUCCESS) return 0;
  return error != 0 ? error : VYR_ERR_GENERAL;
}

// ---- Making what is not there yet ----

int startReceiver(cumRxInstance* instance, const cumRxRequest& request) {
  static constexpr const char* parameters[] = {"UseJoinRefCount=1"};
  vyrRConfig config;
  int error = 0;
  if (vyrInitStructure(VYR_STRUCT_RX_CONFIG, &config, VYR_API_VERSION, &error) != VYR_SUCCESS) return error;
  config.Protocol = request.Network.Protocol;
  config.IPVersion = request.Network.IPVersion;
  config.DataPort = request.DataPort;
  config.LogLevel = request.Network.LogLevel;
  config.SocketBufferSizeKBytes = request.SocketBufferSizeKBytes;
  config.MulticastLoop = request.Network.MulticastLoop;
  config.MaxMemoryAllowedKBytes = request.MaxMemoryAllowedKBytes;
  config.Nparams = std::size(parameters);
  config.AncillaryParams = parameters;
  // No user value goes with it, which is how cumOnRxEvent tells the receiver's own events from
  // those of a topic.
  config.on_event = cumOnRxEvent;
  std::ranges::copy(request.Network.MulticastInterface, config.MulticastInterface);
  std::ranges::copy(request.Network.AdvanceConfigFile, config.AdvanceConfigFile);
  const int result = vyrRxInit(&instance->Handle, &config, nullptr, nullptr, &error);
  // Stays false after a failure, and stopIfUnused then deletes the instance without stopping it.
  instance->IsStarted = result == VYR_SUCCESS;
  return errorOf(result, error);
}

int findOrStartReceiver(const cumRxRequest& request, cumRxInstance** instance) {
  auto place = std::ranges::find_if(instances, [&](const cumRxInstance* known) {
    return known != nullptr && known->DataPort == request.DataPort;
  });
  // A running receiver keeps the settings it was started with. A second request for port 34343
  // with another buffer size shares the first one's receiver as it is.
  if (place != instances.end()) {
    *instance = *place;
    return 0;
  }
  place = std::ranges::find(instances, nullptr);
  if (place == instances.end()) return VYR_ERR_TOO_MANY_INSTANCES;
  *instance = *place = new cumRxInstance;
  (*instance)->DataPort = request.DataPort;
  // The instance is already in the list and with the caller, who can therefore undo a failed
  // start.
  return startReceiver(*instance, request);
}

// Null when the receiver has as many as it can have.
cumTopic* findOrAddTopic(cumRxInstance* instance, const cumRxRequest& request) {
  for (const auto& open : instance->OpenTopics)
    if (open->TopicString == request.Topic) return open.get();
  if (instance->OpenTopics.size() >= mostOpenTopics) return nullptr;

  // So that no close needs memory to park it.
  instance->ParkedTopics.reserve(instance->ParkedTopics.size() + instance->OpenTopics.size() + 1);
  const auto topic = std::make_shared<cumTopic>();
  topic->Instance = instance;
  topic->TopicString = request.Topic;
  topic->GroupAddress = request.GroupAddress;
  topic->WildcardScheme = request.WildcardScheme;
  topic->HasWildcard = ktpHasWildcard(request.Topic, request.WildcardScheme);
  topic->PropertyControl = request.PropertyControl;
  // Comes after the fields that never change, because from here on the library's threads can find
  // the topic and read them.
  addOpenTopic(topic);
  return topic.get();
}

int createLibraryTopic(cumTopic* topic, const cumRxRequest& request) {
  const std::int32_t* receiver = &topic->Instance->Handle;
  int error = 0;
  if (vyrRxJoinGroup(receiver, topic->GroupAddress.c_str(), &error) != VYR_SUCCESS) return error;
  // Noted at once, so that a failure in a later step still leads to leaving the group.
  topic->IsJoined = true;

  vyrRxTopicParameters parameters;
  if (vyrInitStructure(VYR_STRUCT_RX_TOPIC_PARAMETERS, &parameters, VYR_API_VERSION, &error) != VYR_SUCCESS)
    return error;
  parameters.reliability_level = request.reliability_level;
  parameters.on_message = cumOnMessage;
  // The library keeps a plain pointer, so the topic must live until the library has closed it or
  // the receiver has stopped.
  parameters.user = topic;
  parameters.on_event = cumOnRxEvent;
  parameters.event_user = topic;
  // One stream may go to topics with different controls, each of which reads what its own asks for.
  parameters.filter_by_stream_mode = VYR_FILTER_BY_STREAM_PROPERTIES;
  parameters.goback_time_milli = request.goback_time_milli;
  parameters.stream_join_backtrack = request.stream_join_backtrack;
  parameters.app_level_ack = request.app_level_ack;
  parameters.mandatory_acker = request.mandatory_acker;
  if (topic->HasWildcard) {
    parameters.accept_stream = cumOnTopicFilter;
    parameters.accept_user = topic;
  } else {
    // Adds no NUL and cuts nothing, since cumCheckNames has refused longer strings.
    topic->TopicString.copy(parameters.topic_name, longestTopicString);
  }
  const int result = vyrRxCreateTopic(receiver, &parameters, &topic->Handle, &error);
  topic->IsCreated = result == VYR_SUCCESS;
  return errorOf(result, error);
}

// The subscriber comes before the library's topic, which delivers from its first moment.
int subscribe(const cumRxRequest& request, cumRxInstance** instance, cumSubscriber** subscriber) try {
  if (const int error = findOrStartReceiver(request, instance)) return error;
  cumTopic* topic = findOrAddTopic(*instance, request);
  if (topic == nullptr) return VYR_ERR_TOO_MANY_STREAMS;
  {
    // An existing topic may be delivering on a thread of the library at this moment.
    const std::lock_guard hold(topic->Mutex);
    // A list keeps its elements in place, so the pointer given out stays valid while other
    // subscribers come and go.
    topic->Subscribers.push_front(
        {request.OnEvent, request.OnMessage, request.Handle, request.Connection, topic});
    *subscriber = &topic->Subscribers.front();
  }
  return topic->IsCreated ? 0 : createLibraryTopic(topic, request);
} catch (const std::bad_alloc&) {
  return VYR_ERR_MEMORY;
}

// ---- Ending what nobody needs any more ----

void removeSubscriber(cumSubscriber** subscriber) {
  const cumSubscriber* leaving = std::exchange(*subscriber, nullptr);
  if (leaving == nullptr) return;
  cumTopic* topic = leaving->Topic;
  // Waits for a delivery that is under way. Once the subscriber is out, none of its functions is
  // called again.
  const std::lock_guard hold(topic->Mutex);
  topic->Subscribers.remove_if([leaving](const cumSubscriber& other) { return &other == leaving; });
}

void leaveGroup(const cumTopic& topic) {
  int error = 0;
  if (!topic.IsJoined ||
      vyrRxLeaveGroup(&topic.Instance->Handle, topic.GroupAddress.c_str(), &error) == VYR_SUCCESS)
    return;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;  // only the trace hears of it
  cumLibraryFailed(error, &compCode, &reason);
}

// Our callbacks wait for no application, so a topic is busy only while the machine is.
int closeLibraryTopic(cumTopic* topic) {
  // At most 100 tries with 99 pauses of 10 ms, about a second, during which other opens and closes
  // wait for the receiver-list mutex.
  constexpr int mostTries = 100;
  // A topic that was never created skips the loop and counts as closed. One that is still busy
  // after the last try gives an error.
  int error = 0, result = topic->IsCreated ? VYR_BUSY : VYR_SUCCESS;
  for (int tries = 0; result == VYR_BUSY && tries < mostTries; ++tries) {
    if (tries > 0) sleepMilliseconds(10);
    result = vyrRxCloseTopic(&topic->Handle, &error);
  }
  return errorOf(result, error);
}

int closeUnusedTopics(cumRxInstance* instance) {
  int firstError = 0;
  // Runs backwards, so that taking a topic out does not shift those still to be visited.
  for (std::size_t index = instance->OpenTopics.size(); index-- > 0;) {
    // This share keeps the topic alive once it has left the open topics.
    const std::shared_ptr<cumTopic> topic = instance->OpenTopics[index];
    if (!removeTopicIfUnused(topic.get())) continue;
    leaveGroup(*topic);
    const int error = closeLibraryTopic(topic.get());
    // Needs no memory: with 1 parked and 2 open topics, findOrAddTopic reserved 4 places before it
    // added the third.
    if (error != 0) instance->ParkedTopics.push_back(topic);
    if (firstError == 0) firstError = error;
  }
  return firstError;
}

int stopIfUnused(cumRxInstance* instance) {
  if (!instance->OpenTopics.empty()) return 0;
  *std::ranges::find(instances, instance) = nullptr;
  int error = 0;
  const int result = instance->IsStarted ? vyrRxStop(&instance->Handle, &error) : VYR_SUCCESS;
  // If the stop fails, the instance and its parked topics stay in memory, because the library's
  // threads may still use them.
  if (result == VYR_SUCCESS) delete instance;
  return errorOf(result, error);
}

int endWhatIsUnused(cumRxInstance* instance) {
  const int closeError = closeUnusedTopics(instance);
  const int stopError = stopIfUnused(instance);
  return closeError != 0 ? closeError : stopError;
}

}  // namespace

std::int32_t cumCreateReceiver(cumSubscriber** subscriber, const cumRxRequest& request,
                               std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  if (const auto code = cumCheckNames(request.Topic, request.GroupAddress, compCode, reason)) return code;
  if (const auto code = cumStartLibrary(compCode, reason)) return code;

  const std::lock_guard hold(receiverListMutex);
  cumRxInstance* instance = nullptr;
  const int error = subscribe(request, &instance, subscriber);
  if (error == 0) return 0;
  // Must come before the cleaning up, or the topic would still count as used. The caller's pointer
  // has to come in null, because a failure before the subscriber exists leaves it as it was.
  removeSubscriber(subscriber);
  if (instance != nullptr) endWhatIsUnused(instance);
  return cumLibraryFailed(error, compCode, reason);
}

std::int32_t cumCloseReceiver(cumSubscriber** subscriber, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  xtr_parms("RxHandle <%p>", static_cast<void*>(*subscriber));
  if (*subscriber == nullptr) return 0;

  const std::lock_guard hold(receiverListMutex);
  // Read first, because removeSubscriber frees the subscriber and clears the pointer.
  cumRxInstance* instance = (*subscriber)->Topic->Instance;
  removeSubscriber(subscriber);
  const int error = endWhatIsUnused(instance);
  return error != 0 ? cumLibraryFailed(error, compCode, reason) : 0;
}

// The mutex is shared by the topic's subscribers and is not recursive. Who holds it must not close
// one of them, since removeSubscriber locks it too.
std::mutex& cumTopicMutex(const cumSubscriber& subscriber) {
  return subscriber.Topic->Mutex;
}

}  // namespace kx
