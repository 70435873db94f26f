/*
 * Gives connections with callbacks their turns on a pool of threads. rpqWakeDispatcher attaches a
 * connection to a thread when there is work for it and marks a turn due; dispatch then claims the
 * turn, has rpqServeConnection carry it out, and sleeps until a wake or a deadline. The lists,
 * flags and due marks are guarded by one process-wide mutex, which is given up while a turn runs;
 * the start mutex covers the turn itself. Verbs that hand a connection over wait on its
 * DispatchEvent. OwnDispatcher runs the same turns on the calling thread.
 */
#include "lib/client/consume/dispatcher.h"

#include <algorithm>
#include <limits>
#include <new>
#include <utility>

#include "lib/client/connection/connection_activity.h"
#include "lib/client/connection/thread_work.h"
#include "lib/client/consume/connection_news.h"
#include "lib/client/consume/consume.h"
#include "lib/client/consume/turn.h"
#include "lib/client/readahead/proxy_queue.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/failure_records.h"
#include "platform/common/host_services.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constinit MutexHandle asyncMutexHandle = nullptr;
constinit rpqDISPATCHER* dispatchers = nullptr;  // with that mutex

// Repeats the creation each millisecond until it succeeds, so callers need no path for a missing
// mutex.
MutexHandle asyncMutex() {
  constexpr int processWide = 2;
  while (xcsCreateThreadMutexSemX(&asyncMutexHandle, 0, processWide) != rcOk) sleepMilliseconds(1);
  return asyncMutexHandle;
}

// ---- With the asynchronous-consume mutex: which connection is whose ----

void wake(const rpqDISPATCHER* dispatcher) {
  // The flag is set only inside sleep, with the mutex held. A dispatcher that is busy needs no
  // post, because it looks at the due marks again before it sleeps.
  if (dispatcher != nullptr && (dispatcher->Flags & dispatcherWaiting) != 0)
    xcsPostThreadEvent(dispatcher->WakeEvent);
}

// The new tail must come with a null NextAttached, or the rest of another list would follow it.
// takeOut leaves it that way.
void append(rpqDISPATCHER* dispatcher, RKXC* connection) {
  RKXC** link = &dispatcher->FirstConnection;
  while (*link != nullptr) link = &(*link)->Consumption.NextAttached;
  *link = connection;
}

// The connection must be on this dispatcher's list, since the search has no end test.
void takeOut(rpqDISPATCHER* dispatcher, RKXC* connection) {
  RKXC** link = &dispatcher->FirstConnection;
  while (*link != connection) link = &(*link)->Consumption.NextAttached;
  *link = std::exchange(connection->Consumption.NextAttached, nullptr);
}

void attach(rpqDISPATCHER* dispatcher, RKXC* connection) {
  append(dispatcher, connection);
  ++dispatcher->AttachedCount;
  connection->Consumption.Dispatcher = dispatcher;
}

// Does nothing for a connection without a dispatcher. Otherwise it drops the due turn and the
// deadline, so a caller that still wants a turn has to call rpqWakeDispatcher again.
void detach(RKXC* connection) {
  ConsumptionState& consumption = connection->Consumption;
  rpqDISPATCHER* dispatcher = std::exchange(consumption.Dispatcher, nullptr);
  if (dispatcher == nullptr) return;
  takeOut(dispatcher, connection);
  consumption.TurnDue = false;
  consumption.TurnDeadline = 0;
  // Those in awaitDispatcher also wait for the loss of the dispatcher, and must look at their
  // condition again.
  if (connection->DispatchEvent != nullptr) xcsPostThreadEvent(connection->DispatchEvent);
  if (--dispatcher->AttachedCount > 0) return;
  // An empty dispatcher belongs to nobody, so both kinds of connection may choose it again.
  dispatcher->Flags &= ~dispatcherDedicated;
  wake(dispatcher);  // its idle time begins
}

void dispatcherThread(void* argument);

