// From the queue manager's handle, which a segment names, to the proxy queue. Each session has its own index,
// so that nothing from a session that was given up reaches a queue that goes on with another one.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>

#include "lib/client/readahead/proxy_queue.h"

namespace kx {

struct RSES;

// Neither is called with the queue's mutex held. Entering throws when there is no storage.
void enterIndex(RSES* session, ProxyQueue* queue, std::int32_t serverHandle);
void leaveIndex(RSES* session, ProxyQueue* queue);  // accepts no session

// Holds one queue after the other. One that is asked for again stays held, so that what comes together goes
// in under one hold of its mutex.
class QueueHold {
 public:
  explicit QueueHold(RSES* session);
  // The queue of a handle, or none.
  ProxyQueue* of(std::int32_t serverHandle);
  void release();

 private:
  RSES* session_;
  std::int32_t serverHandle_ = 0;
  std::unique_lock<std::mutex> index_;  // keeps the queue
  ProxyQueue* queue_ = nullptr;
  std::optional<ShortLock> lock_;
};

// With the queue's mutex. The session counts the queues that wait for leave to send under syncpoint.
void setTransactionPaused(const Work* work, RSES* session, ProxyQueue* queue, bool isPaused);

}  // namespace kx
