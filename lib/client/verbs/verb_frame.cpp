/*
 * Carries one call of a verb from its start to its end. enterVerb finds or makes the work area of
 * the thread, then lockConnection or beginWithoutConnection raises the verb depth and opens the
 * trace, and the destructor takes this back in a fixed order. In between, exchange sends a
 * request, and isReconnected tells a loop around it whether to send it again. The steps share the
 * codes behind compCode and reason, where a failure holds back later steps that ask failed().
 */
#include "lib/client/verbs/verb_frame.h"

#include <algorithm>
#include <cstring>

#include "lib/client/connection/thread_work.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/records/session_record.h"

namespace kx {

// ---- From the start of a verb to its end ----

bool enterVerb(VerbFrame& verb) {
  // The caller's codes may be uninitialized, and failed() reads them below.
  verb.succeed();
  if (inForkedProcess()) {
    verb.fail(KXRC_NOT_ALLOWED_HERE);
    return false;
  }
  ThreadControlBlock* thread = xihQueryThreadEntry2();
  if (thread != nullptr && thread->workArea != nullptr && (thread->workArea->Flags & workClientThread) != 0) {
    xtrEstablishTraceStatus();
    verb.work = thread->workArea;
  } else {
    catchExceptions(verb, [&] { rccInitThreadWork(thread, &verb.work, verb.compCode, verb.reason); });
    // verb.thread is still null here, so the destructor returns at once and releases nothing.
    if (verb.failed()) return false;
  }
  // Asked again, since the thread may have had no control block before rccInitThreadWork.
  verb.thread = xihQueryThreadEntry2();
  RKXC* current = verb.work->CurrentConnection;
  if (current != nullptr && current->Owner == verb.work) verb.outer = {verb.work->pSess, current};
  return true;
}

void lockConnection(VerbFrame& verb, KXHCONN hconn, std::uint32_t requirement, std::uint8_t requestType,
                    KXHOBJ object) {
  // The depth rises before the lock, and the trace is set even if the lock fails. The destructor
  // lowers the depth only where it finds a trace, so the two must go together.
  ++verb.thread->verbDepth;
  catchExceptions(verb, [&] {
    verb.connection = rccLockConnection(verb.work, hconn, requirement, &verb.token, requestType, object,
                                        verb.compCode, verb.reason);
  });
  verb.trace.emplace(componentClient, verb.kind.function);
}

void beginWithoutConnection(VerbFrame& verb) {
  ++verb.thread->verbDepth;
  verb.trace.emplace(componentClient, verb.kind.function);
}

VerbFrame::~VerbFrame() {
  if (thread == nullptr) return;  // the verb never began
  // If an exit on connection A issues a verb on B, A and its session become current again
  // afterwards. A verb on A itself leaves them alone.
  const bool leftOuterVerb = outer.Connection != nullptr && outer.Connection != connection;
  rccReleaseConnection(work, connection, token);
  if (leftOuterVerb && outer.Connection->Owner == work) {
    work->pSess = outer.Session;
    work->CurrentConnection = outer.Connection;
  }
  // Has to precede rreqReleaseWork, which does nothing above depth 0: an outermost verb goes from
  // 1 to 0 and may release, a nested one from 2 to 1 and may not.
  if (trace) thread->verbDepth = std::max(thread->verbDepth - 1, 0);
  if (kind.endsThreadWork) rreqReleaseWork(work);
  if (trace) {
    trace->result(*reason);
    // Closes the trace ahead of xcsClearTraceIdent; left to the member's own destruction, it would
    // end after it.
    trace.reset();
  }
  thread->connectionHeld = 0;
  thread->connectionNumber = 0;
  if (kind.endsThreadWork) xcsClearTraceIdent();
}

void rreqReleaseWork(Work* work) {
  // Exits also run while the end of the thread deletes its connections, outside of any verb.
  if (work->Thread->verbDepth > 0 || isInChannelExit(work)) return;
  work->pSess = nullptr;
  for (const RKXC* connection = work->Thread->connectionChain; connection != nullptr;
       connection = connection->Next)
    if (isConnectionRecord(connection)) return;
  // An exit or a callback of the application goes on with the work area.
  if (work->ExitNesting == 0 && work->Dispatch == nullptr) rccTermThreadWork(work);
}

// ---- Steps that the verbs share ----

bool isAvailable(VerbFrame& verb) {
  if ((verb.connection->Flags & connUnavailable) == 0) return true;
  verb.fail(KXRC_QUEUE_MANAGER_UNAVAILABLE);
  return false;
}

bool isStillHeld(VerbFrame& verb) {
  if (verb.connection != nullptr && verb.work->CurrentConnection == verb.connection) return true;
  verb.connection = nullptr;
  // exitsAfter would otherwise reach for the ApiExits of a connection that is now null.
  verb.exitsRan = false;
  return false;
}

void exchange(VerbFrame& verb, VerbRequest& request, bool* servedLocally) {
  try {
    verb.exchangeResult =
        rcafCallQMgr(verb.work, verb.connection, servedLocally, request, verb.compCode, verb.reason);
  } catch (...) {
    // The next verb would take the reply for its own.
    rrcStartReconnect(verb.work, verb.connection, connBroken);
    // The catchExceptions around the verb's step turns this into a failure of the verb.
    throw;
  }
}

bool isDisconnected(const VerbFrame& verb) {
  return *verb.reason == KXRC_CONNECTION_BROKEN || *verb.reason == KXRC_RECONNECT_FAILED;
}

bool isReconnecting(const VerbFrame& verb) {
  // The thread that re-establishes the connection would wait for itself.
  return verb.failed() && (verb.connection->ReconnectStatus & reconnectRequested) != 0 &&
         (verb.work->Flags & workReconnecting) == 0;
}

bool isReconnected(VerbFrame& verb) {
  if (!isReconnecting(verb)) return false;
  rrcWaitReconnect(verb.work, verb.connection, verb.compCode, verb.reason);
  // The code belonged to the exchange that broke. Whoever needs it, as concludePut does, reads it
  // before this call.
  verb.exchangeResult = 0;
  return !verb.failed();
}

bool isNewEnough(VerbFrame& verb) {
  const RSES* session = verb.work->pSess;
  // Without a session there is no level to compare, so the verb goes on.
  if (session == nullptr || session->ProtocolLevel >= levelOfSubscriptions) return true;
  verb.fail(KXRC_NOT_SUPPORTED);
  return false;
}

void exchangeNewerVerb(VerbFrame& verb, VerbRequest& request) {
  do {
    if (!isNewEnough(verb)) return;
    exchange(verb, request);
  } while (isReconnected(verb));
}

std::array<std::uint32_t, 2> endOfMsgId(const KXMD* descriptor) {
  std::array<std::uint32_t, 2> words{};
  // Copies the final 8 bytes in memory order; without a descriptor both words stay 0.
  if (descriptor != nullptr)
    std::memcpy(words.data(), std::end(descriptor->MsgId) - sizeof words, sizeof words);
  return words;
}

void noteObjectName(const VerbFrame& verb, const KXOD& descriptor) {
  if (verb.connection == nullptr) return;
  constexpr std::uint32_t moreFollows = 0x3F, end = 0x40;
  constexpr std::size_t pieceLength = 16;
  for (const std::size_t from : {0, 16, 32}) {
    std::uint32_t piece[pieceLength / sizeof(std::uint32_t)];
    std::memcpy(piece, descriptor.ObjectName + from, sizeof piece);
    // A name of 48 characters makes three entries of four words: those from 0 and 16 get
    // moreFollows, and the one from 32 gets end, as 32 + 16 is no longer below 48.
    const std::uint32_t code = from + pieceLength < sizeof descriptor.ObjectName ? moreFollows : end;
    appendCallHistory(verb.connection->History, {historyStart(code, verb.thread->threadNumber), piece[0],
                                                 piece[1], piece[2], piece[3]});
  }
}

}  // namespace kx