// The caller holds the mutex, and the new thread stops at that mutex until the caller has attached
// its connection. So the thread does not find itself empty at the start.
std::int32_t startDispatcher(rpqDISPATCHER** started) {
  constexpr int threadKind = 28;
  constexpr int startOption = 1;
  std::unique_ptr<rpqDISPATCHER> dispatcher(new (std::nothrow) rpqDISPATCHER);
  if (dispatcher == nullptr) return rcNoStorage;
  if (xcsCreateThreadEvent(&dispatcher->WakeEvent, 0) != rcOk) return rcSystemFailure;
  if (xcsCreateKXThread(threadKind, &dispatcher->Thread, startOption, dispatcherThread, dispatcher.get()) !=
      rcOk) {
    xcsCloseThreadEvent(&dispatcher->WakeEvent);
    return rcSystemFailure;
  }
  // From here the record belongs to its thread, whose DispatcherEnd unlinks and deletes it. Before
  // this point a failure frees it through the unique_ptr.
  dispatcher->Next = dispatchers;
  *started = dispatchers = dispatcher.release();
  return 0;
}

rpqDISPATCHER* findEmptyDispatcher() {
  rpqDISPATCHER* dispatcher = dispatchers;
  while (dispatcher != nullptr && dispatcher->AttachedCount != 0) dispatcher = dispatcher->Next;
  return dispatcher;
}

// Null means that a new thread is to be started. With ACConnsPerThread 10, ACMaxThreads 2 and
// loads of 12 and 10, no thread has room and the limit is reached, so the one with 10 is returned;
// with ACMaxThreads 3 the result is null. An ACMaxThreads of 0 or less sets no limit, and
// dedicated threads do not count towards it.
rpqDISPATCHER* findSharedDispatcher(const ConfigurationBlock& settings) {
  rpqDISPATCHER* leastLoaded = nullptr;
  std::int32_t shared = 0;
  for (rpqDISPATCHER* dispatcher = dispatchers; dispatcher != nullptr; dispatcher = dispatcher->Next) {
    if ((dispatcher->Flags & dispatcherDedicated) != 0) continue;
    if (dispatcher->AttachedCount < std::max(settings.ACConnsPerThread, 1)) return dispatcher;
    ++shared;
    if (leastLoaded == nullptr || dispatcher->AttachedCount < leastLoaded->AttachedCount)
      leastLoaded = dispatcher;
  }
  return settings.ACMaxThreads > 0 && shared >= settings.ACMaxThreads ? leastLoaded : nullptr;
}

std::int32_t findDispatcher(const Work* work, RKXC* connection) {
  const bool wantsOwn = (connection->Consumption.Marks & consumeOwnThread) != 0;
  rpqDISPATCHER* dispatcher = wantsOwn ? findEmptyDispatcher() : findSharedDispatcher(work->Configuration);
  if (dispatcher == nullptr)
    if (const auto code = startDispatcher(&dispatcher); code != 0) return code;
  // Set before the mutex is given back, so that no other connection can join this thread in
  // between.
  if (wantsOwn) dispatcher->Flags |= dispatcherDedicated;
  attach(dispatcher, connection);
  return 0;
}

bool hasRequests(const RKXC* connection) {
  return (connection->Consumption.Marks & consumeRequests) != 0;
}

bool isHandoverUnderWay(const RKXC* connection) {
  const ConsumptionState& consumption = connection->Consumption;
  // A request without a dispatcher does not count, because nobody would carry it out and a waiter
  // would wait in vain.
  return consumption.VerbsAway != 0 || (hasRequests(connection) && consumption.Dispatcher != nullptr);
}

bool needsDispatcher(const RKXC* connection) {
  return isDelivering(*connection) || hasRequests(connection) || isHandlerCallDue(*connection);
}

// ---- With the asynchronous-consume mutex: whose turn it is ----

// Verbs that want the start mutex go first, since the mutex itself is not fair. When they give it back they
// wake the dispatcher.
bool takeStartMutex(RKXC* connection) {
  const ConsumptionState& consumption = connection->Consumption;
  // A verb that is away normally keeps turns from starting. When it has made a request the turn
  // must run all the same, since the verb is waiting for that turn to carry the request out.
  if (consumption.StartWaiters != 0 || (consumption.VerbsAway != 0 && !hasRequests(connection))) return false;
  return xcsRequestThreadMutexSem(connection->StartMutex, 0) == rcOk;
}

