// What a late join tells the durable subscription that it belongs to.
#pragma once

#include <cstdint>

#include "lib/twb/src/cluster/latejoin/position_time.h"

namespace kx::twb::rx {

struct twbDurableSubscription;

// Records a position. The time is that at which the store has the message; 0 for a live one.
void dsCallback(twbDurableSubscription& subscription, std::uint64_t stream, std::uint64_t message,
                std::int64_t storeTime = 0);
// The same behind a delivery. With on_data it is the return of the packet that moves the position.
void dsDelivered(twbDurableSubscription& subscription, std::uint64_t stream, std::uint64_t message,
                 std::int64_t storeTime = 0);

PositionTime& positionTimeOf(twbDurableSubscription& subscription);

}  // namespace kx::twb::rx
