#include "lib/client/connection/connection_lock.h"

#include <utility>

#include "lib/client/connection/connection_functions.h"
#include "lib/client/connection/connection_sessions.h"
#include "lib/client/connection/connection_storage.h"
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

RKXC* refuse(std::int32_t why, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = why;
  return nullptr;
}

// The connection whose callback the thread runs, if it runs one.
RKXC* connectionOfCallback(const Work* work) {
  return work->Dispatch != nullptr ? work->Dispatch->Connection : nullptr;
}

// ---- Finding the record ----

// On a thread that re-establishes a connection every verb goes to just that one. A waiting verb of the
// application holds it.
RKXC* connectionInReconnection(Work* work, std::int32_t hconn, std::int32_t* compCode, std::int32_t* reason) {
  RKXC* connection = work->CurrentConnection;
  if (connection == nullptr) return refuse(KXRC_CONNECTION_HANDLE_INVALID, compCode, reason);
  if (connection->Hconn != hconn)
    xcsFFSTSFn({"connection_lock", __LINE__}, componentClient, connectionLock, 0, rcBadHandle,
               {.number = {hconn, connection->Hconn}});
  work->pSess = connection->pSess;
  if (work->pSess == nullptr) refuse(KXRC_CONNECTION_BROKEN, compCode, reason);
  return connection;
}

RKXC* findThreadBound(const Work* work, std::int32_t hconn) {
  RKXC* dispatched = connectionOfCallback(work);
  if (dispatched != nullptr && dispatched->Hconn == hconn) return dispatched;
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
    if (start_ != nullptr) xcsReleaseThreadMutexSem(start_);
    if (share_ != nullptr) xcsReleaseThreadMutexSem(share_);
  }
  MutexesTaken(const MutexesTaken&) = delete;
  MutexesTaken& operator=(const MutexesTaken&) = delete;

  bool takeShareMutex(Work* work, RKXC* connection) {
    if (connection->ShareMutex == nullptr) return true;
    if (!take(work, connection->ShareMutex)) return false;
    share_ = connection->ShareMutex;
    xtr_parms("SHARESEM %d: Locked", connection->Hconn);
    return true;
  }
  bool takeStartMutex(Work* work, RKXC* connection) {
    xcsCreateThreadMutexSemX(&connection->StartMutex, 0, 0);
    if (!take(work, connection->StartMutex)) return false;
    start_ = connection->StartMutex;
    return true;
  }
  void keep(RKXC* connection) {
    if (std::exchange(start_, nullptr) != nullptr) connection->StartMutexTaken = true;
    share_ = nullptr;
  }

 private:
  static bool take(Work* work, MutexHandle mutex) {
    const auto result = xcsRequestThreadMutexSem(mutex, waitWithoutLimit);
    if (result == rcOk) return true;
    rrxError2(&work->Error, mutexFailed, {.number = {result}, .text = {"xcsRequestThreadMutexSem"}});
    return false;
  }

  MutexHandle share_ = nullptr;
  MutexHandle start_ = nullptr;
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

// The reason for which the thread may not have the connection now. 0: it holds it.
std::int32_t hold(Work* work, RKXC* connection, bool whileConsuming, bool insideVerb) {
  const bool inCallback = connectionOfCallback(work) == connection;
  const std::uint32_t consumption = connection->Flags & (connConsumeStarted | connConsumeSuspended);
  if (consumption == connConsumeStarted && !whileConsuming && !inCallback) return KXRC_CONSUMPTION_STARTED;
  if (insideVerb) return KXRC_CALL_IN_PROGRESS;

  const bool heldAlready = connection->Owner == work;  // by the verb whose exit issues this one
  // A handle that does not block waits for callbacks, and for no verb of another thread.
  const bool blocks = (connection->ConnectOptions & KXCNO_HANDLE_SHARE_NO_BLOCK) == 0 || consumption != 0;
  if (whileConsuming && !blocks && !heldAlready && connection->Owner != nullptr) return KXRC_CALL_IN_PROGRESS;

  MutexesTaken mutexes;
  if (!heldAlready && !inCallback && !mutexes.takeShareMutex(work, connection)) return KXRC_UNEXPECTED_ERROR;
  if (whileConsuming && !(heldAlready && connection->StartMutexTaken) &&
      !mutexes.takeStartMutex(work, connection))
    return KXRC_UNEXPECTED_ERROR;
  if (!takeHold(work, connection)) return heldByAnotherThread(connection);
  mutexes.keep(connection);
  return KXRC_NONE;
}

