/*
 * Prepares, loads and unloads the API exits of a connection and ends its message protection.
 * fillExitStructures must run first, since the later calls hand its two structures to the exits
 * and hooks. Calls into exits are made within an ExitContextScope.
 */
#include "lib/client/connection/connection_exits.h"

#include <cstring>

#include "lib/client/connection/exit_context.h"
#include "platform/channel/thread_work_area.h"
#include "platform/utilities/api_exit_loading.h"
#include "platform/utilities/message_protection_hooks.h"

namespace kx {

void fillExitStructures(RKXC* connection) {
  connection->ExitParameters = KXAXP_DEFAULT;
  connection->ExitContext = KXAXC_DEFAULT;
  std::memcpy(connection->ExitParameters.QMgrName, connection->QMgrName, sizeof connection->QMgrName);
  connection->ExitParameters.ConfigHandle = reqKXInterface;
  messageProtectionHooks.skxopInit(&connection->ExitParameters, &connection->ExitContext);
}

bool startApiExits(Work* work, RKXC* connection, std::int32_t* compCode, std::int32_t* reason) {
  // Without configured exits the caller's completion code and reason stay as they are.
  if (work->Configuration.ApiExits == nullptr) return true;
  const ExitContextScope context(work, connection);
  if (zutLoadApiExits(&connection->ApiExits, &connection->ExitParameters, &connection->ExitContext,
                      work->Configuration.ApiExits, compCode, reason) != 0)
    return false;
  *compCode = KXCC_OK;  // whatever verbs of the exits answered
  *reason = KXRC_NONE;
  // endApiExits goes by this flag, so with a count of 0 it has nothing to unload.
  if (connection->ApiExits.Count > 0) connection->ApiExitFlags |= apiExitsLoaded;
  if ((connection->ApiExits.Configuration & apiExitConvertsData) != 0)
    connection->Flags |= connClientConversion;
  return true;
}

void endApiExits(Work* work, RKXC* connection) {
  if ((connection->ApiExitFlags & apiExitsLoaded) == 0) return;
  const ExitContextScope context(work, connection);
  zutUnloadApiExits(&connection->ApiExits);
}

void endMessageProtection(Work* work, RKXC* connection) {
  if (connection->bInterceptor != 1 || connection->InSplExit != 0) return;
  const ExitContextScope context(work, connection);
  // Marks the hook as running, so that a nested call for the same connection returns at the check
  // above instead of entering the hook again.
  connection->InSplExit = 1;
  messageProtectionHooks.skxxDiscAfter(&connection->ExitParameters, &connection->ExitContext);
  connection->InSplExit = 0;
}

}  // namespace kx
