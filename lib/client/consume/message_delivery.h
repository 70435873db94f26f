// A consumer's share of a turn.
#pragma once

#include "lib/client/consume/turn.h"
#include "lib/client/readahead/proxy_queue.h"

namespace kx {

// Hands over up to ACMsgsPerCallback elements, and only one while the connection is not delivering. Begins
// and ends with the queue's lock, which is given up around every call and flow.
void rpqDeliverNextMessage(Turn* turn, ProxyQueue* queue, ShortLock& lock);
// Without the lock. A consumer for which no request can be made is told so.
void askForConsumer(const Turn& turn, ProxyQueue* queue);

}  // namespace kx
