/*
 * Hands buffered messages and events from a queue's list to its consumer's function, one element
 * per call. rpqDeliverNextMessage picks an element, deliver holds it in hand, and callWithMessage
 * or callWithEvent prepares the call under the queue's lock and gives that lock up before the
 * function runs. Afterwards the connection is swept if that is due, and askForMore requests
 * further messages while the turn goes on. The function may suspend, deregister or close, so the
 * state of queue and turn is tested anew after each call.
 */
#include "lib/client/consume/message_delivery.h"

#include <algorithm>

#include "lib/client/consume/invocation.h"
#include "lib/client/consume/sweep.h"
#include "lib/client/properties/message_properties.h"
#include "lib/client/readahead/control_flows.h"
#include "lib/client/readahead/get_checks.h"
#include "lib/client/readahead/message_outputs.h"
#include "lib/client/readahead/queue_list.h"
#include "lib/client/readahead/requests.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

// From before an element leaves the list until its callback has returned: it is not freed, and the
// connection does not count as idle.
class ElementInHand {
 public:
  // To be made with the queue's lock held. The object keeps references, so the turn and the lock
  // must outlive it.
  ElementInHand(const Turn& turn, ProxyMessage* element, ShortLock& lock)
      : turn_(turn), element_(element), lock_(lock) {
    ++turn_.Connection->Consumption.CallsInHand;
    element_->Type |= elementInUse;
  }
  // Takes the lock itself, so the call must have left it open, and deliver goes on with it held.
  // If the element was marked elementFreeAfterUse while in use, its release was put off until now.
  ~ElementInHand() {
    lock_.lock();
    element_->Type &= ~elementInUse;
    if ((element_->Type & elementFreeAfterUse) != 0) FreeMessage(turn_.work, element_);
    --turn_.Connection->Consumption.CallsInHand;
  }
  ElementInHand(const ElementInHand&) = delete;
  ElementInHand& operator=(const ElementInHand&) = delete;

 private:
  const Turn& turn_;
  ProxyMessage* element_;
  ShortLock& lock_;
};

// The callback's Md and Gmo may point into this object, so it has to stay in place until
// rpqInvokeCallback has returned.
struct MessageCall {
  Callback callback;
  KXGMO gmo;  // a copy, since the function may write there or register anew
  MessageWithHeader withHeader{};
  // Cleared where the properties could not be handed over or no longer fit, so that the message
  // stays in the list.
  bool isRemoved = true;
};

// Without storage the call is still made, with KXCC_FAILED, and the message stays. Otherwise the
// length counts the properties too: with 120 bytes and a MaxMsgLength of 100, the consumer gets a
// warning, both lengths say 100, and the message stays as well.
void putPropertiesInFront(MessageCall* call, const ProxyMessage& message) {
  KXCBC& context = call->callback.Context;
  call->withHeader = withPropertiesInFront(message);
  if (call->withHeader.Data == nullptr) {
    context.CompCode = KXCC_FAILED;
    context.Reason = KXRC_STORAGE_SHORTAGE;
    call->isRemoved = false;
    return;
  }
  call->callback.Md = &call->withHeader.Descriptor;
  call->callback.Buffer = call->withHeader.Data.get();
  context.DataLength = context.BufferLength = call->withHeader.Length;
  const std::int32_t longest = call->callback.MaxMsgLength;
  if (longest == anyMessageLength || context.DataLength <= longest) return;
  context.CompCode = KXCC_WARNING;
  context.Reason = KXRC_TRUNCATED_NOT_ACCEPTED;
  context.DataLength = context.BufferLength = longest;
  call->isRemoved = false;
}

// Outside multicast only KXGMO_PROPERTIES_IN_HANDLE decides; for multicast
// placeOfMulticastProperties overrules it. With PropertiesGo::nowhere the call is left as it was.
void placeProperties(MessageCall* call, const ProxyQueue& queue, const ProxyMessage& message) {
  const bool wantsHandle = (call->gmo.Options & KXGMO_PROPERTIES_IN_HANDLE) != 0;
  auto place = wantsHandle ? PropertiesGo::toHandle : PropertiesGo::nowhere;
  if (queue.Multicast) place = placeOfMulticastProperties(call->gmo, message);
  if (place == PropertiesGo::beforeData) putPropertiesInFront(call, message);
  if (place != PropertiesGo::toHandle) return;
  KXCBC& context = call->callback.Context;
  giveToHandle(queue.pConn, message, messageHandleOf(call->gmo), &context.CompCode, &context.Reason);
  // A warning still counts as handed over; a failure keeps the message in the list.
  call->isRemoved = context.CompCode != KXCC_FAILED;
}

// Setting the flag and reading the old ones is one atomic step, so a connReconnecting that was set
// before is seen here, and the unit of work is marked as lost.
void joinUnitOfWork(RKXC* connection) {
  const bool isLost = (connection->Flags.fetch_or(connUnitOfWorkActive) & connReconnecting) != 0;
  if (isLost) connection->Flags |= connUnitOfWorkLost;
}

