// A proxy queue at the open and at the close of its object.
#include <optional>

#include "lib/client/connection/start_mutex.h"
#include "lib/client/flows/exchange_engine.h"
#include "lib/client/readahead/queue_index.h"
#include "lib/client/readahead/queue_list.h"
#include "lib/client/readahead/queue_trace.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/records/object_handles.h"
#include "lib/client/records/session_record.h"

namespace kx {
namespace {

// Values of RMOH::DefReadAhead.
constexpr std::int32_t readAheadByDefault = 1;
constexpr std::int32_t readAheadDisabled = 2;

// The server's setting to disable wins over the open options, and these win over the object's
// default. So DefReadAhead 2 gives KXOO_NO_READ_AHEAD even if the application asked for
// KXOO_READ_AHEAD.
std::uint32_t requestedReadAhead(const Work* work, const RMOH& object) {
  if (object.DefReadAhead == readAheadDisabled) {
    traceQueue(work, "Read-ahead disabled at server [DefReadAhead=0x%.8x]", object.DefReadAhead);
    return KXOO_NO_READ_AHEAD;
  }
  if (const std::uint32_t asked = object.OpenOptions & (KXOO_NO_READ_AHEAD | KXOO_READ_AHEAD)) return asked;
  traceQueue(work, "Read-ahead taken from object def [DefReadAhead=0x%.8x]", object.DefReadAhead);
  return object.DefReadAhead == readAheadByDefault ? KXOO_READ_AHEAD : KXOO_NO_READ_AHEAD;
}

bool holdsUnseenMessage(ProxyQueue* queue) {
  const ShortLock lock(queue->Mutex);
  return holdsMessageUnderSyncpoint(queue->pQueueOldest);
}

// ---- The close ----

// Whether the object is closed now. One that is quiesced stays open while it has messages.
bool closeAtQueueManager(Work* work, RMOH* object, std::int32_t closeOptions, std::int32_t* compCode,
                         std::int32_t* reason) {
  ProxyQueue* queue = object->Proxy;
  const bool quiesces = (closeOptions & KXCO_QUIESCE) != 0;
  ShortLock lock(queue->Mutex);
  // A quiescing close may be repeated until the queue is empty. With three messages left, the
  // first call sends the flow and ends in the warning; a second call with two left sends nothing
  // and warns again; a call at depth 0 sends the flow once more and lets the object close.
  if (!quiesces || queue->Depth == 0 || !hasStatus(*queue, queueQuiesced)) {
    if (quiesces) queue->Status |= queueQuiesced | queueNoMessageDue;
    // While a quiescing close leaves messages here, the index goes out as 0; otherwise it names
    // the last message received.
    VerbRequest request{.Type = requestClose,
                        .ObjectHandle = &object->ClientHandle,
                        .CloseOptions = closeOptions,
                        .LastReceivedIndex = quiesces && queue->Depth > 0 ? 0 : queue->LastReceivedIndex};
    // The mutex is not held during the exchange, so Depth can change meanwhile. It is locked again
    // for the final test, which must see the present depth.
    lock.unlock();
    rcafCallQMgr(work, queue->pConn, nullptr, request, compCode, reason);
    if (*compCode == KXCC_FAILED) return false;
    lock.lock();
  }
  if (!quiesces || queue->Depth == 0) return true;
  *compCode = KXCC_WARNING;
  *reason = KXRC_MESSAGES_STILL_QUEUED;
  return false;
}

void removeHandle(RKXC* connection, RMOH* object, std::int32_t* compCode, std::int32_t* reason) {
  // The removal has its own codes, so that its success does not wipe out a warning from the close;
  // mergeOutcome lets only a failure replace that warning.
  std::int32_t removalCode = KXCC_OK, removalReason = KXRC_NONE;
  rccDeleteObjectHandle(connection, object, &removalCode, &removalReason);
  mergeOutcome(removalCode, removalReason, compCode, reason);
  if (removalCode != KXCC_FAILED && (object->Flags & objectLogicallyDeleted) == 0) freeObjectHandle(object);
}

bool isConsumed(ProxyQueue* queue) {
  const ShortLock lock(queue->Mutex);
  return hasConsumer(*queue);
}

}  // namespace

// Ties a new queue to its opened object. The water marks must be set already, since a high mark of
// 0 turns read-ahead off whatever was requested.
void rpqSetReadAhead(Work* work, ProxyQueue* queue, RMOH* object) {
  const std::uint32_t requested = requestedReadAhead(work, *object);
  traceQueue(work, "Requested read-ahead=0x%.8x", requested);
  traceQueue(work, "Requested Maximum Q size=%dKB", work->Configuration.MaximumSize);
  queue->pObjHandle = object;
  queue->ClientHandle = object->ClientHandle;
  // This compares the whole value, so open options with both read-ahead bits count as no
  // read-ahead.
  queue->ReadsAhead = requested == KXOO_READ_AHEAD && queue->HighwaterMark != 0;
  setStatus(queue, queueReadAheadEnabled, queue->ReadsAhead);
  // From here on another thread can find the queue by its server handle, so the fields above have
  // to be filled in first.
  if (!queue->Multicast) enterIndex(work->pSess, queue, object->ServerHandle);
  rccExchangeProxyQueue(queue->pConn, object, queue);
}

void rpqClose(Work* work, RMOH* object, std::int32_t closeOptions, std::int32_t* compCode,
              std::int32_t* reason) {
  const FunctionTrace trace(componentClient, proxyClose);
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  ProxyQueue* queue = object->Proxy;
  RKXC* connection = queue->pConn;
  std::optional<StartMutexHold> betweenTurns;
  // The hold lasts until the return, so a consumer is not called while its queue is being closed.
  // If it cannot be had, the close fails before anything has changed.
  if (isConsumed(queue)) betweenTurns.emplace(work, connection);
  if (betweenTurns && !betweenTurns->isHeld())
    return mergeOutcome(KXCC_FAILED, betweenTurns->reason(), compCode, reason);

  // After a failure, or with messages still queued, the object keeps its handle and its queue, and
  // the application can go on getting and close again.
  if (!queue->Multicast && !closeAtQueueManager(work, object, closeOptions, compCode, reason)) return;
  // This has to come before the deletion, which flushes the list that is examined here.
  if (holdsUnseenMessage(queue)) rpqBackOutUnseenMessages(work, connection);
  // The handle goes first: the consumer's last call may use any other.
  rccExchangeProxyQueue(connection, object, nullptr);
  object->CloseOptions = closeOptions;
  removeHandle(connection, object, compCode, reason);
  // The object's record may be freed by now, but the queue is still valid: its own Self reference
  // lasts until this call.
  rpqDeleteProxyQueue(work, queue);
}

}  // namespace kx
