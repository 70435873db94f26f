#include "lib/client/readahead/read_ahead.h"

namespace kx {

// Without sharing no partner sends messages ahead, so no object gets a queue and the operations on one are
// never reached.
void rpqCreateProxyQueue(Work*, RKXC*, std::uint32_t, ProxyQueue** queue, std::int32_t*, std::int32_t*) {
  *queue = nullptr;
}

void rpqDeleteProxyQueue(Work*, ProxyQueue*) {}

}  // namespace kx
