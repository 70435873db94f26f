#include <tuple>

#include "lib/client/connection/connections.h"
#include "lib/client/connection/conversation_classes.h"
#include "lib/client/consume/consume.h"
#include "lib/client/multicast/multicast.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/records/dispatch_slot.h"
#include "lib/client/verbs/unit_of_work.h"
#include "lib/client/verbs/verb_exits.h"
#include "lib/client/verbs/verb_implementations.h"
#include "lib/client/verbs/verb_trace.h"

namespace kx {
namespace {

constexpr VerbKind disconnectVerb{.function = 74, .history = 0x19, .endsThreadWork = true};

void lock(VerbFrame& verb, const KXHCONN* hconn) {
  lockConnection(verb, hconn != nullptr ? *hconn : KXHCONN_NONE, lockEstablished | lockWhileConsuming);
  // There is such a connection, but it belongs to the transaction manager alone.
  if (*verb.reason == KXRC_CONNECTION_HANDLE_INVALID && verb.connection != nullptr)
    verb.fail(KXRC_NOT_ALLOWED_HERE);
}

// A broken connection is of no use, but can still be disconnected.
bool isConnected(const VerbFrame& verb) {
  return !verb.failed() || (verb.connection != nullptr && isDisconnected(verb));
}

// False, when the disconnect may not go on: the connection stays as it is.
bool checkDisconnect(VerbFrame& verb, KXHCONN*& hconn) {
  if (verb.connection->UseCount > 1) {  // by the exit or hook that issues this verb
    verb.fail(KXRC_NOT_ALLOWED_HERE);
    return false;
  }
  if (!exitsBefore(verb, zutCallApiExitsBeforeDisc, std::tuple(&hconn))) return false;
  if (isInCallbackOf(verb.work, verb.connection)) {
    verb.fail(KXRC_NOT_ALLOWED_HERE);
    return false;
  }
  return isAvailable(verb);
}

void stopConsumption(VerbFrame& verb) {
  if ((verb.connection->Flags & connConsumeStarted) == 0) return;
  KXCTLO options = KXCTLO_DEFAULT;
  std::int32_t compCode, reason;
  rpqKXCTL(verb.work, verb.connection, &verb.token, KXOP_STOP, &options, &compCode, &reason);
}

// A disconnect commits. The application hears when a reconnection has got in the way of that.
std::int32_t troubleOfUnitOfWork(const RKXC& connection) {
  const std::uint32_t flags = connection.Flags;
  if ((flags & connUnitOfWorkLost) != 0) return KXRC_UNIT_OF_WORK_BACKED_OUT;
  return (flags & connUnitOfWorkActive) != 0 ? KXRC_OUTCOME_UNKNOWN : KXRC_NONE;
}

// Before the disconnect, which commits. A queue manager that refuses to back out does so when the session
// ends without a disconnect.
bool backOutLostWork(VerbFrame& verb) {
  if ((verb.connection->Flags & connUnitOfWorkLost) == 0) return true;
  if ((verb.connection->TransactionFlags & transactionXaModel) != 0)
    return true;  // the branch is not committed
  backOutUnitOfWork(verb);
  if (!verb.failed()) return true;
  if (!isDisconnected(verb)) verb.succeed();
  return false;
}

void leaveQueueManager(VerbFrame& verb, KXHCONN* hconn) {
  std::int32_t warning = KXRC_NONE, multicastWarning = KXRC_NONE;
  do {
    stopConsumption(verb);
    if (!isStillHeld(verb)) return verb.fail(KXRC_CONNECTION_HANDLE_INVALID);
    *hconn = KXHCONN_NONE;
    if (const std::int32_t why = rmcCloseAll(verb.work, verb.connection)) multicastWarning = why;
    rpqBackOutUnseenMessages(verb.work, verb.connection);
    const std::int32_t trouble = troubleOfUnitOfWork(*verb.connection);
    VerbRequest request{.Type = requestDisconnect};
    if (verb.work->pSess != nullptr && backOutLostWork(verb)) exchange(verb, request);
    if (warning == KXRC_NONE && (verb.failed() || trouble == KXRC_UNIT_OF_WORK_BACKED_OUT)) warning = trouble;
  } while (isReconnected(verb));
  rrcRemoveConn(verb.work, verb.connection);  // the end of the session is no failure to mend
  if (warning == KXRC_NONE) warning = multicastWarning;
  if (*verb.compCode == KXCC_OK && warning != KXRC_NONE) verb.answer(KXCC_WARNING, warning);
}

void takeDown(VerbFrame& verb) {
  verb.connection->Flags &= ~connEstablished;
  rpqEndConsumption(verb.work, verb.connection);
  if ((verb.connection->Flags & connTransactionOpen) != 0) return;  // until the transaction manager closes it
  rcafReleaseConvClass(verb.connection);
  rccDeleteConnection(verb.work, verb.connection);
}

void traceStart(const VerbFrame& verb, const KXHCONN* hconn) {
  traceStart(verb, "KXDISC");
  traceStructure(verb, "Hconn", hconn);
  traceOutcomeToCome(verb);
  xtr_parms("KXI:KXDISC HConn=%08X", hconn != nullptr ? *hconn : noValue);
}

void traceEnd(const VerbFrame& verb, const KXHCONN* hconn) {
  traceEnd(verb, "KXDISC");
  traceStructure(verb, "Hconn", hconn);
  traceOutcome(verb);
}

}  // namespace

void rreqKXDISC(KXHCONN* hconn, void*, std::int32_t* compCode, std::int32_t* reason) {
  VerbFrame verb{disconnectVerb, compCode, reason};
  if (!enterVerb(verb)) return;
  lock(verb, hconn);
  noteStart(verb, hconn != nullptr ? *hconn : KXHCONN_NONE, 0);
  if (traceIsOn()) traceStart(verb, hconn);

  bool leaves = false;
  catchExceptions(verb, [&] { leaves = isConnected(verb) && checkDisconnect(verb, hconn); });
  // Whatever becomes of the flow, the connection goes.
  if (leaves) catchExceptions(verb, [&] { leaveQueueManager(verb, hconn); });
  if (leaves && verb.connection != nullptr) catchExceptions(verb, [&] { takeDown(verb); });

  exitsAfter(verb, zutCallApiExitsAfterDisc, std::tuple(&hconn));
  if (traceIsOn()) traceEnd(verb, hconn);
}

}  // namespace kx
