#include "lib/client/verbs/unit_of_work.h"

#include <string_view>

#include "lib/client/connection/object_handles.h"
#include "lib/client/connection/transaction_model.h"
#include "lib/client/consume/consume.h"
#include "lib/client/session/session_record.h"

namespace kx {
namespace {

// Whether the message would have survived the queue manager's end. The queue decides where the descriptor
// does not.
bool isPersistent(const VerbFrame& verb, const KXMD& descriptor, const KXHOBJ* object) {
  if (object == nullptr) return descriptor.Persistence != KXPER_NOT_PERSISTENT;
  if (descriptor.Persistence != KXPER_AS_Q_DEF) return descriptor.Persistence == KXPER_PERSISTENT;
  std::int32_t compCode, reason;
  const RMOH* record = rccFindObjectHandle(verb.work, verb.connection, object, &compCode, &reason);
  return record == nullptr || record->DefPersistence == KXPER_PERSISTENT;
}

}  // namespace

bool isSyncpointDefault(const Work* work) {
  return work->pSess != nullptr &&
         std::string_view(work->pSess->PartnerProductId, sizeof RSES::PartnerProductId).starts_with("KXJW");
}

bool isInSyncpoint(const VerbFrame& verb, const KXPMO& options) {
  if ((options.Options & KXPMO_SYNCPOINT) != 0) return true;
  return (options.Options & KXPMO_NO_SYNCPOINT) == 0 && isSyncpointDefault(verb.work);
}

bool checkUnitOfWork(VerbFrame& verb) {
  if ((verb.connection->Flags & connUnitOfWorkLost) == 0) return true;
  verb.fail(KXRC_UNIT_OF_WORK_BACKED_OUT);
  return false;
}

bool settleTransactionModel(VerbFrame& verb) {
  if ((verb.connection->TransactionFlags & transactionModelSettled) != 0 ||
      rcxaCheckTxnModel(verb.connection) == 0)
    return true;
  verb.fail(KXRC_SYNCPOINT_REFUSED);
  return false;
}

void decideInterruptedPut(VerbFrame& verb, bool inSyncpoint, const KXMD& descriptor, const KXHOBJ* object) {
  if (inSyncpoint) return verb.fail(KXRC_UNIT_OF_WORK_BACKED_OUT);
  if (isPersistent(verb, descriptor, object)) verb.fail(KXRC_OUTCOME_UNKNOWN);
}

bool isUnitOfWorkLost(const RKXC& connection) {
  const std::uint32_t flags = connection.Flags;
  return (flags & connUnitOfWorkLost) != 0 ||
         ((flags & connUnitOfWorkActive) != 0 && (connection.ReconnectStatus & reconnectRequested) != 0);
}

void forgetUnitOfWork(RKXC* connection) {
  connection->Flags &= ~(connUnitOfWorkActive | connUnitOfWorkLost);
}

void endUnitOfWork(RKXC* connection) {
  forgetUnitOfWork(connection);
  connection->TransactionFlags &= ~(transactionLocalModel | transactionModelSettled);
}

void rreqBackoutAfterFailure(VerbFrame& verb) {
  forgetUnitOfWork(verb.connection);
  VerbRequest backOut{.Type = requestBackout};
  exchange(verb, backOut);
  isReconnected(verb);  // whatever becomes of it, the queue manager has backed out
  rpqScheduleDispatch(verb.work, verb.connection, nullptr, 1, verb.compCode, verb.reason);
  verb.fail(KXRC_UNIT_OF_WORK_BACKED_OUT);
}

}  // namespace kx
