// A topic's events. Its steps run under locks and the callback may run at once, so a step only notes an
// event, and the thread raises it when it holds no lock of the topic any more.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "lib/twb/include/vyr_transmitter.h"

namespace kx::twb::tx {

struct Destination;
struct vyrTxTopic;

struct DueEvent {
  int type = 0;
  const char* text = nullptr;
  std::vector<std::int32_t> numbers{};               // none, one or two
  std::shared_ptr<const Destination> destination{};  // or this
  bool destinationActive = false;
};

using DueEvents = std::vector<DueEvent>;

// Shows the destination as active or not as it is now.
DueEvent destinationEvent(int type, const char* text, const Destination& destination);

// Nothing for a topic that has no callback or is closing.
void put_tx_stream_event(vyrTxTopic& topic, const DueEvent& event);

inline void raiseEvents(vyrTxTopic& topic, const DueEvents& events) {
  for (const DueEvent& event : events) put_tx_stream_event(topic, event);
}

}  // namespace kx::twb::tx
