// A get that is served from a proxy queue.
#include <algorithm>
#include <cstring>
#include <utility>

#include "lib/client/consume/consume.h"
#include "lib/client/properties/message_properties.h"
#include "lib/client/readahead/get_checks.h"
#include "lib/client/readahead/message_outputs.h"
#include "lib/client/readahead/queue_list.h"
#include "lib/client/readahead/queue_trace.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/readahead/requests.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/records/connection_record.h"
#include "lib/client/records/object_handle_record.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/channel_environment.h"
#include "platform/common/host_services.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

struct Get {
  Work* work;
  ProxyQueue* queue;
  KXMD* md;
  KXGMO* gmo;
  std::int32_t bufferLength;
  char* buffer;
  std::int32_t* dataLength;
  std::int32_t* compCode;
  std::int32_t* reason;

  std::int32_t maxMsgLength = bufferLength;
  std::int32_t waitInterval = 0;
  std::int64_t deadline = 0;  // of a multicast get, from its first wait on
  bool isRequestSent = false;
  bool isTimeUp = false;
  bool isChecked = false;
  bool isCancelled = false;
  std::uint32_t indexAtCheck = 0;
  std::int32_t reasonBeforeCheck = KXRC_NONE;

  bool hasOption(std::int32_t option) const { return (gmo->Options & option) != 0; }
  void fail(std::int32_t why) const {
    *compCode = KXCC_FAILED;
    *reason = why;
  }
};

// ---- Handing a message over ----

void copyDescriptor(const Get& get, const KXMD& descriptor) {
  const std::int32_t version = get.md->Version;
  std::memcpy(get.md, &descriptor, nativeLength<KXMD>(version));
  get.md->Version = version;
  keepContext(descriptor, &get.queue->pObjHandle->LastContext);
}

// False when the application has not accepted that only a part of the data fits.
bool copyData(const Get& get, const ProxyMessage& message, const char* data, std::int32_t length) {
  const std::int32_t copied = std::min(length, get.bufferLength);
  if (copied > 0 && data != get.buffer) std::memcpy(get.buffer, data, static_cast<std::size_t>(copied));
  describeInOptions(message, copied, get.gmo);
  const bool accepts = get.hasOption(KXGMO_ACCEPT_TRUNCATED);
  if (copied == length) {
    mergeOutcome(message.CompCode, message.ReasonCode, get.compCode, get.reason);
    return true;
  }
  mergeOutcome(KXCC_WARNING, accepts ? KXRC_TRUNCATED_ACCEPTED : KXRC_TRUNCATED_NOT_ACCEPTED, get.compCode,
               get.reason);
  return accepts;
}

bool returnWithHeader(const Get& get, const ProxyMessage& message) {
  const MessageWithHeader whole = withPropertiesInFront(message);
  if (whole.Data == nullptr) {
    get.fail(KXRC_STORAGE_SHORTAGE);
    return false;
  }
  copyDescriptor(get, whole.Descriptor);
  *get.dataLength = whole.Length;
  return copyData(get, message, whole.Data.get(), whole.Length);
}

// Whether the message is used up. One that is not stays for a later get.
bool rpqReturnMessage(const Get& get, const ProxyMessage& message) {
  ProxyQueue* queue = get.queue;
  const auto place =
      queue->Multicast ? placeOfMulticastProperties(*get.gmo, message) : PropertiesGo::toHandle;
  if (place == PropertiesGo::beforeData) return returnWithHeader(get, message);

  if (!get.hasOption(KXGMO_UNLOCK)) {  // which returns nothing
    copyDescriptor(get, message.MsgDescriptor);
    *get.dataLength = message.ActMsgLength;
  }
  // Of a part there is no more to be had here.
  const bool isUsedUp =
      copyData(get, message, message.Data, message.MsgLength) || message.MsgLength < message.ActMsgLength;
  if (place == PropertiesGo::toHandle)
    giveToHandle(queue->pConn, message, messageHandleOf(*get.gmo), get.compCode, get.reason);
  if (*get.compCode == KXCC_FAILED) return false;
  // An earlier get may have asked for it with other options.
  if (isUsedUp && isUnderSyncpoint(message)) queue->pConn->Flags |= connUnitOfWorkActive;
  return isUsedUp;
}

