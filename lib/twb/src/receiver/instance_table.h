// From the handles that callers hold to the records.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// ---- With the API mutex ----

// 0 when all ten are in use. A slot is used again only after each was used once.
std::int32_t chooseInstanceSlot();
void enterInstance(const InstanceRef& instance);
void removeInstance(std::int32_t slot);

// ---- With or without it. Null when there is none ----

// Also one that is stopping.
InstanceRef findInstance(std::int32_t slot);
InstanceRef findRunningInstance(std::int32_t slot);
TopicRef findTopic(VyrRxInstance& instance, std::int32_t slot);

}  // namespace kx::twb::rx
