#include "lib/client/connection/exit_context.h"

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
  work->pSess = saved->Session;
  work->CurrentConnection = saved->Connection;
}

}  // namespace kx
