// The events of a connection, on their way to its event handler and its consumers. Each hears of each once.
#pragma once

#include "lib/client/consume/turn.h"

namespace kx {

// Any thread.
bool isHandlerCallDue(const RKXC& connection);

// With the start mutex, or on the reconnect thread.
void rpqDeliverEventsToHandler(Work* work, RKXC* connection);
// Those that were raised before it registered, and the loss of its unit of work. The others are in its queue.
void deliverEventsToConsumer(Turn* turn, ProxyQueue* queue);

}  // namespace kx
