// The FireOut threads, and how a topic gets a pass from its own.
#pragma once

#include "lib/twb/src/transmitter/instance.h"

namespace kx::twb::tx {

// Queues the topic, unless it is queued already, and wakes its thread.
void schedule_tx_topic_fireout(vyrTxTopic& topic);
// For submitters: does nothing when a pass is coming anyway, or could not send the data.
void scheduleForData(vyrTxTopic& topic);
// Queues every topic that has work.
void kickFireOut(VyrTxInstance& instance);

void runFireOutThread(VyrTxInstance& instance, FireOutThread& thread);

}  // namespace kx::twb::tx
