// The multicast side of a close, and of the end of a connection.
#include "lib/client/consume/multicast_events.h"
#include "lib/client/multicast/multicast.h"
#include "lib/client/multicast/receivers.h"
#include "lib/client/multicast/statistics.h"
#include "lib/client/multicast/transmitter.h"
#include "lib/client/readahead/proxy_queue.h"
#include "lib/client/records/object_handle_record.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

// Afterwards neither a thread of the library nor the statistics reach the queue.
void takeQueueFrom(RMOH* subscription) {
  MulticastState& state = subscription->Multicast;
  // The statistics mutex is taken before the topic's mutex; code that needs both must keep this
  // order, or two threads could wait for each other.
  const std::lock_guard statistics(statisticsMutex);
  std::unique_lock<std::mutex> topic;
  // Without a subscriber there is no topic to lock, and the empty lock then releases nothing at
  // the end.
  if (state.Subscriber != nullptr) topic = std::unique_lock(cumTopicMutex(*state.Subscriber));
  state.Queue = nullptr;
}

void closeInAdapter(RMOH* object) {
  MulticastState& state = object->Multicast;
  // The object leaves the statistics before its publisher or subscriber is closed.
  rmcDeregisterStats(object);
  if (state.Publisher != nullptr)
    cumCloseTransmitter(&state.Publisher, &state.CloseCompCode, &state.CloseReason);
  if (state.Subscriber != nullptr)
    cumCloseReceiver(&state.Subscriber, &state.CloseCompCode, &state.CloseReason);
}

}  // namespace

// The outcome is read from the fields that closeInAdapter has filled in the object, so closing the
// record again gives what they hold then. For the local queue of a subscription the adapter is not
// called at all, and the queue's own fields are reported.
std::int32_t rmcClose(Work*, RKXC* connection, RMOH* object, std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentClient, multicastClose);
  if (object->Kind != ObjectKind::multicastLocalQueue)
    closeInAdapter(object);
  else if (object->Subscription != nullptr)
    takeQueueFrom(object->Subscription);
  // Events carry the handle of the queue where there is one, so a subscription with a managed
  // queue must drop them by that handle. Coming after the close, this also removes events queued
  // while it ran.
  dropMulticastEventsOf(connection,
                        (object->ManagedQueue != nullptr ? object->ManagedQueue : object)->ClientHandle);
  *compCode = object->Multicast.CloseCompCode;
  *reason = object->Multicast.CloseReason;
  return 0;
}

std::int32_t rmcCloseAll(Work* work, RKXC* connection) {
  struct Walk {
    Work* work;
    RKXC* connection;
    std::int32_t firstReason = KXRC_NONE;
  } walk{work, connection};
  const auto closeOne = [](LookupTable*, LookupEntry* entry, void* argument) {
    auto* all = static_cast<Walk*>(argument);
    auto* object = static_cast<RMOH*>(entry->Record);
    if (object->Multicast.Publisher == nullptr && object->Multicast.Subscriber == nullptr) return false;
    std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
    rmcClose(all->work, all->connection, object, &compCode, &reason);
    // KXRC_NONE does not take the place of the first reason: objects that give none, A and B in
    // turn make the result A.
    if (all->firstReason == KXRC_NONE) all->firstReason = reason;
    return false;
  };
  if (connection->ObjectHandles != nullptr)
    zutLookupIterate(connection->ObjectHandles, LookupWalk::unlocked, closeOne, &walk);
  return walk.firstReason;
}

}  // namespace kx
