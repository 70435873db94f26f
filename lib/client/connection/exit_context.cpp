#include "lib/client/connection/exit_context.h"

#include "lib/client/connection/connection_activity.h"
#include "lib/client/records/connection_record.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

void rreqEnterExitContext(Work* work, RKXC* connection, ExitContext* saved) {
  ++work->ExitNesting;
  ++connection->UseCount;
  *saved = {work->pSess, work->CurrentConnection};
}

void rreqLeaveExitContext(Work* work, RKXC* connection, const ExitContext* saved) {
  --work->ExitNesting;
  --connection->UseCount;
  // A verb of the exit may have waited for a reconnection, which ends the session.
  const bool mayBeGone = saved->Session != nullptr && saved->Connection == connection;
  work->pSess = mayBeGone ? rccCurrentSession(work, connection) : saved->Session;
  work->CurrentConnection = saved->Connection;
}

}  // namespace kx