bool takeQueuedMessage(const Get& get) {
  ProxyQueue* queue = get.queue;
  if (queue->pQueueTop == nullptr) return false;
  ProxyMessage* message = FindNextMessage(get.work, queue, get.maxMsgLength, true);
  if (message == nullptr) return false;
  if (!rpqReturnMessage(get, *message)) return true;
  const bool keeps = hasStatus(*queue, queueBrowseMode) && hasStatus(*queue, queueStreaming);
  RemoveMessage(get.work, queue, message, keeps ? Removal::keep : Removal::take);
  ++queue->DeliveredMsgs;
  return true;
}

// ---- The buffer that is lent to the receive thread ----

void lendBuffer(const Get& get) {
  static const bool isAllowed = !cccIsEnvSet("KX_NO_AVOID_PROXYQ");
  ProxyQueue* queue = get.queue;
  const bool convertsHere = (queue->pConn->Flags & connClientConversion) != 0 && get.hasOption(KXGMO_CONVERT);
  if (!isAllowed || convertsHere || queue->Multicast || hasStatus(*queue, queueStreaming)) return;
  queue->DirectBuffer = get.buffer;
  queue->DirectBufferLength = get.bufferLength;
}

bool takeDirectMessage(const Get& get) {
  ProxyQueue* queue = get.queue;
  if (!hasStatus(*queue, queueDeliveredDirectly) || queue->pProgressMsg == &queue->DirectMessage)
    return false;
  if (rpqReturnMessage(get, queue->DirectMessage)) {
    queue->Status &= ~queueDeliveredDirectly;
    ++queue->DeliveredMsgs;
  }
  return true;
}

// What has come into the buffer of a get that leaves without it goes on as a queued message. Without storage
// for that, its next segment ends the socket.
void keepDirectMessage(Work* work, ProxyQueue* queue) {
  const ProxyMessage& direct = queue->DirectMessage;
  const bool isArriving = queue->pProgressMsg == &direct;
  if (isArriving) queue->pProgressMsg = nullptr;
  ProxyMessage* element = nullptr;
  if (AllocMessage(work, direct.MsgLength, direct.MsgProps.size(), &element) != 0) return;

  const ProxyMessage room = std::exchange(*element, direct);
  element->Data = room.Data;
  element->MsgProps = room.MsgProps;
  std::copy_n(direct.Data, isArriving ? queue->ProgressMsgOffset : direct.MsgLength, element->Data);
  std::copy_n(direct.MsgProps.data(), isArriving ? queue->PropsReceived : direct.MsgProps.size(),
              element->MsgProps.data());
  if (isArriving) {
    queue->pProgressMsg = element;
  } else {
    queue->CurrentBytes += sizeOf(*element);
    AddPhysicalMessage(work, queue->pConn, queue, element);
  }
}

// From the first look at the queue to the last, which is made with its mutex, on whichever way the get ends.
class GetInProgress {
 public:
  GetInProgress(const Get& get, ShortLock& lock) : work_(get.work), queue_(get.queue), lock_(lock) {
    queue_->Status |= queueGetInProgress | queueGetOptionsSet;
    if (hasConsumer(*queue_)) queue_->Status |= queueCheckDue;  // its request is replaced by those of the get
    queue_->pConn->Consumption.HandleOfGet.store(queue_->ServerHandle, std::memory_order_release);
  }
  ~GetInProgress() {
    lock_.lock();
    if (hasStatus(*queue_, queueDeliveredDirectly)) keepDirectMessage(work_, queue_);
    queue_->Status &= ~(queueGetInProgress | queueDeliveredDirectly | queueGetWaiting);
    queue_->DirectBufferLength = -1;
    queue_->pDirectProps.reset();
    queue_->pConn->Consumption.HandleOfGet.store(KXHOBJ_NONE, std::memory_order_release);
  }
  GetInProgress(const GetInProgress&) = delete;
  GetInProgress& operator=(const GetInProgress&) = delete;

