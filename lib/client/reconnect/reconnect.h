// Re-establishing a broken connection.
#pragma once

#include <cstdint>

namespace kx {

struct RKXC;
struct Work;

// Whether a new session may do what one that failed for this reason could not.
bool isWorthReconnecting(std::int32_t reason);

// Reports that the thread's current session has failed. The marks go into the connection's flags, and a cause
// other than 0 is kept for the status verb. True when the connection is being re-established, or has left
// that session behind: then no event is to be raised. The caller holds no mutex from the session mutex on.
bool rrcStartReconnect(Work* work, RKXC* connection, std::uint32_t marks = 0, std::int32_t cause = 0);

// Holds a verb until the connection is re-established, and gives its thread the new session. Completion code
// 2 when it is not usable again.
void rrcWaitReconnect(Work* work, RKXC* connection, std::int32_t* compCode, std::int32_t* reason);

// The connection is never re-established from here on, and the reconnect thread has let go of it. One that
// was queued is broken.
void rrcRemoveConn(Work* work, RKXC* connection);

// A queued connection has come to rest, or a verb that came later waits. With the session mutex.
void rrcWakeReconnectThread(RKXC* connection);

}  // namespace kx
