// How a member gets into step with its tier, and what follows when it falls out.
#pragma once

#include "lib/twb/src/cluster/tier/records.h"

namespace kx::twb::tier {

// Takes the step that the member's status calls for. The leaders' answers are the host's to apply.
void paxt_sync_member(PaxtTier& tier, TierHold& hold);

// The task that begins the next attempt. Its argument is the tier's index.
std::uint64_t paxt_start_sync_member(std::uint64_t due, std::uint64_t now, void* argument, TaskData& data);

// Of an attempt that fails.
struct AfterFailure {
  bool retry = true;
  bool tellLeader = true;
};

// The section is given up for callbacks and for the release of the leadership.
void paxt_unsync_member(PaxtTier& tier, TierHold& hold, SyncFailure reason, AfterFailure after = {});

}  // namespace kx::twb::tier
