// Loads the API exits of a connection, lets them register their functions, and ends them with the connection.
#pragma once

#include <kxclient/kxi_exits.h>

#include <cstdint>

#include "platform/channel/configuration_block.h"
#include "platform/utilities/api_exit_block.h"

namespace kx {

// Loads every exit that the configuration defines (none: no exits) and runs its start. The two structures
// belong to the connection, live as long as it does and are what each exit gets a copy of. Non-zero with
// completion code 2 when an exit cannot be used; then none stays loaded. A connect that an exit makes loads
// no exits.
std::int32_t zutLoadApiExits(ApiExitBlock* exits, const KXAXP* parameters, const KXAXC* context,
                             const ApiExitDefinitions* definitions, std::int32_t* compCode,
                             std::int32_t* reason);

// Runs the end of every exit and unloads it.
void zutUnloadApiExits(ApiExitBlock* exits);

// Entries of the "IEP " table, for the exit whose function runs on the calling thread.

void zfpKXXEP(const KXIEP* configHandle, std::int32_t phase, std::int32_t verb, KXEntryPoint function,
              void* reserved, std::int32_t* compCode, std::int32_t* reason);
void zfpKXZEP(const KXIEP* configHandle, std::int32_t phase, std::int32_t verb, std::int32_t* compCode,
              std::int32_t* reason);

}  // namespace kx