 private:
  Work* work_;
  ProxyQueue* queue_;
  ShortLock& lock_;
};

// ---- The search ----

bool isConnection(const Get& get, std::uint32_t marks) {
  // The reconnect thread's verbs go on with the new session, while the marks of the old one still stand.
  return !get.queue->Multicast && (get.work->Flags & workReconnecting) == 0 &&
         (get.queue->pConn->Flags & marks) != 0;
}

std::int32_t checkQuiescing(const Get& get) {
  if (!get.hasOption(KXGMO_FAIL_IF_QUIESCING)) return KXRC_NONE;
  if (hasStatus(*get.queue, queueToldOfQuiescing)) return KXRC_QUEUE_MANAGER_QUIESCING;
  const bool quiesces =
      (get.queue->pConn->Flags & connQuiescing) != 0 && (get.work->Flags & workReconnecting) == 0;
  return quiesces ? KXRC_CONNECTION_QUIESCING : KXRC_NONE;
}

bool needsRequest(const Get& get) {
  const ProxyQueue& queue = *get.queue;
  if (queue.Multicast || get.isTimeUp) return false;
  // An answer to an earlier request may have ended this one without bringing anything for the get.
  if (get.isRequestSent) return hasStatus(queue, queueErrorPending) && queue.LastCompCode == KXCC_OK;
  return !hasStatus(queue, queueStreaming) || hasConsumer(queue) ||
         hasStatus(queue, queueRequestNeeded | queueSelectionChanged | queueErrorPending |
                              queueTransactionPaused | queueGetInhibited);
}

// While another message was on its way, the queue manager could not send one under syncpoint.
bool isCheckOutdated(const Get& get) {
  return isHeldBack(*get.queue) && get.indexAtCheck != get.work->pSess->GlobalMsgIndex;
}

// Why a get that has found no message will find none, or 0.
std::int32_t reasonToGiveUp(Get& get) {
  ProxyQueue* queue = get.queue;
  if (hasStatus(*queue, queueErrorPending) && queue->LastCompCode != KXCC_OK) {
    queue->LastCompCode = KXCC_OK;
    get.isCancelled = hasStatus(*queue, queueGetCancelled);
    return queue->LastReason;
  }
  if (const auto why = queue->Multicast ? KXRC_NONE : checkQuiescing(get)) return why;
  // A get without a wait learns by its check whether that is still so.
  if (hasStatus(*queue, queueGetInhibited) && (get.waitInterval != 0 || get.isChecked))
    return KXRC_GET_INHIBITED;
  return get.isChecked && !isCheckOutdated(get) ? KXRC_NO_MSG_AVAILABLE : KXRC_NONE;
}

// It would take a message from the queue manager that nobody has agreed to have read ahead. A check ends it.
bool leavesRequestBehind(const Get& get) {
  const ProxyQueue& queue = *get.queue;
  return get.isRequestSent && !get.isChecked && !queue.Multicast && queue.pProgressMsg == nullptr &&
         !hasStatus(queue, queueStreaming | queueErrorPending);
}

std::int32_t ask(const Get& get, ShortLock& lock, RequestKind kind) {
  lock.unlock();
  const std::int32_t waitInterval = kind == RequestKind::get ? get.gmo->WaitInterval : 0;
  const auto why = rpqRequestMessages(get.work, get.queue, kind, waitInterval);
  lock.lock();
  return why;
}

// No queue manager keeps away from a multicast queue what the get does not want, or ends the wait for it.
std::int32_t timeToWait(Get& get) {
  if (!get.queue->Multicast || get.waitInterval == KX_UNLIMITED) return get.waitInterval;
  const std::int64_t now = xcsQueryTime();
  if (get.deadline == 0) get.deadline = now + get.waitInterval;
  return static_cast<std::int32_t>(std::max<std::int64_t>(get.deadline - now, 0));
}

