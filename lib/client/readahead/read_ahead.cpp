#include "lib/client/readahead/read_ahead.h"

#include "lib/client/conversation/conversation_results.h"

namespace kx {

// Without sharing no partner sends messages ahead, so no object gets a queue and the operations on one are
// never reached.
void rpqCreateProxyQueue(Work*, RKXC*, std::uint32_t, ProxyQueue** queue, std::int32_t*, std::int32_t*) {
  *queue = nullptr;
}

bool rpqFindWaitingGet(RKXC*, std::int32_t*) {
  return false;
}

void rpqDeleteProxyQueue(Work*, ProxyQueue*) {}
void rpqWakeReader(ProxyQueue*) {}
void rpqMoveProxyQueue(ProxyQueue*, CONV*) {}
void rpqSetReadAhead(Work*, ProxyQueue*, RMOH*) {}

std::int32_t rmaDataReceived(Work*, CONV*, std::uint32_t, std::uint32_t, char*) {
  return operationNotSupported;
}

bool rpqIsReadingAhead(const ProxyQueue*) {
  return false;
}

void rpqGet(Work*, ProxyQueue*, KXMD*, KXGMO*, std::int32_t, void*, std::int32_t*, const std::int32_t*,
            std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = KXRC_NOT_SUPPORTED;
}

void rpqClose(Work*, RMOH*, std::int32_t, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = KXRC_NOT_SUPPORTED;
}

}  // namespace kx
