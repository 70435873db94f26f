// When a history gives packets up, and when a topic must wait for acknowledgements instead.
#pragma once

#include <cstdint>

#include "lib/twb/src/transmitter/topic_events.h"

namespace kx::twb::tx {

struct VyrTxInstance;

// Looks at the packet pool, decides what each topic may keep, and asks all of them to trim once.
void adapt_history_size(VyrTxInstance& instance);
// The topic has not yet answered the last such request.
bool isBehindTrimGeneration(const vyrTxTopic& topic);

// The topic is suspended, or has limits of its own and has not been held to them lately.
bool trimIsDue(const vyrTxTopic& topic, std::uint64_t now);

// ---- With the send lock held ----

// `keep` is negative while memory is not short: then only a trim that is due is done. Gives the packets
// released.
std::int64_t trim_history_for_topic(vyrTxTopic& topic, std::int32_t keep, std::uint64_t now,
                                    DueEvents& events);

// No new data leaves until a trim finds enough acknowledged.
void suspendSending(vyrTxTopic& topic, DueEvents& events);

}  // namespace kx::twb::tx