// Milliseconds until the nearest deadline, or waitWithoutLimit. Those that have passed make a turn due.
std::int32_t lookAtDeadlines(const rpqDISPATCHER& dispatcher) {
  // With the time at 1000 and deadlines of 900, 1500 and 1200, the first connection gets a due
  // turn and the result is 200. If all deadlines have passed the result is waitWithoutLimit, and
  // the due marks tell the rest.
  std::int64_t now = 0, nearest = waitWithoutLimit;
  for (RKXC* next = dispatcher.FirstConnection; next != nullptr; next = next->Consumption.NextAttached) {
    ConsumptionState& consumption = next->Consumption;
    // Zero stands for no deadline. The clock is read once at most, and not at all when no
    // connection has a deadline.
    if (consumption.TurnDeadline == 0) continue;
    if (now == 0) now = xcsQueryTime();
    const std::int64_t left = consumption.TurnDeadline - now;
    if (left <= 0)
      consumption.TurnDue = true;
    else if (nearest == waitWithoutLimit || left < nearest)
      nearest = left;
  }
  return static_cast<std::int32_t>(nearest);
}

// The caller gets the connection with its start mutex held. Moving it to the tail puts it behind
// the others, so a connection with many messages cannot keep them from their turns.
RKXC* claimTurn(rpqDISPATCHER* dispatcher) {
  for (RKXC* next = dispatcher->FirstConnection; next != nullptr; next = next->Consumption.NextAttached) {
    // A due connection whose start mutex is taken is passed over and stays due. The wake in
    // rpqNoteStartMutexFree brings the dispatcher back to it.
    if (!next->Consumption.TurnDue || !takeStartMutex(next)) continue;
    takeOut(dispatcher, next);
    append(dispatcher, next);
    return next;
  }
  return nullptr;
}

ResultCode sleep(rpqDISPATCHER* dispatcher, ShortLock& lock, std::int32_t milliseconds) {
  dispatcher->Flags |= dispatcherWaiting;
  // The reset comes before the mutex is given up. A wake needs the mutex, so its post falls after
  // the reset and is not lost.
  xcsResetThreadEvent(dispatcher->WakeEvent);
  lock.unlock();
  const auto code = xcsWaitThreadEvent(dispatcher->WakeEvent, milliseconds);
  lock.lock();
  dispatcher->Flags &= ~dispatcherWaiting;
  return code;
}

// Whatever goes wrong in a turn is that connection's alone. Begins and ends with the lock.
void runTurn(Turn* turn, ShortLock& lock) {
  ConsumptionState& consumption = turn->Connection->Consumption;
  // Cleared before the turn and not after it: an event that arrives while the turn runs marks a
  // new one, which must survive.
  consumption.TurnDue = false;
  consumption.TurnDeadline = 0;
  lock.unlock();
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  catchExceptions(&compCode, &reason, [&] { rpqServeConnection(turn); });
  lock.lock();
  // The turn may have lost its dispatcher on the way. A deadline or due mark written now would
  // undo what detach has cleared.
  if (consumption.Dispatcher == nullptr) return;
  consumption.TurnDeadline = turn->Deadline;
  // A turn that has made calls may have left more to do, so another one follows without a wake.
  if (turn->Calls > 0) consumption.TurnDue = true;
}

// ---- A dispatcher's thread ----

// Gives the start mutex back, also when a callback ends the thread.
class ClaimedTurn {
 public:
  // Takes over the start mutex that claimTurn has already obtained.
  ClaimedTurn(RKXC* connection, ShortLock& lock) : connection_(connection), lock_(lock) {}
  ~ClaimedTurn() {
    // After an ordinary turn the lock is already held here; when a callback ends the thread it is
    // not. ShortLock has to accept both.
    lock_.lock();
    xcsReleaseThreadMutexSem(connection_->StartMutex);
    wake(connection_->Consumption.Dispatcher);  // it may be another one by now
  }
  ClaimedTurn(const ClaimedTurn&) = delete;
  ClaimedTurn& operator=(const ClaimedTurn&) = delete;

