#include <utility>

#include "lib/client/records/session_record.h"
#include "lib/client/verbs/get_call.h"
#include "lib/client/verbs/verb_exits.h"
#include "platform/utilities/message_data_conversion.h"

namespace kx {
namespace {

constexpr int functionAfterGet = 15;

// Whether an exit has converted the data, or refused to.
bool isConvertedByExit(VerbFrame& verb, GetCall& get) {
  if (!areExitsDue(*verb.connection, KXAXV_GET_DATA_CONVERSION)) return false;
  std::int32_t suppress = 0;
  callExits(verb, zutCallApiExitsDataConvGet, get.addresses(), &suppress);
  return suppress != 0 || verb.failed();
}

void convert(VerbFrame& verb, GetCall& get) {
  if (!get.convertsHere || (get.gmo->Options & KXGMO_CONVERT) == 0) return;
  const bool acceptsTruncated = (get.gmo->Options & KXGMO_ACCEPT_TRUNCATED) != 0;
  if (*get.dataLength > get.bufferLength && !acceptsTruncated) return;

  const std::int32_t ccsid = get.ccsid != KXCCSID_PROCESS ? get.ccsid : verb.work->pSess->LocalCcsid;
  std::int32_t length = *get.dataLength;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  vpiConvertData(get.encoding, ccsid, acceptsTruncated, get.md, get.buffer, get.bufferLength, &length,
                 &compCode, &reason);
  if (get.gmo->Version >= 3) get.gmo->ReturnedLength = length;
  if (reason != KXRC_NONE && (*verb.reason == KXRC_NONE || compCode > *verb.compCode))
    verb.answer(compCode, reason);
  // An application learns how long the whole message is when it gets only the start.
  if (*verb.reason != KXRC_TRUNCATED_ACCEPTED) *get.dataLength = length;
}

}  // namespace

void unprotect(VerbFrame& verb, GetCall& get) {
  if (!areHooksDue(verb)) return;
  RKXC* connection = verb.connection;
  connection->ExitParameters.Flags = 0;
  runHook(verb, messageProtectionHooks.skxxGetAfter, get.addresses());
  if (verb.failed() && (connection->Flags & connUnitOfWorkActive) != 0 &&
      (connection->ExitParameters.Flags & protectionLostUnitOfWork) != 0)
    connection->Flags |= connUnitOfWorkLost;
}

void rreqGetAfter(VerbFrame& verb, GetCall& get) {
  const FunctionTrace trace(componentClient, functionAfterGet);
  carryOut(verb, [&] {
    unprotect(verb, get);
    if (!verb.failed() && !isConvertedByExit(verb, get)) convert(verb, get);
  });
  exitsAfter(verb, zutCallApiExitsAfterGet, get.addresses());
}

}  // namespace kx
