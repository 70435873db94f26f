#include "lib/client/connection/connection_lock.h"

#include <sched.h>

#include <utility>

#include "lib/client/connection/connection_activity.h"
#include "lib/client/connection/connection_functions.h"
#include "lib/client/connection/connection_sessions.h"
#include "lib/client/connection/connection_storage.h"
#include "lib/client/connection/start_mutex.h"
#include "lib/client/consume/consume.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/dispatch_slot.h"
#include "lib/client/records/object_handles.h"
#include "lib/wire/protocol.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/failure_records.h"
#include "platform/utilities/connection_handle_numbers.h"

namespace kx {
namespace {

constexpr std::uint32_t lockAfterPause = 0x80;  // beside the requirements of connection_lock.h

RKXC* refuse(std::int32_t why, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = why;
  return nullptr;
}

// ---- Finding the record ----

// On a thread that re-establishes a connection verbs are for just that one. A waiting verb of the
// application may hold it.
RKXC* connectionInReconnection(Work* work, std::int32_t hconn, std::int32_t* compCode, std::int32_t* reason) {
  RKXC* connection = work->CurrentConnection;
  if (connection == nullptr || connection->Hconn != hconn)
    return refuse(KXRC_CONNECTION_HANDLE_INVALID, compCode, reason);
  work->pSess = connection->pSess;
  if (work->pSess == nullptr) refuse(KXRC_CONNECTION_BROKEN, compCode, reason);
  return connection;
}

RKXC* findThreadBound(const Work* work, std::int32_t hconn) {
  for (const DispatchSlot* slot = work->Dispatch; slot != nullptr; slot = slot->Outer)
    if (slot->Connection->Hconn == hconn) return slot->Connection;
  RKXC* connection = work->Thread->connectionChain;
  while (connection != nullptr && connection->Hconn != hconn) connection = connection->Next;
  return connection;
}

// The entry's hold keeps the record while the caller waits for it.
RKXC* findShareable(std::int32_t hconn, LookupEntry** entry) {
  void* record = nullptr;
  zutLookupGet(zutCommonAnchor().Connections, LookupBy::keyAndHold, hconn, &record, nullptr, entry);
  return static_cast<RKXC*>(record);
}

void releaseEntry(RKXC* connection, LookupEntry* entry) {
  bool last = false;
  zutLookupRelease(zutCommonAnchor().Connections, entry, &last);
  if (last) freeConnectionRecord(connection);
}

// ---- Who gets in ----

struct Claim {
  Work* work;
  RKXC* connection;
  bool whileConsuming;
  bool afterPause;
  bool inCallback = isInCallbackOf(work, connection);
  bool heldAlready = connection->Owner == work;  // by the verb whose exit issues this one
};

enum class Entry { granted, afterHandover, refused };

// A broken connection that is reconnectable may only not be queued yet.
bool isLost(const RKXC* connection) {
  const std::uint32_t status = connection->ReconnectStatus;
  return (status & reconnectGivenUp) != 0 ||
         ((connection->Flags & connBroken) != 0 && (status & reconnectPossible) == 0);
}

// Every verb asks, so it costs no lock while there is none.
bool isHandoverUnderWay(const RKXC* connection) {
  const ConsumptionState& consumption = connection->Consumption;
  const bool mayBe = (consumption.Marks & consumeRequests) != 0 || consumption.VerbsAway != 0;
  return mayBe && rpqIsHandoverUnderWay(connection);
}

// Who may enter while consumption runs, and while the last calls of a stop or suspension are made: the table
// in README.md, row by row. Whoever halts consumption asks for those calls before the state changes, so the
// state is read first.
Entry decideEntry(const Claim& claim) {
  const RKXC* connection = claim.connection;
  const auto disturbsNobody = [&] { return claim.whileConsuming || isLost(connection); };
  const DispatchSlot* callback = claim.work->Dispatch;  // not the one whose verb may have led to it
  if (callback != nullptr && callback->Connection == connection) return Entry::granted;
  if (isDelivering(*connection) && !disturbsNobody()) return Entry::refused;
  // The last call of this one that has led to the other's callback may have a message in hand.
  const bool isInLastCall =
      claim.inCallback && (connection->Consumption.Marks & (consumeStopPending | consumeSuspendPending)) != 0;
  if (claim.heldAlready && isInLastCall && !disturbsNobody()) return Entry::refused;
  if (claim.heldAlready || claim.afterPause) return Entry::granted;
  if (!isHandoverUnderWay(connection)) return Entry::granted;
  const bool isOfApplication = callback == nullptr && !isInChannelExit(claim.work);
  if (isOfApplication) return Entry::afterHandover;
  return disturbsNobody() ? Entry::granted : Entry::refused;
}

constexpr std::int32_t tryAgain = -1;

// What another thread may have changed while this one was on its way.
std::int32_t checkEntry(const Claim& claim) {
  switch (decideEntry(claim)) {
    case Entry::granted: return KXRC_NONE;
    case Entry::afterHandover: return tryAgain;
    default: return KXRC_CONSUMPTION_STARTED;
  }
}

// ---- Getting the hold ----

// Mutexes on the way to the hold. They stay taken for as long as the hold that they led to. Both functions
// answer 0, or the reason for which the verb fails.
class MutexesTaken {
 public:
  explicit MutexesTaken(const Claim& claim) : work_(claim.work), connection_(claim.connection) {}
  ~MutexesTaken() {
    releaseStartMutex();
    if (hasShareMutex_) xcsReleaseThreadMutexSem(connection_->ShareMutex);
  }
  MutexesTaken(const MutexesTaken&) = delete;
  MutexesTaken& operator=(const MutexesTaken&) = delete;

