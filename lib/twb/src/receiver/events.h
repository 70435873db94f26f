// The receiver's events. A full event queue runs the application's callback on the raising thread.
#pragma once

#include <algorithm>

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

enum class Urgency { queued, atOnce };

void put_rx_instance_event(VyrRxInstance& instance, int type, EventParameters parameters);
void putPortEvent(VyrRxInstance& instance, int type, const char* text, const PortEntry& entry);

// These two give true when the event waits in the queue for the topic's on_event. A closing topic has none.
bool putTopicEvent(VyrRxInstance& instance, vyrRxTopic& topic, vyrEvent event, int type,
                   EventParameters parameters, Urgency urgency = Urgency::queued);
bool put_rx_stream_event(VyrRxInstance& instance, const vyrRxStream& stream, int type,
                         EventParameters parameters, Urgency urgency = Urgency::queued);

// The part of an event that says whom it is about.
vyrEvent eventAbout(std::uint64_t streamId, int port, std::string_view source, std::string_view topicName);

// Raises VYR_NEW_SOURCE. The stream's messages follow once the application's callback has returned.
void announceStream(VyrRxInstance& instance, vyrRxStream& stream);
void ea_after_delivery(VyrRxInstance& instance, const vyrEvent& event, EventListener listener);

// Ends the topic's events, and waits for those under way. False when the time runs out; it may be repeated.
bool silenceTopic(VyrRxInstance& instance, vyrRxTopic& topic, std::int64_t milliseconds);

// A count as an event carries it.
inline std::int32_t eventCount(std::uint64_t count) {
  return static_cast<std::int32_t>(std::min<std::uint64_t>(count, largestValue));
}

}  // namespace kx::twb::rx
