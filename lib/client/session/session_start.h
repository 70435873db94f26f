#pragma once

#include <cstdint>

#include "lib/client/records/session_record.h"

namespace kx {

struct Work;

// Opens a conversation for the thread's current session and agrees the initial data. What is agreed goes into
// the definition, so that another start needs a fresh one; the TLS handshake may replace it. 0, or the code
// that is pending in the work area's error block; also 0, with sessionKindNone, when the partner closed the
// channel without an error.
std::int32_t rmsStartSession(Work* work, ChannelDefinition** definition);

}  // namespace kx
