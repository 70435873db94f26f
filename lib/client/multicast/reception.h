// What a receiver of the multicast library calls, on its own threads. The user value is the cumTopic that the
// library has given the stream to; an event of the receiver as a whole has none.
#pragma once

#include "vyr.h"

namespace kx {

int cumOnTopicFilter(vyrStreamOffer* stream, void* user);
void cumOnMessage(const vyrMessage* message, void* user);
void cumOnRxEvent(const vyrEvent* event, void* user);

}  // namespace kx
