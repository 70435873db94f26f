/*
 * Keeps a proxy queue as an empty object that holds no messages: a get on it is refused, arriving
 * data is ignored, and the question whether it reads ahead is answered with no. What is left is
 * ownership. The queue is created, given to its object's record, and at the close taken off that
 * record and deleted.
 */
#include "lib/client/readahead/read_ahead.h"

#include "lib/client/flows/exchange_engine.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/object_handles.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

// No partner is asked to send messages ahead yet. So a queue only stands by, and gets ask the queue manager.
struct ProxyQueue {};

void rpqCreateProxyQueue(Work*, RKXC*, std::uint32_t, ProxyQueue** queue, std::int32_t*, std::int32_t*) {
  *queue = new ProxyQueue;
}

bool rpqFindWaitingGet(RKXC*, std::int32_t*) {
  return false;
}

void rpqDeleteProxyQueue(Work*, ProxyQueue* queue) {
  delete queue;
}

void rpqWakeReader(ProxyQueue*) {}
void rpqMoveProxyQueue(ProxyQueue*, CONV*) {}
void rpqSetReadAhead(Work* work, ProxyQueue* queue, RMOH* object) {
  rccExchangeProxyQueue(work->CurrentConnection, object, queue);
}

std::int32_t rmaDataReceived(Work*, CONV*, std::uint32_t, std::uint32_t, char*) {
  return 0;
}

bool rpqIsReadingAhead(const ProxyQueue*) {
  return false;
}

void rpqGet(Work*, ProxyQueue*, KXMD*, KXGMO*, std::int32_t, void*, std::int32_t*, const std::int32_t*,
            std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = KXRC_NOT_SUPPORTED;
}

// The queue manager closes first. If that fails, nothing here has been touched yet, so the object
// keeps its record and its queue.
void rpqClose(Work* work, RMOH* object, std::int32_t closeOptions, std::int32_t* compCode,
              std::int32_t* reason) {
  VerbRequest request{
      .Type = requestClose, .ObjectHandle = &object->ClientHandle, .CloseOptions = closeOptions};
  rcafCallQMgr(work, work->CurrentConnection, nullptr, request, compCode, reason);
  if (*compCode == KXCC_FAILED) return;
  // The exchange runs before the deletion, so the record does not go on pointing to a freed queue.
  rpqDeleteProxyQueue(work, rccExchangeProxyQueue(work->CurrentConnection, object, nullptr));
  std::int32_t deletion = KXCC_OK, why = KXRC_NONE;  // apart, since the queue manager may have warned
  rccDeleteObjectHandle(work->CurrentConnection, object, &deletion, &why);
  if (deletion == KXCC_FAILED) {
    *compCode = deletion;
    *reason = why;
    return;
  }
  // A record with this mark is not freed here, although its handle has been deleted.
  if ((object->Flags & objectLogicallyDeleted) == 0) freeObjectHandle(object);
}

}  // namespace kx
