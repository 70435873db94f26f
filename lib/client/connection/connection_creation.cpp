/*
 * Answers a connect request with a connection record: either one that the thread already has for
 * that queue manager, or a new one with its own handle number, locks and API exits. Only a request
 * for a thread-bound handle searches for a record to reuse; a shareable one gets a new record each
 * time. The caller learns through needsConnecting whether the session is still to be made. A new
 * record is completed in private before it enters the common table, and comes back already held by
 * the calling thread.
 */
#include <cstring>
#include <new>

#include "lib/client/connection/connection_exits.h"
#include "lib/client/connection/connection_functions.h"
#include "lib/client/connection/connection_sessions.h"
#include "lib/client/connection/connection_storage.h"
#include "lib/client/connection/connections.h"
#include "lib/client/connection/conversation_classes.h"
#include "lib/client/connection/start_mutex.h"
#include "lib/client/connection/transaction_model.h"
#include "lib/client/consume/consume.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/object_handles.h"
#include "lib/zst/installation_anchor.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"
#include "platform/utilities/connection_handle_numbers.h"

namespace kx {
namespace {

constexpr std::size_t nameLength = 48;

// Compares all 48 bytes, so two names match only if they are padded alike; a null byte does not
// end the comparison.
bool sameName(const char* left, const char* right) {
  return std::memcmp(left, right, nameLength) == 0;
}

RKXC* refuse(std::int32_t why, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = why;
  return nullptr;
}

// ---- The connections that the thread has already ----

struct ThreadConnections {
  int All = 0;
  int OpenedByTransactionManager = 0;
  int Matching = 0;
  int ToOtherQueueManagers = 0;
  // The last match in chain order. joinThread appends, so this is the newest one.
  RKXC* Match = nullptr;
};

// A transaction manager names the queue manager, where the application may have asked for any.
bool leadsTo(const RKXC* connection, const char* qmName, bool transactionOpen) {
  return sameName(connection->QMgrName, qmName) ||
         (transactionOpen && sameName(connection->AcceptedQMgrName, qmName));
}

ThreadConnections lookAtThread(const Work* work, const char* qmName, bool transactionOpen) {
  ThreadConnections found;
  for (RKXC* connection = work->Thread->connectionChain; connection != nullptr;
       connection = connection->Next) {
    const std::uint32_t flags = connection->Flags;
    // A record in deletion stays in the chain until leaveThread takes it out, and must not be
    // offered for reuse before that.
    if ((flags & connDeleting) != 0) continue;
    ++found.All;
    if ((flags & connTransactionOpen) != 0) ++found.OpenedByTransactionManager;
    if (leadsTo(connection, qmName, transactionOpen)) {
      ++found.Matching;
      found.Match = connection;
    } else {
      ++found.ToOtherQueueManagers;
    }
  }
  xtr_parms("ConnsOnThread=%d, XaConns=%d, MatchingConns=%d, ConnsToOtherQmgrs=%d", found.All,
            found.OpenedByTransactionManager, found.Matching, found.ToOtherQueueManagers);
  return found;
}

// ---- Using one of them again ----

// Leaves nothing of the broken connection but its identity and its conversion setting.
void startAfresh(Work* work, RKXC* connection, std::uint32_t connectOptions) {
  rrcRemoveConn(work, connection);
  rpqEndConsumption(work, connection);
  rpqForgetConnEvents(connection);
  rccReleaseFailedSession(work, connection);
  rccReleaseSessionLocked(work, connection);
  rcafReleaseConvClass(connection);
  rccFreeObjectHandles(work, connection);
  forgetTransactionManager(connection);
  // Clears connBroken and connEstablished among others. Until one of connEstablished and
  // connTransactionOpen is set again, useAgain refuses a further connect on this record.
  connection->Flags &= connClientConversion;
  connection->ConnectOptions = connectOptions;
  connection->ReconnectStatus = 0;
  connection->Reconnect = {};
  connection->Tags = {};
  connection->TransactionFlags = 0;
  connection->Rmid = -1;
}

// Decides from the flags what a connect means for an existing record. Past the two early refusals
// the record comes back with the hold taken, even where a broken one fails with
// KXRC_CONNECTION_BROKEN for a transaction manager, so a caller must look at the completion code
// and not just at the pointer.
RKXC* useAgain(Work* work, RKXC* connection, std::uint32_t connectOptions, bool transactionOpen,
               bool* needsConnecting, std::int32_t* compCode, std::int32_t* reason) {
  const std::uint32_t flags = connection->Flags;
  // A connection that is being re-established does not count as broken. With connBroken,
  // connReconnecting and connEstablished all set, the connect gets the warning
  // KXRC_ALREADY_CONNECTED and nothing is reset.
  const bool broken = (flags & connBroken) != 0 && (flags & connReconnecting) == 0;
  if (!broken && (flags & (connEstablished | connTransactionOpen)) == 0)
    return refuse(KXRC_NOT_ALLOWED_HERE, compCode, reason);
  // A broken one may be held by the very verb whose exit connects.
  if ((broken && connection->Owner == work) || !takeHoldBetweenTurns(work, connection))
    return refuse(KXRC_CALL_IN_PROGRESS, compCode, reason);

  if (broken && transactionOpen) {
    refuse(KXRC_CONNECTION_BROKEN, compCode, reason);
  } else if (broken) {
    startAfresh(work, connection, connectOptions);
    *needsConnecting = true;
  } else if ((flags & connEstablished) != 0) {
    *compCode = KXCC_WARNING;
    *reason = KXRC_ALREADY_CONNECTED;
  } else if (!transactionOpen) {
    // So far only a transaction manager has opened it. The application joins without a warning,
    // and needsConnecting stays false.
    connection->Flags |= connEstablished;
    rccFreeObjectHandles(work, connection);
  }
  return connection;
}

// ---- Making a new one ----

void fillIdentity(Work* work, RKXC* connection) {
  std::int32_t length = sizeof connection->ApplicationName;
  xcsQueryValue(valueApplicationName, connection->ApplicationName, &length);
  length = sizeof connection->LongUserIdentifier;
  xcsQueryValueForSubpool(work->Pool, valueUserIdentifier, connection->LongUserIdentifier, &length);
  xcsBlankPad(connection->LongUserIdentifier, sizeof connection->LongUserIdentifier);
  // Derives the short name from the padded long one, so it has to follow the padding.
  xcsGetUserShortName(connection->LongUserIdentifier, connection->UserIdentifier);
  length = sizeof connection->SecurityIdentifier;
  xcsQueryValueForSubpool(work->Pool, valueSecurityIdentifier, connection->SecurityIdentifier, &length);
}

ConnectionRecord makeRecord(Work* work, std::int32_t hconn, const char* qmName,
                            std::uint32_t connectOptions) {
  ConnectionRecord connection(new RKXC);
  connection->Hconn = hconn;
  connection->TraceId = xcsGetNextTraceIdent();
  xcsSetTraceIdent(connection->TraceId, 1);
  connection->ConnectOptions = connectOptions;
  std::memcpy(connection->QMgrName, qmName, nameLength);
  if ((work->Configuration.Flags & configClientConversion) != 0) connection->Flags = connClientConversion;
  fillIdentity(work, connection.get());
  // Copies QMgrName into the exit parameters, so the name must be in the record by now.
  fillExitStructures(connection.get());
  connection->History = makeCallHistory();
  // Held from the start without takeHold, as no other thread can know the record yet.
  // rccReleaseConnection ends this hold by taking UseCount from 1 to 0.
  connection->Owner = work;
  connection->UseCount = 1;
  return connection;
}

// False when one of them cannot be made.
bool makeLocks(Work* work, RKXC* connection) {
  const auto made = [work](ResultCode result, ResultCode failure, std::string_view call) {
    if (result != rcOk) rrxError2(&work->Error, failure, {.number = {result}, .text = {call}});
    return result == rcOk;
  };
  for (EventHandle* event : {&connection->ConnectEvent, &connection->SharingConnectsDone})
    if (!made(xcsCreateThreadEvent(event, 0), eventFailed, "xcsCreateThreadEvent")) return false;

  const bool blocks = (connection->ConnectOptions & KXCNO_HANDLE_SHARE_BLOCK) != 0;
  // Without the blocking option the second element is null and is passed over. ShareMutex then
  // stays unset, which the locking code takes as nothing to wait for.
  for (MutexHandle* mutex : {&connection->ConnectionMutex, blocks ? &connection->ShareMutex : nullptr})
    if (mutex != nullptr &&
        !made(xcsCreateThreadMutexSemX(mutex, 0, 0), mutexFailed, "xcsCreateThreadMutexSemX"))
      return false;
  if (blocks) {
    // Goes with the hold that makeRecord has entered: the end of that hold releases this mutex
    // too, and until then other threads wait here.
    xcsRequestThreadMutexSem(connection->ShareMutex, waitWithoutLimit);
    xtr_parms("SHARESEM %d: Locked", connection->Hconn);
  }
  return true;
}

// From here on other threads may find the record.
bool enterTable(RKXC* connection) {
  // A shareable record lives as long as there are holds on its table entry, so its creator needs
  // one at once. A thread-bound record is freed by connDeleting and UseCount instead.
  const auto mode = isThreadBound(connection->Hconn) ? LookupPut::enter : LookupPut::enterAndHold;
  return zutLookupPut(zutCommonAnchor().Connections, mode, connection->Hconn, connection,
                      &connection->TableEntry) == rcOk;
}

void joinThread(Work* work, RKXC* connection) {
  RKXC** link = &work->Thread->connectionChain;
  while (*link != nullptr) link = &(*link)->Next;
  *link = connection;
}

// The smart pointer owns the record until release, so early returns and exceptions need not free
// it. The table comes after locks and exits, because other threads may use whatever they find
// there.
RKXC* makeConnection(Work* work, const char* qmName, std::uint32_t connectOptions, LookupEntry** releaseToken,
                     std::int32_t* compCode, std::int32_t* reason) {
  std::int32_t hconn = KXHCONN_NONE;
  zutGetHConnNumber((connectOptions & KXCNO_HANDLE_SHARE_NONE) != 0, &hconn, compCode, reason);
  if (hconn == KXHCONN_NONE) return nullptr;

  ConnectionRecord made = makeRecord(work, hconn, qmName, connectOptions);
  // Ends in the same handler as a failing new, and so as KXRC_STORAGE_SHORTAGE.
  if (zutLookupCreateEx(&made->ObjectHandles) != rcOk) throw std::bad_alloc();
  if (!makeLocks(work, made.get())) return refuse(KXRC_UNEXPECTED_ERROR, compCode, reason);
  if (!startApiExits(work, made.get(), compCode, reason)) return nullptr;
  if (!enterTable(made.get())) {
    endApiExits(work, made.get());
    return refuse(KXRC_UNEXPECTED_ERROR, compCode, reason);
  }

  RKXC* connection = made.release();
  if (isThreadBound(hconn)) {
    joinThread(work, connection);
  } else {
    // Counts the hold that enterTable took. The token hands it to the caller, and
    // rccReleaseConnection drops hold and count together.
    connection->TableHolds = 1;
    *releaseToken = connection->TableEntry;
  }
  work->CurrentConnection = connection;
  zswEnterLibrary();
  return connection;
}

}  // namespace

RKXC* rccCreateConnection(Work* work, const char qmName[48], std::uint32_t connectOptions,
                          bool transactionOpen, bool* needsConnecting, LookupEntry** releaseToken,
                          std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentClient, connectionCreate);
  *needsConnecting = false;
  *releaseToken = nullptr;
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  if (isInChannelExit(work) || (work->Flags & workReconnecting) != 0)
    return refuse(KXRC_NOT_ALLOWED_HERE, compCode, reason);

