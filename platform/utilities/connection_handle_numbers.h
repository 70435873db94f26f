// What the connections of a process have in common: their table, their numbers, and the lock around searches.
#pragma once

#include <cstdint>

#include "platform/utilities/lookup_table.h"
#include "platform/utilities/message_handle_context.h"

namespace kx {

struct CommonAnchor {
  LookupTable* Connections = nullptr;  // by connection handle
  HandleContext MessageHandles;        // those that belong to no connection
};

// Made on first use and never freed. Throws std::bad_alloc when it cannot be made.
CommonAnchor& zutCommonAnchor();

// The next free connection handle: even when its connection is bound to one thread, else odd. -1 with
// completion code 2 when there is none.
void zutGetHConnNumber(bool shareNone, std::int32_t* number, std::int32_t* compCode, std::int32_t* reason);

// Process-wide lock around the search for a connection by its identifier.
ResultCode zutLockLocalThreads();
ResultCode zutUnlockLocalThreads();

}  // namespace kx
