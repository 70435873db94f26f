/*
 * Asks the queue manager to send messages for a proxy queue. rpqRequestMessages decides under the
 * queue's mutex whether a request may go out and gets a unit of work where one is needed; send
 * then settles the amount, writes the segment and resets the counts under the mutex, and transmits
 * after releasing it. Since the mutex is free between the two, send looks again at what may have
 * changed. Refills noted during other work go out through unlockAndRefill, and after a
 * reconnection rpqClearBrowsed strips the queue of the old session before it asks anew.
 */
#include "lib/client/readahead/requests.h"

#include <algorithm>
#include <limits>
#include <new>

#include "lib/client/readahead/consumer_states.h"
#include "lib/client/readahead/control_flows.h"
#include "lib/client/readahead/get_checks.h"
#include "lib/client/readahead/queue_index.h"
#include "lib/client/readahead/queue_list.h"
#include "lib/client/readahead/queue_trace.h"
#include "lib/client/records/connection_record.h"
#include "lib/client/records/object_handle_record.h"
#include "lib/client/records/session_record.h"
#include "lib/wire/segment_writer.h"

namespace kx {
namespace {

// Request flags.
constexpr std::uint32_t requestIdleConsumers = 0x01;
constexpr std::uint32_t requestCheck = 0x02;
constexpr std::uint32_t requestEndsWithCheck = 0x04;
constexpr std::uint32_t requestForGet = 0x08;
constexpr std::uint32_t requestWithSelection = 0x10;
constexpr std::uint32_t requestProperties = 0x20;

// The ten leading words take 40 bytes and the fixed part of a selection 24, which leaves 88 for
// the four identifiers. A new field in the body needs this raised.
constexpr std::size_t longestBody = 152;

// The kinds overlap: a consumerCheck is of a consumer, a check and like a get all at once, while a
// refill is none of these.
struct Request {
  RequestKind kind;
  std::int32_t waitInterval;
  std::uint32_t lastIndex;
  bool consumersAreIdle = false;

