// Conversations that partners open: each is accepted and answered on a thread of its own.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/client/records/conversation_block.h"
#include "lib/client/records/transport_config.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

// Answers a partner. The conversation is the step's own, which ends it with cccFreeMem. The name fills 48
// characters, without a terminator.
using ResponderStep = std::int32_t (*)(Work* work, const char* qmName, CONV* conversation);

// The step of all conversations accepted from now on. Until there is one, they end at once: a client has
// nothing to say to a partner that connects to it.
void registerResponderStep(ResponderStep step);

// Has the accepted connection in the record answered on a new thread, which then owns it. A connection that
// nobody takes over is closed.
std::int32_t startResponder(Work* work, CONV* conversation, TransportConfig* config,
                            std::string_view transport);

}  // namespace kx
