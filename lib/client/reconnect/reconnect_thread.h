// The thread of a lane, which re-establishes its connections. It ends when it has had nothing to do for a
// minute.
#pragma once

namespace kx {

void ReconnectThread(void* lane);

}  // namespace kx
