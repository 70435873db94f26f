/*
 * Sets up a thread's work area at its first verb and takes it down when the thread ends.
 * rccInitThreadWork starts the common services if the thread has none, then reuses the work area
 * or has makeWork build one and register rccWorkDestructor for it. That destructor deletes the
 * connections that the thread leaves behind before it frees the work area. Failures come back
 * twice: as a result code to the caller, and as completion code and reason for the application.
 */
#include "lib/client/connection/thread_work.h"

#include "lib/client/config/configuration.h"
#include "lib/client/connection/connection_functions.h"
#include "lib/client/connection/connection_lock.h"
#include "lib/client/connection/connection_storage.h"
#include "lib/client/connection/connections.h"
#include "lib/client/connection/start_mutex.h"
#include "lib/client/reconnect/reconnect.h"
#include "platform/common/code_pages.h"
#include "platform/common/failure_records.h"
#include "platform/utilities/installation_prefix.h"

namespace kx {
namespace {

// What the work area's destructor is registered under.
constexpr int destructorKind = 1;
constexpr int destructorTime = 2;

// ---- Thread end ----

// The thread may have ended in the middle of its verbs. Nobody else will release what they hold.
void deleteConnection(Work* work, RKXC* connection) {
  const bool threadBound = isThreadBound(connection->Hconn);
  rrcRemoveConn(work, connection);  // a callback may be waiting for it, with the start mutex
  // The result is not looked at, because the connection is deleted whether or not the hold was
  // obtained.
  if (threadBound) takeHoldBetweenTurns(work, connection);
  connection->Flags |= connThreadEnded;
  rccDeleteConnection(work, connection);

  LookupEntry* token = threadBound ? nullptr : connection->TableEntry;
  const std::int32_t holds = threadBound ? 1 : connection->TableHolds;
  // Overwrites whatever count interrupted verbs left, so that it matches the releases that follow.
  // A shared connection with TableHolds 3 gets a UseCount of 3 and three releases; a thread-bound
  // one gets one of each.
  connection->UseCount = holds;
  for (std::int32_t left = holds; left > 0; --left) rccReleaseConnection(work, connection, token);
}

void rccWorkDestructor(void*, void* argument) {
  auto* work = static_cast<Work*>(argument);
  // A reconnect thread skips the connections and only frees its work area.
  if ((work->Flags & workReconnecting) == 0) {
    work->Error = {};  // of earlier verbs: the connections below end without one
    RKXC* current = work->CurrentConnection;
    // A connection that is not bound to the thread is deleted here through CurrentConnection.
    // Bound ones are left to the loop, which takes the head of the chain each time and so relies
    // on the deletion to unlink it.
    if (current != nullptr && !isThreadBound(current->Hconn)) deleteConnection(work, current);
    while (work->Thread->connectionChain != nullptr) deleteConnection(work, work->Thread->connectionChain);
  }
  cccFreeWork(&work);
}

// ---- First verb ----

std::int32_t reasonOfFailedStart(ResultCode code) {
  constexpr ResultCode notAuthorised = resultCode(0x20006187);
  constexpr ResultCode noStorageEither = resultCode(0x20006035);
  constexpr ResultCode userUnknown = resultCode(0x20806194);
  switch (code) {
    case notAuthorised: return KXRC_SETUP_NOT_AUTHORISED;
    case noStorageEither:
    case rcNoStorage: return KXRC_STORAGE_SHORTAGE;
    case userUnknown: return KXRC_SETUP_USER_UNKNOWN;
    default: return KXRC_NOT_ALLOWED_HERE;
  }
}

std::int32_t fail(ResultCode code, std::int32_t why, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = why;
  return code;
}

std::int32_t startCommonServices(SubPool* pool, std::int32_t* compCode, std::int32_t* reason) {
  char prefix[installationPrefixSize]{};
  if (const std::int32_t code = lpiObtainQMDetails(prefix)) {
    xcsFFSTSFn({"thread_work", __LINE__}, componentClient, connectionInitThread, 10, code,
               {.text = {"Cannot find Default Prefix in kxs.ini"}});
    return fail(code, KXRC_UNEXPECTED_ERROR, compCode, reason);
  }
  constexpr std::uint32_t clientThreadFlags = 1032;
  const ResultCode code = xcsInitialize(initialiseThread, clientThreadFlags, 0, prefix, pool);
  // A code that isFailure does not count as one is turned into rcOk, because the caller takes any
  // non-zero value for a failure.
  return isFailure(code) ? fail(code, reasonOfFailedStart(code), compCode, reason) : rcOk;
}

std::int32_t makeWork(SubPool pool, Work** work, std::int32_t* compCode, std::int32_t* reason) {
  ResultCode code = cccAllocWork("", work);
  if (code == rcOk)
    code = xcsRegisterDestructor(destructorKind, destructorTime, rccWorkDestructor, nullptr, *work);
  // Covers a failed allocation as well as a failed registration. Without its destructor a work
  // area would not be cleaned up at thread end, so it is not kept.
  if (code != rcOk) {
    cccFreeWork(work);
    return fail(code, KXRC_STORAGE_SHORTAGE, compCode, reason);
  }
  (*work)->Pool = pool;
  (*work)->Flags |= workClientThread;
  cprReadClientConfig(*work, "*", &(*work)->Configuration, &(*work)->Error);
  settleProcessCcsid((*work)->Configuration.CCSID);
  return 0;
}

}  // namespace

// On success compCode and reason are left as the caller set them.
std::int32_t rccInitThreadWork(ThreadControlBlock* thread, Work** work, std::int32_t* compCode,
                               std::int32_t* reason) {
  *work = nullptr;
  SubPool pool = xcsIC_NULL_SUBPOOL;
  if (thread != nullptr && thread->setUp != 0) {
    xtrEstablishTraceStatus();
  } else {
    if (const std::int32_t code = startCommonServices(&pool, compCode, reason)) return code;
    // Asked for again, because the thread may have come without a control block.
    thread = xihQueryThreadEntry2();
  }
  if (thread->workArea == nullptr) return makeWork(pool, work, compCode, reason);

  *work = thread->workArea;
  if (((*work)->Flags & workClientThread) == 0)
    xcsFFSTSFn({"thread_work", __LINE__}, componentClient, connectionInitThread, 98, rcBadHandle);
  return 0;
}

std::int32_t rccTermThreadWork(Work* work) {
  // Read first, so that nothing after the next call needs the work area. That call names the
  // destructor by the same kind, time, function and argument as its registration.
  const SubPool pool = work->Pool;
  xcsUnregisterDestructor(destructorKind, destructorTime, rccWorkDestructor, nullptr, work, true);
  constexpr std::uint32_t endOfThread = 9;
  return xcsTerminate(pool, endOfThread);
}

}  // namespace kx
