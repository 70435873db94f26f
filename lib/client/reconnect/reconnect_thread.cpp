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

// The milliseconds after which the connection wants another look.
std::int64_t lookAt(Work* work, RKXC* connection, bool isHeldUp) {
  const ReconnectingScope scope(work, connection);
  if (!beginOnceAtRest(work, connection)) return idleTime;

  const NextAttempt next = rrcNextAttemptTime(work, clockNow(), connection, isHeldUp);
  if (next.IsTimedOut || next.IsCancelled) {
    connection->ReconnectCause = next.IsTimedOut ? KXRC_RECONNECT_TIMED_OUT : KXRC_RECONNECT_FAILED;
    rrcReconnectFailed(work, connection);
    return idleTime;
  }
  if (traceIsOn()) traceSchedule(connection, next.Milliseconds);
  connection->Reconnection.IsDue = next.Milliseconds <= 0;
  return next.Milliseconds;
}

// All connections of the lane hear of their delay, or that their time is over, before the first attempt.
// Behind each long one the thread looks again, so that those that have come to rest meanwhile begin. Those
// that are due hear again only when that attempt has failed: while attempts succeed, everybody's turn comes.
std::int32_t walk(Work* work, ReconnectLane* lane) {
  constexpr std::int64_t longAttempt = 1000000;  // microseconds
  xtrEstablishTraceStatus();
  const bool isHeldUp = std::exchange(lane->IsHeldUp, false);
  std::int64_t wait = idleTime;
  for (RKXC* queued = firstQueuedConnection(lane); queued != nullptr; queued = nextQueuedConnection(lane))
    wait = std::min(wait, lookAt(work, queued, isHeldUp));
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