  bool isOfConsumer() const { return kind == RequestKind::consumer || kind == RequestKind::consumerCheck; }
  bool isCheck() const { return kind == RequestKind::check || kind == RequestKind::consumerCheck; }
  bool isLikeGet() const { return kind == RequestKind::get || isCheck(); }  // with a leave for its queue
};

// A buffer of many gigabytes is filled in several requests.
std::int32_t onWire(std::int64_t bytes) {
  using Limits = std::numeric_limits<std::int32_t>;
  // 3,000,000,000 bytes go out as 2,147,483,647. Only the written number is cut; the queue keeps
  // the full one.
  return static_cast<std::int32_t>(std::clamp<std::int64_t>(bytes, Limits::min(), Limits::max()));
}

// ---- Before the request ----

// A consumer gets nothing under syncpoint until the application has backed out what was lost.
bool waitsForBackOut(const ProxyQueue& queue) {
  return hasConsumer(queue) && hasStatus(queue, queueTransactionalGet) &&
         (queue.pConn->Flags & connUnitOfWorkLost) != 0;
}

// ---- The segment ----

std::uint32_t flagsOf(const Request& request, const ProxyQueue& queue) {
  std::uint32_t flags = request.isLikeGet() ? requestForGet : 0;
  if (request.consumersAreIdle) flags |= requestIdleConsumers;
  // A check on a queue that does not stream, with a changed selection and no message handle, gives
  // 0x08 | 0x02 | 0x04 | 0x10 = 0x1E.
  if (request.isCheck())
    flags |= hasStatus(queue, queueStreaming) ? requestCheck : requestCheck | requestEndsWithCheck;
  if (hasStatus(queue, queueSelectionChanged)) flags |= requestWithSelection;
  if (queue.GetMsgHandle != KXHMSG_NONE) flags |= requestProperties;
  return flags;
}

// Who waits for a message asks for one, also while those that were passed over fill the buffer. A refill then
// asks for less than nothing, and whoever comes next must ask again.
void settleAmount(ProxyQueue* queue, RequestKind kind) {
  const bool streams = hasStatus(*queue, queueStreaming);
  // With a mark of 100,000 and 30,000 bytes held, 70,000 are asked for. With 120,000 held, a
  // refill asks for -20,000 and leaves queueRequestNeeded set, whereas any other kind asks for 1.
  // A queue that does not stream asks for 1 and needs a new request every time.
  queue->RequestedBytes = streams ? queue->HighwaterMark - queue->CurrentBytes : 1;
  if (kind != RequestKind::refill) queue->RequestedBytes = std::max<std::int64_t>(queue->RequestedBytes, 1);
  setStatus(queue, queueRequestNeeded, !streams || queue->RequestedBytes <= 0);
  if (!streams) return;
  // The division drops the fraction, so the backlog counts from nine tenths on: with a mark of
  // 1000, 899 gives 8 and is not enough, 900 gives 9 and is. A mark of 0 must be ruled out before
  // dividing.
  const bool isBacklogged = queue->HighwaterMark != 0 && queue->BackLog * 10 / queue->HighwaterMark > 8;
  queue->QueueStatus = (queue->QueueStatus & ~streamBacklogged) | (isBacklogged ? streamBacklogged : 0);
}

// An identifier is written only if its match option is set, and MatchOptions goes ahead of them to
// tell which ones follow. Their order is therefore part of the format.
void writeSelection(SegmentWriter& body, const ProxyQueue& queue) {
  const auto identifier = [&](std::int32_t option, const auto& selected) {
    if ((queue.MatchOptions & option) != 0) body.raw(selected.Value, sizeof selected.Value);
  };
  body.u16(static_cast<std::uint16_t>(queue.SelectionIndex));
  body.u16(static_cast<std::uint16_t>(queue.KXMDVersion));
  body.s32(queue.CodedCharSetId);
  body.s32(queue.Encoding);
  body.s32(queue.MsgSeqNumber);
  body.s32(queue.Offset);
  body.s32(queue.MatchOptions);
  identifier(KXMO_MSG_ID, queue.CurrentMsgId);
  identifier(KXMO_CORREL_ID, queue.CurrentCorrelId);
  identifier(KXMO_GROUP_ID, queue.CurrentGroupId);
  identifier(KXMO_MSG_TOKEN, queue.CurrentMsgToken);
}

void traceRequest(const Work* work, std::int32_t options, std::uint32_t flags) {
  const auto word = [](std::uint32_t bits, const char* text) { return bits != 0 ? text : ""; };
  traceQueue(work, "Request Messages %s%s%s%s%s%s", word(options & KXGMO_BROWSE_FIRST, "BrowseFirst "),
             word(options & KXGMO_BROWSE_NEXT, "BrowseNext "), word(flags & requestCheck, "Check "),
             word(flags & requestForGet, "KXGET "), word(flags & requestIdleConsumers, "TXN "),
             word(flags & requestProperties, "MsgProps Rqstd "));
}

// Needs the amounts and QueueStatus from settleAmount, and must run before beginAnew, which clears
// the received bytes and the mark for a changed selection that are written here. The flags precede
// the selection, since they say whether there is one.
void writeRequest(const Work* work, SegmentWriter& body, const ProxyQueue& queue, const Request& request) {
  constexpr std::int32_t version = 1;
  const bool convertsHere = (queue.pConn->Flags & connClientConversion) != 0;
  const std::uint32_t flags = flagsOf(request, queue);
  body.s32(version);
  body.s32(queue.ServerHandle);
  body.s32(onWire(queue.ReceivedBytes));
  body.s32(onWire(queue.RequestedBytes));
  body.s32(queue.MaxMsgLength);
  // The queue's own options keep KXGMO_CONVERT; it is only withheld from the queue manager when
  // the client converts.
  body.s32(convertsHere ? queue.GetMsgOptions & ~KXGMO_CONVERT : queue.GetMsgOptions);
  body.s32(request.waitInterval);
  body.u32(queue.QueueStatus);
  body.u32(flags);
  body.u32(request.lastIndex);
  if ((flags & requestWithSelection) != 0) writeSelection(body, queue);
  traceRequest(work, queue.GetMsgOptions, flags);
}

// Before the send, so that nothing is wiped out that comes in answer.
void beginAnew(ProxyQueue* queue) {
  queue->ReceivedBytes = queue->ProcessedBytes = 0;
  queue->LastCompCode = KXCC_OK;
  queue->Status &=
      ~(queueGetInhibited | queueErrorPending | queueNoRefill | queueSelectionChanged | queueRefillDue);
  // If both browse options are set, the request just written carried both. Later ones carry only
  // the second, or the browse would start from the front each time.
  if ((queue->GetMsgOptions & KXGMO_BROWSE_NEXT) != 0) queue->GetMsgOptions &= ~KXGMO_BROWSE_FIRST;
}

std::int32_t send(Work* work, ProxyQueue* queue, const Request& request) {
  char bytes[longestBody];
  SegmentWriter body(bytes, sizeof bytes);
  {
    const ShortLock lock(queue->Mutex);
    // A message may have arrived since the caller released the mutex. Returning 0 then counts as
    // success, though nothing was sent.
    if (request.kind == RequestKind::consumerCheck) {
      // The leave would bring a message under syncpoint behind those that wait here.
      if (queue->pQueueTop != nullptr) return 0;
      setTransactionPaused(work, work->pSess, queue, false);  // the queue manager tells anew
    }
    settleAmount(queue, request.kind);
    writeRequest(work, body, *queue, request);
    beginAnew(queue);
    queue->AskedSinceCheck = true;
    // A consumer's request and a refill leave GetHasLeave as it was.
    if (request.isLikeGet())  // the reply to a check ends the leave
      queue->GetHasLeave = request.kind == RequestKind::get && hasStatus(*queue, queueTransactionalGet);
  }
  if (request.consumersAreIdle) noteConsumersReportedIdle(queue->pConn, request.lastIndex);
  work->pSess->AskedForMessages = true;
  const std::uint8_t flags = request.isCheck() ? flowAnswerExpected : 0;
  return sendFlow(work, queue->pConn, segmentRequestMessages, flags, {bytes, body.position()});
}

// ---- After a reconnection ----

// The queue manager has these messages again. Events that would suspend the consumer were about the session.
bool belongsToLostSession(const ProxyMessage& element) {
  // Messages taken outside syncpoint stay, because the queue manager no longer has them and
  // dropping them would lose them. A truncated one that was not accepted goes with those that were
  // browsed or under syncpoint.
  if (!isMessage(element)) return suspendsConsumer(consumerStateOf(element.ReasonCode));
  return (element.Type & (elementUnderSyncpoint | elementBrowsed)) != 0 ||
         element.ReasonCode == KXRC_TRUNCATED_NOT_ACCEPTED;
}

void forgetSession(Work* work, ProxyQueue* queue) {
  dropMessageInProgress(work, queue);
  if (queue->pQueueTop != nullptr && hasStatus(*queue, queueBrowseMode))
    traceQueue(work, "%s", "Clearing out the browsed messages");
  rpqFlush(work, queue, belongsToLostSession);
  queue->Status &= ~(queueGetInhibited | queueToldOfQuiescing | queueDiscardArrivals | queueSkipsMessage |
                     queueTransactionPaused | queueErrorPending | queueNoRefill | queueRefillDue);
  // The new session knows nothing of the selection, so the next request has to carry it in full.
  queue->Status |= queueSelectionChanged | queueRequestNeeded;
  queue->ProgressMsgIndex = 0;
  queue->LastCompCode = KXCC_OK;
  queue->LastReceivedIndex = 0;
  queue->GetHasLeave = false;
  queue->EventsRaised = 0;
  // CurrentBytes is not zeroed along with these, as messages may remain in the queue.
  queue->ReceivedBytes = queue->ProcessedBytes = queue->RequestedBytes = 0;
}

}  // namespace

// The queue's mutex is taken in here, so callers release it first, as ask and unlockAndRefill do.
// KXRC_NONE does not prove that a request went out: it also stands for a queue that is quiesced,
// closing, multicast or on another conversation.
std::int32_t rpqRequestMessages(Work* work, ProxyQueue* queue, RequestKind kind, std::int32_t waitInterval) {
  RKXC* connection = queue->pConn;
  if (queue->Multicast || !canSendFlows(work, connection)) return KXRC_NONE;
  FunctionTrace trace(componentClient, proxyRequestMessages);
  // The index before the look at the consumers: a message that comes in between makes it an old one.
  Request request{kind, waitInterval, work->pSess->GlobalMsgIndex};
  ShortLock lock(queue->Mutex);
  if (queue->hConv != work->pSess->Conversation || hasStatus(*queue, queueQuiesced | queueClosing))
    return KXRC_NONE;
  if (request.isOfConsumer())
    if (const auto why = restoreConsumerOptions(work, queue)) return trace.result(why);
  // The mark keeps the need for a request on record while none may be sent. A get is not held up
  // by this.
  if ((request.isOfConsumer() || kind == RequestKind::refill) && waitsForBackOut(*queue)) {
    queue->Status |= queueRequestNeeded;
    return KXRC_NONE;
  }
  const bool isEmpty = queue->pQueueTop == nullptr;
  const bool needsUnitOfWork = request.isOfConsumer() && hasStatus(*queue, queueTransactionalGet);
  lock.unlock();

  // Consumers are reported idle only with a consumer's request or a refill, and only when this
  // queue was empty under the mutex.
  request.consumersAreIdle = !request.isLikeGet() && isEmpty && rpqTxnConsumerIdle(connection);
  const bool hasLeave = request.consumersAreIdle || (needsUnitOfWork && request.isCheck());
  // Without a unit of work a transactional consumer cannot go on. For a refill or another consumer
  // it was wanted just for the idle report, so the request goes out without that.
  if (hasLeave && !obtainUnitOfWork(connection)) {
    if (needsUnitOfWork) return trace.result(KXRC_SYNCPOINT_REFUSED);
    request.consumersAreIdle = false;
  }
  return trace.result(send(work, queue, request) != 0 ? KXRC_CONNECTION_BROKEN : KXRC_NONE);
}

// The caller holds the mutex through lock. The mark is cleared before the release, so that no
// second thread sends the same refill, and the outcome of the request is not passed on.
void unlockAndRefill(Work* work, ProxyQueue* queue, ShortLock& lock) {
  const bool isDue = hasStatus(*queue, queueRefillDue);
  queue->Status &= ~queueRefillDue;
  lock.unlock();
  if (isDue) rpqRequestMessages(work, queue, RequestKind::refill);
}

// Returns a channel code, not a reason code, and leaves a multicast queue untouched.
std::int32_t rpqClearBrowsed(Work* work, RKXC* connection, ProxyQueue* queue) {
  if (queue->Multicast) return 0;
  FunctionTrace trace(componentClient, proxyClearBrowsed);
  ShortLock lock(queue->Mutex);
  forgetSession(work, queue);
  const bool isConsumed = hasConsumer(*queue);
  const bool asks = isConsumed ? hasActiveConsumer(*queue) : hasStatus(*queue, queueStreaming);
  lock.unlock();
  try {
    // The queue enters the session's index before anything is asked for, so that messages sent in
    // answer can find it. Without storage for the entry, no request goes out.
    enterIndex(work->pSess, queue, queue->pObjHandle->ServerHandle);
  } catch (const std::bad_alloc&) {
    return trace.result(rrxError2(&work->Error, channelNoStorage));
  }

  if (const auto code = isConsumed ? rpqSendConsumerState(work, connection, queue) : 0; code != 0)
    return trace.result(code);
  // A suspended consumer gets no request here, nor does a queue that neither streams nor has a
  // consumer; its next get asks by itself.
  if (asks) rpqRequestMessages(work, queue, isConsumed ? RequestKind::consumer : RequestKind::refill);
  return 0;
}

}  // namespace kx
