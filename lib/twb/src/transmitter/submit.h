#pragma once

#include "lib/twb/src/transmitter/message_content.h"
#include "lib/twb/src/transmitter/topic_events.h"

namespace kx::twb::tx {

// Submits data that has been checked. `message` may be null. 0 or -1.
int submit_to_stream(vyrTxTopic& topic, MessageData data, Bytes order, vyrTxMessage* message, int* error);
// The same for a caller who holds locks, and raises the events later. 0 or an error code.
int submitNotingEvents(vyrTxTopic& topic, MessageData data, Bytes order, vyrTxMessage* message,
                       DueEvents& events);

}  // namespace kx::twb::tx
