// The connections that wait to be re-established, in the order of their queueing.
//
// The reconnect mutex guards the list. It is taken and given up inside each of these functions.
#pragma once

#include <cstdint>

namespace kx {

struct RKXC;

// Starts the reconnect thread unless it runs, else wakes it. False, with nothing changed, when the system has
// no thread or event to give. With the session mutex.
bool enterReconnectList(RKXC* connection);
void leaveReconnectList(RKXC* connection);
// Until the thread is no longer at a connection that has left the list.
void awaitReconnectThread(RKXC* connection);

// ---- For the reconnect thread ----

// A connection stays for as long as the thread is at it: until the next of these calls. None at the end.
RKXC* firstQueuedConnection();
RKXC* nextQueuedConnection();

// Waits for news. False when the thread is to end, since there was none and the list is empty.
bool awaitReconnectWork(std::int32_t milliseconds);

}  // namespace kx
