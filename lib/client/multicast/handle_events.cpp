#include "lib/client/multicast/handle_events.h"

namespace kx {

std::int32_t rmcOnHandleEvent(Work*, RKXC*, const cumEventInfo&) {
  return 0;
}

}  // namespace kx
