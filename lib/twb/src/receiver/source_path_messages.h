// What a source path message (SPM) does to its stream.
#pragma once

#include "lib/twb/src/receiver/arrival.h"

namespace kx::twb::rx {

// Both with the stream lock.

void handle_spm_packet(Arrival& arrival, vyrRxStream& stream);

// A backup stream becomes the primary: it goes on from `start`, or replays from what the topic got last.
void takeOver(VyrRxInstance& instance, vyrRxStream& stream, SequenceNumber start, const LogMessage& text);

}  // namespace kx::twb::rx
