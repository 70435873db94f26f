// Start, start and wait, stop, suspend and resume. The verb holds the connection and its start mutex.
#include <cstring>

#include "lib/client/connection/connection_lock.h"
#include "lib/client/consume/connection_news.h"
#include "lib/client/consume/consume.h"
#include "lib/client/consume/dispatcher.h"
#include "lib/client/consume/registration.h"
#include "lib/client/consume/sweep.h"
#include "lib/client/consume/turn.h"
#include "lib/client/readahead/control_flows.h"
#include "lib/client/readahead/proxy_queue.h"
#include "lib/client/records/dispatch_slot.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

// Each operation answers its reason, or 0.
struct Control {
  Work* work;
  RKXC* connection;
  LookupEntry** token;
  const KXCTLO& options;
  bool isInCallback = isInCallbackOf(work, connection);

  // True if at least one of the given bits is set, so a test for two flags holds with either.
  bool is(std::uint32_t flag) const { return (connection->Flags & flag) != 0; }
  void mark(std::uint32_t marks) const { connection->Consumption.Marks |= marks; }
};

std::int32_t schedule(const Control& verb) {
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  // No queue and `forced` together make the turn check every consumer for a needed request.
  rpqScheduleDispatch(verb.work, verb.connection, nullptr, true, &compCode, &reason);
  return reason;
}

// ---- Requests to the dispatcher ----

void carryOutHere(const Control& verb) {
  // Inside a callback the dispatcher is in the middle of its turn; the request is left for when
  // the callback returns.
  if (verb.isInCallback) return;
  Turn turn{verb.work, verb.connection};
  carryOutRequests(&turn);
}

// The dispatcher needs the start mutex, and the verbs of its callbacks need the hold.
std::int32_t awaitDispatcher(const Control& verb, std::uint32_t request) {
  ConnectionPause pause(verb.work, verb.connection, verb.token);
  const VerbAway away(verb.connection);
  // Checked while the connection is still held, so a refusal here has given nothing up.
  if (!away.canWait()) return KXRC_RESOURCE_UNAVAILABLE;
  pause.giveUp();
  const bool isDone = away.await(request);
  // This outranks the outcome of the wait: without the hold the connection must not be touched
  // again.
  if (!pause.takeAgain()) return KXRC_CONNECTION_HANDLE_INVALID;
  return isDone ? KXRC_NONE : KXRC_UNEXPECTED_ERROR;
}

// A callback never waits for its own dispatcher, which carries the request out when the callback returns.
std::int32_t haveCarriedOut(const Control& verb, std::uint32_t request) {
  if (verb.isInCallback) {
    rpqWakeDispatcher(verb.work, verb.connection);
    return KXRC_NONE;
  }
  const bool canGiveUp = verb.connection->UseCount == 1;  // not from an exit of another verb
  if (canGiveUp && canHandOver(verb.work, verb.connection)) {
    rpqWakeDispatcher(verb.work, verb.connection);
    if (const auto why = awaitDispatcher(verb, request)) return why;
  }
  // Reached also when there was no handover; this thread then does the work itself.
  carryOutHere(verb);
  return KXRC_NONE;
}

// The request stands before the state changes: a verb that finds consumption at rest waits for it.
std::int32_t halt(const Control& verb, std::uint32_t request) {
  // A stop clears all three state flags and asks for a sweep as well. A suspension leaves
  // connConsumeStarted in place, which resume insists on.
  if (request == consumeStopPending) {
    verb.mark(request | consumeSweepPending);
    verb.connection->Flags &= ~(connConsumeStarted | connConsumeSuspended | connStartedWithWait);
  } else {
    verb.mark(request);
    verb.connection->Flags |= connConsumeSuspended;
  }
  rpqSendConnectionState(verb.work, verb.connection, true);  // every message under way comes before the reply
  return haveCarriedOut(verb, request);
}

// ---- Start and wait ----

// A suspended connection can be resumed. Any other one is left stopped, even when a callback ends the thread.
class StartWaitScope {
 public:
  explicit StartWaitScope(RKXC* connection) : connection_(connection) {
    connection_->Flags |= connConsumeStarted | connStartedWithWait;
    connection_->Flags &= ~connConsumeSuspended;
  }
  // After a suspension both flags stay, and by them resume recognises a start with wait. When halt
  // has already stopped consumption, there is nothing left to clear.
  ~StartWaitScope() {
    if (isDelivering(*connection_)) connection_->Flags &= ~(connConsumeStarted | connStartedWithWait);
  }
  StartWaitScope(const StartWaitScope&) = delete;
  StartWaitScope& operator=(const StartWaitScope&) = delete;

