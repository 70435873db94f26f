/*
 * Calls the application's listener, either at once with the instance lock released, or later
 * through the client's deferred list. A deferred call carries the index and generation of its
 * node, and of its map if it has one, so that it is dropped when either has gone or its slot has
 * been taken again. A call about a destination with a name first waits in awaiting_names, and
 * deferCallsWithFoundNames moves it to the deferred list once the lookup has ended.
 * runDeferredCalls then works from the head of that list and stops at the first call that is busy,
 * which keeps the order.
 */
#include "lib/twb/src/coordination/listener_calls.h"

#include <thread>

namespace kx::twb::cm {
namespace {

// Null when the call's node or map has gone.
twbCMNode* targetOf(twbCMClientInstance& client, const DeferredCall& call) {
  twbCMNode* node = nodeAt(client, call.node);
  // The index alone could find a later node in the same slot. The generation tells the two apart.
  if (node == nullptr || node->generation != call.node_generation || isStopping(*node)) return nullptr;
  // A negative slot marks a call about the node as a whole, so no map is tested.
  if (call.map < 0) return node;
  const MapRecord& map = node->maps[static_cast<std::size_t>(call.map)];
  const bool inUse = map.status != MapStatus::free && map.status != MapStatus::removing;
  return inUse && map.generation == call.map_generation ? node : nullptr;
}

DeferredCall callFor(const twbCMNode& node, DeferredWork work, std::int32_t mapSlot) {
  // The generation is taken when the call is deferred, not when it runs. A map that is removed and
  // replaced in between therefore no longer matches.
  const std::uint32_t mapGeneration =
      mapSlot >= 0 ? node.maps[static_cast<std::size_t>(mapSlot)].generation : 0;
  return {node.index, node.generation, mapSlot, mapGeneration, std::move(work)};
}

// False when the call must be made again.
bool tryDeferredCall(twbCMClientInstance& client, const DeferredCall& call) {
  twbCMNode* node = targetOf(client, call);
  if (node == nullptr) return true;
  const std::optional<ApiHold> side = holdApiMutexOf(*node);
  // The target is looked for again once the side's mutex has been tried for, as the node or map
  // may have gone meanwhile. A target that has gone counts as done, so its call leaves the list.
  if (targetOf(client, call) == nullptr) return true;
  return side && call.work(*node) != VYR_BUSY;
}

}  // namespace

int twbcm_cli_call_listener(twbCMNode& node, const std::function<int()>& call) {
  while (!isStopping(node)) {
    // The lock is released for one attempt at a time, and for the yield after it, so isStopping is
    // asked with the lock held. A node that is stopping from the start gets VYR_BUSY without any
    // call.
    const Unlocked unlocked(node);
    if (const int result = call(); result != VYR_BUSY) return result;
    std::this_thread::yield();
  }
  return VYR_BUSY;
}

void tellMapResolved(twbCMNode& node, const twbCMTmapEntry* entry, std::int32_t reason, void* userPointer) {
  if (node.listener.on_map_resolved == nullptr) return;
  const auto call = [&] { return node.listener.on_map_resolved(entry, reason, userPointer); };
  twbcm_cli_call_listener(node, std::cref(call));  // by reference, so that nothing is allocated
}

void tellLeadership(twbCMNode& node, std::int32_t status) {
  if (node.listener.on_leadership == nullptr) return;
  twbcm_cli_call_listener(node, [&] { return node.listener.on_leadership(status, node.listener.user); });
}

// ---- The deferred list ----

void defer(twbCMNode& node, DeferredWork work, std::int32_t mapSlot) {
  node.client.deferred.push_back(callFor(node, std::move(work), mapSlot));
}

void tellDestinationAdded(twbCMNode& node, std::int32_t mapSlot, const twbCMTmapDest& dest) {
  if (node.listener.on_dest_added == nullptr) return;
  const AwaitedName name = dest.hasName() ? lookUpName(node.client.names, dest.dest_address) : nullptr;
  // The value is copied now, because the work runs later and is given the node but not the map's
  // record.
  const std::int32_t userValue = node.maps[static_cast<std::size_t>(mapSlot)].user_value;
  const auto work = [name, added = dest, userValue](twbCMNode& told) mutable {
    const Unlocked unlocked(told);
    // The result is read when the call is made, not when it is deferred, since the lookup has
    // ended by then. The lambda is mutable for the sake of this assignment to its own copy.
    if (name != nullptr) added.resolved = name->found;
    return told.listener.on_dest_added(&added, 1, userValue);
  };
  // A destination without a name goes straight to the list, and so may be told before an earlier
  // one whose name is still being looked up.
  if (name == nullptr) return defer(node, work, mapSlot);
  node.client.awaiting_names.push_back({name, callFor(node, work, mapSlot)});
}

void tellConnected(twbCMNode& node) {
  // Manager and version are copied at the time of the connection, so the callback describes that
  // connection even if the client has moved on to another before it runs.
  defer(node, [manager = node.client.server(), version = node.client.server_version](twbCMNode& told) {
    const Unlocked unlocked(told);
    return told.listener.on_connected(told.listener.user, &manager, version);
  });
}

void tellReconnected(twbCMNode& node) {
  if (node.listener.on_reconnected == nullptr) return;
  defer(node, [manager = node.client.server()](twbCMNode& told) {
    const Unlocked unlocked(told);
    return told.listener.on_reconnected(told.listener.user, &manager);
  });
}

void tellDisconnected(twbCMNode& node) {
  defer(node, [](twbCMNode& told) {
    const Unlocked unlocked(told);
    return told.listener.on_disconnected(told.listener.user);
  });
}

void deferCallsWithFoundNames(twbCMClientInstance& client) {
  if (client.awaiting_names.empty()) return;
  startDueLookups(client.names);
  std::erase_if(client.awaiting_names, [&](CallWithName& waiting) {
    // A call whose target has gone is erased without waiting for its lookup to end.
    if (targetOf(client, waiting.call) == nullptr) return true;
    if (!hasEnded(*client.names, *waiting.name)) return false;
    client.deferred.push_back(std::move(waiting.call));
    return true;
  });
}

void runDeferredCalls(twbCMClientInstance& client) {
  // Others only append, which leaves the head where it is. What comes meanwhile waits for the next cycle.
  for (std::size_t left = client.deferred.size(); left > 0; --left) {
    // A call is removed after it has run, so a busy one stays at the head. Of three calls with the
    // second busy, the first is removed, the second stays and the third is not tried in this
    // cycle.
    if (!tryDeferredCall(client, client.deferred.front())) return;
    client.deferred.pop_front();
  }
}

}  // namespace kx::twb::cm
