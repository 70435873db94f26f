#include "lib/client/verbs/unit_of_work.h"

#include <string_view>

#include "lib/client/connection/transaction_model.h"
#include "lib/client/consume/consume.h"
#include "lib/client/flows/structure_records.h"
#include "lib/client/multicast/message_identifier.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/records/object_handles.h"
#include "lib/client/records/session_record.h"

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

// As the queue manager was to do. Without identifiers, a get for the reply would take any message.
bool nameMessages(const VerbFrame& verb, const KXPMO& options, KXMD* descriptor) {
  if (descriptor == nullptr || giveIdentifiers(verb.work, options.Options, descriptor) != KXRC_NONE)
    return false;
  std::int32_t compCode, reason;
  PutMsgRecords records;
  return ResolvePMORecords(*verb.work->pSess, options, &records, &compCode, &reason) == KXRC_NONE &&
         giveIdentifiers(verb.work, options, *descriptor, records) == KXRC_NONE;
}

// The options decide, and with one of them the message itself.
bool tookInSyncpoint(const VerbFrame& verb, const KXGMO& options, const KXMD& descriptor) {
  switch (options.Options & (KXGMO_SYNCPOINT | KXGMO_NO_SYNCPOINT | KXGMO_SYNCPOINT_IF_PERSISTENT)) {
    case KXGMO_SYNCPOINT: return true;
    case KXGMO_SYNCPOINT_IF_PERSISTENT: return descriptor.Persistence == KXPER_PERSISTENT;
    case 0: return isInSyncpoint(verb, options);
    default: return false;
  }
}

// ---- The end of a unit of work ----

// Whether a reconnection has backed the unit of work out, or is about to.
bool isUnitOfWorkLost(const RKXC& connection) {
  const std::uint32_t flags = connection.Flags;
  return (flags & connUnitOfWorkLost) != 0 ||
         ((flags & connUnitOfWorkActive) != 0 && (connection.ReconnectStatus & reconnectRequested) != 0);
}

void forgetUnitOfWork(RKXC* connection) {
  connection->Flags &= ~(connUnitOfWorkActive | connUnitOfWorkLost);
}

// The wait for the connection would take a unit of work that is still marked for lost.
bool isReconnectedWithoutUnitOfWork(VerbFrame& verb) {
  if (isReconnecting(verb)) forgetUnitOfWork(verb.connection);
  return isReconnected(verb);
}

// One that the queue manager has backed out by itself has ended, too.
bool hasEnded(const VerbFrame& verb) {
  return *verb.reason == KXRC_NONE || *verb.reason == KXRC_UNIT_OF_WORK_BACKED_OUT;
}

// Once the queue manager has ended it, the next unit of work settles its transaction model anew.
void noteEndOfUnitOfWork(const VerbFrame& verb) {
  if (!hasEnded(verb)) return;
  forgetUnitOfWork(verb.connection);
  verb.connection->TransactionFlags &= ~(transactionLocalModel | transactionModelSettled);
}

void exchangeBackOut(VerbFrame& verb) {
  rpqHoldBackMessages(verb.work, verb.connection);
  VerbRequest backOut{.Type = requestBackout};
  exchange(verb, backOut);
  if (*verb.compCode != KXCC_FAILED) rpqDropUnseenMessages(verb.work, verb.connection);
}

// In place of a commit that cannot succeed.
void rreqBackoutAfterFailure(VerbFrame& verb) {
  forgetUnitOfWork(verb.connection);
  exchangeBackOut(verb);
  // One that refuses still has the work, so the next commit must not succeed either.
  if (!isReconnected(verb) && verb.failed() && !hasEnded(verb) && !isDisconnected(verb))
    verb.connection->Flags |= connUnitOfWorkLost;
  rpqScheduleDispatch(verb.work, verb.connection, nullptr, 1, verb.compCode, verb.reason);
  verb.fail(KXRC_UNIT_OF_WORK_BACKED_OUT);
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

bool isInSyncpoint(const VerbFrame& verb, const KXGMO& options) {
  constexpr std::int32_t browse = KXGMO_BROWSE_FIRST | KXGMO_BROWSE_NEXT | KXGMO_BROWSE_UNDER_CURSOR;
  if ((options.Options & (KXGMO_SYNCPOINT | KXGMO_SYNCPOINT_IF_PERSISTENT)) != 0) return true;
  return (options.Options & (KXGMO_NO_SYNCPOINT | browse)) == 0 && isSyncpointDefault(verb.work);
}

bool checkUnitOfWork(VerbFrame& verb) {
  if ((verb.connection->Flags & connUnitOfWorkLost) == 0) return true;
  verb.fail(KXRC_UNIT_OF_WORK_BACKED_OUT);
  return false;
}

bool joinUnitOfWork(VerbFrame& verb) {
  if (!checkUnitOfWork(verb)) return false;
  verb.connection->Flags |= connUnitOfWorkActive;
  return true;
}

bool settleTransactionModel(VerbFrame& verb) {
  if ((verb.connection->TransactionFlags & transactionModelSettled) != 0 ||
      rcxaCheckTxnModel(verb.connection) == 0)
    return true;
  verb.fail(KXRC_SYNCPOINT_REFUSED);
  return false;
}

void noteMessageTaken(VerbFrame& verb, const KXGMO& options, const KXMD& descriptor) {
  RKXC* connection = verb.connection;
  if (tookInSyncpoint(verb, options, descriptor)) connection->Flags |= connUnitOfWorkActive;
  if ((connection->Flags & connUnitOfWorkActive) != 0 &&
      (connection->ReconnectStatus & reconnectRequested) != 0)
    connection->Flags |= connUnitOfWorkLost;
}

void decideInterruptedPut(VerbFrame& verb, bool inSyncpoint, const KXPMO& options, KXMD* descriptor,
                          const KXHOBJ* object) {
  if (inSyncpoint) return verb.fail(KXRC_UNIT_OF_WORK_BACKED_OUT);
  const bool isNamed = nameMessages(verb, options, descriptor);
  if (!isNamed || isPersistent(verb, *descriptor, object)) verb.fail(KXRC_OUTCOME_UNKNOWN);
}

void concludePut(VerbFrame& verb, bool inSyncpoint, const KXPMO& options, KXMD* descriptor,
                 const KXHOBJ* object) {
  // Of a queue manager that answered before the connection ended: it has not taken the message.
  const std::int32_t refusal = verb.exchangeResult == 0 ? *verb.reason : KXRC_NONE;
  if (!isWorthReconnecting(*verb.reason) || !isReconnected(verb)) return;
  decideInterruptedPut(verb, inSyncpoint, options, descriptor, object);
  if (!verb.failed() && refusal != KXRC_NONE) verb.fail(refusal);
}

void commitUnitOfWork(VerbFrame& verb, VerbRequest& commit) {
  rpqBackOutUnseenMessages(verb.work, verb.connection);
  if (isUnitOfWorkLost(*verb.connection)) return rreqBackoutAfterFailure(verb);
  exchange(verb, commit);
  // Nobody knows whether the queue manager committed before the connection broke.
  if (isReconnectedWithoutUnitOfWork(verb)) return verb.fail(KXRC_OUTCOME_UNKNOWN);
  noteEndOfUnitOfWork(verb);
}

void backOutUnitOfWork(VerbFrame& verb) {
  do exchangeBackOut(verb);
  while (isReconnectedWithoutUnitOfWork(verb));
  noteEndOfUnitOfWork(verb);
}

}  // namespace kx
