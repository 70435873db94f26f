/*
 * Turns a handle into its node with the instance lock held, and takes the API mutex for a node's
 * side. The locks are taken in the order table, then instance. The API mutex is awaited with the
 * instance lock released.
 */
#include "lib/twb/src/coordination/node_access.h"

#include "lib/twb/src/coordination/client_table.h"

namespace kx::twb::cm {

ClientTable& clientTable() {
  // Never destroyed: the threads of an instance may still run when the process ends.
  static ClientTable& table = *new ClientTable;
  return table;
}

twbCMNode* nodeOf(ClientTable& table, const twbCMClientHandle& handle) {
  if (handle.client < 0 || handle.client >= mostInstances || handle.node < 0 || handle.node >= mostNodes)
    return nullptr;
  const auto& client = table.instances[static_cast<std::size_t>(handle.client)];
  twbCMNode* node = client ? nodeAt(*client, handle.node) : nullptr;
  // The generation rejects an old handle whose slot now holds another node.
  return node != nullptr && node->generation == handle.generation ? node : nullptr;
}

NodeAccess::NodeAccess(const twbCMClientHandle& handle) {
  ClientTable& table = clientTable();
  const std::lock_guard tableHold(table.mutex);
  twbCMNode* node = nodeOf(table, handle);
  if (node == nullptr) return;

  // Taken while the table is still locked, so the instance cannot leave the table in between.
  std::unique_lock hold(node->client.lock);
  if (isStopping(*node)) return;
  hold_ = std::move(hold);
  node_ = node;
}

std::optional<ApiHold> holdApiMutexOf(twbCMNode& node) {
  constexpr double longestWait = 0.01;
  const NodeType side = node.params.node_type;
  ApiHold hold;
  if (side != NodeType::tier) {
    // Waiting with the instance lock held could deadlock with a thread that has the API mutex and
    // wants this lock.
    const Unlocked unlocked(node);
    hold =
        side == NodeType::receiver ? vyr_rx_api_lock_timed(longestWait) : vyr_tx_api_lock_timed(longestWait);
    if (!hold) return std::nullopt;
  }
  // The stop may have begun during the wait; returning then gives the mutex back.
  if (isStopping(node)) return std::nullopt;
  return hold;
}

}  // namespace kx::twb::cm
