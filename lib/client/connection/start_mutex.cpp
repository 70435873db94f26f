#include "lib/client/connection/start_mutex.h"

#include "lib/client/connection/connection_storage.h"
#include "lib/client/consume/consume.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

ResultCode rccTakeStartMutex(RKXC* connection) {
  if (const auto code = xcsCreateThreadMutexSemX(&connection->StartMutex, 0, 0); code != rcOk) return code;
  ++connection->Consumption.StartWaiters;
  const auto code = xcsRequestThreadMutexSem(connection->StartMutex, waitWithoutLimit);
  --connection->Consumption.StartWaiters;
  return code;
}

void rccReleaseStartMutex(RKXC* connection) {
  xcsReleaseThreadMutexSem(connection->StartMutex);
  rpqNoteStartMutexFree(connection);
}

StartMutexHold::StartMutexHold(const Work* work, RKXC* connection) {
  if ((work->Flags & workReconnecting) != 0) {
    result_ = xcsCreateThreadMutexSemX(&connection->StartMutex, 0, 0);  // for the dispatcher to come
    return;
  }
  result_ = rccTakeStartMutex(connection);
  if (result_ == rcOk) taken_ = connection;
}

StartMutexHold::~StartMutexHold() {
  if (taken_ != nullptr) rccReleaseStartMutex(taken_);
}

bool takeHoldBetweenTurns(Work* work, RKXC* connection) {
  if (!connection->Consumption.HasCallbacks || connection->Owner == work) return takeHold(work, connection);
  if (rccTakeStartMutex(connection) != rcOk) return false;
  const bool isHeld = takeHold(work, connection);
  if (isHeld)
    connection->StartMutexTaken = true;
  else
    rccReleaseStartMutex(connection);
  return isHeld;
}

}  // namespace kx
