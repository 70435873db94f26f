// For the files of this folder: the exits and hooks that come and go with a connection.
#pragma once

#include <cstdint>

#include "lib/client/records/connection_record.h"

namespace kx {

void fillExitStructures(RKXC* connection);

// False, with completion code and reason, when an exit cannot be used; then none stays loaded.
bool startApiExits(Work* work, RKXC* connection, std::int32_t* compCode, std::int32_t* reason);
void endApiExits(Work* work, RKXC* connection);

void endMessageProtection(Work* work, RKXC* connection);

}  // namespace kx
