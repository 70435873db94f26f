/*
 * Keeps the elements of a proxy queue in a doubly linked list from oldest to newest, with messages
 * and notifications mixed. pQueueTop divides it: what is older has been passed over and its bytes
 * are summed in BackLog, and a null top means that nothing is left to look at. FindNextMessage
 * moves the top forward, and elements leave through RemoveMessage, which keeps the byte counts and
 * decides whether a refill is due. AddPhysicalMessage links at the newest end and then wakes
 * whoever waits.
 */
#include "lib/client/readahead/queue_list.h"

#include <cstring>
#include <utility>

#include "lib/client/consume/consume.h"
#include "lib/client/readahead/queue_trace.h"
#include "lib/client/records/connection_record.h"

namespace kx {
namespace {

const char* truth(bool value) {
  return value ? "TRUE" : "FALSE";
}

void link(ProxyQueue* queue, ProxyMessage* element) {
  element->Newer = nullptr;
  element->Older = std::exchange(queue->pQueueNewest, element);
  (element->Older != nullptr ? element->Older->Newer : queue->pQueueOldest) = element;
  if (queue->pQueueTop == nullptr) queue->pQueueTop = element;
  ++queue->Depth;
  if (isUnderSyncpoint(*element)) ++queue->pConn->Consumption.UnseenMessages;
}

void unlink(ProxyQueue* queue, ProxyMessage* element) {
  (element->Newer != nullptr ? element->Newer->Older : queue->pQueueNewest) = element->Older;
  (element->Older != nullptr ? element->Older->Newer : queue->pQueueOldest) = element->Newer;
  // The top moves on to the newer element, which is how the loop in FindNextMessage advances after
  // a removal.
  if (queue->pQueueTop == element) queue->pQueueTop = element->Newer;
  --queue->Depth;
  if (isUnderSyncpoint(*element)) --queue->pConn->Consumption.UnseenMessages;
}

void discardOldest(Work* work, ProxyQueue* queue) {
  // An oldest element that is not the top has been passed over, so its bytes are still in BackLog.
  if (queue->pQueueOldest != queue->pQueueTop) queue->BackLog -= sizeOf(*queue->pQueueOldest);
  RemoveMessage(work, queue, queue->pQueueOldest, Removal::discard);
}

// Nobody can make a multicast sender wait, so a slow reader loses the oldest messages.
void makeRoom(Work* work, ProxyQueue* queue) {
  // The newest element stays even if it alone is over the mark. With a mark of 100, adding 50
  // bytes behind 60 gives 110 and drops the 60.
  while (queue->CurrentBytes > queue->HighwaterMark && queue->Depth >= 2) {
    traceQueue(work, "CurrentBytes(%ld)", queue->CurrentBytes);
    discardOldest(work, queue);
    ++queue->DiscardedSinceReport;
    ++queue->DiscardedMsgs;
  }
}

// Enough must have been used up, so that not every removal asks for more. With marks of 100 and
// 20, ProcessedBytes must reach 80 while CurrentBytes is under 100.
bool needsRefill(const ProxyQueue& queue) {
  return (queue.Status & (queueStreaming | queueQuiesced | queueNoRefill)) == queueStreaming &&
         queue.CurrentBytes < queue.HighwaterMark &&
         queue.ProcessedBytes >= queue.HighwaterMark - queue.LowwaterMark;
}

// ---- Selection ----

template <std::size_t length>
bool differs(const SelectedIdentifier<length>& selected, const std::uint8_t (&value)[length]) {
  return selected.IsSet && std::memcmp(selected.Value, value, length) != 0;
}

const char* firstMismatch(const ProxyQueue& queue, const ProxyMessage& message) {
  const KXMD& md = message.MsgDescriptor;
  if (differs(queue.CurrentCorrelId, md.CorrelId)) return "CorrelId";
  if (differs(queue.CurrentMsgId, md.MsgId)) return "MsgId";
  if (differs(queue.CurrentGroupId, md.GroupId)) return "GroupId";
  if (differs(queue.CurrentMsgToken, message.MsgToken)) return "MsgToken";
  if ((queue.MatchOptions & KXMO_OFFSET) != 0 && queue.Offset != md.Offset) return "Offset";
  if ((queue.MatchOptions & KXMO_MSG_SEQ_NUMBER) != 0 && queue.MsgSeqNumber != md.MsgSeqNumber)
    return "MsgSeqNumber";
  return nullptr;
}

bool MatchSelection(const Work* work, const ProxyQueue& queue, const ProxyMessage& message) {
  const char* field = firstMismatch(queue, message);
  if (field != nullptr)
    traceQueue(work, "ppq(%p): MatchSelection %s mismatch ppm(%p)", &queue, field, &message);
  return field == nullptr;
}

bool isBrowsed(const ProxyMessage& message) {
  return (message.Type & elementBrowsed) != 0;
}

// A copy of what the queue manager still has, which is of no use to the get that is asking now.
bool isOutdated(const ProxyQueue& queue, const ProxyMessage& message, std::int32_t maxMsgLength) {
  if (isBrowsed(message) && !hasStatus(queue, queueBrowseMode)) return true;
  // A cut message is dropped once the get takes more: with MsgLength 100, a limit of 100 leaves it
  // and 101 removes it.
  return message.ReasonCode == KXRC_TRUNCATED_NOT_ACCEPTED &&
         (maxMsgLength == anyMessageLength || maxMsgLength > message.MsgLength);
}

bool isSelected(const Work* work, const ProxyQueue& queue, const ProxyMessage& message) {
  // A browse would use up a message that has left the queue manager.
  if (hasStatus(queue, queueBrowseMode) && !isBrowsed(message)) return false;
  // An equal index stands for a match without comparing fields; multicast messages are compared
  // every time.
  if (queue.Multicast || message.SelectionIndex != queue.SelectionIndex)
    return MatchSelection(work, queue, message);
  traceQueue(work, "ppq(%p): FindNextMessage SelectionIndex(%d) match", &queue, message.SelectionIndex);
  return true;
}

}  // namespace

std::int32_t AddPhysicalMessage(Work* work, RKXC* connection, ProxyQueue* queue, ProxyMessage* element) {
  link(queue, element);
  traceQueue(work, "ppq(%p): Message added to queue Depth(%d) ppm(%p)\n", queue, queue->Depth, element);
  if (queue->Multicast) makeRoom(work, queue);
  // Tested after makeRoom, which may have moved the top to this element. While an older one is
  // still the top, the dispatcher is not woken again. A failure returns with the element linked.
  if (queue->pQueueTop == element && hasActiveConsumer(*queue))
    if (const auto code = rpqWakeDispatcher(work, connection); code != 0) return code;
  wakeWaitingGet(queue);
  traceQueue(work, "ppq(%p): AddPhysicalMessage Status(0x%x)", queue, queue->Status);
  return 0;
}

std::int32_t addNotification(Work* work, ProxyQueue* queue, std::int32_t compCode, std::int32_t reason) {
  ProxyMessage* element = nullptr;
  if (const auto code = AllocMessage(work, 0, 0, &element); code != 0) return code;
  element->CompCode = compCode;
  element->ReasonCode = reason;
  return AddPhysicalMessage(work, queue->pConn, queue, element);
}

void wakeWaitingGet(ProxyQueue* queue) {
  // One wait gets one post, however many elements arrive before queueWaiterPosted is cleared.
  if ((queue->Status & (queueGetWaiting | queueWaiterPosted)) != queueGetWaiting) return;
  queue->Status |= queueWaiterPosted;
  xcsPostThreadEvent(queue->Event);
}

ProxyMessage* FindNextMessage(Work* work, ProxyQueue* queue, std::int32_t maxMsgLength, bool messagesOnly) {
  traceQueue(work, "ppq(%p): FindNextMessage MaxMsgLen(%d) MsgOnly(%s)", queue, maxMsgLength,
             truth(messagesOnly));
  dumpQueue(work, *queue, DumpPoint::beforeFind);
  while (ProxyMessage* element = queue->pQueueTop) {
    // Outdated messages are removed, and so are notifications if only messages are wanted.
    // Otherwise a notification ends the search whatever the selection, and a message that does not
    // match stays in the list, older than the top.
    if (isMessage(*element) ? isOutdated(*queue, *element, maxMsgLength) : messagesOnly) {
      RemoveMessage(work, queue, element, Removal::take);
    } else if (!isMessage(*element) || isSelected(work, *queue, *element)) {
      break;
    } else {
      queue->BackLog += sizeOf(*element);
      queue->pQueueTop = element->Newer;
    }
  }
  traceQueue(work, "ppq(%p): FindNextMessage BackLog(%ld) pQueueTop(%p)", queue, queue->BackLog,
             queue->pQueueTop);
  return queue->pQueueTop;
}

ProxyMessage* FindUnseenMessage(const Work* work, const ProxyQueue& queue) {
  ProxyMessage* element = queue.pQueueTop;
  while (element != nullptr && !isMessage(*element)) element = element->Newer;
  const bool isNext = element != nullptr && isUnderSyncpoint(*element) && isSelected(work, queue, *element);
  return isNext ? element : nullptr;
}

// Leaves BackLog alone, so a caller that removes a passed-over element takes its bytes off first.
void RemoveMessage(Work* work, ProxyQueue* queue, ProxyMessage* element, Removal removal) {
  const bool keeps = removal == Removal::keep && isMessage(*element);
  traceQueue(work, "ppq(%p): RemoveMessage Refill(%s) Keep(%s) Free(%s)\n", queue,
             truth(removal != Removal::discard), truth(keeps), truth(!keeps));
  dumpQueue(work, *queue, DumpPoint::beforeRemove);
  queue->CurrentBytes -= sizeOf(*element);
  queue->ProcessedBytes += sizeOf(*element);
  unlink(queue, element);
  traceQueue(work, "ppq(%p): Message removed from queue Depth(%d) ppm(%p)\n", queue, queue->Depth, element);
  if (removal != Removal::discard && needsRefill(*queue)) queue->Status |= queueRefillDue;
  // When kept, the element takes the place of the last browsed one, and that one is freed instead.
  // A notification is freed even with Removal::keep.
  FreeMessage(work, keeps ? std::exchange(queue->pLastBrowsed, element) : element);
  dumpQueue(work, *queue, DumpPoint::afterRemove);
}

void rpqPurge(Work* work, ProxyQueue* queue, std::int64_t now) {
  dumpQueue(work, *queue, DumpPoint::beforePurge);
  queue->LastCheckPurge = now;
  // Stops at the first element that may not go and tries none behind it. With now at 1000 and a
  // PurgeTime of 300, an AddedTime of 700 goes and 701 stays. In an empty list both pointers are
  // null, which ends the loop.
  while (queue->pQueueOldest != queue->pQueueTop &&
         queue->pQueueOldest->AddedTime <= now - queue->PurgeTime &&
         !isUnderSyncpoint(*queue->pQueueOldest)) {
    discardOldest(work, queue);
    ++queue->PurgedMsgs;
  }
  dumpQueue(work, *queue, DumpPoint::afterPurge);
}

void rpqFlush(Work* work, ProxyQueue* queue, bool (*goes)(const ProxyMessage&)) {
  bool isPassedOver = true;
  for (ProxyMessage* next = queue->pQueueOldest; next != nullptr;) {
    // The next pointer is read first, since RemoveMessage frees the element.
    ProxyMessage* element = std::exchange(next, next->Newer);
    // Checked before the removal, because removing the top moves pQueueTop on. With a null top
    // every element counts as passed over.
    if (element == queue->pQueueTop) isPassedOver = false;
    if (!goes(*element)) continue;
    if (isPassedOver) queue->BackLog -= sizeOf(*element);
    RemoveMessage(work, queue, element, Removal::discard);
  }
  FreeMessage(work, std::exchange(queue->pLastBrowsed, nullptr));
}

void dropMessageInProgress(Work* work, ProxyQueue* queue) {
  ProxyMessage* message = std::exchange(queue->pProgressMsg, nullptr);
  // DirectMessage is part of the queue itself and must not be freed; its flag and properties are
  // cleared instead.
  if (message == &queue->DirectMessage) {
    queue->Status &= ~queueDeliveredDirectly;
    queue->pDirectProps.reset();
  } else {
    FreeMessage(work, message);
  }
  queue->ProgressMsgOffset = 0;
  queue->PropsReceived = 0;
}

bool holdsMessageUnderSyncpoint(const ProxyMessage* from) {
  while (from != nullptr && !isUnderSyncpoint(*from)) from = from->Newer;
  return from != nullptr;
}

}  // namespace kx