std::int32_t awaitArrival(Get& get, ShortLock& lock) {
  ProxyQueue* queue = get.queue;
  queue->Status = (queue->Status | queueGetWaiting) & ~queueWaiterPosted;
  xcsResetThreadEvent(queue->Event);
  const std::uint32_t segmentsBefore = queue->ReceivedSegments;
  lock.unlock();
  const std::int32_t milliseconds = timeToWait(get);
  const auto code = xcsWaitThreadEvent(queue->Event, milliseconds);
  lock.lock();
  const bool isPosted = hasStatus(*queue, queueWaiterPosted);
  queue->Status &= ~(queueGetWaiting | queueWaiterPosted);

  if (code != rcOk && code != rcEventTimedOut) {
    rrxError2(&get.work->Error, code);
    return KXRC_UNEXPECTED_ERROR;
  }
  // A message that is still coming gets another interval.
  get.isTimeUp = milliseconds == 0 || (!isPosted && queue->ReceivedSegments == segmentsBefore);
  // From here on a failure is an answer to this get. A paused stream goes on when it is asked again.
  get.isRequestSent = !hasStatus(*queue, queueTransactionPaused) || hasStatus(*queue, queueGetInhibited) ||
                      queue->LastCompCode != KXCC_OK;
  return KXRC_NONE;
}

// One step towards a message, after which all that was known about the queue is stale. 0, or why the get
// ends.
std::int32_t bringMessage(Get& get, ShortLock& lock) {
  ProxyQueue* queue = get.queue;
  if (isConnection(get, connBroken)) return KXRC_CONNECTION_BROKEN;
  if (hasStatus(*queue, queueQuiesced))
    return queue->Depth > 0 ? KXRC_QUIESCED_MESSAGES_LEFT : KXRC_QUIESCED_EMPTY;
  if (needsRequest(get)) {
    get.isRequestSent = true;
    queue->Status &= ~queueErrorPending;
    return ask(get, lock, RequestKind::get);
  }
  if (get.reasonBeforeCheck != KXRC_NONE) return get.reasonBeforeCheck;
  const auto why = reasonToGiveUp(get);
  if (why != KXRC_NONE && !leavesRequestBehind(get)) return why;
  if (why == KXRC_NONE && !get.isTimeUp) return awaitArrival(get, lock);
  get.reasonBeforeCheck = why;
  get.isTimeUp = get.isChecked = true;
  if (get.work->pSess != nullptr) get.indexAtCheck = get.work->pSess->GlobalMsgIndex;
  return ask(get, lock, RequestKind::check);
}

// A message that lies in the buffer has left the queue manager, so it goes before every failure.
void search(Get& get, ShortLock& lock) {
  get.isTimeUp = get.waitInterval == 0;
  for (std::int32_t why = KXRC_NONE; !takeDirectMessage(get); why = bringMessage(get, lock)) {
    if (why == KXRC_NONE && isConnection(get, connReconnecting)) why = KXRC_CONNECTION_BROKEN;
    if (why != KXRC_NONE) return get.fail(why);
    if (takeQueuedMessage(get)) return;
  }
}

// ---- Before the search ----

std::int32_t checkArguments(Get& get, const std::int32_t* getData) {
  constexpr std::size_t optionsWord = 2;
  constexpr std::int32_t acceptsAnyLength = 0x80;
  const std::int32_t privateOptions = getData != nullptr ? getData[optionsWord] : 0;
  if ((privateOptions & ~acceptsAnyLength) != 0) {
    traceQueue(get.work, "Private options %X not supported", privateOptions);
    return KXRC_NOT_SUPPORTED;
  }
  if (privateOptions != 0) get.maxMsgLength = anyMessageLength;
  if (get.hasOption(KXGMO_WAIT)) get.waitInterval = get.gmo->WaitInterval;
  if (get.waitInterval < KX_UNLIMITED) return KXRC_WAIT_INTERVAL_INVALID;
  if (get.bufferLength < 0) return KXRC_BUFFER_LENGTH_INVALID;
  return nativeLength<KXMD>(get.md->Version) == 0 ? KXRC_MESSAGE_DESCRIPTOR_INVALID : KXRC_NONE;
}

