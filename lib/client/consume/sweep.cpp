/*
 * Works off what has become due for a connection's consumers: start and stop calls, and
 * deregistrations. Each kind has a bit in the connection's marks; takeMark claims the bit, and
 * whoever gets it goes through the consumer chain. A queue's state is read and changed under its
 * own mutex, which is released before the consumer is called or dropped.
 */
#include "lib/client/consume/sweep.h"

#include <algorithm>

#include "lib/client/consume/consume.h"
#include "lib/client/consume/invocation.h"
#include "lib/client/readahead/proxy_queue.h"
#include "lib/client/records/connection_record.h"
#include "lib/client/records/dispatch_slot.h"

namespace kx {
namespace {

bool takeMark(RKXC* connection, std::uint32_t mark) {
  std::atomic<std::uint32_t>& marks = connection->Consumption.Marks;
  // fetch_and returns the old marks, so of two threads that both see the bit only one gets true.
  return (marks & mark) != 0 && (marks.fetch_and(~mark) & mark) != 0;
}

void tellOfStartOrStop(Work* work, RKXC* connection, ProxyQueue* queue) {
  const bool isStarted = (connection->Flags & connConsumeStarted) != 0;
  ShortLock lock(queue->Mutex);
  if (!hasConsumer(*queue) || hasStatus(*queue, queueOffChain | queueDeregistrationPending) ||
      hasStatus(*queue, queueStartDelivered) == isStarted)
    return;
  // Recorded before the call, and also for a consumer that wants none, so that the next pass finds
  // it told already.
  setStatus(queue, queueStartDelivered, isStarted);
  setStatus(queue, queueStopDelivered, !isStarted);
  if ((queue->ConsumerCbd.Options & (isStarted ? KXCBDO_START_CALL : KXCBDO_STOP_CALL)) == 0) return;
  lock.unlock();
  rpqCallConsumer(work, connection, queue, {.CallType = isStarted ? KXCBCT_START : KXCBCT_STOP});
}

}  // namespace

void rpqSweep(Work* work, RKXC* connection) {
  connection->Consumption.Marks |= consumeSweepPending;
  // A mark set again during the calls brings another pass, over a newly fetched chain.
  while (takeMark(connection, consumeSweepPending)) {
    const ConsumerChain consumers = consumersOf(connection);
    for (const auto& queue : *consumers) tellOfStartOrStop(work, connection, queue.get());
  }
}

void finishDeregistrations(Work* work, RKXC* connection) {
  // The callback that has asked for it may be waiting for the reconnection.
  if ((work->Flags & workReconnecting) != 0 && connection->Consumption.CallsInHand != 0) return;
  // The mark is tested last, so that a call from within a callback leaves it for a later one.
  if (isInCallbackOf(work, connection) || !takeMark(connection, consumeDeregistrationPending)) return;
  const ConsumerChain consumers = consumersOf(connection);
  for (const auto& queue : *consumers) {
    ShortLock lock(queue->Mutex);
    const bool goes = hasStatus(*queue, queueDeregistrationPending);
    lock.unlock();
    if (goes) rpqDropConsumer(work, connection, queue.get());
  }
}

bool hasActiveConsumer(RKXC* connection) {
  return std::ranges::any_of(*consumersOf(connection), [](const auto& queue) {
    const ShortLock lock(queue->Mutex);
    return hasActiveConsumer(*queue);
  });
}

}  // namespace kx
