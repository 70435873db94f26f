#include "lib/twb/src/receiver/instance_table.h"

namespace kx::twb::rx {
namespace {

constexpr std::int32_t highestSlot = 10;

struct InstanceTable {
  std::mutex lock;  // held too while a slot changes, for those who take no API mutex
  std::array<InstanceRef, highestSlot + 1> slots;  // 0 is never given out
  std::int32_t highestUsed = 0;
};

// Never destroyed: the threads of an instance that was not stopped outlive main.
InstanceTable& table() {
  static InstanceTable& instances = *new InstanceTable;
  return instances;
}

InstanceRef exchangeSlot(std::int32_t slot, InstanceRef instance) {
  const std::lock_guard hold(table().lock);
  return std::exchange(table().slots[slot], std::move(instance));
}

}  // namespace

std::int32_t chooseInstanceSlot() {
  if (table().highestUsed < highestSlot) return table().highestUsed + 1;
  for (std::int32_t slot = 1; slot <= highestSlot; ++slot)
    if (!table().slots[slot]) return slot;
  return 0;
}

void enterInstance(const InstanceRef& instance) {
  exchangeSlot(instance->slot, instance);
  table().highestUsed = std::max(table().highestUsed, instance->slot);
}

void removeInstance(std::int32_t slot) {
  exchangeSlot(slot, nullptr);
}

InstanceRef findInstance(std::int32_t slot) {
  const std::lock_guard hold(table().lock);
  return slot >= 0 && slot <= highestSlot ? table().slots[slot] : nullptr;
}

InstanceRef findRunningInstance(std::int32_t slot) {
  InstanceRef instance = findInstance(slot);
  return instance && instance->state == InstanceState::running ? instance : nullptr;
}

TopicRef findTopic(VyrRxInstance& instance, std::int32_t slot) {
  const std::lock_guard hold(instance.topicsLock);
  return slot >= 0 && slot < std::ssize(instance.topics) ? instance.topics[slot] : nullptr;
}

}  // namespace kx::twb::rx
