/*
 * Turns events of the topics inside a load-balanced topic into state changes of its destinations,
 * then hands them to the application. An event of a destination's topic goes, under the topic
 * lock, through follow, which may activate or deactivate the destination, and on to passOn. An
 * event of a broadcast topic changes no state here and only lowers the partition's count when a
 * destination is removed. A state change also wakes the balancer's thread.
 */
#include "lib/twb/src/cluster/balancer/events.h"

#include "lib/twb/src/cluster/balancer/destinations.h"
#include "lib/twb/src/cluster/balancer/messages.h"

namespace kx::twb::tx {
namespace {

const char* descriptionOf(const vyrEvent& event) {
  return event.nparams > 0 ? static_cast<const char*>(event.event_params[0]) : "";
}

// The application hears of the first repair alert and of the end of the last, and nothing after its close.
void passOn(VyrLBTopic& topic, const vyrEvent& event, std::unique_lock<std::mutex>& hold) {
  // With two destinations in alert the count runs 0, 1, 2, 1, 0: only the ON that finds 0 and the
  // OFF that leaves 0 get through.
  if (event.type == VYR_REPAIR_ALERT_ON && topic.repairAlerts++ > 0) return;
  if (event.type == VYR_REPAIR_ALERT_OFF && --topic.repairAlerts > 0) return;
  hold.unlock();
  const vyrTxTopicParameters& given = topic.stream.given();
  if (given.on_event != nullptr && topic.stream.accepting) given.on_event(&event, given.event_user);
}

// ---- Under the topic lock ----

void changeState(VyrLBDestination& destination, DestinationState state, const LogMessage& message) {
  const VyrLBPartitionState& partition = destination.partition;
  // This comes before the log line, so that the activeCount shown there includes the change.
  setState(destination, state);
  const ShownDestination shown(destination);
  vyr_log(partition.topic.logger(), message, __LINE__, shown.address, shown.port, shown.partitionId,
          shown.index, partition.topic.stream.streamIdText, partition.destinationCount.load(),
          partition.activeCount);
  vyrLBWakeThread(partition.topic.balancer);
}

void activate(VyrLBDestination& destination) {
  const DestinationState state = destination.state;
  // Other states stay as they are, so a late answer does not bring a closed destination back.
  if (state == DestinationState::inactive || state == DestinationState::notYetActive)
    changeState(destination, DestinationState::active, says::balancer::nowActive);
}

void deactivate(VyrLBDestination& destination) {
  if (destination.state != DestinationState::active) return;
  // Without a slot no message can carry this destination's index, so there is nothing to give to
  // the others. With one, the thread must find it marked as failed.
  if (destination.index >= 0) {
    destination.failed = true;
    ++destination.partition.inactiveCount;
    destination.partition.topic.changed = true;
  }
  changeState(destination, DestinationState::inactive, says::balancer::nowInactive);
}

// A time-out and the answer that ends it are raised by two threads, and may come in either order. So the
// inner topic has the last word on whether its destination is in standby.
void follow(VyrLBDestination& destination, int type) {
  // If the answer overtakes the time-out, isActive is already true when the late STANDBY arrives,
  // and that event is ignored. Without a target the event itself decides.
  const bool known = destination.target != nullptr, answers = known && destination.target->isActive();
  switch (type) {
    case VYR_HANDSHAKE_ESTABLISH_SUCCESS: return activate(destination);
    case VYR_HANDSHAKE_ESTABLISH_FAILURE:
    case VYR_STREAM_REJECTED_AT_DESTINATION: return deactivate(destination);
    case VYR_MBU_DEST_ACTIVE:
      if (answers || !known) activate(destination);
      return;
    case VYR_MBU_DEST_STANDBY:
      if (!answers) deactivate(destination);
      return;
    case VYR_MBU_DEST_PROBE_TIMEOUT:
      if (destination.stream != nullptr) wakeup_tx_topic(*destination.stream);
      // An active destination that has answered since goes to inactive and straight back, so its
      // slot is still marked as failed on the way.
      deactivate(destination);
      if (answers) activate(destination);
      return;
    default: return;
  }
}

}  // namespace

void vyrlb_on_event_lb(const vyrEvent* event, void* user) {
  auto& destination = *static_cast<VyrLBDestination*>(user);
  VyrLBTopic& topic = destination.partition.topic;
  std::unique_lock hold(topic.lock);
  const ShownDestination shown(destination);
  vyr_log(topic.logger(), says::balancer::destinationEvent, __LINE__, event->type, descriptionOf(*event),
          shown.address, shown.port, shown.partitionId, shown.index, topic.stream.streamIdText);
  follow(destination, event->type);  // first, since the application may take its time, or submit
  passOn(topic, *event, hold);
}

void vyrlb_on_event_bc(const vyrEvent* event, void* user) {
  auto& partition = *static_cast<VyrLBPartitionState*>(user);
  VyrLBTopic& topic = partition.topic;
  vyr_log(topic.logger(), says::balancer::broadcastEvent, __LINE__, event->type, descriptionOf(*event),
          textOf(partition.given.topic_name), partition.given.partition_id,
          partition.destinationCount.load());
  std::unique_lock hold(topic.lock);
  // The log line above thus shows the count from before the removal.
  if (event->type == VYR_DEST_REMOVED) --partition.destinationCount;
  passOn(topic, *event, hold);
}

}  // namespace kx::twb::tx
