// One pass over a stream: hands out what is due, and passes the holes that can no longer be filled.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

struct PacketLoss {
  std::uint32_t unrecoverable = 0;
  std::uint32_t expired = 0;

  bool any() const { return unrecoverable != 0 || expired != 0; }
};

// ---- Under the stream lock ----

// The run of holes at the head of the window that nobody waits for any more. However long it is, finding it
// takes no longer than a walk over the window.
PacketLoss lostAtHead(const vyrRxStream& stream);

// Whether a pass would hand out a packet or count a loss.
bool hasMoreToDeliver(const vyrRxStream& stream);

// ---- With the topic's operation lock, and no other ----

// True when the stream wants another pass.
bool runDeliveryPass(VyrRxInstance& instance, vyrRxStream& stream);

}  // namespace kx::twb::rx
