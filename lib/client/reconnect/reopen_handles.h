// The objects and subscriptions of a connection, made again on its new session under the application's
// handles.
#pragma once

namespace kx {

struct RKXC;
struct Work;

enum class AttemptOutcome {
  complete,
  later,   // the next attempt may do better
  failed,  // the reconnection ends
};

// Stops at the first handle that fails, and keeps a description of it for the status verb.
AttemptOutcome rrcReopenHandles(Work* work, RKXC* connection);
void forgetFailedReopen(RKXC* connection);

}  // namespace kx
