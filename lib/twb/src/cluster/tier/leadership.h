// A member's place in its tier: its role, the leadership, and the end of its coordinator instance.
#pragma once

#include "lib/twb/src/cluster/tier/records.h"

namespace kx::twb::tier {

// Tells the application. The section is given up for its callbacks.
void paxt_set_member_role(PaxtTier& tier, TierHold& hold, Role role);

// Terminates the coordinator instance. A leader first gives the leadership up, without the section.
void paxt_stop_hac(PaxtTier& tier, TierHold& hold);

// Without the tier's section. 0 also when the member does not hold the leadership; else -1.
int paxt_giveup_leadership(PaxtTier& tier);

// A negative count is added to the number of members that acknowledge: -1 is all of them but this one.
void paxt_fcc_set_nackers(PaxtTier& tier, const TierHold& hold, std::int32_t count);

}  // namespace kx::twb::tier
