#include "lib/client/reconnect/reconnect_thread.h"

#include <algorithm>
#include <utility>

#include "lib/client/connection/connection_activity.h"
#include "lib/client/connection/connection_sessions.h"
#include "lib/client/connection/thread_work.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/reconnect/delay_schedule.h"
#include "lib/client/reconnect/reconnect_attempt.h"
#include "lib/client/reconnect/reconnect_lanes.h"
#include "lib/client/records/session_record.h"
#include "lib/client/sharing/members.h"
#include "lib/client/sharing/shared_connections.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/failure_records.h"
#include "platform/common/host_services.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::int32_t idleTime = 60000;  // milliseconds
constexpr std::int32_t retryTime = 1000;  // for a thread that cannot be set up

std::int64_t clockNow() {
  std::int64_t now = 0;
  xcsQueryMTimeFn(&now);
  return now;
}

// ---- Until the connection is at rest ----

// The queue manager frees what the old conversation held: exclusive opens, and its unit of work.
void endFailedConversation(Work* work, RSES* failed) {
  rpqEmptyIndex(failed);
  if (failed->Conversation == nullptr) return;
  breakMember(failed->Conversation);
  work->pSess = failed;
  ccxEndConversationNoWait(work, failed->Conversation);
  work->pSess = nullptr;
  work->Error = {};  // as a rule its socket is gone
}

// Whether the reconnection has begun. Verbs that wait for a queue manager that sends its clients away are
// broken off; all others may finish.
bool beginOnceAtRest(Work* work, RKXC* connection) {
  ReconnectionRecord& record = connection->Reconnection;
  if (record.LastAttempt != 0) return true;
  SessionLock lock(connection);
  RSES* failed = connection->pFailedSess;
  const bool breaksOff = (connection->Flags.fetch_and(~connEndFailedSession) & connEndFailedSession) != 0;
  const bool hasRest = isAtRest(*connection);
  lock.release();
  if (!hasRest) {
    if (breaksOff && failed->Conversation != nullptr) breakMember(failed->Conversation);
    return false;
  }

  if ((connection->Flags & connUnitOfWorkActive) != 0) connection->Flags |= connUnitOfWorkLost;
  endFailedConversation(work, failed);
  record.LastAttempt = record.ReconnectStart;  // the thread may have been busy with others since
  record.NextAttempt = 0;
  record.ReconnectAttempts = 0;
  record.KeepsOrder = false;
  return true;
}

// ---- The schedule ----

void traceSchedule(const RKXC* connection, std::int64_t wait) {
  constexpr std::size_t timeOfDay = 11;
  const ReconnectionRecord& record = connection->Reconnection;
  char start[formattedTimeSize], last[formattedTimeSize], next[formattedTimeSize];
  xtr_parms("Conn(%p) Start:%13.13s Last:%13.13s Next:%13.13s Attempts:%d Delay:%d\n",
            static_cast<const void*>(connection),
            xcsFormatMTime(record.ReconnectStart, start, sizeof start) + timeOfDay,
            xcsFormatMTime(record.LastAttempt, last, sizeof last) + timeOfDay,
            xcsFormatMTime(record.NextAttempt, next, sizeof next) + timeOfDay, record.ReconnectAttempts,
            static_cast<int>(wait));
}

void giveUp(Work* work, RKXC* connection, std::int32_t cause) {
  connection->ReconnectCause = cause;
  rrcReconnectFailed(work, connection);
}

// Its milliseconds are those after which the connection wants another look.
NextAttempt lookAt(Work* work, RKXC* connection, bool isHeldUp) {
  const ReconnectingScope scope(work, connection);
  if (!beginOnceAtRest(work, connection)) return {.Milliseconds = idleTime};

  NextAttempt next = rrcNextAttemptTime(work, clockNow(), connection, isHeldUp);
  if (next.IsTimedOut || next.IsCancelled) {
    giveUp(work, connection, next.IsTimedOut ? KXRC_RECONNECT_TIMED_OUT : KXRC_RECONNECT_FAILED);
    next.Milliseconds = idleTime;
    return next;
  }
  if (traceIsOn()) traceSchedule(connection, next.Milliseconds);
  connection->Reconnection.IsDue = next.Milliseconds <= 0;
  return next;
}

// The connections that are due hear again, unless they have heard since the walk began.
void remindOthers(Work* work, ReconnectLane* lane, std::int64_t walkStart) {
  for (RKXC* queued = firstQueuedConnection(lane); queued != nullptr; queued = nextQueuedConnection(lane)) {
    const ReconnectingScope scope(work, queued);
    const ReconnectionRecord& record = queued->Reconnection;
    if (!record.IsDue || record.NextAttempt >= walkStart) continue;
    if (!remindEventHandler(work, clockNow(), queued)) giveUp(work, queued, KXRC_RECONNECT_FAILED);
  }
}

// The milliseconds after which the first connection wants another look. When a service ends, all its event
// handlers give up. So behind a long attempt that has failed, one that gives up lets the others hear at once:
// else each would wait for a long attempt of its own. Behind short ones all hear soon anyway, and handlers
// that count their events would give up too early.
std::int64_t lookAtAll(Work* work, ReconnectLane* lane, bool isHeldUp) {
  const std::int64_t start = clockNow();
  std::int64_t wait = idleTime;
  bool hasGivenUp = false;
  for (RKXC* queued = firstQueuedConnection(lane); queued != nullptr; queued = nextQueuedConnection(lane)) {
    const NextAttempt next = lookAt(work, queued, isHeldUp);
    wait = std::min(wait, next.Milliseconds);
    hasGivenUp |= next.IsCancelled;
  }
  if (isHeldUp && hasGivenUp) remindOthers(work, lane, start);
  return wait;
}

// All connections of the lane hear of their delay, or that their time is over, before the first attempt.
// Behind each long one the thread looks again, so that those that have come to rest meanwhile begin. Those
// that are due hear again only when that attempt has failed: while attempts succeed, everybody's turn comes.
std::int32_t walk(Work* work, ReconnectLane* lane) {
  constexpr std::int64_t longAttempt = 1000000;  // microseconds
  xtrEstablishTraceStatus();
  const std::int64_t wait = lookAtAll(work, lane, std::exchange(lane->IsHeldUp, false));
  if (wait > 0) return static_cast<std::int32_t>(wait);

  while (RKXC* due = takeDueConnection(lane)) {
    const std::int64_t start = clockNow();
    const ReconnectingScope scope(work, due);
    const bool isBack = rrcReconnectConn(work, start, due, &lane->Costs);
    if (clockNow() - start <= longAttempt) continue;
    lane->IsHeldUp = !isBack;
    break;
  }
  return 0;
}

Work* setUpThread() {
  Work* work = nullptr;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  catchExceptions(&compCode, &reason,
                  [&] { rccInitThreadWork(xihQueryThreadEntry2(), &work, &compCode, &reason); });
  return compCode != KXCC_FAILED ? work : nullptr;
}

}  // namespace

// Verbs wait for this thread, so nothing but an empty lane ends it.
void ReconnectThread(void* argument) {
  auto* lane = static_cast<ReconnectLane*>(argument);
  Work* work = nullptr;
  for (bool goesOn = true; goesOn;) {
    if (work == nullptr) work = setUpThread();
    const std::int32_t wait = work != nullptr ? walk(work, lane) : retryTime;
    goesOn = wait == 0 || awaitReconnectWork(lane, wait);
  }
}

}  // namespace kx