 private:
  RKXC* connection_;
};

std::int32_t deliverHere(const Control& verb) {
  OwnDispatcher dispatcher(verb.connection);
  if (!dispatcher.isReady()) return KXRC_RESOURCE_UNAVAILABLE;
  // Declared after the dispatcher, so it is destroyed first: the flags are settled while the
  // dispatcher still exists.
  const StartWaitScope started(verb.connection);
  rpqBeginDelivery(verb.work, verb.connection);
  schedule(verb);
  const std::int32_t why = dispatcher.run(verb.work);
  // Still delivering means that the run ended without a stop or suspension, for example because no
  // consumer is active. The regular halt then also tells the queue manager.
  if (isDelivering(*verb.connection)) halt(verb, consumeStopPending);
  return why;
}

std::int32_t runStartWait(const Control& verb) {
  if (!hasActiveConsumer(verb.connection)) return KXRC_NO_ACTIVE_CONSUMER;
  const std::int32_t why = deliverHere(verb);
  // The thread's own dispatcher is gone by now, so an event still due to the handler needs another
  // one.
  if (isHandlerCallDue(*verb.connection)) rpqWakeDispatcher(verb.work, verb.connection);
  // If reconnecting has left a reason, it says more than the bare broken connection.
  if (why == KXRC_CONNECTION_BROKEN && verb.connection->Reconnect.Reason != KXRC_NONE)
    return verb.connection->Reconnect.Reason;
  // A suspension is reported only when the run gave no other reason.
  return why == KXRC_NONE && verb.is(connConsumeSuspended) ? KXRC_CONSUMPTION_SUSPENDED : why;
}

// ---- The operations ----

std::int32_t startOnOwnThread(const Control& verb) {
  rpqDetachDispatcher(verb.connection);
  // Marked before scheduling, since that may be what gets the connection its dispatcher, and the
  // dispatcher must find both marks.
  verb.mark(consumeOwnThread | consumeStartPending);
  if (const auto why = schedule(verb)) {
    // Without a dispatcher nobody would carry out the request, so the flag and the pending start
    // are both withdrawn.
    verb.connection->Flags &= ~connConsumeStarted;
    acknowledgeRequests(verb.connection, consumeStartPending);
    return why;
  }
  return haveCarriedOut(verb, consumeStartPending);
}

std::int32_t start(const Control& verb) {
  if (verb.is(connConsumeSuspended)) return KXRC_CONSUMPTION_WRONG_STATE;
  if (verb.is(connConsumeStarted | connStartedWithWait)) return KXRC_CONSUMPTION_STARTED;
  if (verb.is(connTransactionOpen)) return KXRC_XA_TRANSACTION_ACTIVE;

  ConsumptionState& consumption = verb.connection->Consumption;
  consumption.HasCallbacks = true;
  consumption.ConnectionArea = verb.options.ConnectionArea;
  verb.connection->Flags |= connConsumeStarted;
  // Otherwise a stop or suspension asked for earlier in the same callback would still be carried
  // out after it returns, and undo this start.
  acknowledgeRequests(verb.connection, consumeStopPending | consumeSuspendPending);  // of this very callback
  // The dispatcher is already running here, so nothing is waited for, and the thread affinity
  // option is not looked at.
  if (verb.isInCallback) {
    rpqBeginDelivery(verb.work, verb.connection);
    return schedule(verb);
  }

  std::int32_t why = KXRC_NONE;
  if ((verb.options.Options & KXCTLO_THREAD_AFFINITY) != 0) {
    why = startOnOwnThread(verb);
  } else {
    // Clears what an earlier start with thread affinity has left.
    consumption.Marks &= ~consumeOwnThread;
    rpqBeginDelivery(verb.work, verb.connection);
    carryOutHere(verb);
    why = schedule(verb);
  }
  // While the verb waited it had given the connection up, and another verb may have stopped
  // consumption meanwhile.
  return why == KXRC_NONE && !verb.is(connConsumeStarted) ? KXRC_CONSUMPTION_STOPPED : why;
}

std::int32_t startAndWait(const Control& verb) {
  if (verb.is(connConsumeSuspended)) return KXRC_CONSUMPTION_WRONG_STATE;
  if (verb.isInCallback) return KXRC_NOT_ALLOWED_HERE;
  if (verb.is(connConsumeStarted | connStartedWithWait)) return KXRC_CONSUMPTION_WRONG_STATE;
  verb.connection->Consumption.ConnectionArea = verb.options.ConnectionArea;
  return runStartWait(verb);
}

