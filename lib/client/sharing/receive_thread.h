// The one thread that reads a shared socket.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

// The thread goes on with the settings of the calling one. Everything it needs has to be there.
std::int32_t startReceiveThread(Work* work, CONV* primary);

// Waits until the thread is gone. Once the time has passed, it is made to end.
void awaitReceiveThread(const CONV* primary, std::int32_t milliseconds);

}  // namespace kx
