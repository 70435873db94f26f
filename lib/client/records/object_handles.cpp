/*
 * Keeps the object handles of a connection in its lookup table, which turns the client handle that
 * the application holds into an RMOH record. A record is added once its server handle is known,
 * found by its client handle on later calls, and moved when the server handle changes. Closing has
 * two stages: the record is first marked as logically deleted, and leaves the table only when
 * neither its partner nor counted subscriptions need it. Queues count the subscriptions that
 * deliver to them, so the last of these may take an already closed queue along.
 */
#include "lib/client/records/object_handles.h"

#include <cstring>
#include <new>
#include <utility>

#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

void refuse(std::int32_t why, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = why;
}

// The order matters: the table pointer is read only after the connection has proved to be a
// connection record.
bool hasObjectHandles(const RKXC* connection) {
  return isConnectionRecord(connection) && connection->ObjectHandles != nullptr;
}

// False, with 2, 2195, unless both are the records that the caller takes them for.
bool checkRecords(const RKXC* connection, const RMOH* object, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  if (hasObjectHandles(connection) && object != nullptr && std::memcmp(object->EyeCatcher, "RMOH", 4) == 0)
    return true;
  refuse(KXRC_UNEXPECTED_ERROR, compCode, reason);
  return false;
}

void traceHandles(const RKXC* connection, const RMOH* object, const char* remark = "") {
  if (traceIsOn())
    xtr_parms("HConn: <0x%.8x> Client HObj: <0x%.8x> Server HObj: <0x%.8x> %s",
              static_cast<unsigned>(connection->Hconn), static_cast<unsigned>(object->ClientHandle),
              static_cast<unsigned>(object->ServerHandle), remark);
}

// Searches by the handle that the table assigned, not by the server's. The return code is not
// used: entry starts as null, and callers must test it.
LookupEntry* findEntry(const RKXC* connection, std::int32_t clientHandle) {
  LookupEntry* entry = nullptr;
  zutLookupGet(connection->ObjectHandles, LookupBy::assignedHandle, clientHandle, nullptr, nullptr, &entry);
  return entry;
}

// Afterwards the record no longer counts as logically deleted: nothing leads to it any more.
bool leaveTable(RKXC* connection, RMOH* object) {
  LookupEntry* entry = findEntry(connection, object->ClientHandle);
  if (entry == nullptr || zutLookupRemove(connection->ObjectHandles, entry) != rcOk) return false;
  object->Flags &= ~objectLogicallyDeleted;
  return true;
}

// A reconnection needs the handle for the subscriptions.
bool isKeptForSubscriptions(const RMOH& object) {
  // A close with KXCO_DELETE overrides the count, so such a queue goes at once even while
  // subscriptions deliver to it.
  return object.Subscriptions > 0 && (object.CloseOptions & KXCO_DELETE) == 0;
}

// A queue that the application has closed goes with the last of its subscriptions.
void leaveDestination(RKXC* connection, const RMOH& subscription) {
  RMOH* queue = rccFindDestination(connection, subscription);
  // The count drops whenever the queue is found. With two subscriptions on a closed queue, the
  // first to go makes it 1 and the queue stays; the second makes it 0 and the queue is removed and
  // freed. A queue that is still open stays even at 0.
  if (queue == nullptr || --queue->Subscriptions > 0 || (queue->Flags & objectLogicallyDeleted) == 0) return;
  if (leaveTable(connection, queue)) freeObjectHandle(queue);
}

}  // namespace

void rccAddObjectHandle(RKXC* connection, RMOH* object, std::int32_t* compCode, std::int32_t* reason) {
  if (!checkRecords(connection, object, compCode, reason)) return;
  // Start time and expiry are noted only for this kind, and only if a copy of the descriptor is
  // there to read SubExpiry from.
  if (object->Kind == ObjectKind::subscription && object->SubscriptionDescriptor != nullptr) {
    xcsQueryMTimeFn(&object->RegistrationTime);
    object->SubExpiry = object->SubscriptionDescriptor->SubExpiry;
  }
  const auto mode = object->Kind == ObjectKind::multicastLocalQueue ? LookupPut::multicastObjectHandle
                                                                    : LookupPut::objectHandle;
  LookupEntry* entry = nullptr;
  if (zutLookupPut(connection->ObjectHandles, mode, object->ServerHandle, object, &entry) != rcOk)
    return refuse(KXRC_UNEXPECTED_ERROR, compCode, reason);
  // The table chooses the client handle. If the put fails, the record keeps the value it had,
  // which is -1 for a new one.
  object->ClientHandle = entry->Assigned;
  traceHandles(connection, object);
}

