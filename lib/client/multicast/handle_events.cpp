/*
 * Passes events of the multicast library on to the listeners of a connection. It first finds out
 * whether anyone listens, and only then copies the event. The pointers in the event's block lead
 * to copies that the same event owns in Pointees, so the block stays valid as long as the event
 * does, whatever the library does with its own structures after the call.
 */
#include "lib/client/multicast/handle_events.h"

#include <cstring>
#include <new>

#include "lib/client/consume/multicast_events.h"
#include "lib/client/readahead/proxy_queue.h"
#include "lib/client/records/object_handle_record.h"
#include "lib/twb/src/foundation/events.h"
#include "platform/channel/channel_error_block.h"
#include "platform/common/trace.h"
#include "vyr.h"

namespace kx {
namespace {

// Each copy has its own allocation, so earlier pointers stay valid when more copies are added.
void* keep(MulticastEvent* event, const void* bytes, std::size_t size) {
  char* copy = event->Pointees.emplace_back(std::make_unique<char[]>(size)).get();
  return std::memcpy(copy, bytes, size);
}

char* keepText(MulticastEvent* event, const char* text) {
  return text != nullptr ? static_cast<char*>(keep(event, text, std::strlen(text) + 1)) : nullptr;
}

// The structure comes by value so that its text pointers can be turned to the event's copies
// before it is kept itself. The user pointer is cleared, not passed on.
void* keepStream(MulticastEvent* event, vyrStreamInfo stream) {
  stream.user = nullptr;
  stream.source_address = keepText(event, stream.source_address);
  stream.topic_name = keepText(event, stream.topic_name);
  return keep(event, &stream, sizeof stream);
}

// The other structures describe ports and destinations, which no topic of a handle has.
void* keepParameter(MulticastEvent* event, const cumEventInfo& info, std::int32_t index) {
  const void* parameter = index < info.ParameterCount ? info.Parameters[index] : nullptr;
  if (parameter == nullptr) return nullptr;
  const int size = twb::event_param_size(info.Type, static_cast<std::size_t>(index));
  // The special sizes for texts and structures must be sorted out before the size is used as a
  // number of bytes.
  if (size == twb::textParameter) return keepText(event, static_cast<const char*>(parameter));
  if (size == twb::structureParameter && info.Type == VYR_NEW_SOURCE)
    return keepStream(event, *static_cast<const vyrStreamInfo*>(parameter));
  // A parameter that cannot be copied becomes null, so that no pointer into the library's memory
  // gets out.
  return size > 0 ? keep(event, parameter, static_cast<std::size_t>(size)) : nullptr;
}

void fillBlock(MulticastEvent* event, const cumEventInfo& info) {
  // The address and port of the source stand between the first parameter and the rest. Two
  // parameters give: first, address, port, second, null. Without parameters the block is null,
  // address, port, and no further null follows.
  event->Block = {keepParameter(event, info, 0), keepText(event, info.SourceAddress),
                  keep(event, &info.SourcePort, sizeof info.SourcePort)};
  for (std::int32_t index = 1; index < info.ParameterCount; ++index)
    event->Block.push_back(keepParameter(event, info, index));
  if (info.ParameterCount > 0) event->Block.push_back(nullptr);
}

}  // namespace

std::int32_t rmcOnHandleEvent(Work* work, RKXC* connection, const cumEventInfo& info) try {
  FunctionTrace trace(componentClient, multicastOnHandleEvent);
  // The application knows a subscription's events by the handle of its queue.
  ProxyQueue* queue = info.Handle->Multicast.Queue;
  // A subscription whose queue has been taken away has no handle to report under. A publisher has
  // no queue either, but goes on with its own handle.
  if (queue == nullptr && info.Handle->Kind == ObjectKind::multicastSubscription) return 0;
  const MulticastListeners listeners = listenersForMulticastEvents(*connection, queue);
  if (!listeners.Handler && !listeners.Consumer) return 0;

  const auto event = std::make_shared<MulticastEvent>();
  event->Hobj = queue != nullptr ? queue->ClientHandle : info.Handle->ClientHandle;
  event->Type = info.Type;
  event->Due = listeners;
  fillBlock(event.get(), info);
  return trace.result(queueMulticastEvent(work, connection, event));
} catch (const std::bad_alloc&) {
  // Storage may run out at any of the copies; the exception becomes a code here and does not pass
  // into the caller.
  return channelNoStorage;
}

}  // namespace kx
