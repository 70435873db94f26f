/*
 * Lets threads queue for a connection's start mutex and tells the dispatcher when it may be free
 * again. StartMutexHold takes the mutex for a scope, waiting as long as rccPatience allows;
 * takeHoldBetweenTurns takes it first and the hold on the connection second. StartWaiters is
 * raised only around the wait itself.
 */
#include "lib/client/connection/start_mutex.h"

#include "lib/client/connection/connection_storage.h"
#include "lib/client/consume/consume.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

std::int32_t rccPatience(const Work* work) {
  // Tested first, so an exit that runs inside a callback does not wait either.
  if (isInChannelExit(work)) return 0;
  return work->Dispatch != nullptr ? patienceOfCallbacks.load() : waitWithoutLimit;
}

std::int32_t reasonOfMutex(ResultCode result) {
  if (result == rcOk) return KXRC_NONE;
  return result == rcEventTimedOut ? KXRC_CALL_IN_PROGRESS : KXRC_UNEXPECTED_ERROR;
}

ResultCode rccTakeStartMutex(RKXC* connection, std::int32_t milliseconds) {
  if (const auto code = xcsCreateThreadMutexSemX(&connection->StartMutex, 0, 0); code != rcOk) return code;
  ++connection->Consumption.StartWaiters;
  const auto code = xcsRequestThreadMutexSem(connection->StartMutex, milliseconds);
  --connection->Consumption.StartWaiters;
  if (code != rcOk) rpqNoteStartMutexFree(connection);  // the dispatcher may have stood back for this thread
  return code;
}

void rccReleaseStartMutex(RKXC* connection) {
  xcsReleaseThreadMutexSem(connection->StartMutex);
  rpqNoteStartMutexFree(connection);
}

StartMutexHold::StartMutexHold(const Work* work, RKXC* connection) {
  // taken_ stays null here, so the destructor does not release a mutex that this thread never
  // took.
  if ((work->Flags & workReconnecting) != 0) {
    result_ = xcsCreateThreadMutexSemX(&connection->StartMutex, 0, 0);  // for the dispatcher to come
    return;
  }
  result_ = rccTakeStartMutex(connection, rccPatience(work));
  if (result_ == rcOk) taken_ = connection;
}

StartMutexHold::~StartMutexHold() {
  if (taken_ != nullptr) rccReleaseStartMutex(taken_);
}

bool takeHoldBetweenTurns(Work* work, RKXC* connection) {
  if (!connection->Consumption.HasCallbacks || connection->Owner == work) return takeHold(work, connection);
  if (rccTakeStartMutex(connection, waitWithoutLimit) != rcOk) return false;
  const bool isHeld = takeHold(work, connection);
  // A successful hold keeps the start mutex, and StartMutexTaken records that; a failed one gives
  // it back at once.
  if (isHeld)
    connection->StartMutexTaken = true;
  else
    rccReleaseStartMutex(connection);
  return isHeld;
}

}  // namespace kx