 private:
  RKXC* connection_;
  ShortLock& lock_;
};

void serve(Work* work, RKXC* connection, ShortLock& lock) {
  const ClaimedTurn claimed(connection, lock);
  connection->Consumption.LastDispatcher.store(work, std::memory_order_relaxed);
  Turn turn{work, connection};
  runTurn(&turn, lock);
  // A stopped connection keeps its dispatcher while there are requests, deliveries or a handler
  // call to come.
  if (!turn.HasStopped || needsDispatcher(connection)) return;
  detach(connection);
  // Such an event has left rpqWakeDispatcher early, counting on the turn that detach has now
  // cleared. The repeated call attaches the connection again only if it needs a dispatcher. It
  // asks for a mutex that this thread already holds, so that mutex must be recursive.
  rpqWakeDispatcher(work, connection);  // for an event whose thread has just found a turn due
}

// They are attached again when something comes for them.
void letIdleConnectionsGo(rpqDISPATCHER* dispatcher) {
  for (RKXC* next = dispatcher->FirstConnection; next != nullptr;) {
    // The next link is read first, because detach sets NextAttached of this connection to null.
    RKXC* connection = std::exchange(next, next->Consumption.NextAttached);
    if (!connection->Consumption.TurnDue && !hasRequests(connection)) detach(connection);
  }
}

// Returns when it has had no connection for its idle time, with the lock held since it found that out.
void dispatch(Work* work, rpqDISPATCHER* dispatcher, ShortLock& lock) {
  const ConfigurationBlock& settings = work->Configuration;
  for (;;) {
    // Must come before claimTurn, since it is what turns a passed deadline into a due turn.
    const std::int32_t untilDeadline = lookAtDeadlines(*dispatcher);
    if (RKXC* connection = claimTurn(dispatcher)) {
      serve(work, connection, lock);
    } else if (dispatcher->AttachedCount == 0) {
      // A connection may have been attached between the end of the wait and the return of the
      // lock, so the count is looked at again.
      if (sleep(dispatcher, lock, settings.ACThreadIdleTimeout) != rcOk && dispatcher->AttachedCount == 0)
        return;
    } else if (untilDeadline != waitWithoutLimit || (dispatcher->Flags & dispatcherDedicated) != 0) {
      // A dedicated thread keeps its connection however long it is idle, and a pending deadline
      // must not be lost by a detachment.
      sleep(dispatcher, lock, untilDeadline);
    } else if (sleep(dispatcher, lock, std::max(settings.ACThreadSleepTimeout, 1)) != rcOk) {
      letIdleConnectionsGo(dispatcher);
    }
  }
}

// Ends a dispatcher. It still has connections when its thread could not start, or a callback has ended it.
class DispatcherEnd {
 public:
  DispatcherEnd(Work* work, rpqDISPATCHER* dispatcher, ShortLock& lock)
      : work_(work), dispatcher_(dispatcher), lock_(lock) {}
  ~DispatcherEnd() {
    lock_.lock();
    // Taken off the list before its connections are placed again, or findDispatcher could choose
    // this dying dispatcher for them.
    rpqDISPATCHER** link = &dispatchers;
    while (*link != dispatcher_) link = &(*link)->Next;
    *link = dispatcher_->Next;
    while (RKXC* connection = dispatcher_->FirstConnection) {
      detach(connection);
      // Finding another thread needs the configuration in the work area. Without one the
      // connections are only detached.
      if (work_ != nullptr) rpqWakeDispatcher(work_, connection);
    }
    xcsCloseThreadEvent(&dispatcher_->WakeEvent);
    delete dispatcher_;
  }
  DispatcherEnd(const DispatcherEnd&) = delete;
  DispatcherEnd& operator=(const DispatcherEnd&) = delete;

 private:
  Work* work_;
  rpqDISPATCHER* dispatcher_;
  ShortLock& lock_;
};