RMOH* rccFindObjectHandle(Work* work, RKXC* connection, const std::int32_t* handle, std::int32_t* compCode,
                          std::int32_t* reason) {
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  if (!isConnectionRecord(connection)) {
    refuse(KXRC_UNEXPECTED_ERROR, compCode, reason);
    return nullptr;
  }
  // A missing table or a null handle pointer ends as an invalid handle, whereas a bad connection
  // record above is an unexpected error.
  const LookupEntry* entry =
      hasObjectHandles(connection) && handle != nullptr ? findEntry(connection, *handle) : nullptr;
  if (entry == nullptr) {
    refuse(KXRC_OBJECT_HANDLE_INVALID, compCode, reason);
    if (traceIsOn())
      xtr_parms("HConn: <0x%.8x> HObj: <0x%.8x>", static_cast<unsigned>(connection->Hconn),
                handle != nullptr ? static_cast<unsigned>(*handle) : 0U);
    return nullptr;
  }
  auto* object = static_cast<RMOH*>(entry->Record);
  // To the application a closed handle is gone although its record remains; only a thread that is
  // reconnecting still gets it.
  if ((object->Flags & objectLogicallyDeleted) != 0 && (work->Flags & workReconnecting) == 0) {
    refuse(KXRC_OBJECT_HANDLE_INVALID, compCode, reason);
    traceHandles(connection, object, "Logically deleted");
    return nullptr;
  }
  traceHandles(connection, object);
  return object;
}

// Marks the record first and takes it out of the table only if nothing needs it any longer. The
// record itself is not freed here. After an OK completion the flag objectLogicallyDeleted tells
// what happened: still set, the table goes on pointing to the record and it must not be freed;
// cleared, the record is out of the table.
void rccDeleteObjectHandle(RKXC* connection, RMOH* object, std::int32_t* compCode, std::int32_t* reason) {
  if (!checkRecords(connection, object, compCode, reason)) return;
  traceHandles(connection, object);
  object->Flags |= objectLogicallyDeleted;
  if (isKeptForSubscriptions(*object)) return;

  // A subscription and its managed queue point to each other, and a record has at most one of the
  // two links in use.
  RMOH* partner = object->ManagedQueue != nullptr ? object->ManagedQueue : object->Subscription;
  if (partner != nullptr) {
    if ((partner->Flags & objectLogicallyDeleted) == 0) {
      LookupEntry* entry = findEntry(connection, object->ClientHandle);
      if (entry == nullptr) return refuse(KXRC_OBJECT_HANDLE_INVALID, compCode, reason);
      // The partner is still open, so both records stay. The later delete of the partner finds
      // this one marked and removes the two together.
      entry->Flags |= lookupPartnerWaits;
      return;
    }
    // Cleared before the partner is freed, so that the remaining record does not point to released
    // memory.
    object->ManagedQueue = object->Subscription = nullptr;
    if (!leaveTable(connection, partner)) return refuse(KXRC_UNEXPECTED_ERROR, compCode, reason);
    freeObjectHandle(partner);
  }
  if (!leaveTable(connection, object)) return refuse(KXRC_UNEXPECTED_ERROR, compCode, reason);
  // Comes last, and needs the record intact, because its flags and DestinationHandle lead to the
  // queue.
  leaveDestination(connection, *object);
}

// Gives logically deleted queues too, unlike rccFindObjectHandle: leaveDestination must reach a
// closed queue to count it down.
RMOH* rccFindDestination(const RKXC* connection, const RMOH& subscription) {
  if ((subscription.Flags & objectDeliversToQueue) == 0) return nullptr;
  const LookupEntry* entry = findEntry(connection, subscription.DestinationHandle);
  return entry != nullptr ? static_cast<RMOH*>(entry->Record) : nullptr;
}

void rccCountSubscription(const RKXC* connection, RMOH* subscription) {
  // Set in advance because rccFindDestination returns null without it. It is taken back unless an
  // opened object was found and counted, so that leaveDestination never lowers a count that was
  // not raised here.
  subscription->Flags |= objectDeliversToQueue;
  RMOH* queue = rccFindDestination(connection, *subscription);
  if (queue != nullptr && queue->Kind == ObjectKind::opened)
    ++queue->Subscriptions;
  else
    subscription->Flags &= ~objectDeliversToQueue;
}

// The record must already hold the new ServerHandle, as the entry is moved to that key.
// ClientHandle is left alone.
void rccMoveObjectHandle(RKXC* connection, LookupEntry* entry, RMOH* object, std::int32_t* compCode,
                         std::int32_t* reason) {
  if (!checkRecords(connection, object, compCode, reason)) return;
  if (zutLookupMove(connection->ObjectHandles, entry, object->ServerHandle) != rcOk)
    return refuse(KXRC_UNEXPECTED_ERROR, compCode, reason);
  traceHandles(connection, object);
}

// Swaps under a hold on the handle table and returns the previous queue, which is not freed here.
ProxyQueue* rccExchangeProxyQueue(RKXC* connection, RMOH* object, ProxyQueue* queue) {
  const LookupTableHold hold(connection->ObjectHandles);
  return std::exchange(object->Proxy, queue);
}

// Returns null when memory is short, instead of throwing.
RMOH* newObjectHandle() {
  return new (std::nothrow) RMOH;
}

// Frees the record and its two descriptor copies, but not the proxy queue or the partner. The
// record has to be out of the table before, or its entry would point to freed memory.
void freeObjectHandle(RMOH* object) {
  object->EyeCatcher[0] = '?';
  xcsFreeMemFn(0, componentClient, 0, object->ObjectDescriptor);
  xcsFreeMemFn(0, componentClient, 0, object->SubscriptionDescriptor);
  delete object;
}

}  // namespace kx
