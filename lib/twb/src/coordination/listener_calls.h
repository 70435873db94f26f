// Calls out of the client: those made at once, and the list of those that need a side's API mutex.
#pragma once

#include "lib/twb/src/coordination/node_access.h"

namespace kx::twb::cm {

// Makes the call without the instance lock, and again while it answers VYR_BUSY and the node is not stopping.
int twbcm_cli_call_listener(twbCMNode& node, const std::function<int()>& call);
// on_map_resolved, when the listener has it.
void tellMapResolved(twbCMNode& node, const twbCMTmapEntry* entry, std::int32_t reason, void* userPointer);
// on_leadership, likewise.
void tellLeadership(twbCMNode& node, std::int32_t status);

// ---- The deferred list ----
//
// Topic creation holds its API mutex while it awaits a map, so the threads that bring the map must never
// wait for that mutex.

// What the manager sends is dropped unread from this length on.
inline constexpr std::size_t mostDeferredCalls = 1024;

// The work owns copies of its data. It is dropped when the node, or the map in that slot, has gone.
void defer(twbCMNode& node, DeferredWork work, std::int32_t mapSlot = -1);

// Defers on_dest_added. For a destination with a name that waits until this has been looked up.
void tellDestinationAdded(twbCMNode& node, std::int32_t mapSlot, const twbCMTmapDest& dest);

// Each defers its callback.
void tellConnected(twbCMNode& node);
void tellReconnected(twbCMNode& node);
void tellDisconnected(twbCMNode& node);

// The TaskTimer's part. The second ends at a call that is busy.
void deferCallsWithFoundNames(twbCMClientInstance& client);
void runDeferredCalls(twbCMClientInstance& client);

}  // namespace kx::twb::cm
