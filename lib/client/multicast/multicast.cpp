#include "lib/client/multicast/multicast.h"

namespace kx {
namespace {

std::int32_t notSupported(std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = KXRC_NOT_SUPPORTED;
  return 0;
}

}  // namespace

// Every topic stays with the queue manager, so no object is of a kind that the verbs below are for.
std::int32_t rmcSubscribe(Work*, RKXC*, const KXSD&, std::int32_t*, RMOH*, std::string_view, std::int32_t*,
                          std::int32_t*) {
  return 0;
}

std::int32_t rmcInq(Work*, RKXC*, RMOH*, const VerbRequest&, std::int32_t* compCode, std::int32_t* reason) {
  return notSupported(compCode, reason);
}

std::int32_t rmcClose(Work*, RKXC*, RMOH*, std::int32_t* compCode, std::int32_t* reason) {
  return notSupported(compCode, reason);
}

}  // namespace kx
