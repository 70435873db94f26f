// Re-establishing a broken connection.
#pragma once

#include <cstdint>

namespace kx {

struct RKXC;
struct Work;

// Queues a reconnectable connection. Any other one only takes the marks into its flags.
void rrcStartReconnect(Work* work, RKXC* connection, std::uint32_t marks = 0);
// Holds a verb until the connection is re-established. Completion code 2 when it is not usable again.
void rrcWaitReconnect(Work* work, RKXC* connection, std::int32_t* compCode, std::int32_t* reason);
void rrcRemoveConn(Work* work, RKXC* connection);

}  // namespace kx
