#pragma once

#include "lib/client/records/connection_record.h"

namespace kx {

// Keeps the identifier that the queue manager gave. The first one stays known beside that of a reconnection.
void rccSetConnectionId(RKXC* connection, const unsigned char connectionId[24]);

}  // namespace kx
