/*
 * Carries messages and events from the library's threads to the subscribers. The library names one
 * topic for a stream, and topicsOfStream widens that to the topics that want it. Each topic is
 * then served in turn under its own mutex, its subscribers newest first. They share one descriptor
 * and one property block, built once for the topic. The functions run on the library's thread, so
 * a slow one holds up those after it.
 */
#include "lib/client/multicast/reception.h"

#include <bit>

#include "lib/client/multicast/descriptor_properties.h"
#include "lib/client/multicast/received_properties.h"
#include "lib/client/multicast/stream_routes.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

void traceStream(const std::uint8_t (&id)[8]) {
  xtr_parms("stream_id <%.2X %.2X %.2X %.2X %.2X %.2X %.2X %.2X>", id[0], id[1], id[2], id[3], id[4], id[5],
            id[6], id[7]);
}

void deliver(Work* work, cumTopic* topic, const vyrMessage& message) {
  const std::lock_guard hold(topic->Mutex);
  // The last subscriber may have left after the list of topics was fetched.
  if (topic->Subscribers.empty()) return;
  // A fresh copy for each topic, so that changes made for one do not reach the next.
  KXMD descriptor = multicastDefaultDescriptor;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  // The message is lost for this topic, while cumOnMessage goes on with the others.
  if (cumBuildReceivedProperties(topic, message, &descriptor, &compCode, &reason) != 0) return;

  const std::string_view data(static_cast<const char*>(message.data), message.length);
  const std::string_view properties(topic->Properties.Data, propertyBlockLength(topic->Properties));
  for (const cumSubscriber& subscriber : topic->Subscribers)
    subscriber.OnMessage(work, data,
                         {subscriber.Handle, subscriber.Connection, &descriptor, properties,
                          message.stream_info->source_address});
}

void tell(Work* work, cumTopic* topic, const vyrEvent& event) {
  const std::lock_guard hold(topic->Mutex);
  for (const cumSubscriber& subscriber : topic->Subscribers)
    if (subscriber.OnEvent != nullptr)
      subscriber.OnEvent(work, subscriber.Connection, cumDescribeEvent(event, subscriber.Handle));
}

bool endsStream(std::int32_t type) {
  return type == VYR_HEARTBEAT_TIMEOUT || type == VYR_CLOSED_TRANS || type == VYR_STREAM_ERROR ||
         type == VYR_STREAM_EXPELLED || type == VYR_RELIABILITY;
}

}  // namespace

int cumOnTopicFilter(vyrStreamOffer* stream, void* user) {
  return wantsStream(*static_cast<const cumTopic*>(user), stream->topic_name) ? 1 : 0;
}

void cumOnMessage(const vyrMessage* message, void* user) {
  Work* work = cumCallbackWork();
  if (work == nullptr) return;
  const vyrStreamInfo& stream = *message->stream_info;
  if (traceIsOn()) traceStream(stream.stream_id);
  // Takes the eight bytes in the machine's order: on a little-endian one, 01 followed by seven
  // zeros gives 1. Events look up their topics by the same number.
  const auto topics = topicsOfStream(static_cast<cumTopic*>(user),
                                     std::bit_cast<std::uint64_t>(stream.stream_id), stream.topic_name);
  if (topics == nullptr) return;
  for (const auto& topic : *topics) deliver(work, topic.get(), *message);
}

void cumOnRxEvent(const vyrEvent* event, void* user) {
  Work* work = cumBeginEvent(*event);
  auto* owner = static_cast<cumTopic*>(user);
  if (work == nullptr || owner == nullptr) return;
  if (event->stream_id == 0) return tell(work, owner, *event);

  const auto topics = topicsOfStream(owner, event->stream_id, event->topic_name);
  if (topics == nullptr) return;
  for (const auto& topic : *topics) tell(work, topic.get(), *event);
  // Follows the telling, so that the topics still hear of the stream's end.
  if (endsStream(event->type)) forgetStream(owner->Instance, event->stream_id);
}

}  // namespace kx