  std::int32_t takeShareMutex(std::int32_t patience) {
    if (connection_->ShareMutex == nullptr) return KXRC_NONE;
    const std::int32_t why = reasonOf(xcsRequestThreadMutexSem(connection_->ShareMutex, patience));
    hasShareMutex_ = why == KXRC_NONE;
    if (hasShareMutex_) xtr_parms("SHARESEM %d: Locked", connection_->Hconn);
    return why;
  }
  std::int32_t takeStartMutex(std::int32_t patience) {
    if (hasStartMutex_) return KXRC_NONE;
    const std::int32_t why = reasonOf(rccTakeStartMutex(connection_, patience));
    hasStartMutex_ = why == KXRC_NONE;
    return why;
  }

  void releaseStartMutex() {
    if (std::exchange(hasStartMutex_, false)) rccReleaseStartMutex(connection_);
  }
  void keep() {
    if (std::exchange(hasStartMutex_, false)) connection_->StartMutexTaken = true;
    hasShareMutex_ = false;
  }

 private:
  std::int32_t reasonOf(ResultCode result) {
    const std::int32_t why = reasonOfMutex(result);
    if (why == KXRC_UNEXPECTED_ERROR)
      rrxError2(&work_->Error, mutexFailed, {.number = {result}, .text = {"xcsRequestThreadMutexSem"}});
    return why;
  }

