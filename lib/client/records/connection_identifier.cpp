/*
 * Stores a connection's current identifier under ConnectionMutex and, outside a reconnection, also
 * as the first one.
 */
#include "lib/client/records/connection_identifier.h"

#include <cstring>

namespace kx {

void rccSetConnectionId(RKXC* connection, const unsigned char connectionId[24]) {
  const MutexHold hold(connection->ConnectionMutex);
  std::memcpy(connection->ConnectionIds[0], connectionId, sizeof connection->ConnectionIds[0]);
  // During a reconnection, the second slot keeps its value.
  if ((connection->Flags & connReconnecting) == 0)
    std::memcpy(connection->ConnectionIds[1], connectionId, sizeof connection->ConnectionIds[1]);
}

}  // namespace kx
