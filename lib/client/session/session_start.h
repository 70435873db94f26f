#pragma once

#include <cstdint>

#include "lib/client/session/session_record.h"

namespace kx {

struct Work;

// Opens a conversation for the thread's current session and agrees the initial data. The TLS handshake may
// replace the definition. 0, or the code that is pending in the work area's error block.
std::int32_t rmsStartSession(Work* work, ChannelDefinition** definition);

RSES* newSession(Work* work);  // none when there is no storage

// 12 characters without a terminator.
void rmsGetProductId(Work* work, char productId[12]);

}  // namespace kx