// The message may have been asked for before the consumer registered with another syncpoint option.
std::int32_t optionsOfRequest(const ProxyQueue& queue, const ProxyMessage& message) {
  // If the message was taken with KXGMO_NO_SYNCPOINT and the consumer has since registered with
  // KXGMO_SYNCPOINT, the call shows KXGMO_NO_SYNCPOINT next to the consumer's other options.
  constexpr std::int32_t syncpointOptions =
      KXGMO_SYNCPOINT | KXGMO_NO_SYNCPOINT | KXGMO_SYNCPOINT_IF_PERSISTENT;
  const std::int32_t options = queue.ConsumerGmo.Options;
  if (queue.Multicast || hasStatus(queue, queueBrowseMode)) return options;
  return (options & ~syncpointOptions) | message.WayOfTaking;
}

// Begins with the lock and ends without it. Whatever is needed of the queue is read before
// unlockAndRefill; the message itself remains valid during the call, since deliver has it in hand.
void callWithMessage(const Turn& turn, ProxyQueue* queue, ProxyMessage* message, ShortLock& lock) {
  queue->CallbackContext.Version = 2;
  MessageCall call{callbackOf(turn.Connection, queue,
                              {.Hobj = queue->ClientHandle,
                               .DataLength = message->ActMsgLength,
                               .Buffer = message->Data,
                               .CompCode = message->CompCode,
                               .Reason = message->ReasonCode}),
                   queue->ConsumerGmo};
  KXCBC& context = call.callback.Context;
  call.gmo.Version = KXGMO_LAST_VERSION;
  call.gmo.Options = optionsOfRequest(*queue, *message);
  call.callback.Md = &message->MsgDescriptor;
  call.callback.Gmo = &call.gmo;
  // Set before placeProperties, which replaces it when the properties go in front, so that
  // describeInOptions gets the final length.
  context.BufferLength = message->MsgLength;
  placeProperties(&call, *queue, *message);
  describeInOptions(*message, context.BufferLength, &call.gmo);

  const bool browses = hasStatus(*queue, queueBrowseMode);
  // What the consumer is told differs from what happens to the list: a browsed message, or one
  // truncated and not accepted, is reported as not removed, yet goes through RemoveMessage below
  // if isRemoved still holds.
  const bool isGone = call.isRemoved && !browses && message->ReasonCode != KXRC_TRUNCATED_NOT_ACCEPTED;
  context.CallType = isGone ? KXCBCT_MESSAGE_REMOVED : KXCBCT_MESSAGE_NOT_REMOVED;
  if (isUnderSyncpoint(*message)) joinUnitOfWork(turn.Connection);
  if (call.isRemoved) {
    RemoveMessage(turn.work, queue, message, browses ? Removal::keep : Removal::take);
    ++queue->DeliveredMsgs;
    // The queue gets the number of its latest share. Of two queues with 7 and 9, the one with 7
    // has waited longer.
    queue->LastShare = ++turn.Connection->Consumption.Shares;
  }
  // Only now, after RemoveMessage, so that the flags no longer count this message.
  context.Flags = contextFlagsOf(*queue);
  unlockAndRefill(turn.work, queue, lock);
  rpqInvokeCallback(turn.work, turn.Connection, &call.callback);
}

// The event leaves the list before the call, so it cannot be delivered twice. Its codes are still
// read after the unlock, which needs the element to be in hand.
void callWithEvent(const Turn& turn, ProxyQueue* queue, ProxyMessage* event, ShortLock& lock) {
  RemoveMessage(turn.work, queue, event, Removal::take);
  unlockAndRefill(turn.work, queue, lock);
  rpqCallConsumer(turn.work, turn.Connection, queue,
                  {.CallType = KXCBCT_EVENT, .CompCode = event->CompCode, .Reason = event->ReasonCode});
}

// A start and wait has nothing left to wait for once its last consumer has gone.
void sweepAfterCall(Turn* turn, ShortLock& lock) {
  RKXC* connection = turn->Connection;
  if (!isSweepDue(*turn)) return;
  lock.unlock();
  rpqSweep(turn->work, connection);
  // Tested after the sweep, since that may have taken away the last consumer.
  if (turn->IsStartWait && isDelivering(*connection) && !hasActiveConsumer(connection)) {
    connection->Flags |= connConsumeSuspended;
    turn->EndsWait = true;
    turn->Reason = KXRC_NO_ACTIVE_CONSUMER;
  }
  lock.lock();
}

// Without streaming, each further message needs its own request. A stream needs one only after the
// selection has changed, or when its list is empty and its status calls for it.
bool needsRequest(const ProxyQueue& queue) {
  if (hasStatus(queue, queueGetInhibited | queueQuiesced) || queue.Multicast) return false;
  if (!hasStatus(queue, queueStreaming) || hasStatus(queue, queueSelectionChanged)) return true;
  return queue.pQueueTop == nullptr &&
         hasStatus(queue, queueErrorPending | queueNoRefill | queueRequestNeeded);
}

