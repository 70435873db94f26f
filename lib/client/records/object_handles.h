// The object handles of a connection.
#pragma once

#include <cstdint>

#include "lib/client/records/connection_record.h"
#include "lib/client/records/object_handle_record.h"

namespace kx {

// Enters the record under its server handle and gives it the handle that the application sees.
void rccAddObjectHandle(RKXC* connection, RMOH* object, std::int32_t* compCode, std::int32_t* reason);

// None with 2, 2019 for a handle that is not there or logically deleted.
RMOH* rccFindObjectHandle(Work* work, RKXC* connection, const std::int32_t* handle, std::int32_t* compCode,
                          std::int32_t* reason);

// Takes the record out of the table. It stays there, logically deleted, while its partner of a subscription
// lives, or a subscription delivers to it; the caller frees it only when it no longer carries that mark.
void rccDeleteObjectHandle(RKXC* connection, RMOH* object, std::int32_t* compCode, std::int32_t* reason);

// The application's own queue to which the subscription delivers. None when that was deleted with its handle,
// or for any other kind of subscription.
RMOH* rccFindDestination(const RKXC* connection, const RMOH& subscription);
// From now on the handle of that queue is kept for the subscription.
void rccCountSubscription(const RKXC* connection, RMOH* subscription);

// Re-keys the entry after the record took a new server handle; the application's handle stays.
void rccMoveObjectHandle(RKXC* connection, LookupEntry* entry, RMOH* object, std::int32_t* compCode,
                         std::int32_t* reason);

// Gives the object another queue for messages that are sent ahead, or none, and answers the one it had. The
// socket's thread finds the queue through the table to wake its reader: one that is freed must have left
// first.
ProxyQueue* rccExchangeProxyQueue(RKXC* connection, RMOH* object, ProxyQueue* queue);

RMOH* newObjectHandle();  // none when there is no storage
void freeObjectHandle(RMOH* object);

}  // namespace kx
