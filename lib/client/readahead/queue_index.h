// From the queue manager's handle, which a segment names, to the proxy queue. Each session has its own index,
// so that nothing from a session that was given up reaches a queue that goes on with another one.
#pragma once

#include <cstdint>
#include <mutex>

#include "lib/client/readahead/proxy_queue.h"

namespace kx {

struct RSES;

// Neither is called with the queue's mutex held. Entering throws when there is no storage.
void enterIndex(RSES* session, ProxyQueue* queue, std::int32_t serverHandle);
void leaveIndex(RSES* session, ProxyQueue* queue);  // accepts no session

// The queue of a handle, or none. It stays in the index while this exists.
class IndexedQueue {
 public:
  IndexedQueue(RSES* session, std::int32_t serverHandle);
  ProxyQueue* get() const { return queue_; }

 private:
  std::lock_guard<std::mutex> hold_;
  ProxyQueue* queue_ = nullptr;
};

// With the queue's mutex. The session counts the queues that wait for leave to send under syncpoint.
void setTransactionPaused(const Work* work, RSES* session, ProxyQueue* queue, bool isPaused);

}  // namespace kx