// A stream that only waits for the consumers to be idle hears of that at the end of the turn.
void askForMore(const Turn& turn, ProxyQueue* queue, ShortLock& lock) {
  if (!hasActiveConsumer(*queue) || hasStatus(*queue, queueQuiesced))
    turn.Connection->Consumption.Marks |= consumePendingFlowDue;
  if (!hasActiveConsumer(*queue) || restoreConsumerOptions(turn.work, queue) != KXRC_NONE ||
      !needsRequest(*queue))
    return;
  // askForConsumer locks the same mutex to leave a notification, so it must not be held here.
  lock.unlock();
  askForConsumer(turn, queue);
  lock.lock();
}

void deliver(Turn* turn, ProxyQueue* queue, ProxyMessage* element, ShortLock& lock) {
  {
    // The inner block ends before the sweep, so that CallsInHand no longer counts this call and
    // the lock is held again.
    const ElementInHand inHand(*turn, element, lock);
    (isMessage(*element) ? callWithMessage : callWithEvent)(*turn, queue, element, lock);
  }
  ++turn->Calls;
  sweepAfterCall(turn, lock);
  if (goesOn(*turn)) askForMore(*turn, queue, lock);
}

// Whether a consumer has been called.
bool deliverUnseenMessage(Turn* turn) {
  // Registrations replace the chain instead of altering it, so this loop may go on while a
  // callback changes the consumers.
  const ConsumerChain consumers = consumersOf(turn->Connection);
  for (const auto& queue : *consumers) {
    ShortLock lock(queue->Mutex);
    if (!hasActiveConsumer(*queue) || restoreConsumerOptions(turn->work, queue.get()) != KXRC_NONE) continue;
    ProxyMessage* message = FindUnseenMessage(turn->work, *queue);
    if (message == nullptr) continue;
    queue->NoMsgTime = 0;  // its wait begins anew
    // An interval of 0 leaves no wait to run out, so the news of no message is due at once.
    if (waitIntervalOf(*queue) == 0) queue->Status |= queueNoMessageDue;
    deliver(turn, queue.get(), message, lock);
    return true;
  }
  return false;
}

// Before the queue's next element, whose callback could end the unit of work: a message that nobody has seen
// would go back. Whether a consumer has been called.
bool giveWayToUnseenMessage(Turn* turn, const ProxyQueue& queue, ShortLock& lock) {
  // The caller has made sure that the list is not empty. An element that is itself under syncpoint
  // need not give way.
  if (turn->Connection->Consumption.UnseenMessages == 0 || turn->IsMulticastOnly ||
      isUnderSyncpoint(*queue.pQueueTop))
    return false;
  // deliverUnseenMessage locks one queue after another, this one perhaps among them.
  lock.unlock();
  const bool hasCalled = deliverUnseenMessage(turn);
  lock.lock();
  return hasCalled;
}

}  // namespace

void askForConsumer(const Turn& turn, ProxyQueue* queue) {
  const std::int32_t why = rpqRequestMessages(turn.work, queue, RequestKind::consumer);
  if (why == KXRC_NONE || why == KXRC_CONNECTION_BROKEN) return;  // which is the connection's event
  const ShortLock lock(queue->Mutex);
  addNotification(turn.work, queue, KXCC_FAILED, why);
}

void rpqDeliverNextMessage(Turn* turn, ProxyQueue* queue, ShortLock& lock) {
  Work* work = turn->work;
  // A configured 0 or less still allows one call.
  const std::int32_t limit = std::max(work->Configuration.ACMsgsPerCallback, 1);
  for (std::int32_t calls = 0; calls < limit && hasActiveConsumer(*queue) && mayCall(*turn); ++calls) {
    // The order matters: giveWayToUnseenMessage reads the top element, so the empty list is ruled
    // out first. If it has called a consumer, this queue may have changed, and its share ends.
    if (queue->pQueueTop == nullptr || giveWayToUnseenMessage(turn, *queue, lock) ||
        restoreConsumerOptions(work, queue) != KXRC_NONE)
      return;
    ProxyMessage* element = FindNextMessage(work, queue, queue->ConsumerCbd.MaxMsgLength, false);
    if (element == nullptr) {  // what came was not for this consumer
      if (goesOn(*turn)) askForMore(*turn, queue, lock);
      unlockAndRefill(work, queue, lock);
      return lock.lock();
    }
    deliver(turn, queue, element, lock);
    if (!goesOn(*turn)) return;
    // The call may have outlasted a reconnection, of which the consumer must hear first.
    if ((turn->Connection->Flags & connUnitOfWorkLost) != 0) return;
  }
}

}  // namespace kx