  RKXC* connection = nullptr;
  if ((connectOptions & KXCNO_HANDLE_SHARE_NONE) != 0) {
    const ThreadConnections found = lookAtThread(work, qmName, transactionOpen);
    // A transaction manager's connection does not share the thread with another queue manager. If
    // the thread has one connection, to QM1, and the transaction manager opened it, a connect to
    // QM2 finds 1 other and 1 opened by it, and is refused. Had the application opened it, the
    // counts would be 1 and 0, and the application would get a second connection.
    if (found.ToOtherQueueManagers > 0 && (transactionOpen || found.OpenedByTransactionManager > 0))
      return refuse(KXRC_OTHER_QUEUE_MANAGER_CONNECTED, compCode, reason);
    xcsUpdateThreadUserDetails();
    connection = found.Match;
  }

  if (connection != nullptr) {
    connection =
        useAgain(work, connection, connectOptions, transactionOpen, needsConnecting, compCode, reason);
  } else {
    try {
      connection = makeConnection(work, qmName, connectOptions, releaseToken, compCode, reason);
    } catch (const std::bad_alloc&) {
      rrxError2(&work->Error, channelNoStorage);
      refuse(KXRC_STORAGE_SHORTAGE, compCode, reason);
    }
    *needsConnecting = connection != nullptr;
  }
  if (connection != nullptr) noteConnection(work, connection);
  return connection;
}

}  // namespace kx
