// Messages and notifications on their way from the receive thread into their proxy queues. Nothing here sends
// a flow, runs a callback or waits for the application.
#include <algorithm>
#include <cstring>
#include <ctime>
#include <new>
#include <utility>

#include "lib/client/consume/consume.h"
#include "lib/client/readahead/ahead_segments.h"
#include "lib/client/readahead/queue_index.h"
#include "lib/client/readahead/queue_list.h"
#include "lib/client/readahead/queue_trace.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/connection_record.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/session_results.h"
#include "lib/client/segments/session_segments.h"
#include "lib/client/sharing/opened_segment.h"
#include "lib/client/sharing/segment_routing.h"
#include "lib/wire/segment_header.h"
#include "platform/common/failure_records.h"
#include "platform/common/text.h"

namespace kx {
namespace {

constexpr int probeType = 1;
constexpr int probeDescriptor = 2;
constexpr int probeLength = 3;
constexpr int probeOrder = 4;

// segment points into the OpenedSegment that receive() owns, so an Arrival must not outlive it.
// queue stays null until held.of() has been asked for the object handle that the segment names.
struct Arrival {
  Work* work;
  RSES* session;
  QueueHold& held;
  std::string_view segment;
  ProxyQueue* queue = nullptr;

  std::int32_t protocolError(int probe) const {
    const char* title = probe == probeDescriptor ? "Bad KXMD Received" : "Data Received";
    // Headers and descriptor tell what went wrong; the rest is the application's.
    constexpr std::size_t shown = 512;
    xcsFFSTFn({"arrival", __LINE__}, componentClient, proxyDataReceived, probe, internalError, {},
              {{title, segment.data(), std::min(segment.size(), shown)}});
    return rrxError2(&work->Error, internalError);
  }
};

// ---- The first segment of a message ----

bool isBrowsed(ProxyQueue* queue, const MessageSegment& segment) {
  // Asks by the index that came with the segment, not by the queue's present one: the message may
  // have been sent for an earlier selection, whose way of taking can differ.
  return wayOfTaking(queue, segment.SelectionIndex) == KXGMO_BROWSE_NEXT;
}

// describe() must have filled in the reason, the way and the descriptor before. A message refused
// as too long was not taken, so it is under no syncpoint. A way of 0 means that the get named no
// syncpoint option; then the session's default decides.
bool isUnderSyncpoint(const Arrival& arrival, const ProxyMessage& message) {
  if (message.ReasonCode == KXRC_TRUNCATED_NOT_ACCEPTED) return false;
  switch (message.WayOfTaking) {
    case KXGMO_SYNCPOINT: return true;
    case KXGMO_SYNCPOINT_IF_PERSISTENT: return message.MsgDescriptor.Persistence == KXPER_PERSISTENT;
    case 0: return isSyncpointDefault(*arrival.session);
    default: return false;
  }
}

// Only an answer to the very get that waits, and one that overtakes no other.
bool goesToWaitingGet(const ProxyQueue& queue, const MessageSegment& segment) {
  const MessageStart& start = segment.Start;
  // With a DirectBufferLength of 1000, a message reported as not accepted with MsgLength 400 was
  // cut for a smaller buffer than the one that waits now, so it goes to the queue instead. One cut
  // at 1000 fits and is delivered.
  const bool isCutTooShort =
      start.ReasonCode == KXRC_TRUNCATED_NOT_ACCEPTED && start.MsgLength < queue.DirectBufferLength;
  // A message at pQueueTop would be overtaken, and a second direct delivery would overwrite the
  // first.
  return start.MsgLength <= queue.DirectBufferLength && !isCutTooShort && queue.pQueueTop == nullptr &&
         !hasStatus(queue, queueDeliveredDirectly) &&
         segment.SelectionIndex == static_cast<std::uint16_t>(queue.SelectionIndex);
}

// DirectMessage gets the waiting get's own buffer as its Data, so copyParts writes straight into
// it and no second copy is needed.
std::int32_t beginDirectMessage(Work* work, ProxyQueue* queue, const MessageStart& start) {
  if (start.PropertiesLength != 0) {
    queue->pDirectProps.reset(new (std::nothrow) char[start.PropertiesLength]);
    if (queue->pDirectProps == nullptr) return rrxError2(&work->Error, rcNoStorage);
  }
  queue->DirectMessage = {.MsgLength = start.MsgLength,
                          .MsgProps = {queue->pDirectProps.get(), start.PropertiesLength},
                          .Data = queue->DirectBuffer};
  queue->pProgressMsg = &queue->DirectMessage;
  queue->Status |= queueDeliveredDirectly;
  return 0;
}

// isUnderSyncpoint reads what the lines above it have stored, so the marks come last.
// LastResolvedQName must already hold this message's name, which beginMessage sees to.
void describe(const Arrival& arrival, const MessageSegment& segment, ProxyMessage* message) {
  const MessageStart& start = segment.Start;
  message->CompCode = start.ReasonCode != KXRC_NONE ? KXCC_WARNING : KXCC_OK;
  message->ReasonCode = start.ReasonCode;
  message->SelectionIndex = segment.SelectionIndex;
  message->WayOfTaking = wayOfTaking(arrival.queue, segment.SelectionIndex);
  message->KXMDLen = static_cast<std::uint16_t>(start.Descriptor.size());
  message->Status = start.MsgFlags;
  message->ActMsgLength = start.ActMsgLength;
  std::memcpy(message->MsgToken, start.MsgToken.data(), sizeof message->MsgToken);
  std::memcpy(message->ResolvedQName, arrival.queue->LastResolvedQName, sizeof message->ResolvedQName);
  std::memcpy(&message->MsgDescriptor, start.Descriptor.data(), start.Descriptor.size());
  message->Type = elementMessage;
  if (isBrowsed(arrival.queue, segment))
    message->Type |= elementBrowsed;
  else if (isUnderSyncpoint(arrival, *message))
    message->Type |= elementUnderSyncpoint;
}

void noteTime(Work* work, ProxyQueue* queue, ProxyMessage* message) {
  constexpr std::int64_t secondsBetweenPurges = 10;
  if (queue->PurgeTime == 0) return;
  const std::int64_t now = message->AddedTime = std::time(nullptr);
  // Older messages lie before pQueueTop only if the two pointers differ. With LastCheckPurge at
  // 1000, an arrival at 1009 starts no purge and one at 1010 does.
  if (queue->pQueueOldest != queue->pQueueTop && queue->LastCheckPurge + secondsBetweenPurges <= now)
    rpqPurge(work, queue, now);
}

std::int32_t beginMessage(const Arrival& arrival, const MessageSegment& segment) {
  ProxyQueue* queue = arrival.queue;
  const MessageStart& start = segment.Start;
  // The name is kept even if the message is skipped below, because a later message with an empty
  // name refers to it.
  if (!start.ResolvedQName.empty()) setField(queue->LastResolvedQName, start.ResolvedQName);
  setTransactionPaused(arrival.work, arrival.session, queue, false);
  // A browsed message still lies on its queue and can be dropped; one that was taken must be kept.
  // Nothing is allocated, and takeSegment merely counts the segments up to the last.
  if (hasStatus(*queue, queueDiscardArrivals) && isBrowsed(queue, segment)) {
    queue->Status |= queueSkipsMessage;
    return 0;
  }

  const auto code =
      goesToWaitingGet(*queue, segment)
          ? beginDirectMessage(arrival.work, queue, start)
          : AllocMessage(arrival.work, start.MsgLength, start.PropertiesLength, &queue->pProgressMsg);
  if (code != 0) return code;
  describe(arrival, segment, queue->pProgressMsg);
  noteTime(arrival.work, queue, queue->pProgressMsg);
  return 0;
}

// ---- Every segment ----

// False when the parts do not add up to what the first segment has announced.
bool copyParts(ProxyQueue* queue, const MessageSegment& segment) {
  ProxyMessage* message = queue->pProgressMsg;
  // Comparing with what is lacking avoids a sum that could overflow. With MsgLength 700 and 400
  // bytes received, up to 300 may come.
  if (segment.SegmentDataLength > message->MsgLength - queue->ProgressMsgOffset) return false;

  const auto dataLength = static_cast<std::size_t>(segment.SegmentDataLength);
  const std::span lacking = message->MsgProps.subspan(queue->PropsReceived);
  // What precedes the data in Rest belongs to the properties. If 600 bytes of them are lacking and
  // Rest holds 500 with no data, part is 500 and PropsReceived becomes 500. If the next Rest has
  // 350 bytes, 250 of them data, part is min(100, 100) = 100 and the data is copied from position
  // 100.
  const std::size_t part = std::min(lacking.size(), segment.Rest.size() - dataLength);
  queue->PropsReceived += segment.Rest.copy(lacking.data(), part);
  segment.Rest.copy(message->Data + queue->ProgressMsgOffset, dataLength, part);
  queue->ProgressMsgOffset += segment.SegmentDataLength;
  return !segment.IsLast || (queue->ProgressMsgOffset == message->MsgLength && part == lacking.size());
}

// At the end of the message, since a request may go out between its segments.
void noteEndOfStream(ProxyQueue* queue, const ProxyMessage& message) {
  if ((message.Status & messageEndsStream) == 0) {
    queue->Status &= ~(queueErrorPending | queueNoRefill);
    queue->LastCompCode = KXCC_OK;
    return;
  }
  // The message itself is still delivered. Refilling stays possible if it ended well or was cut
  // with the application's consent, but not after, say, KXRC_TRUNCATED_NOT_ACCEPTED.
  queue->Status |= queueErrorPending;
  if (message.ReasonCode != KXRC_NONE && message.ReasonCode != KXRC_TRUNCATED_ACCEPTED)
    queue->Status |= queueNoRefill;
}

std::int32_t completeMessage(Work* work, ProxyQueue* queue) {
  ProxyMessage* message = std::exchange(queue->pProgressMsg, nullptr);
  queue->ProgressMsgOffset = 0;
  queue->PropsReceived = 0;
  queue->ReceivedBytes += sizeOf(*message);
  queue->GetHasLeave = false;
  noteEndOfStream(queue, *message);
  // DirectMessage is a member of the queue and is known by its address. It counts in
  // ReceivedBytes, but it is not linked and so does not count in CurrentBytes.
  if (message == &queue->DirectMessage) {
    wakeWaitingGet(queue);
    return 0;
  }
  queue->CurrentBytes += sizeOf(*message);
  return AddPhysicalMessage(work, queue->pConn, queue, message);
}

std::int32_t takeSegment(const Arrival& arrival, const MessageSegment& segment) {
  ProxyQueue* queue = arrival.queue;
  // ProgressMsgIndex is 0 between messages, so a first segment in the midst of one and a later
  // segment without a beginning are both refused. The count is compared by its low 16 bits: at
  // 65536 the segment must say 0 and yet not be marked as first.
  if (segment.IsFirst != (queue->ProgressMsgIndex == 0) ||
      segment.SegmentIndex != static_cast<std::uint16_t>(queue->ProgressMsgIndex))
    return arrival.protocolError(probeOrder);
  if (segment.IsFirst)
    if (const auto code = beginMessage(arrival, segment); code != 0) return code;
  ++queue->ProgressMsgIndex;
  ++queue->ReceivedSegments;

  const bool skips = hasStatus(*queue, queueSkipsMessage);
  if (!skips && queue->pProgressMsg == nullptr) return arrival.protocolError(probeOrder);
  if (!skips && !copyParts(queue, segment)) return arrival.protocolError(probeLength);
  if (!segment.IsLast) return 0;

  queue->ProgressMsgIndex = 0;
  queue->Status &= ~queueSkipsMessage;
  // A skipped message has nothing to link, but it has been received, so both indexes below move on
  // all the same.
  const auto code = skips ? 0 : completeMessage(arrival.work, queue);
  // After the link: whoever has read this index finds the message, and does not report the consumers idle.
  queue->LastReceivedIndex = segment.MsgIndex;
  arrival.session->GlobalMsgIndex = segment.GlobalMsgIndex;
  // The message has ended the leave that other queues were waiting for.
  if (code != 0 || arrival.session->TxnPausedCount == 0) return code;
  return rpqWakeDispatcher(arrival.work, queue->pConn);
}

std::int32_t AddMessage(Arrival& arrival, std::uint8_t flags) {
  MessageSegment segment;
  if (const auto fault = readMessageSegment(arrival.segment, flags, &segment); fault != SegmentFault::none)
    return arrival.protocolError(fault == SegmentFault::badDescriptor ? probeDescriptor : probeLength);
  ProxyQueue* queue = arrival.queue = arrival.held.of(segment.Hobj);
  // A message for a queue that is gone or closing is dropped with 0: it may have been under way
  // when the queue was closed, and the connection goes on for the others.
  if (queue == nullptr || hasStatus(*queue, queueClosing)) return 0;
  dumpQueue(arrival.work, *queue, DumpPoint::beforeAdd);
  const auto code = takeSegment(arrival, segment);
  dumpQueue(arrival.work, *queue, DumpPoint::afterAdd);
  traceQueue(arrival.work, "ppq(%p): AddMessage Status(0x%x)", queue, queue->Status);
  return code;
}

// ---- Notifications ----

// Comes before the queue hears of the failure, so that no consumer is stopped by what a reconnection mends.
void failConnection(Work* work, RKXC* connection, std::int32_t reason) {
  if (isWorthReconnecting(reason) && !rrcStartReconnect(work, connection) && reason == KXRC_CONNECTION_BROKEN)
    rpqRaiseConnEvent(work, connection, reason);
}

// A cancelled get is recorded as KXRC_CONNECTION_QUIESCING in LastReason, while the notification
// carries the reason as it came. queueGetCancelled is set or cleared by each failure, so it speaks
// of the latest one.
std::int32_t failStream(Work* work, ProxyQueue* queue, std::int32_t reason) {
  const bool isCancelled = reason == KXRC_GET_CANCELLED;
  queue->Status |= queueErrorPending;
  setStatus(queue, queueGetCancelled, isCancelled);
  queue->LastCompCode = KXCC_FAILED;
  queue->LastReason = isCancelled ? KXRC_CONNECTION_QUIESCING : reason;
  wakeWaitingGet(queue);
  if (reason == KXRC_CONNECTION_BROKEN && hasConsumer(*queue)) return 0;  // the connection's event tells it
  return addNotification(work, queue, KXCC_FAILED, reason);
}

// The flow is only marked as due here, and the dispatcher is woken, because the receive thread
// sends none. Without a consumer, waking the get that may wait is enough.
std::int32_t pauseStream(const Arrival& arrival) {
  ProxyQueue* queue = arrival.queue;
  setTransactionPaused(arrival.work, arrival.session, queue, true);
  wakeWaitingGet(queue);
  if (!hasConsumer(*queue)) return 0;
  queue->pConn->Consumption.Marks |= consumePendingFlowDue;
  return rpqWakeDispatcher(arrival.work, queue->pConn);
}

std::int32_t apply(const Arrival& arrival, const Notification& notification) {
  ProxyQueue* queue = arrival.queue;
  switch (notification.Code) {
    case NotificationCode::getInhibited:
      queue->Status |= queueGetInhibited;
      return addNotification(arrival.work, queue, KXCC_FAILED, notification.Reason);
    case NotificationCode::getAllowed:
      queue->Status &= ~queueGetInhibited;
      return addNotification(arrival.work, queue, KXCC_WARNING, notification.Reason);
    case NotificationCode::queueManagerQuiescing:
      queue->Status |= queueToldOfQuiescing;
      queue->pConn->Flags |= connQuiescing;
      wakeWaitingGet(queue);
      return 0;
    case NotificationCode::discardingEnds:
      queue->Status &= ~queueDiscardArrivals;
      queue->ReceivedBytes = 0;  // the queue manager counts anew, too
      return 0;
    case NotificationCode::streamFailed: return failStream(arrival.work, queue, notification.Reason);
    case NotificationCode::transactionPaused: return pauseStream(arrival);
  }
  // The enumeration can hold a value that it does not list. Such a code is traced and ignored, so
  // that it does not end the connection.
  traceQueue(arrival.work, "*** Unprocessed Notification Code (%d) ***\n",
             static_cast<int>(notification.Code));
  return 0;
}

std::int32_t ReceiveNotification(Arrival& arrival) {
  const auto notification = readNotification(arrival.segment);
  if (!notification) return arrival.protocolError(probeLength);
  if (notification->Code == NotificationCode::streamFailed) {
    if (notification->Reason == KXRC_NONE) return arrival.protocolError(probeType);
    // The first look only finds out whether the queue still exists. The hold is then given up, so
    // that failConnection runs without it, and the queue is looked up afresh below because it may
    // have gone meanwhile.
    if (arrival.held.of(notification->Hobj) == nullptr) return 0;
    arrival.held.release();
    failConnection(arrival.work, arrival.session->Connection, notification->Reason);
  }

  ProxyQueue* queue = arrival.queue = arrival.held.of(notification->Hobj);
  if (queue == nullptr || hasStatus(*queue, queueClosing)) return 0;
  const auto code = apply(arrival, *notification);
  traceQueue(arrival.work, "ppq(%p): ReceiveNotification Status(0x%x)", queue, queue->Status);
  return code;
}

std::int32_t receive(Work* work, QueueHold& held, char* received, std::uint32_t length) {
  // The locks of exits and compression come before a queue's.
  if (!isOpenedAlready(*work->pSess, received, length)) held.release();
  // opened must live until the handler returns, because the views in arrival and in the parsed
  // structures point into it.
  const OpenedSegment opened(work, received, length);
  if (opened.result() != 0) return opened.result();

  Arrival arrival{work, work->pSess, held, {opened.data(), opened.length()}};
  const SegmentHeader header = readSegmentHeader(opened.data(), opened.length());
  if (header.Type != segmentAsyncMessage && header.Type != segmentNotify)
    return reportUnexpectedSegment(work, opened.data(), opened.length(), proxyDataReceived, probeType);
  if (const auto code = checkCoding(work, opened.data(), opened.length()); code != 0) return code;
  return header.Type == segmentAsyncMessage ? AddMessage(arrival, header.Flags1)
                                            : ReceiveNotification(arrival);
}

}  // namespace

// Handles the segment it was given and then those that ccxTakeFollower finds behind it, which
// replaces length and segment for the next round. The hold is carried from one round to the next,
// and the first failure ends the loop and becomes the result.
std::int32_t rmaDataReceived(Work* work, CONV* member, std::uint32_t requestId, std::uint32_t length,
                             char* segment) {
  FunctionTrace trace(componentClient, proxyDataReceived);
  work->pSess = member->pSess;
  QueueHold held(work->pSess);
  std::int32_t code = 0;
  // Exits run under the lock of the socket's members, so others get in after each segment.
  const bool takesFollowers = work->pSess->Exits == nullptr;
  do code = receive(work, held, segment, length);
  while (code == 0 && takesFollowers && ccxTakeFollower(work, member, requestId, &length, &segment));
  held.release();
  work->pSess = nullptr;
  return trace.result(code);
}

}  // namespace kx
