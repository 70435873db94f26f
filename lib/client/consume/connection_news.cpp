/*
 * Spreads the events of a connection to its event handler and its consumers, with a bit for each
 * event in three masks: raised, delivered to the handler, and seen by a queue. A raised event is
 * put into each consumer's queue, then marked on the connection, and the dispatcher is woken. On
 * their turns, the handler gets what is raised but not delivered, and a consumer what its own
 * queue has not seen. Forgetting clears all three masks, so that the events can be raised anew.
 */
#include "lib/client/consume/connection_news.h"

#include <algorithm>

#include "lib/client/consume/consume.h"
#include "lib/client/consume/invocation.h"
#include "lib/client/readahead/queue_list.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

struct ConnectionEvent {
  std::uint32_t bit;
  bool isRaisedWhileReconnecting;
  std::int32_t reason;
};

// Handler and consumers walk this table from the front, so several events raised together are told
// in this order.
constexpr ConnectionEvent events[] = {
    {0x1, false, KXRC_CONNECTION_BROKEN},      {0x2, false, KXRC_CONNECTION_QUIESCING},
    {0x4, false, KXRC_CONNECTION_STOPPING},    {0x8, true, KXRC_QUEUE_MANAGER_QUIESCING},
    {0x10, true, KXRC_QUEUE_MANAGER_STOPPING},
};

CallbackNews newsOf(std::int32_t reason, KXHOBJ hobj = 0) {
  return {.CallType = KXCBCT_EVENT, .Hobj = hobj, .CompCode = KXCC_FAILED, .Reason = reason};
}

// Behind the messages that the consumer has. Without storage it is told at its next turn, before them.
void queueEvent(Work* work, ProxyQueue* queue, const ConnectionEvent& event) {
  const ShortLock lock(queue->Mutex);
  if (!hasConsumer(*queue) || (queue->EventsRaised & event.bit) != 0) return;
  // An unchanged newest message shows that the notification was not added. The bit then stays
  // clear, and takeUnseenEvent still finds the event later.
  const ProxyMessage* newest = queue->pQueueNewest;
  addNotification(work, queue, KXCC_FAILED, event.reason);
  if (queue->pQueueNewest != newest) queue->EventsRaised |= event.bit;
}

// 0 when there is none.
std::int32_t takeUnseenEvent(ProxyQueue* queue, std::uint32_t raised) {
  const ShortLock lock(queue->Mutex);
  if (!hasActiveConsumer(*queue)) return KXRC_NONE;
  for (const ConnectionEvent& event : events) {
    // With 0x9 raised and 0x1 already seen by the queue, only 0x8 passes.
    if ((raised & ~queue->EventsRaised & event.bit) == 0) continue;
    queue->EventsRaised |= event.bit;
    return event.reason;
  }
  return KXRC_NONE;
}

bool hasLostUnitOfWork(ProxyQueue* queue) {
  if ((queue->pConn->Flags & connUnitOfWorkLost) == 0) return false;
  const ShortLock lock(queue->Mutex);
  return hasActiveConsumer(*queue) && hasStatus(*queue, queueTransactionalGet) && !queue->Multicast;
}

}  // namespace

void rpqRaiseConnEvent(Work* work, RKXC* connection, std::int32_t reason) {
  const auto event = std::ranges::find(events, reason, &ConnectionEvent::reason);
  if (event == std::end(events) || (connection->Consumption.EventsRaised & event->bit) != 0) return;
  if ((connection->Flags & connReconnecting) != 0 && !event->isRaisedWhileReconnecting) return;

  const FunctionTrace trace(componentClient, consumeRaiseEvent);
  const ConsumerChain consumers = consumersOf(connection);
  // The queues come before the connection's own bit. The other way round, a consumer at its turn
  // could take the event from the mask, ahead of messages it already has.
  for (const auto& queue : *consumers) queueEvent(work, queue.get(), *event);
  connection->Consumption.EventsRaised |= event->bit;
  rpqWakeDispatcher(work, connection);
}

bool isHandlerCallDue(const RKXC& connection) {
  const ConsumptionState& consumption = connection.Consumption;
  const std::uint32_t marks = consumption.Marks;
  return (marks & consumeHandlerListens) != 0 &&
         ((marks & consumeMulticastEventsDue) != 0 ||
          (consumption.EventsRaised & ~consumption.EventsDelivered) != 0);
}

void rpqDeliverEventsToHandler(Work* work, RKXC* connection) {
  ConsumptionState& consumption = connection->Consumption;
  for (const ConnectionEvent& event : events) {
    // Asked anew before each event, since the handler may have been deregistered during the last
    // call.
    if (!isHandlerCallDue(*connection)) return;
    // The bit is set before the call, and only whoever finds it clear makes the call, so no event
    // is delivered twice.
    if ((consumption.EventsRaised & event.bit) != 0 &&
        (consumption.EventsDelivered.fetch_or(event.bit) & event.bit) == 0)
      rpqCallEventHandler(work, connection, newsOf(event.reason));
  }
}

void deliverEventsToConsumer(Turn* turn, ProxyQueue* queue) {
  RKXC* connection = turn->Connection;
  const auto tell = [&](std::int32_t reason) {
    rpqCallConsumer(turn->work, connection, queue, newsOf(reason, queue->ClientHandle));
    ++turn->Calls;
  };
  // The lost unit of work has no bit in the masks and is told ahead of the events.
  if (hasLostUnitOfWork(queue)) tell(KXRC_UNIT_OF_WORK_BACKED_OUT);
  // EventsRaised stays set after delivery; the loop ends when this queue has seen everything, or
  // when a callback has ended the turn.
  while (connection->Consumption.EventsRaised != 0 && goesOn(*turn)) {
    const std::int32_t reason = takeUnseenEvent(queue, connection->Consumption.EventsRaised);
    if (reason == KXRC_NONE) return;
    tell(reason);
  }
}

void rpqForgetConnEvents(RKXC* connection) {
  connection->Consumption.EventsRaised = 0;
  connection->Consumption.EventsDelivered = 0;
  const ConsumerChain consumers = consumersOf(connection);
  for (const auto& queue : *consumers) {
    const ShortLock lock(queue->Mutex);
    queue->EventsRaised = 0;
  }
}

}  // namespace kx
