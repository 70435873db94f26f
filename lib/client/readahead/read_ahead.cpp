#include "lib/client/readahead/read_ahead.h"

#include "lib/client/conversation/conversation_results.h"

namespace kx {

// Without sharing no partner sends messages ahead, so no object gets a queue and the operations on one are
// never reached.
void rpqCreateProxyQueue(Work*, RKXC*, std::uint32_t, ProxyQueue** queue, std::int32_t*, std::int32_t*) {
  *queue = nullptr;
}

void rpqDeleteProxyQueue(Work*, ProxyQueue*) {}
void rpqMoveProxyQueue(ProxyQueue*, CONV*) {}
void rpqSetReadAhead(Work*, ProxyQueue*, RMOH*) {}

std::int32_t rmaDataReceived(Work*, CONV*, std::uint32_t, std::uint32_t, char*) {
  return operationNotSupported;
}

}  // namespace kx
