// A unicast stream describes itself in every packet until its receiver has accepted it.
#pragma once

#include <cstdint>

#include "lib/twb/src/transmitter/topic_events.h"

namespace kx::twb::tx {

// Under the repair lock: the receiver's answer.
void process_unicast_info(vyrTxTopic& topic, std::int32_t status, DueEvents& events);

// For the SPM thread. The time-out is told once, and the handshake goes on.
void checkHandshakeTimeout(vyrTxTopic& topic, std::uint64_t now, DueEvents& events);

}  // namespace kx::twb::tx
