// What a topic sends, and in which order: one pass of its FireOut thread, or one packet of a direct submit.
#pragma once

#include "lib/twb/src/transmitter/instance.h"
#include "lib/twb/src/transmitter/packet.h"
#include "lib/twb/src/transmitter/topic_events.h"

namespace kx::twb::tx {

// When a topic wants its next pass, from the most urgent on.
enum class NextPass { atOnce, afterBatchTime, afterTcpRetry, afterSubmitters, afterFailure, whenScheduled };

// Takes the send lock.
NextPass fireout_send_packets(vyrTxTopic& topic, FireOutThread& thread, DueEvents& events);

enum class DirectSend { sent, failed, notNow };

// Under the topic lock; takes the send lock. With notNow the packet stays the caller's, for the pending
// queue.
DirectSend place_in_history(vyrTxTopic& topic, PacketPtr& packet, DueEvents& events);

}  // namespace kx::twb::tx
