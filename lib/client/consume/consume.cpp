#include "lib/client/consume/consume.h"

namespace kx {

namespace {

void notSupported(std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = KXRC_NOT_SUPPORTED;
}

}  // namespace

// Consumers need a shared socket; until there is one, nobody can register or start any.
void rpqKXCB(Work*, RKXC*, std::int32_t, KXCBD*, const std::int32_t*, std::int32_t, KXMD*, KXGMO*,
             std::int32_t* compCode, std::int32_t* reason) {
  notSupported(compCode, reason);
}

void rpqKXCTL(Work*, RKXC*, LookupEntry**, std::int32_t, KXCTLO*, std::int32_t* compCode,
              std::int32_t* reason) {
  notSupported(compCode, reason);
}

void rpqRaiseConnEvent(Work*, RKXC*, std::int32_t) {}
void rpqScheduleDispatch(Work*, RKXC*, RMOH*, std::int32_t, std::int32_t*, std::int32_t*) {}
void rpqDetachDispatcher(Work*, RKXC*, LookupEntry**) {}
void rpqFreeConsumer(Work*, RKXC*) {}

}  // namespace kx
