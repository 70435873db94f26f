/*
 * Creates and deletes proxy queues and their messages, and answers questions about the queues and
 * consumers of a connection. A queue is a shared record: creation puts a reference into its own
 * Self, deletion takes it out, and the record with its event and mutex goes when the last copy
 * held elsewhere is dropped. A message is a single block of memory, and while a callback uses it,
 * a request to free it is only noted in its type bits.
 */
#include "lib/client/readahead/proxy_queue.h"

#include <algorithm>
#include <new>
#include <utility>

#include "base/src/selection/selection.h"
#include "lib/client/consume/consume.h"
#include "lib/client/readahead/queue_index.h"
#include "lib/client/readahead/queue_list.h"
#include "lib/client/readahead/queue_trace.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/records/connection_record.h"
#include "lib/client/records/object_handle_record.h"
#include "lib/client/records/session_record.h"

namespace kx {
namespace {

// The deleter of the shared pointer: it runs on whichever thread drops the last reference, so
// nobody may hold the mutex at that time.
void freeRecord(ProxyQueue* queue) {
  xcsCloseThreadEvent(&queue->Event);
  xcsDestroyThreadMutexSem(&queue->Mutex);
  ksiFreeSelector(queue->Selector);
  delete queue;
}

std::shared_ptr<ProxyQueue> rpqAllocProxyQueue() {
  try {
    // If the shared pointer cannot get its own storage, it calls freeRecord before it throws, so
    // the record is not lost.
    std::shared_ptr<ProxyQueue> queue(new ProxyQueue, freeRecord);
    if (xcsCreateThreadEvent(&queue->Event, 0) == rcOk &&
        xcsCreateThreadMutexSemX(&queue->Mutex, 0, 0) == rcOk)
      return queue;
  } catch (const std::bad_alloc&) {
  }
  return nullptr;
}

void setWaterMarks(const ConfigurationBlock& configuration, ProxyQueue* queue) {
  constexpr std::int64_t kilobyte = 1024;
  const std::int64_t high = std::max(configuration.MaximumSize, 0);
  queue->HighwaterMark = high * kilobyte;
  // Counted in whole kilobytes, rounded down: a maximum of 10 with 25 percent gives 2 KB, or 2048
  // bytes, below a high mark of 10240. The clamp keeps the low mark between 0 and the high one for
  // percentages outside 0 to 100.
  queue->LowwaterMark =
      std::clamp<std::int64_t>(high * configuration.UpdatePercentage / 100, 0, high) * kilobyte;
  queue->PurgeTime = std::max(configuration.PurgeTime, 0);
}

bool wakeReader(LookupTable*, LookupEntry* entry, void*) {
  if (ProxyQueue* queue = static_cast<const RMOH*>(entry->Record)->Proxy) {
    const ShortLock lock(queue->Mutex);
    wakeWaitingGet(queue);
  }
  return false;
}

}  // namespace

std::int32_t AllocMessage(Work* work, std::int32_t dataLength, std::size_t propertiesLength,
                          ProxyMessage** element) {
  constexpr std::size_t alignment = alignof(ProxyMessage);
  // Rounds the data up to the record's alignment, so that the properties behind it start aligned.
  // With an alignment of 8, 13 bytes of data take 16. The lengths in the record keep the true 13.
  const std::size_t dataRoom = (static_cast<std::size_t>(dataLength) + alignment - 1) & ~(alignment - 1);
  void* block = nullptr;
  const auto code =
      xcsGetMemFn(0, componentClient, 0, sizeof(ProxyMessage) + dataRoom + propertiesLength, 0, &block);
  if (code != rcOk) return rrxError2(&work->Error, code);

  auto* made = new (block) ProxyMessage;
  made->MsgLength = made->ActMsgLength = dataLength;
  made->Data = static_cast<char*>(block) + sizeof(ProxyMessage);
  made->MsgProps = {made->Data + dataRoom, propertiesLength};
  traceQueue(work, "ppm(%p): AllocMessage", made);
  *element = made;
  return 0;
}

void FreeMessage(Work* work, ProxyMessage* element) {
  if (element == nullptr) return;
  // The block stays until a later call finds elementInUse cleared; the mark tells the user of the
  // element that such a call is due.
  if ((element->Type & elementInUse) != 0) {
    element->Type |= elementFreeAfterUse;
    return;
  }
  traceQueue(work, "ppm(%p): FreeMessage", element);
  // Data and properties lie in the same block and go with it.
  xcsFreeMemFn(0, componentClient, 0, element);
}

std::int32_t rpqCreateProxyQueue(Work* work, RKXC* connection, std::uint32_t openOptions, ProxyQueue** queue,
                                 std::int32_t* compCode, std::int32_t* reason) {
  FunctionTrace trace(componentClient, proxyCreate);
  const auto made = rpqAllocProxyQueue();
  if (made == nullptr) {
    *compCode = KXCC_FAILED;
    *reason = KXRC_STORAGE_SHORTAGE;
    return trace.result(rrxError2(&work->Error, rcNoStorage));
  }
  // Without this reference the record would be freed at the return, and the caller would be left
  // with a dangling pointer.
  made->Self = made;
  made->pConn = connection;
  made->OpenOptions = openOptions;
  if (work->pSess != nullptr) made->hConv = work->pSess->Conversation;
  setWaterMarks(work->Configuration, made.get());
  traceQueue(work, "HighwaterMark=%ldB, LowwaterMark=%ldB, PurgeTime=%dsecs", made->HighwaterMark,
             made->LowwaterMark, made->PurgeTime);
  traceQueue(work, "ppq(%p): Created", made.get());
  *queue = made.get();
  return 0;
}

void rpqDeleteProxyQueue(Work* work, ProxyQueue* queue) {
  if (queue == nullptr) return;
  const FunctionTrace trace(componentClient, proxyDelete);
  // Keeps the record until the end of the function, though the index and the consumer chain may
  // drop their copies below. Being declared before the lock, it is also destroyed after it, so the
  // mutex is released before it can be destroyed.
  const auto lastUse = std::exchange(queue->Self, nullptr);
  leaveIndex(work->pSess, queue);

  ShortLock lock(queue->Mutex);
  dumpQueue(work, *queue, DumpPoint::deletion);
  // A thread that found the queue before it left the index may still hold a copy; under the mutex
  // it can see from this bit that the queue is going.
  queue->Status |= queueClosing;
  queue->pObjHandle = nullptr;
  dropMessageInProgress(work, queue);
  rpqFlush(work, queue, [](const ProxyMessage&) { return true; });
  // Read under the mutex and remembered, since the consumer is dropped only after the mutex has
  // been given up.
  const bool dropsConsumer = hasConsumer(*queue);
  if (dropsConsumer) queue->Status |= queueDeletePending;
  lock.unlock();

  if (dropsConsumer) rpqDropConsumer(work, queue->pConn, queue);
  traceQueue(work, "ppq(%p): Deleted", queue);
}

ConsumerChain consumersOf(RKXC* connection) {
  // Takes no memory: a receive thread asks when its socket breaks, and nobody there would catch a failure.
  static constexpr ConsumerChain::element_type none;
  const std::lock_guard hold(connection->Consumption.ChainMutex);
  const ConsumerChain& chain = connection->Consumption.Consumers;
  // The result is never null, so callers can walk it without a test. With no consumers it points
  // to the static empty chain and owns nothing.
  return chain != nullptr ? chain : ConsumerChain(ConsumerChain(), &none);
}

bool rpqIsReadingAhead(const ProxyQueue* queue) {
  return queue->ReadsAhead;
}

bool rpqHoldsLeftMessage(ProxyQueue* queue) {
  if (!queue->pConn->Consumption.HasCallbacks) return false;
  // Only a message that is neither under syncpoint nor browsed counts: type 0x1 or 0x5 matches,
  // while 0x3, 0x11 and a notification are passed over. A queue with a consumer of its own answers
  // no.
  constexpr std::uint32_t kind = elementMessage | elementUnderSyncpoint | elementBrowsed;
  const ShortLock lock(queue->Mutex);
  const ProxyMessage* element = hasConsumer(*queue) ? nullptr : queue->pQueueOldest;
  while (element != nullptr && (element->Type & kind) != elementMessage) element = element->Newer;
  return element != nullptr;
}

// Goes through the object handles and not the session index, as rpqSetReadAhead does not enter
// multicast queues there.
void rpqWakeReaders(RKXC* connection) {
  if (connection->ObjectHandles != nullptr)
    zutLookupIterate(connection->ObjectHandles, LookupWalk::locked, wakeReader, nullptr);
}

bool rpqFindWaitingGet(RKXC* connection, std::int32_t* serverHandle) {
  *serverHandle = connection->Consumption.HandleOfGet;
  return *serverHandle != KXHOBJ_NONE;
}

}  // namespace kx
