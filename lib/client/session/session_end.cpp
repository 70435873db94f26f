#include "lib/client/session/session_end.h"

#include <utility>

#include "lib/client/session/session_record.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

// No session has a conversation yet, so there is no partner to tell.
std::int32_t rmsEndSession(const char*, Work* work) {
  delete std::exchange(work->pSess, nullptr);
  return 0;
}

}  // namespace kx
