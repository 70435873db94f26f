// A topic's end: it stops accepting messages, lingers to send and repair, is closed, and leaves its slot.
#pragma once

#include "lib/twb/src/transmitter/instance.h"

namespace kx::twb::tx {

// Under the transmitter API mutex.
void close_tx_topic(vyrTxTopic& topic, std::int32_t lingerMilli);

// What was accepted still leaves, and an SPM tells the receivers of the end.
void stopAccepting(vyrTxTopic& topic);
// Nothing more leaves, and a submitter that waits gives up.
void markClosed(vyrTxTopic& topic);

// For the Monitor thread: takes the last two steps for the topics whose time has come. Waits for no lock that
// an operation can hold.
void remove_closed_topics(VyrTxInstance& instance, std::uint64_t now);

// After the number of topics has changed.
void sharePendingQueue(VyrTxInstance& instance);

}  // namespace kx::twb::tx
