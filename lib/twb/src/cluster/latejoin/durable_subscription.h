// What a late join tells the durable subscription that it belongs to.
#pragma once

#include <cstdint>

namespace kx::twb::rx {

struct twbDurableSubscription;

// Records a position. A message from the store keeps the time at which that has it; without one the
// subscription chooses the time.
void dsCallback(twbDurableSubscription& subscription, std::uint64_t stream, std::uint64_t message,
                std::int64_t storeTime = 0);

}  // namespace kx::twb::rx
