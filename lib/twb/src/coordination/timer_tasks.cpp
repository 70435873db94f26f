// The periodic work of a client instance.
#include "lib/twb/src/coordination/client_messages.h"
#include "lib/twb/src/coordination/client_threads.h"
#include "lib/twb/src/coordination/connection.h"
#include "lib/twb/src/coordination/handlers.h"
#include "lib/twb/src/coordination/listener_calls.h"
#include "lib/twb/src/coordination/requests.h"
#include "lib/twb/src/coordination/sending.h"

namespace kx::twb::cm {
namespace {

namespace says = client_messages;

// Only the first check comes after this delay. Later ones follow at check_period_milli, which the
// task returns.
constexpr std::int32_t firstTimeoutCheckMilli = 500;
constexpr std::int32_t positionCheckMilli = 500;
// With no delay the next due time is the present one, so the task is due again at once.
constexpr std::int32_t nextCycle = 0;

// Nothing else would ask for a map update, which the node has counted, or tell the manager what a restore
// does.
bool isNeededHoweverLate(MessageType type) {
  return type == TWBCM_MSG_GET_MAP_UPDATE || isRestore(type);
}

// Connect requests are handled before the node lookup, because the result of nodeAt is
// dereferenced without a test for null.
void timeOut(twbCMClientInstance& client, twbCMRequest& request, std::uint64_t now) {
  if (request.msg_type == TWBCM_MSG_CONNECT) return connectTimedOut(client, request);
  twbCMNode& node = *nodeAt(client, request.node);
  vyr_log(node.logger, says::requestTimedOut, now, request.timeout, request.msg_type, request.msg_sqn,
          request.topic_id, request.num_sends, client.id(), node.id());
  if (request.msg_type == TWBCM_MSG_CONNECT_NODE) return nodeConnectTimedOut(node, request);
  // Half of the room is left to others.
  if (isNeededHoweverLate(request.msg_type) && std::ssize(client.requests) < queueLimit / 2) {
    // The new limit counts from now and not from the old one, so a request that was found late
    // still gets the whole period. It stays in the list under the same number.
    request.timeout = now + static_cast<std::uint64_t>(periods.connectTimeoutMilli);
    return;
  }
  endRequest(client, request, Ending::timedOut);
}

// The end of one may release the lock, so they are collected first.
void timeOutOverdueRequests(twbCMClientInstance& client) {
  // One reading of the clock serves the whole pass, so all requests are judged against the same
  // moment.
  const std::uint64_t now = clientMilliseconds();
  std::vector<SequenceNumber> overdue;
  for (const twbCMRequest* request : client.requests)
    if (now >= request->timeout) overdue.push_back(request->msg_sqn);
  // Numbers are kept instead of pointers: while the lock is released, another thread may end a
  // request and leave its pointer dangling. A number that is no longer found is skipped.
  for (const SequenceNumber msg_sqn : overdue)
    if (twbCMRequest* request = twbcm_cli_find_request(client, msg_sqn)) timeOut(client, *request, now);
}

// Each task gives the milliseconds until its next run.

std::int32_t twbcm_cli_check_timeouts(twbCMClientInstance& client) {
  if (client.state == State::connected) superviseHeartbeat(client);
  timeOutOverdueRequests(client);
  connectWhatIsDisconnected(client);
  resendDueRequests(client);
  deferCallsWithFoundNames(client);
  return client.check_period_milli;
}

std::int32_t twbcm_cli_check_ds_update(twbCMClientInstance& client) {
  // The flag is overwritten and not only set, so a run with nothing pending also withdraws an
  // earlier wish. The positions are not sent here; the task only wakes a waiter.
  client.positions_wanted = client.positions_pending;
  if (client.positions_wanted) client.wake.notify_one();
  return positionCheckMilli;
}

std::int32_t workOffDeferredCalls(twbCMClientInstance& client) {
  runDeferredCalls(client);
  return nextCycle;
}

// The task is a template argument, so each instantiation is a plain function that fits the timer's
// callback, and the client travels as the untyped argument. The tasks rely on the lock being held
// here. The next run counts from now: a task due at 1000 that runs at 1030 and returns 500 is next
// due at 1530, so delays are not caught up.
template <std::int32_t (*task)(twbCMClientInstance&)>
std::uint64_t runLocked(std::uint64_t /*due*/, std::uint64_t now, void* instance, TaskData&) {
  auto& client = *static_cast<twbCMClientInstance*>(instance);
  const std::lock_guard hold(client.lock);
  return now + static_cast<std::uint64_t>(client.state != State::stopping ? task(client) : nextCycle);
}

}  // namespace

// The chain stops at the first task that the timer refuses, logs that task's message and gives
// false. Tasks added before it are not removed here. The timer keeps the client's address, so the
// client must outlive its tasks.
bool addTimerTasks(twbCMClientInstance& client, Logger logger) {
  const auto add = [&](TaskCallback task, std::int32_t firstInMilli, const LogMessage& failure) {
    const std::uint64_t due = calibratedMilliseconds() + static_cast<std::uint64_t>(firstInMilli);
    if (task_timer_add(client.timer, {.due = due, .callback = task, .argument = &client})) return true;
    vyr_log(logger, failure);
    return false;
  };
  return add(runLocked<twbcm_cli_check_timeouts>, firstTimeoutCheckMilli, says::timeoutTaskNotAdded) &&
         add(runLocked<twbcm_cli_check_ds_update>, positionCheckMilli, says::positionTaskNotAdded) &&
         add(runLocked<twbcm_cli_check_monitoring>, periods.idleMonitoringMilli,
             says::monitoringTaskNotAdded) &&
         add(runLocked<workOffDeferredCalls>, nextCycle, says::timeoutTaskNotAdded);
}

}  // namespace kx::twb::cm