void dispatcherThread(void* argument) {
  if (inForkedProcess()) return;
  Work* work = nullptr;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  catchExceptions(&compCode, &reason,
                  [&] { rccInitThreadWork(xihQueryThreadEntry2(), &work, &compCode, &reason); });
  const FunctionTrace trace(componentClient, consumeDispatcher);
  ShortLock lock(asyncMutex());  // which the starter has until it has attached its connection
  // Declared after the lock and so destroyed before it: the record is unlinked and deleted with
  // the mutex held, also when a callback ends the thread.
  const DispatcherEnd end(work, static_cast<rpqDISPATCHER*>(argument), lock);
  if (work == nullptr) return;
  ++work->Thread->verbDepth;  // so that no disconnect of an exit ends the work area
  dispatch(work, static_cast<rpqDISPATCHER*>(argument), lock);
  --work->Thread->verbDepth;
}

// Waits for a change that is posted on the connection's acknowledgement event.
template <typename Condition>
bool awaitDispatcher(RKXC* connection, const Condition& isOver) {
  // The connection must already have its DispatchEvent. The condition is tested with the mutex,
  // and the reset precedes the unlock, so a change made after the test still ends the wait.
  ShortLock lock(asyncMutex());
  while (!isOver()) {
    xcsResetThreadEvent(connection->DispatchEvent);
    lock.unlock();
    // Another waiter may reset the event before this one has begun to wait.
    constexpr std::int32_t slice = 1000;
    if (isFailure(xcsWaitThreadEvent(connection->DispatchEvent, slice))) return false;
    lock.lock();
  }
  return true;
}

}  // namespace

std::int32_t rpqLockAsync(bool* held) {
  if (*held) return 0;
  // After a failure `held` stays false, so the matching rpqUnlockAsync leaves the mutex alone.
  const auto code = xcsRequestThreadMutexSem(asyncMutex(), waitWithoutLimit);
  *held = code == rcOk;
  return code;
}

std::int32_t rpqUnlockAsync(bool* held) {
  return std::exchange(*held, false) ? xcsReleaseThreadMutexSem(asyncMutex()) : 0;
}

std::int32_t rpqWakeDispatcher(Work* work, RKXC* connection) {
  ConsumptionState& consumption = connection->Consumption;
  // A turn that is already due will see the new event as well, which spares the mutex for most of
  // a burst of events.
  if (consumption.TurnDue || !consumption.HasCallbacks) return 0;
  const ShortLock lock(asyncMutex());
  if (consumption.Dispatcher == nullptr) {
    if (!needsDispatcher(connection)) return 0;
    if (const auto code = findDispatcher(work, connection); code != 0) return rrxError2(&work->Error, code);
  }
  consumption.TurnDue = true;
  wake(consumption.Dispatcher);
  return 0;
}

void rpqScheduleDispatch(Work* work, RKXC* connection, ProxyQueue* queue, bool forced, std::int32_t* compCode,
                         std::int32_t* reason) {
  if (!connection->Consumption.HasCallbacks) return;
  const ConsumerChain consumers = consumersOf(connection);
  for (const auto& consumer : *consumers) {
    // Without `forced` no consumer is marked and only the wake remains. With it, a null queue
    // marks all consumers, and a given queue marks just its own.
    if (!forced || (queue != nullptr && queue != consumer.get())) continue;
    const ShortLock lock(consumer->Mutex);
    consumer->Status |= queueCheckDue;
  }
  const auto code = rpqWakeDispatcher(work, connection);
  if (code == 0) return;
  *compCode = KXCC_FAILED;
  *reason = code == rcNoStorage ? KXRC_STORAGE_SHORTAGE : KXRC_RESOURCE_UNAVAILABLE;
}

void rpqNoteStartMutexFree(RKXC* connection) {
  if (!connection->Consumption.HasCallbacks) return;
  const ShortLock lock(asyncMutex());
  // Covers the turn that claimTurn had to pass over while a verb had the start mutex.
  if (connection->Consumption.TurnDue) wake(connection->Consumption.Dispatcher);
}

void rpqDetachDispatcher(RKXC* connection) {
  const ShortLock lock(asyncMutex());
  detach(connection);
}

