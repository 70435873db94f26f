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

// ---- Getting the hold ----

// Mutexes on the way to the hold. They stay taken for as long as the hold that they led to.
class MutexesTaken {
 public:
  MutexesTaken() = default;
  ~MutexesTaken() {
    releaseStartMutex();
    if (share_ != nullptr) xcsReleaseThreadMutexSem(share_);
  }
  MutexesTaken(const MutexesTaken&) = delete;
  MutexesTaken& operator=(const MutexesTaken&) = delete;

  bool takeShareMutex(Work* work, RKXC* connection) {
    if (connection->ShareMutex == nullptr) return true;
    if (!isTaken(work, xcsRequestThreadMutexSem(connection->ShareMutex, waitWithoutLimit))) return false;
    share_ = connection->ShareMutex;
    xtr_parms("SHARESEM %d: Locked", connection->Hconn);
    return true;
  }
  bool takeStartMutex(Work* work, RKXC* connection) {
    if (start_ == nullptr && isTaken(work, rccTakeStartMutex(connection))) start_ = connection;
    return start_ != nullptr;
  }

  void releaseStartMutex() {
    if (start_ != nullptr) rccReleaseStartMutex(std::exchange(start_, nullptr));
  }
  void keep(RKXC* connection) {
    if (std::exchange(start_, nullptr) != nullptr) connection->StartMutexTaken = true;
    share_ = nullptr;
  }

 private:
  static bool isTaken(Work* work, ResultCode result) {
    if (result == rcOk) return true;
    rrxError2(&work->Error, mutexFailed, {.number = {result}, .text = {"xcsRequestThreadMutexSem"}});
    return false;
  }

  MutexHandle share_ = nullptr;
  RKXC* start_ = nullptr;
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

struct Claim {
  Work* work;
  RKXC* connection;
  bool whileConsuming;
  bool afterPause;
  bool inCallback = isInCallbackOf(work, connection);
  bool heldAlready = connection->Owner == work;  // by the verb whose exit issues this one
};

constexpr std::int32_t tryAgain = -1;

bool isDelivering(const RKXC* connection) {
  return (connection->Flags & (connConsumeStarted | connConsumeSuspended)) == connConsumeStarted;
}

bool isKeptOut(const Claim& claim) {
  return !claim.whileConsuming && !claim.inCallback && isDelivering(claim.connection);
}

// The last calls of a stop or a suspension go first. A callback's thread may be the one that is to make them.
bool waitsForHandover(const Claim& claim) {
  return !claim.heldAlready && !claim.afterPause && claim.work->Dispatch == nullptr;
}

// What another thread may have changed while this one was on its way.
std::int32_t checkConsumption(const Claim& claim) {
  if (isKeptOut(claim)) return KXRC_CONSUMPTION_STARTED;
  return waitsForHandover(claim) && claim.connection->Consumption.VerbsAway != 0 ? tryAgain : KXRC_NONE;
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
  // In each of these cases the other thread is about to find that it has to give the hold back.
  if (owner == nullptr || claim.afterPause || (claim.inCallback && isDelivering(connection))) return tryAgain;
  if (claim.inCallback) return KXRC_CALL_IN_PROGRESS;
  if (owner != connection->Consumption.LastDispatcher) return heldByAnotherThread(connection);
  if (!mutexes.takeStartMutex(claim.work, connection)) return KXRC_UNEXPECTED_ERROR;
  if (!takeHold(claim.work, connection)) return heldByAnotherThread(connection);
  if (!claim.whileConsuming) mutexes.releaseStartMutex();
  return KXRC_NONE;
}

std::int32_t tryToHold(const Claim& claim) {
  Work* work = claim.work;
  RKXC* connection = claim.connection;
  if (claim.whileConsuming && !claim.inCallback && isBusyWithVerb(claim)) return KXRC_CALL_IN_PROGRESS;
  MutexesTaken mutexes;
  if (!claim.heldAlready && !claim.inCallback && !mutexes.takeShareMutex(work, connection))
    return KXRC_UNEXPECTED_ERROR;
  const bool hasStartMutex = claim.inCallback || (claim.heldAlready && connection->StartMutexTaken);
  if (claim.whileConsuming && !hasStartMutex && !mutexes.takeStartMutex(work, connection))
    return KXRC_UNEXPECTED_ERROR;
  if (const std::int32_t why = checkConsumption(claim)) return why;

  RKXC* outer = work->CurrentConnection;
  if (!takeHold(work, connection))
    if (const std::int32_t why = contend(claim, mutexes)) return why;
  if (const std::int32_t why = claim.heldAlready ? KXRC_NONE : checkConsumption(claim)) {
    --connection->UseCount;
    connection->Owner.store(nullptr, std::memory_order_release);
    work->CurrentConnection = outer;
    return why;
  }
  mutexes.keep(connection);
  return KXRC_NONE;
}

// The reason for which the thread may not have the connection now. 0: it holds it.
std::int32_t hold(const Claim& claim, bool insideVerb) {
  if (isKeptOut(claim)) return KXRC_CONSUMPTION_STARTED;
  if (insideVerb) return KXRC_CALL_IN_PROGRESS;
  const ConsumptionState& consumption = claim.connection->Consumption;
  for (;; sched_yield()) {
    const bool isHandedOver = (consumption.Marks & consumeRequests) != 0 || consumption.VerbsAway != 0;
    if (isHandedOver && waitsForHandover(claim) && !rpqAwaitHandover(claim.connection))
      return KXRC_UNEXPECTED_ERROR;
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

}  // namespace

RKXC* rccLockConnection(Work* work, std::int32_t hconn, std::uint32_t requirement, LookupEntry** token,
                        std::uint8_t requestType, std::int32_t object, std::int32_t* compCode,
                        std::int32_t* reason) {
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  if ((work->Flags & workReconnecting) != 0) return connectionInReconnection(work, hconn, compCode, reason);

  const bool insideVerb = work->CurrentConnection != nullptr && work->ExitNesting == 0;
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
