// Making, finding and deleting connection records.
#pragma once

#include <cstdint>

#include "lib/client/connection/connection_record.h"

namespace kx {

// The record that a connect goes on with: a new one, or the thread's own to the same queue manager. It is
// held by the calling thread. Completion code 1 with 2002 tells that it is established already.
RKXC* rccCreateConnection(Work* work, const char qmName[48], std::uint32_t connectOptions,
                          bool transactionOpen, bool* needsConnecting, LookupEntry** releaseToken,
                          std::int32_t* compCode, std::int32_t* reason);

// Takes the connection down, whatever fails on the way. Its last release frees the record.
void rccDeleteConnection(Work* work, RKXC* connection, LookupEntry* releaseToken);

// The connection whose queue manager gave it this identifier, with its sharing count raised so that it stays.
RKXC* rccFindSpiConnection(Work* work, const unsigned char connectionId[24], std::int32_t* compCode,
                           std::int32_t* reason);
void rccReleaseSpiConnection(RKXC* connection);

// Connections of the calling thread. Found ones come back also with completion code 2.
RKXC* rccFindXaConnection(Work* work, std::int32_t rmid, std::int32_t* compCode, std::int32_t* reason);
RKXC* rccFindTaskConnection(Work* work, std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