  Work* work_;
  RKXC* connection_;
  bool hasShareMutex_ = false;
  bool hasStartMutex_ = false;
};

// Only a handle that neither blocks nor is bound to a thread lets several threads come as far as the hold.
std::int32_t heldByAnotherThread(RKXC* connection) {
  if ((connection->ConnectOptions & KXCNO_HANDLE_SHARE_NO_BLOCK) != 0) return KXRC_CALL_IN_PROGRESS;
  constexpr int everyOtherThread = 0;
  const Work* owner = connection->Owner;
  const CallHistory& history = connection->History;
  xcsFFSTFn({"connection_lock", __LINE__}, componentClient, connectionLock, 1, rcNotOwner,
            {.number = {KXRC_CONNECTION_HANDLE_INVALID}},
            {{"Connection", connection, sizeof *connection},
             {"Call history", history.Words.get(),
              (history.Size + longestHistoryEntry - 1) * sizeof history.Words[0]},
             // Without its configuration, which holds secrets.
             {"Owning work structure", owner, owner != nullptr ? offsetof(Work, Configuration) : 0}});
  xcsImpersonateThreadAndFFST(componentClient, connectionLock, 2, 2, everyOtherThread, 0);
  return KXRC_CONNECTION_HANDLE_INVALID;
}

// A verb that comes back from its pause must get its connection.
std::int32_t patienceOf(const Claim& claim) {
  return claim.afterPause ? waitWithoutLimit : rccPatience(claim.work);
}

// Who controls or ends a connection waits for the end of its turn, however long the callbacks take.
std::int32_t patienceBetweenTurns(const Claim& claim) {
  return isInChannelExit(claim.work) ? patienceOf(claim) : waitWithoutLimit;
}

// A handle that does not block waits for callbacks, and for no verb of another thread.
bool isBusyWithVerb(const Claim& claim) {
  const RKXC* connection = claim.connection;
  const Work* owner = connection->Owner;
  if ((connection->ConnectOptions & KXCNO_HANDLE_SHARE_NO_BLOCK) == 0 || claim.heldAlready ||
      claim.afterPause || owner == nullptr || owner == connection->Consumption.LastDispatcher)
    return false;
  return (connection->Flags & (connConsumeStarted | connStartedWithWait)) != connConsumeStarted;
}

// Against a callback's verb the application's waits for the end of the turn.
std::int32_t contend(const Claim& claim, MutexesTaken& mutexes) {
  RKXC* connection = claim.connection;
  const Work* owner = connection->Owner;
  // In each of these cases the other thread is about to find that it has to give the hold back, or that the
  // connection is lost.
  const bool goesFirst = claim.inCallback && (isDelivering(*connection) || isHandoverUnderWay(connection));
  if (owner == nullptr || claim.afterPause || goesFirst) return tryAgain;
  if (claim.inCallback) return KXRC_CALL_IN_PROGRESS;
  if (owner != connection->Consumption.LastDispatcher) return heldByAnotherThread(connection);
  if (const std::int32_t why = mutexes.takeStartMutex(patienceOf(claim))) return why;
  if (!takeHold(claim.work, connection)) return heldByAnotherThread(connection);
  if (!claim.whileConsuming) mutexes.releaseStartMutex();
  return KXRC_NONE;
}

std::int32_t tryToHold(const Claim& claim) {
  Work* work = claim.work;
  RKXC* connection = claim.connection;
  if (claim.whileConsuming && !claim.inCallback && isBusyWithVerb(claim)) return KXRC_CALL_IN_PROGRESS;
  MutexesTaken mutexes(claim);
  if (!claim.heldAlready && !claim.inCallback)
    if (const std::int32_t why = mutexes.takeShareMutex(patienceOf(claim))) return why;
  const bool hasStartMutex = claim.inCallback || (claim.heldAlready && connection->StartMutexTaken);
  if (claim.whileConsuming && !hasStartMutex)
    if (const std::int32_t why = mutexes.takeStartMutex(patienceBetweenTurns(claim))) return why;
  if (const std::int32_t why = checkEntry(claim)) return why;

  RKXC* outer = work->CurrentConnection;
  if (!takeHold(work, connection))
    if (const std::int32_t why = contend(claim, mutexes)) return why;
  if (const std::int32_t why = claim.heldAlready ? KXRC_NONE : checkEntry(claim)) {
    --connection->UseCount;
    connection->Owner.store(nullptr, std::memory_order_release);
    work->CurrentConnection = outer;
    return why;
  }
  mutexes.keep();
  return KXRC_NONE;
}

// The reason for which the thread may not have the connection now. 0: it holds it.
std::int32_t hold(const Claim& claim, bool insideVerb) {
  for (;; sched_yield()) {
    const Entry entry = decideEntry(claim);
    if (entry == Entry::refused) return KXRC_CONSUMPTION_STARTED;
    if (insideVerb) return KXRC_CALL_IN_PROGRESS;
    if (entry == Entry::afterHandover && !rpqAwaitHandover(claim.connection)) return KXRC_UNEXPECTED_ERROR;
    if (const std::int32_t why = tryToHold(claim); why != tryAgain) return why;
  }
}

void endHold(Work* work, RKXC* connection) {
  if (connection->UseCount > 0 && --connection->UseCount > 0) return;
  const bool startMutexTaken = std::exchange(connection->StartMutexTaken, false);
  connection->Owner.store(nullptr, std::memory_order_release);
  if (startMutexTaken) rccReleaseStartMutex(connection);
  if (connection->ShareMutex != nullptr && !isInCallbackOf(work, connection) &&
      xcsReleaseThreadMutexSem(connection->ShareMutex) == rcOk)
    xtr_parms("SHARESEM %d: Unlocked", connection->Hconn);
}

// ---- What a held connection is good for ----

// Puts and gets that the multicast layer serves need no session.
bool isForMulticast(const RKXC* connection, std::uint8_t requestType, std::int32_t object) {
  void* record = nullptr;
  return (requestType == requestGet || requestType == requestPut) &&
         zutLookupGet(connection->ObjectHandles, LookupBy::assignedHandle, object, &record, nullptr,
                      nullptr) == rcOk &&
         isMulticast(*static_cast<const RMOH*>(record));
}

void checkState(const RKXC* connection, std::uint32_t flags, std::uint32_t requiredMarks,
                std::int32_t* compCode, std::int32_t* reason) {
  if ((flags & connBroken) != 0) {
    const bool reconnectionFailed = connection->Reconnect.Reason != KXRC_NONE;
    *compCode = reconnectionFailed ? connection->Reconnect.CompCode : KXCC_FAILED;
    *reason = reconnectionFailed ? connection->Reconnect.Reason : KXRC_CONNECTION_BROKEN;
  } else if (requiredMarks != 0 && (flags & requiredMarks) == 0) {
    refuse(KXRC_CONNECTION_HANDLE_INVALID, compCode, reason);
  }
}

// Makes the session of the connection that of the thread. Waits while the connection is re-established.
void enterSession(Work* work, RKXC* connection, std::uint32_t requiredMarks, std::uint8_t requestType,
                  std::int32_t object, std::int32_t* compCode, std::int32_t* reason) {
  if (connection->ReconnectStatus == 0) {
    work->pSess = connection->pSess;
    return checkState(connection, connection->Flags, requiredMarks, compCode, reason);
  }

  const auto isReconnecting = [connection] { return (connection->Flags & connReconnecting) != 0; };
  SessionLock lock(connection);
  const bool isVisit = (connection->ReconnectStatus & reconnectBarsVisits) == 0 &&
                       isForMulticast(connection, requestType, object);
  const bool needsNoWait = isVisit || (!mayWaitForReconnection(work) && isAtWork(work, *connection));
  work->pSess = isReconnecting() ? connection->pFailedSess : connection->pSess;
  if (isVisit)
    beginVerbOnVisit(work, connection, work->pSess);
  else
    beginVerbAtWork(work, connection);
  if (isReconnecting() && needsNoWait)
    return checkState(connection, connection->Flags & ~connBroken, requiredMarks, compCode, reason);

  for (; isReconnecting(); lock.take()) {
    lock.release();
    rrcWaitReconnect(work, connection, compCode, reason);
    if (*compCode == KXCC_FAILED) return;
  }
  connection->ReconnectStatus &= ~reconnectRequested;
  checkState(connection, connection->Flags, requiredMarks, compCode, reason);
}

// Exits may issue verbs inside another one. Not so a channel exit where the library itself is at work on the
// connection: on a receive thread, or a dispatcher that sends. Its verb would wait for this very thread.
bool isInsideVerb(const Work* work) {
  const RKXC* current = work->CurrentConnection;
  if (current == nullptr) return false;
  return work->ExitNesting == 0 || (isInChannelExit(work) && current->Owner != work);
}

}  // namespace

RKXC* rccLockConnection(Work* work, std::int32_t hconn, std::uint32_t requirement, LookupEntry** token,
                        std::uint8_t requestType, std::int32_t object, std::int32_t* compCode,
                        std::int32_t* reason) {
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  if ((work->Flags & workReconnecting) != 0) return connectionInReconnection(work, hconn, compCode, reason);

  const bool insideVerb = isInsideVerb(work);
  if (!insideVerb) work->pSess = nullptr;

  LookupEntry* entry = nullptr;
  RKXC* connection = isThreadBound(hconn) ? findThreadBound(work, hconn) : findShareable(hconn, &entry);
  if (!isConnectionRecord(connection)) return refuse(KXRC_CONNECTION_HANDLE_INVALID, compCode, reason);
  noteConnection(work, connection);

  const Claim claim{work, connection, (requirement & lockWhileConsuming) != 0,
                    (requirement & lockAfterPause) != 0};
  if (const std::int32_t why = hold(claim, insideVerb)) {
    if (entry != nullptr) releaseEntry(connection, entry);
    return refuse(why, compCode, reason);
  }
  if (entry != nullptr) ++connection->TableHolds;
  if ((connection->Flags & connDeleting) != 0) {  // while this thread waited for it
    rccReleaseConnection(work, connection, entry);
    return refuse(KXRC_CONNECTION_HANDLE_INVALID, compCode, reason);
  }
  *token = entry;
  enterSession(work, connection, requirement & ~(lockWhileConsuming | lockAfterPause), requestType, object,
               compCode, reason);
  return connection;
}

void rccReleaseConnection(Work* work, RKXC* connection, LookupEntry* token) {
  if (connection == nullptr || (work->Flags & workReconnecting) != 0) return;
  const bool staysHeld = connection->Owner == work && connection->UseCount > 1;  // by an outer verb
  if (work->CurrentConnection == connection && !staysHeld) work->CurrentConnection = nullptr;
  if (connection->Owner == work) {
    if (token != nullptr) --connection->TableHolds;
    endVerbActivity(work, connection);
    endHold(work, connection);
  }

  // Last, since from here on another thread may free the record.
  if (token != nullptr)
    releaseEntry(connection, token);
  else if (isThreadBound(connection->Hconn) && (connection->Flags & connDeleting) != 0 &&
           connection->UseCount == 0)
    freeConnectionRecord(connection);
}

ConnectionPause::ConnectionPause(Work* work, RKXC* connection, LookupEntry** token)
    : work_(work), connection_(connection), token_(token) {
  if (!isThreadBound(connection->Hconn)) findShareable(connection->Hconn, &keeper_);
}

ConnectionPause::~ConnectionPause() {
  if (keeper_ != nullptr) releaseEntry(connection_, keeper_);
}

void ConnectionPause::giveUp() {
  rccReleaseConnection(work_, connection_, std::exchange(*token_, nullptr));
}

bool ConnectionPause::takeAgain() {
  std::int32_t compCode, reason;
  return rccLockConnection(work_, connection_->Hconn, lockWhileConsuming | lockAfterPause, token_, 0, 0,
                           &compCode, &reason) != nullptr;
}

}  // namespace kx
