#pragma once

#include "lib/twb/src/transmitter/message_content.h"

namespace kx::twb::tx {

// Submits data that has been checked. `message` may be null. 0 or -1.
int submit_to_stream(vyrTxTopic& topic, MessageData data, Bytes order, vyrTxMessage* message, int* error);

}  // namespace kx::twb::tx
