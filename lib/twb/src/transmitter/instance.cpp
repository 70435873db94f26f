/*
 * Holds the table of instances and looks up instances and topics for the rest of the transmitter.
 * A lookup copies a shared pointer under the lock of its table, so the caller can go on without
 * the lock while the record stays alive. Events of an instance are also handed to its listeners
 * here.
 */
#include "lib/twb/src/transmitter/instance.h"

#include "lib/twb/src/foundation/log_config.h"

namespace kx::twb::tx {
namespace {

struct InstanceSlot {
  std::mutex lock;
  std::shared_ptr<VyrTxInstance> instance;
};

// Never freed: library threads outlive main.
InstanceSlot& slotOf(std::int32_t number) {
  // One more than mostInstances, because the numbers 0 to 10 are all valid. The index is not
  // checked here, so callers must pass a number in that range.
  static auto& slots = *new std::array<InstanceSlot, mostInstances + 1>;
  return slots[static_cast<std::size_t>(number)];
}

}  // namespace

InstanceLog::~InstanceLog() {
  removeConfigurations();
  vyr_logger_release(logger);
}

void InstanceLog::removeConfigurations() {
  for (const std::uint32_t id : configurations) vyr_log_config_remove(name, id);
  configurations.clear();
}

// A queued topic holds a reference to itself through its entry, and would never be freed if the
// queue just went away. The entry is popped first, since dropping the reference may destroy the
// topic and the entry with it.
FireOutQueue::~FireOutQueue() {
  while (Scheduled* entry = topics.pop()) entry->topic = nullptr;
}

void put_tx_instance_event(VyrTxInstance& instance, int type, EventParameters parameters) {
  vyrEvent event{};
  event.type = type;
  event.port = instance.repairPort;
  copyText(event.source_addr, instance.localAddressText());
  for (const EventListener listener :
       {EventListener{instance.config.on_event, instance.config.event_user}, instance.monitorListener.get()})
    announce_event(*instance.announcer, event, parameters, listener);
}

std::shared_ptr<VyrTxInstance> findInstance(std::int32_t number) {
  if (number < 0 || number > mostInstances) return nullptr;
  InstanceSlot& slot = slotOf(number);
  const std::lock_guard hold(slot.lock);
  return slot.instance;
}

int refusalOf(std::int32_t number) {
  return findInstance(number) != nullptr ? VYR_ERR_INSTANCE_CLOSED : VYR_ERR_INSTANCE_INVALID;
}

void setInstance(std::int32_t number, std::shared_ptr<VyrTxInstance> instance) {
  InstanceSlot& slot = slotOf(number);
  const std::lock_guard hold(slot.lock);
  // The swap leaves the former instance in the parameter, which is destroyed after the lock is
  // released. If this was the last reference, the teardown does not run under the slot's lock.
  slot.instance.swap(instance);
}

std::shared_ptr<vyrTxTopic> findTopic(VyrTxInstance& instance, std::int32_t slot) {
  TopicTable& table = instance.topics;
  const std::lock_guard hold(table.lock);
  return slot >= 0 && slot < std::ssize(table.slots) ? table.slots[static_cast<std::size_t>(slot)] : nullptr;
}

std::shared_ptr<vyrTxTopic> findTopicByPort(VyrTxInstance& instance, std::uint16_t sourcePort) {
  TopicTable& table = instance.topics;
  const std::lock_guard hold(table.lock);
  const auto entry = table.slotOfPort.find(sourcePort);
  return entry != table.slotOfPort.end() ? table.slots[static_cast<std::size_t>(entry->second)] : nullptr;
}

std::int32_t topicSlotCount(VyrTxInstance& instance) {
  const std::lock_guard hold(instance.topics.lock);
  return static_cast<std::int32_t>(instance.topics.slots.size());
}

HeldTopic holdTopic(const vyrTxTopicHandle& handle) {
  HeldTopic held{findInstance(handle.instance), nullptr};
  // Both pointers are null when the instance does not run. An instance without a topic means that
  // only the slot was not found, so callers can tell the two cases apart.
  if (held.instance == nullptr || !held.instance->running()) return {};
  held.topic = findTopic(*held.instance, handle.slot);
  return held;
}

}  // namespace kx::twb::tx
