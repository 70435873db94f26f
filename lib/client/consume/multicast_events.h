// Events of multicast handles. They wait with their connection, so that only its dispatcher makes the calls.
#pragma once

#include <memory>
#include <vector>

#include "lib/client/consume/turn.h"

namespace kx {

struct MulticastListeners {
  bool Handler = false;
  bool Consumer = false;
};

struct MulticastEvent {
  KXHOBJ Hobj = KXHOBJ_NONE;
  std::int32_t Type = 0;
  std::vector<void*> Block;  // the buffer of the calls
  std::vector<std::unique_ptr<char[]>> Pointees;
  MulticastListeners Due;  // with the connection's MulticastEventsMutex
};

// ---- Any thread, with no queue's mutex ----

// A publisher has no queue.
MulticastListeners listenersForMulticastEvents(const RKXC& connection, ProxyQueue* queue);
// When too many wait, the oldest goes. 0, or why there is no dispatcher.
std::int32_t queueMulticastEvent(Work* work, RKXC* connection, std::shared_ptr<MulticastEvent> event);
void dropMulticastEventsOf(RKXC* connection, KXHOBJ closed);
void dropMulticastEventsForHandler(RKXC* connection);

// ---- With the start mutex ----

void deliverMulticastEvents(Turn* turn);

}  // namespace kx
