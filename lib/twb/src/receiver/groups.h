// An instance's multicast groups.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

enum class Membership { leave, join };

// With the API mutex. Interface 0 means every port that is not a unicast one. An address that is no group is
// accepted, and nothing is done. Gives 0 or a VYR_ERR_ code.
int vyrRDoJoinLeaveGroup(VyrRxInstance& instance, const char* group, std::int32_t interfaceId,
                         Membership change);

// With the API mutex: for a new port, and for the stop.
void joinPortToGroups(VyrRxInstance& instance, RxPort& port);
void leaveAllGroups(VyrRxInstance& instance);

bool isJoined(VyrRxInstance& instance, const VyrAddr& group);

}  // namespace kx::twb::rx
