// The walk over the consumers of a connection, in one of its turns.
#pragma once

#include "lib/client/consume/turn.h"

namespace kx {

// For each consumer: the events that it has not seen, some messages, and the no-message call when it is time.
void rpqDispatchPass(Turn* turn);
// Before a suspension or a stop: the messages that must not stay in their queues.
void rpqDeliverBeforeStop(Turn* turn, bool stopping);

}  // namespace kx
