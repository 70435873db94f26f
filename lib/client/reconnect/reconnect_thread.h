// The one thread that re-establishes connections. It ends when it has had nothing to do for a minute.
#pragma once

namespace kx {

void ReconnectThread(void* unused);

}  // namespace kx