// A callback's thread may be that very dispatcher, or one that its callbacks wait for. A dedicated one has
// no others.
bool canHandOver(const Work* work, RKXC* connection) {
  const ShortLock lock(asyncMutex());
  const rpqDISPATCHER* dispatcher = connection->Consumption.Dispatcher;
  if (dispatcher == nullptr || (dispatcher->Flags & dispatcherStartWait) != 0) return false;
  // CallbackScope sets work->Dispatch for the time of a callback, so null means that this thread
  // is not inside one.
  return work->Dispatch == nullptr || (dispatcher->Flags & dispatcherDedicated) != 0;
}

// ---- Requests ----

void acknowledgeRequests(RKXC* connection, std::uint32_t requests) {
  if ((connection->Consumption.Marks & requests) == 0) return;
  const ShortLock lock(asyncMutex());
  connection->Consumption.Marks &= ~requests;
  if (connection->DispatchEvent != nullptr) xcsPostThreadEvent(connection->DispatchEvent);
}

VerbAway::VerbAway(RKXC* connection) : connection_(connection) {
  const ShortLock lock(asyncMutex());
  // Created once and then kept on the connection. If that fails it stays null, which canWait
  // reports.
  if (connection_->DispatchEvent == nullptr) xcsCreateThreadEvent(&connection_->DispatchEvent, 0);
  ++connection_->Consumption.VerbsAway;
}

VerbAway::~VerbAway() {
  const ShortLock lock(asyncMutex());
  --connection_->Consumption.VerbsAway;
  // Two parties wait for the verb's return: those in rpqAwaitHandover, and the dispatcher whose
  // turn takeStartMutex has refused.
  xcsPostThreadEvent(connection_->DispatchEvent);
  wake(connection_->Consumption.Dispatcher);
}

bool VerbAway::await(std::uint32_t request) const {
  const ConsumptionState& consumption = connection_->Consumption;
  return awaitDispatcher(
      connection_, [&] { return (consumption.Marks & request) == 0 || consumption.Dispatcher == nullptr; });
}

bool rpqIsHandoverUnderWay(const RKXC* connection) {
  const ShortLock lock(asyncMutex());
  return isHandoverUnderWay(connection);
}

bool rpqAwaitHandover(RKXC* connection) {
  {
    const ShortLock lock(asyncMutex());
    if (connection->DispatchEvent == nullptr) xcsCreateThreadEvent(&connection->DispatchEvent, 0);
  }
  return awaitDispatcher(connection, [&] { return !isHandoverUnderWay(connection); });
}

// ---- Start and wait ----

OwnDispatcher::OwnDispatcher(RKXC* connection) : connection_(connection) {
  // On failure nothing is attached and isReady is false, so the destructor has nothing to undo.
  if (xcsCreateThreadEvent(&record_.WakeEvent, 0) != rcOk) return;
  const ShortLock lock(asyncMutex());
  // A connection is on one dispatcher's list at a time, so it leaves its old one first.
  detach(connection_);
  attach(&record_, connection_);
}

OwnDispatcher::~OwnDispatcher() {
  if (!isReady()) return;
  // Detached before the event is closed, because other threads reach the event through the
  // connection's dispatcher.
  rpqDetachDispatcher(connection_);
  xcsCloseThreadEvent(&record_.WakeEvent);
}

std::int32_t OwnDispatcher::run(Work* work) {
  const RestScope rest(work, connection_);
  ShortLock lock(asyncMutex());
  for (;;) {
    // The first turn runs without a wake. There is no claim as in dispatch, since this thread
    // keeps the start mutex throughout.
    Turn turn{.work = work, .Connection = connection_, .IsStartWait = true};
    runTurn(&turn, lock);
    if (turn.EndsWait) return turn.Reason;
    const std::int32_t untilDeadline = lookAtDeadlines(record_);
    // The sleep is left out when a turn is already due. After it a turn follows, whether a wake or
    // the deadline has ended it; only a failed wait gives up.
    if (!connection_->Consumption.TurnDue && isFailure(sleep(&record_, lock, untilDeadline)))
      return KXRC_UNEXPECTED_ERROR;
  }
}

}  // namespace kx
