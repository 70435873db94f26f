// The SPM thread watches the time for all topics. It only marks SPMs as due: the FireOut threads send them.
#pragma once

#include "lib/twb/src/transmitter/heartbeat.h"
#include "lib/twb/src/transmitter/instance.h"
#include "lib/twb/src/transmitter/topic_events.h"

namespace kx::twb::tx {

SpmNeed spmStep(vyrTxTopic& topic, std::uint64_t now, DueEvents& events);

void runSpmThread(VyrTxInstance& instance);

}  // namespace kx::twb::tx
