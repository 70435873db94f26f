// Start calls, stop calls and deregistrations that have become due. With the connection's start mutex.
#pragma once

namespace kx {

struct RKXC;
struct Work;

void rpqSweep(Work* work, RKXC* connection);
// What a callback has deregistered or closed goes right after it, before any other call.
void finishDeregistrations(Work* work, RKXC* connection);
bool hasActiveConsumer(RKXC* connection);

}  // namespace kx
