// Making, finding and deleting connection records.
#pragma once

#include <cstdint>

#include "lib/client/records/connection_record.h"

namespace kx {

// The record that a connect goes on with: a new one, or the thread's own to the same queue manager. It is
// held by the calling thread, and released with the release token. Completion code 1 with 2002 tells that it
// is established already; 2 with 2009, for a transaction open, that it has to be deleted before the next try.
RKXC* rccCreateConnection(Work* work, const char qmName[48], std::uint32_t connectOptions,
                          bool transactionOpen, bool* needsConnecting, LookupEntry** releaseToken,
                          std::int32_t* compCode, std::int32_t* reason);

// Takes a connection down that the thread holds, whatever fails on the way. The last release frees the
// record.
void rccDeleteConnection(Work* work, RKXC* connection);

// The same for a connection of the calling thread that no verb holds; it is freed. Another one stays.
void rccDeleteIdleConnection(Work* work, RKXC* connection);

// Connections of the calling thread. Found ones come back also with completion code 2; they are not held.
RKXC* rccFindXaConnection(Work* work, std::int32_t rmid, std::int32_t* compCode, std::int32_t* reason);
// Holds one that the transaction manager may use, until rccReleaseConnection. False when another thread was
// faster.
bool rccHoldXaConnection(Work* work, RKXC* connection);
RKXC* rccFindTaskConnection(Work* work, std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