std::int32_t stop(const Control& verb) {
  // Stopping what is not started succeeds and does nothing.
  return verb.is(connConsumeStarted) ? halt(verb, consumeStopPending) : KXRC_NONE;
}

std::int32_t suspend(const Control& verb) {
  if (!verb.is(connConsumeStarted)) return KXRC_CONSUMPTION_WRONG_STATE;
  // A second suspension succeeds without sending anything.
  return verb.is(connConsumeSuspended) ? KXRC_NONE : halt(verb, consumeSuspendPending);
}

std::int32_t resume(const Control& verb) {
  if (!verb.is(connConsumeStarted)) return KXRC_CONSUMPTION_WRONG_STATE;
  // After a start with wait, resuming means delivering on the calling thread again, so this call
  // blocks just as the first did. A callback cannot do that.
  if (verb.is(connStartedWithWait)) return verb.isInCallback ? KXRC_NOT_ALLOWED_HERE : runStartWait(verb);
  if (!verb.is(connConsumeSuspended)) return KXRC_NONE;

  verb.connection->Flags &= ~connConsumeSuspended;
  // Takes back a suspension that is asked for but not yet carried out.
  acknowledgeRequests(verb.connection, consumeSuspendPending);
  verb.mark(consumePendingFlowDue);
  // A failed send does not end the resume: the consumers are scheduled all the same, and the
  // failure is reported only if scheduling gives no reason of its own.
  const bool isSent = rpqSendConnectionState(verb.work, verb.connection, false) == 0;
  if ((verb.connection->Consumption.Marks & consumeSweepPending) != 0 && !verb.isInCallback)
    rpqSweep(verb.work, verb.connection);
  const std::int32_t why = schedule(verb);
  return why == KXRC_NONE && !isSent ? KXRC_UNEXPECTED_ERROR : why;
}

std::int32_t checkOptions(const RKXC* connection, const KXCTLO* ctlo) {
  if (ctlo == nullptr || std::memcmp(ctlo->StrucId, KXCTLO_STRUC_ID, sizeof ctlo->StrucId) != 0)
    return KXRC_CONTROL_OPTIONS_INVALID;
  if (ctlo->Version != 1) return KXRC_CONTROL_OPTIONS_VERSION_INVALID;
  // A bit outside these two refuses the call, whatever the operation.
  if ((ctlo->Options & ~(KXCTLO_THREAD_AFFINITY | KXCTLO_FAIL_IF_QUIESCING)) != 0)
    return KXRC_OPTIONS_INVALID;
  // Quiescing matters only to callers that asked to fail on it; the others go on.
  const bool quiesces =
      (ctlo->Options & KXCTLO_FAIL_IF_QUIESCING) != 0 && (connection->Flags & connQuiescing) != 0;
  return quiesces ? KXRC_CONNECTION_QUIESCING : KXRC_NONE;
}

std::int32_t control(Work* work, RKXC* connection, LookupEntry** token, std::int32_t operation,
                     const KXCTLO* ctlo) {
  if (const auto why = checkSessionForCallbacks(work)) return why;
  if (const auto why = checkOptions(connection, ctlo)) return why;
  // The options are held by reference, which needs the null check in checkOptions to come first.
  const Control verb{work, connection, token, *ctlo};
  carryOutHere(verb);  // a callback of another connection does not wait for what is under way
  // An unknown operation is refused only here, after pending requests have been carried out.
  switch (operation) {
    case KXOP_START: return start(verb);
    case KXOP_START_WAIT: return startAndWait(verb);
    case KXOP_STOP: return stop(verb);
    case KXOP_SUSPEND: return suspend(verb);
    case KXOP_RESUME: return resume(verb);
    default: return KXRC_OPERATION_INVALID;
  }
}

}  // namespace

void rpqKXCTL(Work* work, RKXC* connection, LookupEntry** token, std::int32_t operation, KXCTLO* ctlo,
              std::int32_t* compCode, std::int32_t* reason) {
  FunctionTrace trace(componentClient, consumeControl);
  *reason = trace.result(control(work, connection, token, operation, ctlo));
  *compCode = *reason == KXRC_NONE ? KXCC_OK : KXCC_FAILED;
  // A suspension ends a start with wait early but is no failure, so its reason goes with a
  // warning.
  if (*reason == KXRC_CONSUMPTION_SUSPENDED) *compCode = KXCC_WARNING;
}

}  // namespace kx