void endHold(Work* work, RKXC* connection) {
  if (connection->UseCount > 0 && --connection->UseCount > 0) return;
  const bool startMutexTaken = std::exchange(connection->StartMutexTaken, false);
  connection->Owner.store(nullptr, std::memory_order_release);
  if (startMutexTaken) xcsReleaseThreadMutexSem(connection->StartMutex);
  if (connection->ShareMutex != nullptr && connectionOfCallback(work) != connection &&
      xcsReleaseThreadMutexSem(connection->ShareMutex) == rcOk)
    xtr_parms("SHARESEM %d: Unlocked", connection->Hconn);
}

// ---- What a held connection is good for ----

// Puts and gets that the multicast layer serves need no session.
bool goesOnDuringReconnection(Work* work, RKXC* connection, std::uint8_t requestType, std::int32_t object) {
  if (requestType != requestGet && requestType != requestPut) return false;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  const RMOH* record = rccFindObjectHandle(work, connection, &object, &compCode, &reason);
  return record != nullptr && (record->Kind == ObjectKind::multicastPublisher ||
                               record->Kind == ObjectKind::multicastSubscription ||
                               record->Kind == ObjectKind::multicastLocalQueue);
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
  const std::uint32_t reconnection = connection->ReconnectStatus;
  std::uint32_t ignoredMarks = 0;
  bool locked = false;
  if ((reconnection & reconnectPossible) != 0) rccLockSessionMutex(connection, &locked);
  if ((connection->Flags & connReconnecting) == 0) {
    work->pSess = connection->pSess;
    if ((reconnection & reconnectRequested) != 0) connection->ReconnectStatus &= ~reconnectRequested;
  } else if (goesOnDuringReconnection(work, connection, requestType, object)) {
    work->pSess = connection->pFailedSess;
    ignoredMarks = connBroken;
  } else {
    rccUnlockSessionMutex(connection, &locked);
    rrcWaitReconnect(work, connection, compCode, reason);
  }
  checkState(connection, connection->Flags & ~ignoredMarks, requiredMarks, compCode, reason);
  rccUnlockSessionMutex(connection, &locked);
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

  const bool whileConsuming = (requirement & lockWhileConsuming) != 0;
  if (const std::int32_t why = hold(work, connection, whileConsuming, insideVerb)) {
    if (entry != nullptr) releaseEntry(connection, entry);
    return refuse(why, compCode, reason);
  }
  if (entry != nullptr) ++connection->TableHolds;
  if ((connection->Flags & connDeleting) != 0) {  // while this thread waited for it
    rccReleaseConnection(work, connection, entry);
    return refuse(KXRC_CONNECTION_HANDLE_INVALID, compCode, reason);
  }
  *token = entry;
  enterSession(work, connection, requirement & ~lockWhileConsuming, requestType, object, compCode, reason);
  return connection;
}

void rccReleaseConnection(Work* work, RKXC* connection, LookupEntry* token) {
  if (connection == nullptr || (work->Flags & workReconnecting) != 0) return;
  const bool staysHeld = connection->Owner == work && connection->UseCount > 1;  // by an outer verb
  if (work->CurrentConnection == connection && !staysHeld) work->CurrentConnection = nullptr;
  if (connection->Owner == work) {
    if (token != nullptr) --connection->TableHolds;
    endHold(work, connection);
  }

  // Last, since from here on another thread may free the record.
  if (token != nullptr)
    releaseEntry(connection, token);
  else if (isThreadBound(connection->Hconn) && (connection->Flags & connDeleting) != 0 &&
           connection->UseCount == 0)
    freeConnectionRecord(connection);
}

}  // namespace kx