// Messages that are on their way are worth a moment, which is cheaper than a check.
void injectWait(Get& get) {
  static const std::int32_t injected = numberFromEnvironment("KX_PROXYQ_INJECT_WAIT_TIME", 10);
  if (!hasStatus(*get.queue, queueStreaming) || get.waitInterval != 0 || injected <= 0) return;
  get.waitInterval = injected;
  traceQueue(get.work, "Injecting wait: %d ms", injected);
}

// The browse begins again. What was browsed so far goes, and so does what is still on its way.
void rpqCheckStreaming(Work* work, ProxyQueue* queue) {
  rpqFlush(work, queue, [](const ProxyMessage& element) { return (element.Type & elementBrowsed) != 0; });
  if (queue->pProgressMsg != nullptr && (queue->pProgressMsg->Type & elementBrowsed) != 0) {
    dropMessageInProgress(work, queue);
    queue->Status |= queueSkipsMessage;
  }
  queue->GetMsgOptions |= KXGMO_BROWSE_NEXT;
  queue->Status |= queueRequestNeeded | queueDiscardArrivals;
}

void serve(Get& get, ShortLock& lock) {
  ProxyQueue* queue = get.queue;
  const GetInProgress inProgress(get, lock);
  injectWait(get);
  if (const auto why = CheckGetMsgOptions(get.work, queue, Reader::get, *get.md, *get.gmo))
    return get.fail(why);
  if (const auto why = checkQuiescing(get)) return get.fail(why);
  if (const auto why = CheckSelectionCriteria(get.work, queue, *get.md, *get.gmo, get.maxMsgLength))
    return get.fail(why);

  if (get.hasOption(KXGMO_BROWSE_UNDER_CURSOR) && hasStatus(*queue, queueStreaming)) {
    if (queue->pLastBrowsed == nullptr) return get.fail(KXRC_NO_MESSAGE_UNDER_CURSOR);
    rpqReturnMessage(get, *queue->pLastBrowsed);
    return;
  }
  if (get.hasOption(KXGMO_BROWSE_FIRST) && !get.hasOption(KXGMO_MARK_BROWSE_HANDLE | KXGMO_MARK_BROWSE_COOP))
    rpqCheckStreaming(get.work, queue);
  lendBuffer(get);
  search(get, lock);
}

// A cancelled get has the reason of a quiescing connection, but nothing is wrong with that.
void failConnection(const Get& get) {
  RKXC* connection = get.queue->pConn;
  const bool isBroken = *get.reason == KXRC_CONNECTION_BROKEN;
  if (get.isCancelled || !isWorthReconnecting(*get.reason) || isConnection(get, connReconnecting)) return;
  if (!rrcStartReconnect(get.work, connection, isBroken ? connBroken : 0) && isBroken)
    rpqRaiseConnEvent(get.work, connection, KXRC_CONNECTION_BROKEN);
}

}  // namespace

void rpqGet(Work* work, ProxyQueue* queue, KXMD* md, KXGMO* gmo, std::int32_t bufferLength, void* buffer,
            std::int32_t* dataLength, const std::int32_t* getData, std::int32_t* compCode,
            std::int32_t* reason) {
  FunctionTrace trace(componentClient, proxyGet);
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  Get get{work, queue, md, gmo, bufferLength, static_cast<char*>(buffer), dataLength, compCode, reason};
  if (const auto why = checkArguments(get, getData)) return get.fail(trace.result(why));

  ShortLock lock(queue->Mutex);
  serve(get, lock);
  unlockAndRefill(work, queue, lock);
  if (*compCode == KXCC_FAILED) failConnection(get);
  trace.result(*reason);
}

}  // namespace kx
