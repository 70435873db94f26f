// Asking the queue manager for messages.
#pragma once

#include <cstdint>

#include "lib/client/readahead/proxy_queue.h"

namespace kx {

enum class RequestKind {
  get,       // a get is about to wait
  check,     // a get is about to give up: the reply comes behind all that there is
  refill,    // a streaming queue has room again
  consumer,  // a consumer waits
  // A consumer's message has been held back: like a get's check, but only while none has come.
  consumerCheck,
};

// The caller does not hold the queue's mutex. Answers the reason of a failure, or 0; a request that cannot
// be sent now, since the connection is not usable, is none.
std::int32_t rpqRequestMessages(Work* work, ProxyQueue* queue, RequestKind kind,
                                std::int32_t waitInterval = 0);
// Gives up the lock and sends the refill that a removal has made due, if there is one. A failure concerns the
// connection, never the message that was removed.
void unlockAndRefill(Work* work, ProxyQueue* queue, ShortLock& lock);

// On the reconnect thread, once the object is open again on the thread's current session: drops what the lost
// session has taken back with it, and asks again. 0, or the code of a failure.
std::int32_t rpqClearBrowsed(Work* work, RKXC* connection, ProxyQueue* queue);

}  // namespace kx
