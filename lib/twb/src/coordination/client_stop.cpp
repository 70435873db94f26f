// twbCMClientStop: the end of a node, and with the last node that of its instance.
#include <sys/socket.h>

#include "lib/twb/src/coordination/client_messages.h"
#include "lib/twb/src/coordination/client_table.h"
#include "lib/twb/src/coordination/requests.h"
#include "lib/twb/src/coordination/sending.h"
#include "lib/twb/src/foundation/operation.h"

namespace kx::twb::cm {
namespace {

namespace says = client_messages;

// ---- The node. With the instance lock ----

void takeLeave(twbCMNode& node) {
  twbCMClientInstance& client = node.client;
  twbcm_cli_queue_positions(node, false);
  awaitDurableRemovals(node, periods.lastRemovalsMilli);
  if (node.state == State::connected)
    twbcm_cli_send_message(client, {.type = TWBCM_MSG_DISCONNECT_NODE, .node = &node});

  // No callback is made for a node that is stopping, so the lock is kept from here on.
  node.state = State::stopping;
  for (std::size_t position = client.requests.size(); position-- > 0;)
    if (twbCMRequest& request = *client.requests[position]; request.node == node.index)
      endRequest(client, request, Ending::discarded);
  twbcm_cli_flush_tx_queue(client, &node);
  client.changed.notify_all();
}

Deadline deadlineOfStop(const twbCMClientInstance& client, std::int32_t limitMilli) {
  // A callback that stops its own node would wait for itself.
  const bool fromCallback = client.timer_thread.isCaller() || client.processor_thread.isCaller();
  if (limitMilli < 1) limitMilli = defaultStopLimitMilli;
  return deadlineIn(fromCallback ? std::min(limitMilli, defaultStopLimitMilli) : limitMilli);
}

// ---- The instance ----

// Without the instance lock, once the instance is stopping.
void askThreadsToEnd(twbCMClientInstance& client) {
  client.wake.notify_one();
  client.timer.stop.request();
  client.send_socket.closing = client.receive_socket.closing = true;
  // It fails on a socket without a peer, but ends the wait for a packet all the same.
  for (const auto* side : {&client.receive_socket.ipv4, &client.receive_socket.ipv6})
    if (side->descriptor) shutdown(side->descriptor.get(), SHUT_RD);
}

bool twbcm_cli_end_thread(VyrThread& thread, Deadline deadline, Logger logger) {
  if (!thread) return true;
  if (thread.running()) vyr_log(logger, says::waitingForThread, thread.name(), thread.id());
  const bool ended = thread.waitUntil(deadline);
  vyr_log(logger, ended ? says::threadStopped : says::threadNotEnded, thread.name(), thread.id());
  return ended && vyr_detach_thread(logger, thread, deadline);
}

bool twbcm_cli_stop_threads(twbCMClientInstance& client, Deadline deadline, Logger logger) {
  askThreadsToEnd(client);
  bool ended = true;
  for (VyrThread* thread : {&client.processor_thread, &client.transmitter_thread, &client.timer_thread})
    ended &= twbcm_cli_end_thread(*thread, deadline, logger);
  return ended;
}

// ---- The steps of a stop. Each takes its own locks, and only the table's when it changes the table ----

// Null, with the result of the call, when the handle names no node or another thread is stopping it.
twbCMNode* claim(const twbCMClientHandle& handle, int& result, int* error) {
  ClientTable& table = clientTable();
  const std::lock_guard tableHold(table.mutex);
  twbCMNode* node = nodeOf(table, handle);
  if (node == nullptr) {
    result = fail(error, VYR_ERR_INSTANCE_INVALID);
    return nullptr;
  }
  const std::lock_guard hold(node->client.lock);
  if (std::exchange(node->being_stopped, true)) {
    result = VYR_BUSY;
    return nullptr;
  }
  const bool last = nodeCount(node->client) == 1;
  vyr_log(node->logger, last ? says::stoppingInstance : says::stoppingNode, last ? 372 : 375, handle.client,
          handle.node);
  return node;
}

bool quieten(twbCMNode& node, std::int32_t limitMilli) {
  twbCMClientInstance& client = node.client;
  std::unique_lock hold(client.lock);
  if (node.state != State::stopping) takeLeave(node);
  return client.changed.wait_until(hold, deadlineOfStop(client, limitMilli), [&] { return node.calls == 0; });
}

// False for the last node. It stays, so that its handle serves until the instance has stopped too.
bool removeUnlessLast(twbCMNode& node) {
  twbCMClientInstance& client = node.client;
  const std::lock_guard tableHold(clientTable().mutex);
  const std::lock_guard hold(client.lock);
  if (nodeCount(client) > 1) {
    vyr_log(node.logger, says::nodeStopped, client.index, node.index);
    client.nodes[static_cast<std::size_t>(node.index)].reset();
    return true;
  }
  if (client.state == State::connected) twbcm_cli_send_message(client, {.type = TWBCM_MSG_DISCONNECT});
  client.state = State::stopping;
  return false;
}

bool twbcm_cli_stop_client(twbCMNode& last, std::int32_t limitMilli) {
  twbCMClientInstance& client = last.client;
  if (!twbcm_cli_stop_threads(client, deadlineOfStop(client, limitMilli), last.logger)) return false;
  vyr_log(last.logger, says::nodeStopped, client.index, last.index);
  vyr_log(last.logger, says::instanceStopped, client.index);

  ClientTable& table = clientTable();
  const std::lock_guard tableHold(table.mutex);
  table.instances[static_cast<std::size_t>(client.index)].reset();
  table.instanceGone.notify_all();
  return true;
}

int twbcm_cli_stop_node(twbCMNode& node, std::int32_t limitMilli) {
  if (quieten(node, limitMilli) && (removeUnlessLast(node) || twbcm_cli_stop_client(node, limitMilli)))
    return VYR_SUCCESS;
  const std::lock_guard hold(node.client.lock);
  node.being_stopped = false;
  return VYR_BUSY;
}

}  // namespace

twbCMClientInstance::~twbCMClientInstance() {
  {
    const std::lock_guard hold(lock);
    state = State::stopping;
  }
  askThreadsToEnd(*this);
  for (VyrThread* thread : {&processor_thread, &transmitter_thread, &timer_thread}) thread->join();
  twbcm_cli_flush_tx_queue(*this, nullptr);
  for (twbCMRequest* request : requests) releaseRequest(*this, *request);
}

int twbCMClientStop(twbCMClientHandle* handle, std::int32_t waitLimitMilli, int* error) {
  if (handle == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
  setError(error, 0);
  int result = VYR_SUCCESS;
  if (twbCMNode* node = claim(*handle, result, error)) result = twbcm_cli_stop_node(*node, waitLimitMilli);
  if (result == VYR_SUCCESS) *handle = {};
  return result;
}

}  // namespace kx::twb::cm
