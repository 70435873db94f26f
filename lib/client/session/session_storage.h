// The first and the last moment of a session's record.
#pragma once

#include "lib/client/records/session_record.h"

namespace kx {

RSES* newSession();  // none when there is no storage
// Also frees the buffers that belong to this session alone.
void freeSession(RSES* session);

}  // namespace kx
