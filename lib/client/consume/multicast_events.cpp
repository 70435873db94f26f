/*
 * Keeps a connection's multicast events in a bounded list until a turn hands them out. Threads add
 * and drop events through changeEvents, which works under MulticastEventsMutex, discards events
 * without a listener and keeps the consumeMulticastEventsDue mark in step with the list.
 * deliverMulticastEvents claims one call at a time under that mutex and makes it after the mutex
 * is released, to the event handler or to the handle's consumer.
 */
#include "lib/client/consume/multicast_events.h"

#include <algorithm>

#include "lib/client/consume/consume.h"
#include "lib/client/consume/invocation.h"
#include "lib/client/readahead/proxy_queue.h"

namespace kx {
namespace {

constexpr std::size_t mostWaitingEvents = 1024;

// Takes out the events that nobody is to hear of any more, once the change is made.
template <typename Change>
void changeEvents(RKXC* connection, const Change& change) {
  // The change runs under the mutex, so it must neither call the application nor come back here.
  ConsumptionState& consumption = connection->Consumption;
  const std::lock_guard hold(consumption.MulticastEventsMutex);
  auto& events = consumption.MulticastEvents;
  change(events);
  events.remove_if([](const auto& event) { return !event->Due.Handler && !event->Due.Consumer; });
  if (events.empty())
    consumption.Marks &= ~consumeMulticastEventsDue;
  else
    consumption.Marks |= consumeMulticastEventsDue;
}

// Locks the queue's mutex, so the caller must not hold it. No queue means no listener.
bool consumerListens(const RKXC& connection, ProxyQueue* queue) {
  if (queue == nullptr || !isDelivering(connection)) return false;
  const ShortLock lock(queue->Mutex);
  return hasActiveConsumer(*queue) && (queue->ConsumerCbd.Options & KXCBDO_MULTICAST_EVENT_CALL) != 0;
}

// A handler's events wait while it is suspended, and while the reconnect thread is the one that calls it.
bool mayCallHandler(const Turn& turn) {
  return !turn.IsMulticastOnly && (turn.Connection->Consumption.Marks & consumeHandlerListens) != 0;
}

// One call at a time, since each may close the handle that the next is about.
std::shared_ptr<MulticastEvent> takeNextCall(const Turn& turn, bool* isForHandler) {
  // The flag is cleared before the call, so no event reaches the same listener twice. With its
  // last flag gone the event leaves the list, and the returned pointer alone may keep it alive. An
  // event due only for a handler that may not be called now is passed over and stays.
  std::shared_ptr<MulticastEvent> next;
  changeEvents(turn.Connection, [&](const auto& events) {
    for (const auto& event : events) {
      *isForHandler = event->Due.Handler && mayCallHandler(turn);
      if (!*isForHandler && !event->Due.Consumer) continue;
      (*isForHandler ? event->Due.Handler : event->Due.Consumer) = false;
      next = event;
      return;
    }
  });
  return next;
}

// The buffer belongs to the event, which must outlive the call. Three pointers of 8 bytes give a
// DataLength of 24.
CallbackNews newsOf(MulticastEvent& event) {
  return {.CallType = KXCBCT_MULTICAST_EVENT,
          .Hobj = event.Hobj,
          .DataLength = static_cast<std::int32_t>(event.Block.size() * sizeof(void*)),
          .Buffer = event.Block.data(),
          .CompCode = KXCC_WARNING,
          .Reason = event.Type};
}

// Looks the consumer up anew, since it may have gone or stopped listening; the event is then
// dropped for it.
void tellConsumer(Turn* turn, MulticastEvent& event) {
  const ConsumerChain consumers = consumersOf(turn->Connection);
  const auto queue = std::ranges::find(*consumers, event.Hobj, &ProxyQueue::ClientHandle);
  if (queue == consumers->end() || !consumerListens(*turn->Connection, queue->get())) return;
  rpqCallConsumer(turn->work, turn->Connection, queue->get(), newsOf(event));
  ++turn->Calls;
}

bool areEventsDue(const RKXC& connection) {
  return (connection.Consumption.Marks & consumeMulticastEventsDue) != 0;
}

}  // namespace

MulticastListeners listenersForMulticastEvents(const RKXC& connection, ProxyQueue* queue) {
  return {.Handler = (connection.Consumption.Marks & consumeHandlerHearsMulticast) != 0,
          .Consumer = consumerListens(connection, queue)};
}

std::int32_t queueMulticastEvent(Work* work, RKXC* connection, std::shared_ptr<MulticastEvent> event) {
  changeEvents(connection, [&](auto& events) {
    events.push_back(std::move(event));
    if (events.size() > mostWaitingEvents) events.pop_front();
  });
  return rpqWakeDispatcher(work, connection);
}

void dropMulticastEventsOf(RKXC* connection, KXHOBJ closed) {
  changeEvents(connection, [closed](auto& events) {
    events.remove_if([closed](const auto& event) { return event->Hobj == closed; });
  });
}

void dropMulticastEventsForHandler(RKXC* connection) {
  changeEvents(connection, [](const auto& events) {
    for (const auto& event : events) event->Due.Handler = false;
  });
}

// Whatever comes meanwhile makes the next turn due, so a flood of events keeps no message and no verb
// waiting.
void deliverMulticastEvents(Turn* turn) {
  RKXC* connection = turn->Connection;
  // An event makes at most two calls, so 2 * 1024 = 2048 calls suffice for a full list.
  for (std::size_t calls = 0; calls < 2 * mostWaitingEvents && areEventsDue(*connection) && mayCall(*turn);
       ++calls) {
    bool isForHandler = false;
    const auto event = takeNextCall(*turn, &isForHandler);
    // Events may still wait here, for a handler that cannot be called in this turn.
    if (event == nullptr) return;
    if (isForHandler)
      rpqCallEventHandler(turn->work, connection, newsOf(*event));
    else
      tellConsumer(turn, *event);
  }
}

}  // namespace kx
