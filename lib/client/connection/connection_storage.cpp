/*
 * Takes hold of connection records for a thread, and frees them. A record has one owning Work at a
 * time, and UseCount counts its nested holds. freeConnectionRecord frees the handle table but
 * makes no call for the objects in it, so rccFreeObjectHandles has to come first.
 */
#include "lib/client/connection/connection_storage.h"

#include "lib/client/connection/saved_connect_options.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/records/object_handles.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

void rccFreeObjectHandles(Work* work, RKXC* connection) {
  // The answer false keeps the walk going, so that no entry is left out.
  const auto freeOne = [](LookupTable* table, LookupEntry* entry, void* argument) {
    auto* object = static_cast<RMOH*>(entry->Record);
    if (object->Proxy != nullptr) rpqDeleteProxyQueue(static_cast<Work*>(argument), object->Proxy);
    freeObjectHandle(object);
    zutLookupRemove(table, entry);
    return false;
  };
  zutLookupIterate(connection->ObjectHandles, LookupWalk::locked, freeOne, work);
}

void freeConnectionRecord(RKXC* connection) {
  connection->EyeCatcher[0] = '?';
  for (MutexHandle* mutex : {&connection->ShareMutex, &connection->StartMutex, &connection->SessionMutex,
                             &connection->ConnectionMutex})
    xcsDestroyThreadMutexSem(mutex);
  for (EventHandle* event :
       {&connection->SharingConnectsDone, &connection->ConnectEvent, &connection->DispatchEvent})
    xcsCloseThreadEvent(event);
  xcsCloseThreadEvent(&connection->Reconnection.Ended);
  xcsCloseThreadEvent(&connection->Reconnection.LetGo);
  if (connection->ObjectHandles != nullptr) zutLookupFree(connection->ObjectHandles);
  rcafFreeSavedConnectOptions(connection);
  delete connection;
}

bool takeHold(Work* work, RKXC* connection) {
  Work* owner = nullptr;
  // A failed exchange puts the present owner into `owner`. If that is this thread, a use inside
  // its verb takes UseCount from 1 to 2; if it is another, nothing changes.
  if (!connection->Owner.compare_exchange_strong(owner, work) && owner != work) return false;
  ++connection->UseCount;
  work->CurrentConnection = connection;
  return true;
}

void noteConnection(const Work* work, const RKXC* connection) {
  work->Thread->connectionHeld = 1;
  work->Thread->connectionNumber = static_cast<std::int32_t>(connection->TraceId);
}

}  // namespace kx
