// Holding a connection for a verb, and giving up its sessions.
#pragma once

#include <cstdint>

#include "lib/client/connection/connection_record.h"

namespace kx {

// What rccLockConnection requires.
constexpr std::uint32_t lockEstablished = connEstablished;
constexpr std::uint32_t lockWhileConsuming =
    0x40;  // also while consumption is started; takes the start mutex

// None, or a record that this call holds, whatever the completion code: rccReleaseConnection ends the hold.
// Only a thread that re-establishes a connection (workReconnecting) gets it without one. `requestType` and
// `object` tell the lock which get or put may go on during a reconnection; 0 for other verbs.
RKXC* rccLockConnection(Work* work, std::int32_t hconn, std::uint32_t requirement, LookupEntry** token,
                        std::uint8_t requestType, std::int32_t object, std::int32_t* compCode,
                        std::int32_t* reason);
void rccReleaseConnection(Work* work, RKXC* connection, LookupEntry* token);

void rccLockSessionMutex(Work* work, RKXC* connection, bool* locked);
void rccUnlockSessionMutex(Work* work, RKXC* connection, bool* locked);

void rccReleaseSession(Work* work, RSES* session);
void rccReleaseFailedSession(Work* work, RKXC* connection);
void rccReleaseSessionLocked(Work* work, RKXC* connection);

// A connection of the same conversation class: one to share the socket with, or one whose connect is worth
// waiting for. Its sharing count is raised; rccEndSharingConnect lowers it.
void rccFindShareableConnection(Work* work, RKXC* connection, RKXC** toShare, RKXC** toWaitFor);
void rccEndSharingConnect(Work* work, RKXC* candidate);

}  // namespace kx
